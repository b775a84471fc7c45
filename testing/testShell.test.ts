/*
 * Runs the shared host cases against the in-memory shell, then checks what only that shell offers
 * to tests. For the shared cases a small evaluator plays the page: expressions see `mivo` and a
 * set of globals that lasts as long as the host. The other tests press menu items, fire events and
 * send to a page that is still loading.
 */
import { expect, test } from "vitest";
import { runShellCases } from "./shellCases.ts";
import { createTestShell } from "./testShell.ts";

runShellCases("test shell", async () => {
  const shell = createTestShell();
  // Without "ready", quitting would fire neither "beforeQuit" nor "willQuit".
  shell.fire("ready");
  const globals: Record<string, unknown> = {};
  return {
    shell,
    // A page's own globals are kept apart from the test's.
    inPage(window, expression) {
      // Only `mivo` and names the page has set are claimed; others, such as `Promise`, fall
      // through to the real globals.
      const scope = new Proxy(globals, {
        has: (_, name) => name === "mivo" || name in globals,
        get: (_, name) => (name === "mivo" ? shell.page(window) : globals[name as string]),
      });
      // A module is strict and forbids `with`, but a body given to `new Function` isn't.
      const run = new Function("scope", "globalThis", `with (scope) { return (${expression}); }`);
      return Promise.resolve(run(scope, globals));
    },
    end: async () => {},
  };
});

test("a test plays the user and the desktop", async () => {
  const shell = createTestShell();
  const happened: unknown[] = [];
  const item = (label: string, enabled = true) => ({ label, enabled, run: () => happened.push(label) });
  const chat = shell.windows.create({ width: 700, height: 500, bridge: true });
  chat.on("blurred", () => happened.push("chat left"));
  // The new window takes the focus, which puts "chat left" first in `happened`.
  const mini = shell.windows.create({ width: 400, height: 100 });
  expect(shell.windows.focusedWindow()).toBe(mini);
  expect(() => shell.page(mini)).toThrow("no bridge");

  shell.menus.popUp(chat, [item("Rename"), item("Delete", false)]);
  expect(() => shell.press("Delete")).toThrow();
  shell.press("Rename");
  // The first press closed the pop-up, so its items are gone.
  expect(() => shell.press("Rename")).toThrow();

  shell.power.on("screenLocked", () => happened.push("locked"));
  shell.fire("screenLocked");
  expect(happened).toEqual(["chat left", "Rename", "locked"]);
});

test("a window's page hears nothing before it has loaded", async () => {
  const shell = createTestShell();
  const window = shell.windows.create({ width: 700, height: 500, bridge: true });
  const loaded = window.loadPage("chat");
  // The load is still under way here, so this message is dropped, not queued.
  window.send("mivo:new-chat");
  await loaded;
  window.send("mivo:jobs", 1);
  expect(shell.windowOf("chat")?.sent).toEqual([{ channel: "mivo:jobs", payload: 1 }]);
});
