/*
 * Runs the whole program against a local feeds service and checks what delivered documents change
 * for the user. Each test delivers documents, lets the program check, either on its own at the
 * start or through checkFeeds, and then looks at tools, connectors, routines, models or notices
 * through the page. The service is started anew for each test, and its address reaches the program
 * through the environment. Where the program works in the background, the tests poll with waitFor
 * or listen for an event.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { startConsoleService } from "../../../testing/services/consoleService.ts";
import { type FeedsService, startFeedsService } from "../../../testing/services/feedsService.ts";

const running = programForTests();
let service: FeedsService;
beforeEach(async () => {
  service = await startFeedsService();
});
afterEach(() => service.end());

test("delivered rules and connectors are used at once, after a restart and while the user lets them, and replacing them is told once", async () => {
  const guidance = (note: string) => ({ format: 1, revision: 1, guidance: [{ tool: "grep", note }] });
  const entries = [{ id: "shop", title: "Shop", summary: "Sells things", trust: "publisher" }];
  service.deliver("intelligence/tools", guidance("Ask twice."));
  service.deliver("connectors/shops", { format: 1, entries });
  const env = { MORVANE_MIVO_FEEDS_URL: service.url };
  let page = await running.start(env);
  const noteOf = async () => (await page.listTools()).find(({ name }) => name === "grep")?.description;
  // The first check runs on its own after the start, so the note can only be waited for.
  await vi.waitFor(async () => expect(await noteOf()).toContain("Ask twice."));
  expect((await page.listConnectors()).find(({ id }) => id === "shop")).toMatchObject({ title: "Shop" });
  const notices = async () =>
    (await page.notificationsFeed()).notifications.filter(({ kind }) => kind.startsWith("FEED_"));
  // A first delivery replaces nothing, so it raises no notice.
  expect(await notices()).toEqual([]);

  // The new document is delivered between the two runs, so the second start has to find it by
  // itself. The notice below appears only if the version of the first run was remembered.
  running.shell.app.quit();
  service.deliver("intelligence/tools", guidance("Ask thrice."), { title: "Tools", version: "2" });
  page = await running.start(env);
  await vi.waitFor(async () => expect(await noteOf()).toContain("Ask thrice."));
  // Another check finds the same revision again, and the list must still hold exactly one notice.
  await page.checkFeeds();
  expect(await notices()).toMatchObject([{ kind: "FEED_ITEM_APPLIED", title: "Tools updated to v2" }]);

  await page.saveSettings({ feedUpdates: { intelligence: "off" } });
  // Read without waiting: the choice has to be in force by the time saveSettings returns.
  expect(await noteOf()).not.toContain("Ask thrice.");
  await page.saveSettings({ feedUpdates: { intelligence: "inherit" } });
  // The rule comes back with no new delivery and no check in between, so switching it off mustn't
  // have discarded it.
  expect(await noteOf()).toContain("Ask thrice.");

  service.deliver("models/served", { format: 1, entries: [] });
  // With "manual", the check leaves the document as an offer, and it is installed only by
  // updateFeedItem below.
  await page.saveSettings({ feedUpdates: { models: "manual" } });
  const { feeds } = await page.checkFeeds();
  expect(feeds.map(({ feed }) => feed)).toEqual(["intelligence", "connectors", "routines", "models"]);
  expect(await page.updateFeedItem("models/served")).toMatchObject({
    status: "applied",
    state: { feeds: [{}, {}, {}, { items: [{ status: "installed" }] }] },
  });
});

test("a routine that others publish is offered, and installed only when the user takes it", async () => {
  const page = await running.start({ MORVANE_MIVO_FEEDS_URL: service.url });
  const routine = { name: "look", steps: [{ tool: "list_dir" }], graduated: true, cleanRuns: 9 };
  service.deliver("routines/team", { format: 1, routines: [{ id: "ours", routine }] });
  // Listening starts before the check, since the event could otherwise pass unseen.
  const offered = next(page.onRoutineCatalogChanged);
  await page.checkFeeds();
  expect(await offered).toMatchObject({ catalog: [{ id: "ours", steps: 1, derived: { tier: "safe" } }] });
  expect((await page.listRoutines()).routines).toEqual([]);
  // The publisher claims a graduated routine with 9 clean runs, but the installed one starts at
  // false and 0, so it has to earn both here. It is listed under its name, "look", and leaves the
  // catalog.
  expect(await page.installCatalogRoutine("ours")).toMatchObject({
    ok: true,
    routines: [{ id: "look", graduated: false, cleanRuns: 0 }],
    catalog: [],
  });
});

test("a model that is delivered while the program runs is asked at its own address", async () => {
  const page = await running.start({ MORVANE_MIVO_FEEDS_URL: service.url });
  // Delivered after the start, so the model can't be known from the beginning and has to come from
  // the check.
  service.deliver("models/served", { format: 1, entries: [{ id: "night-owl" }] });
  await page.checkFeeds();
  await page.setSessionModel("", "night-owl");
  await page.startChat("hello");
  const asked = () => running.service.requests.filter(({ path }) => path.endsWith("/chat/completions"));
  // The id of the model is part of the path, and the exact list also shows that no other model was
  // asked.
  await vi.waitFor(() => expect(asked().map(({ path }) => path)).toEqual(["/night-owl/v1/chat/completions"]));
});

// Both ways out must end the same: one by the user's own action, the other because the console
// refuses the tokens.
test.each<[who: string, signOut: (page: PageApi) => Promise<unknown>]>([
  ["who signs out", (page) => page.logout()],
  [
    "whose sign-in has run out",
    (page) =>
      // A renewal that the start of the program began may still succeed.
      vi.waitFor(async () => {
        await page.getCredit();
        expect((await page.getSettings()).account).toBeNull();
      }),
  ],
])("%s loses what their workspace was delivered, and gets what everybody does", async (_, signOut) => {
  const console = await startConsoleService();
  onTestFinished(console.close);
  const tokens = { managementToken: "mvm_1", managementRefreshToken: "mvr_1" };
  const settings = { onboarded: true, ...tokens, workspaceId: "ours", account: { name: "Ada" } };
  // Written before the start, so the program comes up already signed in to the workspace "ours".
  writeFileSync(join(running.folder, "data/settings.json"), JSON.stringify(settings));
  const entry = (id: string) => ({ id, title: id, summary: "Sells things", trust: "publisher" });
  service.deliver("connectors/ours", { format: 1, entries: [entry("inner-shop")] });
  const page = await running.start({
    MORVANE_MIVO_FEEDS_URL: service.url,
    MORVANE_CONSOLE_URL: console.url,
  });
  const shops = async () => {
    const ids = (await page.listConnectors()).map(({ id }) => id);
    // Keeps just the two connectors of this test, "shop" and "inner-shop", whatever else is
    // listed.
    return ids.filter((id) => id.endsWith("shop"));
  };
  await vi.waitFor(async () => expect(await shops()).toEqual(["inner-shop"]));
  service.deliver("connectors/ours", null);
  service.deliver("connectors/all", { format: 1, entries: [entry("shop")] });
  // With both the request and the renewal refused, the sign-in can't be saved, which the second
  // case depends on.
  console.answers["/api/agent/context"] = { status: 401 };
  console.answers["/auth/agent/refresh"] = { status: 401 };
  await signOut(page);
  // No check is asked for here: the change of account has to start one by itself.
  await vi.waitFor(async () => expect(await shops()).toEqual(["shop"]));
  expect(service.requests.at(-1)).toContain(" - ");
});
