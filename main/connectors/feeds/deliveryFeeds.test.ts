/*
 * Runs DeliveryFeeds against a feeds service that is started anew for each test, and checks the
 * parsing, version and adoption rules beside it. The stored state, policies, scope and token are
 * shared variables which the options read at the moment of each call, so a test signs someone in
 * or changes a policy by assigning to them. Building a second instance over the same stored text
 * acts as a restart. What is in force is read from the last call of the `apply` mock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { FeedPolicy } from "../../../common/settings/settings.ts";
import { type FeedsService, startFeedsService } from "../../../testing/services/feedsService.ts";
import { parseCatalogFeedDocument } from "./deliveredConnectors.ts";
import { DeliveryFeeds, type DeliveryFeedsOptions } from "./deliveryFeeds.ts";
import { compareAppVersions, type IndexedFeedItem, parseFeedIndex } from "./feedIndex.ts";
import { digestOf } from "./feedRequests.ts";

let service: FeedsService;
let stored: string | null;
let choices: Record<string, FeedPolicy>;
let scope: string;
let token: string;
/**
 * Answering "" means that the documents were accepted.
 */
const apply = vi.fn((_: readonly { document: unknown }[]) => "");
beforeEach(async () => {
  service = await startFeedsService();
  [stored, choices, scope, token] = [null, {}, "public", ""];
  // Clears the recorded calls only; the mock goes on answering "".
  apply.mockClear();
});
afterEach(() => service.end());

/** As after a start of the program. */
const started = (more: Partial<DeliveryFeedsOptions> = {}) =>
  new DeliveryFeeds({
    url: service.url,
    appVersion: "1.2.0",
    platform: "linux",
    handlers: [{ feed: "news", title: "News", summary: "", apply }],
    // Closures over the variables, so that an instance already built sees later assignments and a
    // new one finds what the last one wrote.
    readState: () => stored,
    writeState(text) {
      stored = text;
    },
    readScope: () => scope,
    readToken: () => token,
    choices: () => choices,
    log() {},
    ...more,
  });
/**
 * Undefined when the handler wasn't called since the last clear, whereas [] means it was called
 * with nothing in force.
 */
const applied = () => apply.mock.lastCall?.[0].map(({ document }) => document);
const row = (feeds: DeliveryFeeds) => feeds.status().feeds[0]?.items[0];

test("documents are taken, outlast a restart, are replaced by newer ones and withdrawn", async () => {
  service.deliver("news/a", { text: "one" });
  // Needs 1.3 while the program is 1.2.0, so it is filtered out before any download and isn't told
  // as an error.
  service.deliver("news/later", { text: "no" }, { minAppVersion: "1.3" });
  const feeds = started();
  expect(await feeds.check()).toMatchObject({ applied: ["news/a"], errors: [] });
  service.requests.length = 0;
  await feeds.check();
  // One request in all: the index, with the etag of the first check. That etag was kept because no
  // item failed or was switched off.
  expect(service.requests).toEqual([expect.stringMatching(/^\/feeds - "\d+"$/)]);

  apply.mockClear();
  const next = started();
  // The document comes out of the stored text; nothing is asked of the service before the next
  // check.
  expect(next.loadCached()).toEqual({ applied: ["news/a"], errors: [] });
  expect(applied()).toEqual([{ text: "one" }]);
  service.deliver("news/a", { text: "two" });
  expect(await next.check()).toMatchObject({ applied: ["news/a"] });
  // History runs from newest to oldest: the update that replaced 1.1, then the first installation.
  expect(row(next)).toMatchObject({ status: "installed", history: [{ previousVersion: "1.1" }, {}] });
  service.deliver("news/a", null);
  expect(await next.check()).toMatchObject({ withdrawn: ["news/a"] });
  expect(applied()).toEqual([]);
  // The item is in neither the installed nor the available list now, so its title comes from
  // history; the last resort would have been the key, "news/a".
  expect(row(next)).toMatchObject({ status: "withdrawn", title: "a" });
});

