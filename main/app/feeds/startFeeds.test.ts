import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { type FeedsService, startFeedsService } from "../../../testing/services/feedsService.ts";

const running = programForTests();
let service: FeedsService;
beforeEach(async () => {
  service = await startFeedsService();
});
afterEach(() => service.end());

test("delivered rules and connectors are used at once and after a restart, and replacing them is told once", async () => {
  const guidance = (note: string) => ({ format: 1, revision: 1, guidance: [{ tool: "grep", note }] });
  const entries = [{ id: "shop", title: "Shop", summary: "Sells things", trust: "publisher" }];
  service.deliver("intelligence/tools", guidance("Ask twice."));
  service.deliver("connectors/shops", { format: 1, entries });
  const env = { MORVANE_MIVO_FEEDS_URL: service.url };
  let page = await running.start(env);
  const noteOf = async () => (await page.listTools()).find(({ name }) => name === "grep")?.description;
  await vi.waitFor(async () => expect(await noteOf()).toContain("Ask twice."), { timeout: 10_000 });
  expect((await page.listConnectors()).find(({ id }) => id === "shop")).toMatchObject({ title: "Shop" });
  const notices = async () =>
    (await page.notificationsFeed()).notifications.filter(({ kind }) => kind.startsWith("FEED_"));
  expect(await notices()).toEqual([]);

  running.shell.app.quit();
  service.deliver("intelligence/tools", guidance("Ask thrice."), { title: "Tools", version: "2" });
  page = await running.start(env);
  await vi.waitFor(async () => expect(await noteOf()).toContain("Ask thrice."), { timeout: 10_000 });
  await page.checkFeeds();
  expect(await notices()).toMatchObject([{ kind: "FEED_ITEM_APPLIED", title: "Tools updated to v2" }]);

  service.deliver("models/served", { format: 1, entries: [] });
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
  const offered = next(page.onRoutineCatalogChanged);
  await page.checkFeeds();
  expect(await offered).toMatchObject({ catalog: [{ id: "ours", steps: 1, derived: { tier: "safe" } }] });
  expect((await page.listRoutines()).routines).toEqual([]);
  expect(await page.installCatalogRoutine("ours")).toMatchObject({
    ok: true,
    routines: [{ id: "look", graduated: false, cleanRuns: 0 }],
    catalog: [],
  });
});

test("a model that is delivered while the program runs is asked at its own address", async () => {
  const page = await running.start({ MORVANE_MIVO_FEEDS_URL: service.url });
  service.deliver("models/served", { format: 1, entries: [{ id: "night-owl" }] });
  await page.checkFeeds();
  await page.setSessionModel("", "night-owl");
  await page.startChat("hello");
  const asked = () => running.service.requests.filter(({ path }) => path.endsWith("/chat/completions"));
  await vi.waitFor(() => expect(asked().map(({ path }) => path)).toEqual(["/night-owl/v1/chat/completions"]));
});

test("who signs out loses at once what their workspace was delivered, and gets what everybody does", async () => {
  const account = { onboarded: true, managementToken: "secret", workspaceId: "ours" };
  writeFileSync(join(running.folder, "data/settings.json"), JSON.stringify(account));
  const entry = (id: string) => ({ id, title: id, summary: "Sells things", trust: "publisher" });
  service.deliver("connectors/ours", { format: 1, entries: [entry("inner-shop")] });
  const page = await running.start({ MORVANE_MIVO_FEEDS_URL: service.url });
  const shops = async () => {
    const ids = (await page.listConnectors()).map(({ id }) => id);
    return ids.filter((id) => id.endsWith("shop"));
  };
  await vi.waitFor(async () => expect(await shops()).toEqual(["inner-shop"]), { timeout: 10_000 });
  service.deliver("connectors/ours", null);
  service.deliver("connectors/all", { format: 1, entries: [entry("shop")] });
  await page.logout();
  await vi.waitFor(async () => expect(await shops()).toEqual(["shop"]), { timeout: 10_000 });
  expect(service.requests.at(-1)).toContain(" - ");
});
