/*
 * Runs the tools view against a fake main process whose answers each test sets and whose calls it
 * reads back through `called`. What counts is what gets sent and what the store holds afterwards:
 * busy marks, errors, connectors and the open page. The second argument of `createToolsView` is
 * the question put to the user before a removal.
 */
import { expect, test, vi } from "vitest";
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import { fakeMain } from "../../../../../testing/fakeMain.ts";
import { createToolsView } from "./toolsView.ts";

/**
 * The cast leaves just the id and the sign-in status, which decides whether `signInOrOut` connects
 * or disconnects.
 */
const connector = (id: string, status: string) => ({ id, auth: { status } }) as ConnectorListEntry;

test("a tool is added, switched and taken away by what changes alone", async () => {
  // Answers no at first, so the first removal must save nothing.
  const ask = vi.fn(async () => false);
  const { api, called } = fakeMain({ listTools: () => [], saveSettings: () => ({}) });
  const view = createToolsView(api, ask);
  await view.installStarterTool("disk_free");
  // Not in the starter catalog, so no save is expected for it.
  await view.installStarterTool("rm_rf");
  await view.switchTool("disk_free", false);
  await view.remove("disk_free");
  ask.mockResolvedValue(true);
  await view.remove("disk_free");
  // Three saves from five calls, each with its own change and not the whole settings.
  expect(called("saveSettings")).toEqual([
    [{ userTools: { added: [expect.objectContaining({ name: "disk_free", command: "df -h" })] } }],
    [{ userTools: { enabled: { disk_free: false } } }],
    [{ userTools: { removed: ["disk_free"] } }],
  ]);
  expect(view.store.get()).toMatchObject({ busyTools: [], error: "" });
});

test("a change that isn't stored is told", async () => {
  const { api } = fakeMain({ saveSettings: () => Promise.reject(new Error("disk full")) });
  const view = createToolsView(api, async () => true);
  await view.switchTool("x", true);
  // The busy mark has to go after a failure too, or the tool would stay locked.
  expect(view.store.get()).toMatchObject({
    busyTools: [],
    error: expect.stringContaining("couldn't be saved"),
  });
});

test("two connectors are busy each for itself, and one that fails shows its state", async () => {
  // Holds the pending answers, so that the test decides when connecting ends.
  const ends: ((rows: ConnectorListEntry[]) => void)[] = [];
  const { api, called } = fakeMain({
    connectConnector: () => new Promise((resolve) => ends.push(resolve)),
    disconnectConnector: () => Promise.reject(new Error("no")),
    listConnectors: () => [connector("b", "error")],
  });
  const view = createToolsView(api, async () => true);
  // Not awaited, so that both are under way at once.
  const first = view.signInOrOut(connector("a", "disconnected"));
  const second = view.signInOrOut(connector("b", "connected"));
  expect(view.store.get().busyConnectors).toEqual(["a", "b"]);
  await second;
  // "b" failed, so its state comes from `listConnectors`, while "a" is still busy.
  expect(view.store.get()).toMatchObject({ busyConnectors: ["a"], connectors: [{ id: "b" }] });
  ends[0]?.([connector("a", "connected")]);
  await first;
  expect(view.store.get()).toMatchObject({ busyConnectors: [], connectors: [{ id: "a" }] });
  expect(called("connectConnector")).toEqual([["a"]]);
});

test("the page of a tool that isn't installed leads to the search", async () => {
  const { api } = fakeMain({ listTools: () => [{ name: "grep" }], listConnectors: () => [] });
  const view = createToolsView(api, async () => true);
  view.open({ kind: "tool", id: "disk_free" });
  view.start();
  // The tool was opened before the list was there; once loaded, its name moves into the search.
  await vi.waitFor(() => expect(view.store.get()).toMatchObject({ detail: null, query: "disk_free" }));
  view.open({ kind: "tool", id: "grep" });
  // Now that the list is known, an installed tool opens at once.
  expect(view.store.get().detail).toEqual({ kind: "tool", id: "grep" });
});
