/*
 * Checks which windows an event reaches and when, using real page windows on a test shell.
 * `openWindows` gives a chat and a mini window that write what they hear into one shared list, so
 * both the receivers and their order can be compared. The second test sends an event before the
 * page has loaded.
 */
import { expect, test } from "vitest";
import type { WindowName } from "../../../common/pages/channels/pageOperation.ts";
import { createTestShell } from "../../../testing/testShell.ts";
import { createPageWindows } from "./pageWindows.ts";

/** A chat and a mini window, with what each has heard. */
async function openWindows() {
  const shell = createTestShell();
  const windows = createPageWindows(shell.windows);
  const heard: string[] = [];
  const open = async (name: WindowName) => {
    const window = shell.windows.create({ width: 400, height: 300, bridge: true });
    windows.add(name, window);
    await window.loadPage(name);
    const page = shell.page(window);
    for (const event of ["onBusy", "onJobs", "onNewChat", "onDictation", "onShowSettings"] as const) {
      page[event](() => heard.push(`${name} ${event}`));
    }
    return window;
  };
  // The chat is opened and added first, which is why it stands before the mini window in the
  // expected list.
  return { windows, heard, chat: await open("chat"), mini: await open("mini") };
}

test("an event reaches the windows of its channel, or those named with it", async () => {
  const { windows, heard, chat, mini } = await openWindows();
  const busy = { sessionId: null, busy: false, state: "idle", voice: false } as const;
  windows.tell("busy", busy);
  windows.tell("jobs", { running: [], jobs: [] });
  windows.tell("newChat");
  windows.tell("newChat", undefined, "mini");
  windows.tell("dictation", { type: "open", session: 1 }, mini);
  // `null` as the target means no window, unlike a target left out, which means all of the
  // channel's; so only one "onDictation" is expected.
  windows.tell("dictation", { type: "open", session: 1 }, null);
  chat.destroy();
  // With the chat destroyed, this second "busy" adds only "mini onBusy".
  windows.tell("busy", busy);
  await expect
    .poll(() => heard)
    .toEqual([
      "chat onBusy",
      "mini onBusy",
      "chat onJobs",
      "mini onJobs",
      "chat onNewChat",
      "mini onNewChat",
      "mini onDictation",
      "mini onBusy",
    ]);
  expect(windows.get("chat")).toBeNull();
});

test("what opens a screen waits for a page that still loads", async () => {
  const shell = createTestShell();
  const windows = createPageWindows(shell.windows);
  const window = shell.windows.create({ width: 400, height: 300, bridge: true });
  windows.add("chat", window);
  // Deliberately not awaited, so that the event is told while the page is still loading.
  const loaded = window.loadPage("chat");
  let heard = 0;
  shell.page(window).onShowSettings(() => heard++);
  windows.tell("showSettings");
  // Nothing may have arrived yet; after loading, exactly one event must, neither lost nor doubled.
  expect(heard).toBe(0);
  await loaded;
  await expect.poll(() => heard).toBe(1);
});