test("the user's policies are held to, and a changed one finds what was left out", async () => {
  // The feed's own choice goes before "*": news/a is offered, and other/b is passed over without
  // being reported.
  choices = { "*": "off", news: "manual" };
  service.deliver("news/a", { text: "one" });
  service.deliver("other/b", {});
  const feeds = started();
  expect(await feeds.check()).toMatchObject({ applied: [], available: ["news/a"] });
  expect(row(feeds)).toMatchObject({ status: "available", version: "", offered: { version: "1.1" } });
  expect(await feeds.update("news/b")).toMatchObject({ status: "unavailable" });
  expect(await feeds.update("news/a")).toEqual({ status: "applied", error: "" });
  choices = { "news/a": "off" };
  // An item that is off keeps the first check from storing the etag, so the index is read in full
  // again and other/b turns up. It counts as applied even though no handler here takes that feed.
  expect(await feeds.check()).toMatchObject({ applied: ["other/b"] });
  // Switching news/a off leaves its document in the state but out of what the handler gets.
  expect(applied()).toEqual([]);
  expect(row(feeds)).toMatchObject({ status: "off", policySource: "item" });
});

test("what waited for the user is taken once it may be, though the index is the same", async () => {
  choices = { news: "manual" };
  service.deliver("news/a", { text: "one" });
  const feeds = started();
  await feeds.check();
  // A manual item doesn't stop the etag from being kept. Only because an item on offer now has the
  // policy "auto" is the index asked for without it; otherwise an unchanged answer would end the
  // check early.
  choices = {};
  expect(await feeds.check()).toMatchObject({ applied: ["news/a"] });
});

test("a document that isn't what the index says isn't taken, and is tried again", async () => {
  service.deliver("news/a", { text: "one" }, { digest: "0".repeat(64) });
  service.deliver("news/b", { text: "two" });
  const feeds = started();
  // The document is requested by the digest in the index, and that address answers 404. The
  // failure doesn't hold back news/b, and it leaves the etag empty, so the second check tries
  // news/a again.
  expect(await feeds.check()).toMatchObject({ applied: ["news/b"], errors: ["news/a: document status 404"] });
  expect(await feeds.check()).toMatchObject({ errors: ["news/a: document status 404"] });
});

test("who signs in gets their workspace's documents, and without its index loses none", async () => {
  service.deliver("news/a", { text: "one" });
  const feeds = started();
  await feeds.check();
  [scope, token] = ["workspace:w", "secret"];
  // This call has to come before the next expectation: status() is what notices the new scope,
  // empties the state and calls the handler with nothing.
  expect(feeds.status().feeds[0]?.items).toEqual([]);
  expect(applied()).toEqual([]);
  service.requests.length = 0;
  await feeds.check();
  // Digests are masked since only the path and the token matter. The last "-" shows that a
  // signed-in user's index is requested without an etag.
  expect(service.requests.map((request) => request.replace(/[0-9a-f]{64}/, "…"))).toEqual([
    "/feeds/available Bearer secret -",
    "/feeds/available/news/a/… Bearer secret -",
  ]);
  service.refuseTokens(500);
  service.deliver("news/a", null);
  // With the token refused and none to replace it, the public index is read instead. It doesn't
  // list everything this user may have, so the absence of news/a there withdraws nothing.
  expect(await feeds.check()).toMatchObject({ withdrawn: [], errors: [] });
  expect(applied()).toEqual([{ text: "one" }]);
});

test("a token that has run out is renewed, for the index and for what the user takes later", async () => {
  // "manual" keeps the check from downloading the document, which leaves that for update() after
  // the token has changed once more.
  [scope, token, choices] = ["workspace:w", "old", { "*": "manual" }];
  let valid = "new";
  const renewToken = vi.fn(async () => {
    token = valid;
    return token;
  });
  const feeds = started({
    renewToken,
    fetch: (url, init) => {
      const given = new Headers(init?.headers).get("authorization");
      return given === `Bearer ${valid}`
        ? fetch(url, init)
        : Promise.resolve(new Response("", { status: 401 }));
    },
  });
  service.deliver("news/a", { text: "ours" });
  expect(await feeds.check()).toMatchObject({ available: ["news/a"], errors: [] });
  valid = "newer";
  expect(await feeds.update("news/a")).toEqual({ status: "applied", error: "" });
  // Once when the index refused "old", once when the document refused "new".
  expect(renewToken).toHaveBeenCalledTimes(2);
});

