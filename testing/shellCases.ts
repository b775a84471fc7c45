/** What every host of the desktop must do alike. Run against each of them, so that they can't drift apart. */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { crossesOnce } from "../common/pages/wire.ts";
import type { DesktopShell, ShellWindow } from "../main/platform/desktopShell.ts";

/** A running host and a hand in the pages of its windows. */
export interface ShellUnderTest {
  shell: DesktopShell;
  /** Runs an expression in a window's page, where `mivo` is the page API. */
  inPage(window: ShellWindow, expression: string): Promise<unknown>;
  end(): Promise<void>;
}

/**
 * Registers the cases for one host. `start` runs before each test and `end` after it, so handlers,
 * windows and listeners never carry over. `hasRealPages` adds the case that needs a browser's
 * permissions.
 */
export function runShellCases(
  name: string,
  start: () => Promise<ShellUnderTest>,
  { hasRealPages = false } = {},
): void {
  describe(`${name}: what every host does`, () => {
    let host: ShellUnderTest;
    beforeEach(async () => {
      host = await start();
    });
    afterEach(() => host.end());

    // Opens a window with the bridge and waits for its page, since requests and events need a
    // loaded page.
    async function openChat(): Promise<ShellWindow> {
      const window = host.shell.windows.create({ width: 700, height: 500, bridge: true });
      await window.loadPage("chat");
      return window;
    }

    test("a page's request reaches its handler with sender, order and bytes, and a failure crosses as its message", async () => {
      const { shell, inPage } = host;
      const calls: unknown[] = [];
      shell.channels.handle("mivo:speak-chunk", async (sender, ...args) => {
        // `window` is declared further down; that works because this handler first runs when the
        // page asks, after the window exists.
        calls.push([shell.windows.ofSender(sender) === window, args]);
        return { bytes: Uint8Array.of(1, 2, 255) };
      });
      shell.channels.handle("mivo:load-session", () => {
        throw new Error("No such session.");
      });
      shell.channels.listen("mivo:dictation-audio", (_, chunk) => calls.push(chunk));
      // A channel takes one handler. The second is refused at once and the first stays, as the
      // message "No such session." shows below.
      expect(() => shell.channels.handle("mivo:load-session", () => null)).toThrow();
      const window = await openChat();

      // The page tells first and asks second, and `calls` must hold them in that order. The bytes
      // are joined to text in the page, so the result itself is a plain string.
      const bytes = await inPage(
        window,
        `mivo.dictationAudio(Uint8Array.of(7)), mivo.speakChunk({ a: [undefined, null] }).then((r) => [...r.bytes].join())`,
      );
      expect(bytes).toBe("1,2,255");
      // The `undefined` inside the array must arrive as `undefined`; plain JSON would have turned
      // it into null.
      expect(calls).toEqual([Uint8Array.of(7), [true, [{ a: [undefined, null] }]]]);
      // `allSettled` collects both failures: one from a handler that throws, one from a channel
      // without a handler.
      const failures = `Promise.allSettled([mivo.loadSession("x"), mivo.trending()]).then((all) => all.map((one) => one.reason?.message).join("|"))`;
      expect(await inPage(window, failures)).toBe("No such session.|Nothing answers mivo:trending yet.");
    });

    test("an answer that can't be carried fails alone", async () => {
      const { shell, inPage } = host;
      // The handler succeeds, but its BigInt can't be carried. Only this request may fail; the one
      // made beside it still gets "fine".
      shell.channels.handle("mivo:trending", () => 1n);
      shell.channels.handle("mivo:get-settings", () => "fine");
      const window = await openChat();
      const both = `Promise.all([mivo.trending().catch(() => "failed"), mivo.getSettings()]).then((all) => all.join())`;
      expect(await inPage(window, both)).toBe("failed,fine");
      // For an event there is no request to reject, so the sender itself gets the error. The
      // request after it shows that the connection still works.
      expect(() => window.send("mivo:jobs", 1n)).toThrow();
      expect(await inPage(window, `mivo.getSettings()`)).toBe("fine");
    });

    test("events arrive in order, long ones too, until their registration is ended", async () => {
      const { inPage } = host;
      const window = await openChat();
      // The page notes a text by its length and a number as itself. The closing 0 keeps the
      // expression from yielding the function that `onJobs` returned.
      await inPage(
        window,
        `(globalThis.heard = [], globalThis.end = mivo.onJobs((j) => heard.push(j.length ?? j)), 0)`,
      );
      const long = { at: 25, length: 300_000 };
      // Message 25 is a text of 300,000 characters among small numbers. A host that carried long
      // payloads by a slower way would deliver it out of its place.
      for (let i = 0; i < 50; i++) window.send("mivo:jobs", i === long.at ? "x".repeat(long.length) : i);
      // Events may still be under way when `send` returns, so the page looks every 5 ms until all
      // 50 are there.
      const heard = `new Promise((done) => { const look = () => heard.length >= 50 ? done(heard.join()) : setTimeout(look, 5); look(); })`;
      // The expected text runs 0,1,…,24,300000,26,…,49.
      expect(await inPage(window, heard)).toBe(
        Array.from({ length: 50 }, (_, i) => (i === long.at ? long.length : i)).join(),
      );
      // Ending twice must do no harm, and what is sent afterwards must not be heard: the count
      // stays at 50.
      await inPage(window, `(end(), end(), 0)`);
      window.send("mivo:jobs", "late");
      expect(await inPage(window, `heard.length`)).toBe(50);
    });

    test("what crosses once arrives again in a page that loads anew", async () => {
      const { shell, inPage } = host;
      // The handler gives the same object each time. The page must get its title on the first
      // request, on a repeated one, and after a new load has emptied the page's memory.
      const row = crossesOnce({ title: "A chat" });
      shell.channels.handle("mivo:list-sessions", () => [row]);
      const window = await openChat();
      const title = `mivo.listSessions().then(([row]) => row.title)`;
      expect([await inPage(window, title), await inPage(window, title)]).toEqual(["A chat", "A chat"]);
      await window.loadPage("chat");
      expect(await inPage(window, title)).toBe("A chat");
    });

    test("a window closes once, with its bounds readable, and the program goes on, whichever listener fails", async () => {
      const { shell } = host;
      const happened: string[] = [];
      // Keeps the expected complaints out of the test's output and counts them.
      const complaints = vi.spyOn(console, "error").mockImplementation(() => {});
      const fail = () => {
        throw new Error("a listener's own fault");
      };
      // The failing listener is registered first, here and for "closing", so the later ones run
      // only if the host catches each listener's error by itself.
      shell.app.on("allWindowsClosed", fail);
      shell.app.on("allWindowsClosed", () => happened.push("all closed"));
      const window = await openChat();
      window.setBounds({ x: 30, y: 40, width: 720, height: 520 });
      window.on("closing", fail);
      window.on("closing", () => happened.push(`closing ${JSON.stringify(window.bounds)}`));
      window.on("closed", () => happened.push(`closed ${window.destroyed}`));
      expect(shell.windows.all()).toEqual([window]);
      window.close();
      window.close();
      // Checked without waiting: the events must have fired inside `close()`, and the second call
      // must add none.
      expect(happened).toEqual([
        `closing ${JSON.stringify({ x: 30, y: 40, width: 720, height: 520 })}`,
        "closed true",
        "all closed",
      ]);
      expect(shell.windows.all()).toEqual([]);
      // Two complaints are due, one for "closing" and one for "allWindowsClosed". They may come
      // later than the events, hence the wait.
      await vi.waitFor(() => expect(complaints).toHaveBeenCalledTimes(2));
      complaints.mockRestore();
      // On a closed window a load is rejected, while `show` and `send` quietly do nothing. A new
      // window must still open afterwards.
      await expect(window.loadPage("chat")).rejects.toThrow("closed");
      window.show();
      window.send("mivo:jobs", 1);
      const next = await openChat();
      expect(next.pageLoading).toBe(false);
    });

    test("a hidden window loads its page before it is shown, and takes no foreign page with the bridge", async () => {
      const { shell, inPage } = host;
      const window = shell.windows.create({ width: 460, height: 116, visible: false, bridge: true });
      const happened: string[] = [];
      for (const event of ["readyToShow", "pageLoaded"] as const)
        window.on(event, () => happened.push(event));
      await window.loadPage("chat");
      expect([window.visible, window.focused]).toEqual([false, false]);
      expect(await inPage(window, `typeof mivo`)).toBe("object");
      window.show();
      expect(window.visible).toBe(true);
      // A refused address must not count as a load: "pageLoaded" appears below only for the two
      // `loadPage` calls.
      await expect(window.loadUrl("https://example.org/")).rejects.toThrow("own pages");
      await window.loadPage("chat");
      // Sorted, because hosts may differ in which of the two events comes first. "readyToShow"
      // comes once although the page loaded twice.
      expect(happened.sort()).toEqual(["pageLoaded", "pageLoaded", "readyToShow"]);
    });

    test("a maximised window keeps its normal bounds, and becomes a normal one where it is put", async () => {
      const window = await openChat();
      window.setBounds({ x: 30, y: 40, width: 720, height: 520 });
      const happened: string[] = [];
      // Listening starts after the first `setBounds`, so its own "resized" isn't among the events
      // checked below.
      for (const event of ["maximized", "restored", "resized"] as const)
        window.on(event, () => happened.push(event));
      window.maximize();
      expect(window.maximized).toBe(true);
      expect(window.bounds).toEqual({ x: 30, y: 40, width: 720, height: 520 });
      // Only the width is given. The rest comes from the normal bounds, so 720 by 520 at 30, 40
      // becomes 640 by 520 at the same place, and "restored" precedes "resized".
      window.setBounds({ width: 640 });
      expect(happened).toEqual(["maximized", "restored", "resized"]);
      expect(window.maximized).toBe(false);
      expect(window.bounds).toEqual({ x: 30, y: 40, width: 640, height: 520 });
    });

    test("shortcuts that can't be had are answered, not thrown", async () => {
      const { shortcuts } = host.shell;
      // Each of these must resolve to false; a rejection would fail the test.
      for (const malformed of ["++", "Shift+A", "Alt+Banana", ""]) {
        expect(await shortcuts.register(malformed, () => {})).toBe(false);
      }
      // Where there are shortcuts, one chord has one action, however it is written.
      const isHad = await shortcuts.register("Alt+Shift+F9", () => {});
      // Case, order and "option" for "Alt" make no difference, so this is the chord registered
      // above.
      expect(await shortcuts.register("shift+option+f9", () => {})).toBe(false);
      shortcuts.unregisterAll();
      // After `unregisterAll` the chord is free again, so the answer equals the first one: true
      // where the host has shortcuts, false where it has none.
      expect(await shortcuts.register("Alt+Shift+F9", () => {})).toBe(isHad);
      shortcuts.unregisterAll();
    });

    test("the program can run Node scripts and knows its own windows by name", async () => {
      const { app } = host.shell;
      const { stdout } = await promisify(execFile)(app.scriptRuntime, ["-p", "process.versions.node"]);
      expect(stdout.trim()).toMatch(/^\d+\./);
      expect(app.windowNames).toContain(app.name);
    });

    test.runIf(hasRealPages)("its own pages may listen, read and tell, and no others", async () => {
      const permissions = `Promise.all(["microphone", "clipboard-read", "notifications"].map((name) =>
        navigator.permissions.query({ name }))).then((all) => all.map(({ state }) => state === "granted").join())`;
      const window = await openChat();
      expect(await host.inPage(window, permissions)).toBe("true,true,true");

      // Made without the bridge, because a window with it refuses foreign addresses.
      const foreign = host.shell.windows.create({ width: 400, height: 300 });
      await foreign.loadUrl("data:text/html,foreign");
      expect(await host.inPage(foreign, permissions)).toBe("false,false,false");
    });

    test("whoever looks for an update hears what came of it", async () => {
      const { updater } = host.shell;
      const outcome = await new Promise((resolve) => {
        for (const event of ["downloaded", "upToDate", "error"] as const)
          updater.on(event, (value?: unknown) => resolve(value));
        // A host may throw at once or report through an event; either settles the promise, and the
        // first outcome counts.
        try {
          updater.setFeed("http://127.0.0.1:1/");
          updater.check();
        } catch (error) {
          resolve(error);
        }
      });
      // An event without a value leaves `undefined`, which passes. Whatever else arrives must be
      // an `Error`.
      if (outcome !== undefined) expect(outcome).toBeInstanceOf(Error);
    });

    test("quitting tells the program first, closes the windows and opens no more", async () => {
      const { shell } = host;
      const happened: string[] = [];
      // "allWindowsClosed" is listened for only to show that it stays out: windows closed by
      // quitting don't fire it. The second `quit()` must add nothing either.
      for (const event of ["beforeQuit", "willQuit", "allWindowsClosed"] as const) {
        shell.app.on(event, () => happened.push(event));
      }
      const window = await openChat();
      window.on("closing", () => happened.push("closing"));
      shell.app.quit();
      shell.app.quit();
      expect(happened).toEqual(["beforeQuit", "closing", "willQuit"]);
      // After quitting, `create` doesn't throw but hands back a window that is already destroyed.
      expect(shell.windows.create({ width: 1, height: 1 }).destroyed).toBe(true);
    });
  });
}