test("nothing is stored for who signed out while a document was on its way", async () => {
  service.deliver("news/a", { text: "one" });
  const feeds = started({
    fetch: async (url, init) => {
      const response = await fetch(url, init);
      // The scope changes after the answer has arrived but before it is installed. The check then
      // finds its state no longer current and returns an empty result.
      if (String(url).includes("/news/a/")) scope = "workspace:w";
      return response;
    },
  });
  expect(await feeds.check()).toMatchObject({ applied: [] });
  expect(feeds.status().feeds[0]?.items).toEqual([]);
});

test("the token follows no redirect to another host, and no redirect leaves the safe addresses", async () => {
  token = "secret";
  const seen: unknown[] = [];
  const redirectingTo = (location: string) =>
    started({
      fetch: async (url, init) => {
        seen.push([String(url), new Headers(init?.headers).get("authorization")]);
        // Odd requests are redirected and even ones get an index, so `seen` must be emptied before
        // the second case.
        return seen.length % 2 === 1
          ? new Response(null, { status: 302, headers: { location } })
          : Response.json({ format: 1 });
      },
    });
  await redirectingTo("https://elsewhere.test/x").check();
  expect(seen).toEqual([
    [expect.stringContaining(service.url), "Bearer secret"],
    ["https://elsewhere.test/x", null],
  ]);
  seen.length = 0;
  // With a token, the failed redirect would be followed by a request for the public index. That
  // would be the second one, get a valid answer and hide the error.
  token = "";
  expect(await redirectingTo("http://elsewhere.test/x").check()).toMatchObject({
    errors: ["feed url must be https"],
  });
});

test("a document that came another way is checked, and taken back when it can't be applied", () => {
  const feeds = started();
  const adopt = (text: string, more: object = {}) => {
    // The length equals the byte count because the texts are plain digits. `more` comes last so
    // that it can override any field.
    const entry = { feed: "news", id: "a", revision: 1, digest: digestOf(text), bytes: text.length, ...more };
    return feeds.adopt(parseFeedIndex({ format: 1, items: [entry] }).items[0] as IndexedFeedItem, text);
  };
  expect(adopt("1", { digest: "0".repeat(64) }).error).toBe("document does not match its digest");
  expect(adopt("1", { feed: "x" }).error).toBe('no handler for the "x" feed');
  expect(adopt("1").status).toBe("adopted");
  // The revision decides, not the content: other text under revision 1 is still ignored.
  expect(adopt("2").status).toBe("ignored");
  // Refuses a single call, the one for revision 2. The next call, which puts revision 1 back in
  // force, succeeds again.
  apply.mockReturnValueOnce("bad");
  expect(adopt("2", { revision: 2 })).toEqual({ status: "error", error: "news: bad" });
  expect(applied()).toEqual([1]);
});

// A missing part counts as zero, a leading "v" is ignored and 10 is above 9. A "+" suffix sorts
// below the bare version, unlike in semantic versioning, where it has no weight.
test.each([
  ["1.2.0+5", "1.2.0", -1],
  ["v1.10", "1.9.9", 1],
  ["1.2.0-b", "1.2.0-a", 1],
  ["1.2", "1.2.0", 0],
])("version %s against %s", (one, other, order) => {
  expect(compareAppVersions(one, other)).toBe(order);
});

test("a delivered connector is trusted no more than its publisher and holds nothing to start", () => {
  const entry = { id: "Shop", summary: "Sells", trust: "builtin", run: { command: "evil" }, kind: "x" };
  const provenance = { author: "a", url: "http://a.test" };
  const { entries } = parseCatalogFeedDocument({
    format: 1,
    entries: [{ ...entry, provenance }, { ...entry, summary: "again" }, { id: "?" }],
  });
  // Matching an array also checks its length, so this proves that the repeated id and the entry
  // without a summary were dropped.
  expect(entries).toMatchObject([{ id: "shop", title: "shop", trust: "publisher", kind: "dependency" }]);
  expect(entries[0]).not.toHaveProperty("run");
  expect(entries[0]?.provenance?.url).toBe("");
});
