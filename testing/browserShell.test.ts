/*
 * These tests run the browser host inside the test process with a real browser behind it and watch
 * it from two sides. The shell's own interface drives it, while a second connection to the same
 * browser, made with puppeteer, looks into the pages and presses keys. Both sides meet in one
 * temporary folder, which holds the profile, the port file and the instance lock. A test makes a
 * host, uses its windows and ends it in a `finally` block, since a browser left running would
 * outlive the test.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { KeyInput } from "puppeteer-core";
import { expect, test, vi } from "vitest";
import { type BrowserShellOptions, createBrowserShell } from "../main/platform/browser/browserShell.ts";
import type { ShellWindow } from "../main/platform/desktopShell.ts";
import { takeInstanceLock } from "../main/platform/process/instanceLock.ts";
import { browserForTests, connectToBrowser, pageNamed, removeFolder, until } from "./browserWindows.ts";
import { simpleSound } from "./services/speechService.ts";
import { runShellCases, type ShellUnderTest } from "./shellCases.ts";

/**
 * The windows load their pages from the build's output, so a change to a page shows here only
 * after a new build.
 */
const built = join(import.meta.dirname, "../out");

/** A host without a display, in this process, with the built pages. It is still to be started. */
function createHost(
  folder: string,
  executable = browserForTests(folder),
  options: Partial<BrowserShellOptions> = {},
) {
  // Both display variables are left out, so the host finds no desktop even when the tests run on
  // one.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...others } = process.env;
  // With the home folder in the test's folder, a download that got through would land there and
  // not with the user. The first test looks for exactly that.
  const env = { ...others, HOME: folder, MIVO_TEST_KEY: "key" };
  const opened: string[] = [];
  let exited = () => {};
  // The shell calls `exit` where a program would end its process. Here it only settles this
  // promise, so the test process lives on and can wait for the end.
  const ended = new Promise<void>((resolve) => {
    exited = resolve;
  });
  // Of the two names in `handedOver`, only MIVO_TEST_KEY is given a value here. The test of the
  // second copy relies on that. `options` comes last and so wins over the values before it.
  const shell = createBrowserShell({
    executable,
    built,
    name: "Mivo",
    id: "mivo-test",
    version: "0",
    env,
    handedOver: ["MIVO_TEST_KEY", "MIVO_TEST_UNSET"],
    log: () => {},
    // Addresses meant for the user's own browser are only written down, so a test can compare them
    // and nothing opens.
    openAddress: async (address) => void opened.push(address),
    exit: exited,
    ...options,
  });
  // This must come before the start, because the browser's profile and the lock are made below
  // this folder.
  shell.app.setFolder("userData", folder);
  return { shell, opened, ended };
}

/**
 * The default is worked out anew at each call, so each host gets a folder of its own. A test
 * passes one when something must lie in it before the start.
 */
async function startHost(folder = mkdtempSync(join(tmpdir(), "mivo-shell-"))) {
  const { shell, opened, ended } = createHost(folder);
  await shell.start();
  const browser = await connectToBrowser(folder);
  return {
    shell,
    folder,
    opened,
    page: (name: string) => pageNamed(browser, name),
    async inPage(window: ShellWindow, expression: string) {
      // The first window in the shell's list is taken to show the chat page. For another window, a
      // page with a `data:` address is looked for, and the result is undefined if there is none.
      const isOwn = shell.windows.all()[0] === window;
      const foreign = async () => (await browser.pages()).find((page) => page.url().startsWith("data:"));
      return (isOwn ? await pageNamed(browser, "chat") : await foreign())?.evaluate(expression);
    },
    async end() {
      // Disconnecting only drops the test's own connection and leaves the browser running. The
      // folder goes last, after the shell has reported its end, because the browser writes to it
      // until then.
      await browser.disconnect();
      shell.app.quit();
      await ended;
      await removeFolder(folder);
    },
  } satisfies ShellUnderTest & Record<string, unknown>;
}

runShellCases("browser host", startHost, { hasRealPages: true });

test("what isn't the program's own page gets no answer and stays out", async () => {
  const host = await startHost();
  const served: string[] = [];
  const cookies: unknown[] = [];
  const outside = createServer((request, response) => {
    served.push(request.url ?? "");
    cookies.push(request.headers.cookie);
    if (request.url === "/file") response.setHeader("Content-Disposition", "attachment; filename=unwanted");
    response.setHeader("Set-Cookie", "seen=1");
    // Whatever the path, the page is the same. Once loaded it moves on to /file, which is answered
    // as a download. Its empty icon keeps the browser from asking for a favicon, which would add
    // entries to the exact lists checked below.
    response.end(
      "<script>onload = () => setTimeout(() => { location.href = '/file' })</script><link rel=icon href=data:,>",
    );
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await new Promise((resolve) => outside.once("listening", resolve));
  const address = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`;
  try {
    let calls = 0;
    host.shell.channels.handle("mivo:ambient-suggestions", () => ++calls);
    const window = host.shell.windows.create({ width: 500, height: 400, bridge: true });
    await window.loadPage("chat");

    // Whatever the bridge needs for itself must not stay behind as a second global name that a
    // page could reach.
    expect(
      await host.inPage(
        window,
        `Object.getOwnPropertyNames(globalThis).filter((n) => /mivo/i.test(n)).join()`,
      ),
    ).toBe("mivo");
    // Three ways to leave the page follow. The path that isn't there is dropped, while the two
    // outside addresses go to `openAddress`. The comma makes each expression give a plain 0
    // instead of an address or a window.
    await host.inPage(window, `(location.href = "/nowhere", 0)`);
    await host.inPage(window, `(location.href = ${JSON.stringify(`${address}/away`)}, 0)`);
    await host.inPage(window, `(window.open(${JSON.stringify(`${address}/popup`)}), 0)`);
    // A frame of another origin has the same script injected, but nobody listens to it.
    const fromFrame = `new Promise((done) => {
      const frame = Object.assign(document.createElement("iframe"), { sandbox: "allow-scripts", srcdoc: "x" });
      frame.onload = () => done(frame.contentWindow.length);
      document.body.append(frame);
    })`;
    await host.inPage(window, fromFrame);
    expect(
      await host.inPage(window, `fetch(${JSON.stringify(address)}).then(() => "let in", () => "kept out")`),
    ).toBe("kept out");
    // The handler counts its calls, so a 1 shows that the page still has its bridge after the
    // attempts to leave it, and that no call came before this one.
    expect(await host.inPage(window, `mivo.ambientSuggestions()`)).toBe(1);
    // An empty list means that the request of `fetch` never left. If only the answer had been
    // withheld, the server would have noted a request.
    expect(served).toEqual([]);
    expect(host.opened).toEqual([`${address}/away`, `${address}/popup`]);

    // Pages of the web are shown without the bridge, only to take their picture.
    for (const page of ["/page", "/again"]) {
      const capture = host.shell.windows.create({ width: 640, height: 480, visible: false });
      await capture.loadUrl(address + page);
      expect((await capture.capturePage()).isEmpty).toBe(false);
      // In the second round the list already holds a /file from the first, but loading /again has
      // put a newer entry behind it. The last entry is therefore /file only after this page has
      // asked too.
      await until(() => served.at(-1) === "/file", "the page to offer its file");
    }
    expect(served).toEqual(["/page", "/file", "/again", "/file"]);
    // Within one window the cookie comes back with the second request. The next window starts
    // without it, so captures share no cookies.
    expect(cookies).toEqual([undefined, "seen=1", undefined, "seen=1"]);
    expect(existsSync(join(host.folder, "Downloads"))).toBe(false);
    // Nothing is expected to listen on port 1. The refused connection must reject the load, or a
    // caller would take a picture of the browser's error page.
    await expect(
      host.shell.windows.create({ width: 9, height: 9, visible: false }).loadUrl("http://127.0.0.1:1/"),
    ).rejects.toThrow();
  } finally {
    outside.close();
    await host.end();
  }
});

test("the browser of the windows finds no address at all, so that it can't call its makers", async () => {
  const host = await startHost();
  try {
    await host.shell.windows.create({ width: 500, height: 400, bridge: true }).loadPage("chat");
    const page = await host.page("chat");
    // Otherwise the page's own rules would keep the request in.
    await page.setBypassCSP(true);
    // The bypass counts only for documents loaded after it was set, hence the reload.
    await page.reload();
    const session = await page.createCDPSession();
    const { frameTree } = await session.send("Page.getFrameTree");
    const { resource } = await session.send("Network.loadNetworkResource", {
      frameId: frameTree.frame.id,
      url: "http://127.0.0.1:8080/",
      options: { disableCache: true, includeCredentials: false },
    });
    // A numeric address normally needs no lookup, and a closed port would give a refused
    // connection. This error shows that the browser turns even such an address away before it
    // connects.
    expect(resource.netErrorName).toBe("net::ERR_NAME_NOT_RESOLVED");
  } finally {
    await host.end();
  }
});

test("a page is answered from its first moment on, but not what the page before it asked", async () => {
  const host = await startHost();
  const answers: ((text: string) => void)[] = [];
  try {
    // The first two calls stay open, with their resolvers kept in `answers`. From the third on,
    // the answer comes at once.
    host.shell.channels.handle("mivo:ambient-suggestions", () =>
      answers.length < 2 ? new Promise((resolve) => answers.push(resolve)) : "at once",
    );
    await host.shell.windows.create({ width: 500, height: 400, bridge: true }).loadPage("chat");
    const page = await host.page("chat");
    // This script runs in each new document before the page's own scripts, so the bridge must
    // already be there by then.
    await page.evaluateOnNewDocument("globalThis.answer = mivo.ambientSuggestions()");
    // The first reload asks call 0 and the second asks call 1, so the page that asked call 0 is
    // gone when the answers come.
    await page.reload();
    await page.reload();
    // The outdated answer goes out first. Were it handed to the present page, `answer` could
    // settle with "too late".
    answers[0]?.("too late");
    answers[1]?.("its own");
    expect(await page.evaluate("answer")).toBe("its own");
    await page.reload();
    expect(await page.evaluate("answer")).toBe("at once");
  } finally {
    await host.end();
  }
});

test("what a page is told as soon as it has loaded waits until it listens", async () => {
  const host = await startHost();
  try {
    const window = host.shell.windows.create({ width: 500, height: 400, bridge: true });
    // It listens to none of these by itself.
    await window.loadPage("overlay");
    // Each message carries its channel's name as its value, so the page can tell what it heard.
    for (const channel of ["mivo:busy", "mivo:event", "mivo:composer-line"]) window.send(channel, channel);
    const page = await host.page("overlay");
    // The listeners are added in the opposite order to the sending. The result must still follow
    // the sending, so waiting messages may not simply be handed out as each listener arrives.
    // `push` returns the new length, which ends the wait at the third message.
    const heard = `new Promise((done) => {
      const heard = [];
      const hear = (channel) => heard.push(channel) === 3 && done(heard.join());
      for (const name of ["onComposerLine", "onEvent", "onBusy"]) mivo[name](hear);
    })`;
    expect(await page.evaluate(heard)).toBe("mivo:busy,mivo:event,mivo:composer-line");
  } finally {
    await host.end();
  }
});

test("only the program's own pages play sound without a click", async () => {
  const host = await startHost();
  // The outcome is "running" when both the sound and a new audio context may start, or else the
  // name of the error with which `play` failed.
  const play = `(() => {
    const bytes = Uint8Array.from(atob("${simpleSound().toString("base64")}"), (letter) => letter.charCodeAt(0));
    const sound = new Audio(URL.createObjectURL(new Blob([bytes], { type: "audio/wav" })));
    return sound.play().then(() => new AudioContext().state, ({ name }) => name);
  })()`;
  const told: string[] = [];
  const outside = createServer(({ url }, response) => {
    // The page reports by asking for an address with the outcome behind a question mark. "/" adds
    // nothing to the list, and "/?NotAllowedError" adds "NotAllowedError".
    told.push(...(url?.split("?").slice(1) ?? []));
    response.end(`<script>${play}.then((outcome) => fetch("?" + outcome))</script>`);
  }).listen(0, "127.0.0.1");
  await new Promise((resolve) => outside.once("listening", resolve));
  const browser = await connectToBrowser(host.folder);
  try {
    await host.shell.windows.create({ width: 500, height: 400, bridge: true }).loadPage("chat");
    // Whatever puppeteer itself runs in a page counts as a click.
    const page = await browser.waitForTarget((target) => target.url().endsWith("/chat.html"));
    const session = await page.createCDPSession();
    // A bare protocol call doesn't count as a user's gesture unless it asks for that, so the sound
    // has to be allowed by the browser's settings.
    const { result } = await session.send("Runtime.evaluate", { expression: play, awaitPromise: true });
    expect(result.value).toBe("running");

    const { port } = outside.address() as AddressInfo;
    const foreign = host.shell.windows.create({ width: 500, height: 400, visible: false });
    await foreign.loadUrl(`http://127.0.0.1:${port}/`);
    await until(() => told.length > 0, "the outcome");
    expect(told).toEqual(["NotAllowedError"]);
  } finally {
    await browser.disconnect();
    outside.close();
    await host.end();
  }
});

test("a page or a browser that crashes is told of, and the next window starts another", async () => {
  const host = await startHost();
  try {
    const gone: string[] = [];
    host.shell.app.on("helperProcessGone", (type) => gone.push(type));
    host.shell.app.on("pageProcessGone", (reason) => gone.push(reason));
    const window = host.shell.windows.create({ width: 500, height: 400, bridge: true });
    await window.loadPage("chat");
    window.on("pageGone", () => gone.push("page"));
    const crashing = await connectToBrowser(host.folder);
    const page = await (await pageNamed(crashing, "chat")).createCDPSession();
    // The page dies while it handles this command, so a failed answer is expected and ignored.
    page.send("Page.crash").catch(() => {});
    await until(() => gone.length > 1, "the report of the page");
    // The window hears of the crash before the app does. `splice` also empties the list, so the
    // next wait counts only what the browser's end reports.
    expect(gone.splice(0)).toEqual(["page", "crashed"]);

    const { processInfo } = await (await crashing.target().createCDPSession()).send(
      "SystemInfo.getProcessInfo",
    );
    // Killing the main process takes the whole browser down without a chance to say goodbye,
    // unlike the crash of a single page above.
    process.kill(processInfo.find((one) => one.type === "browser")?.id as number, "SIGKILL");
    await until(() => window.destroyed, "the window to close");
    await until(() => gone.length > 0, "the report");
    // The shell itself has survived, and making a window is enough to get a new browser.
    const next = host.shell.windows.create({ width: 500, height: 400, bridge: true });
    await next.loadPage("chat");
    expect(next.destroyed).toBe(false);
  } finally {
    await host.end();
  }
});

test("the browser ends some time after its last window, and the next window starts another", async () => {
  const folder = mkdtempSync(join(tmpdir(), "mivo-shell-"));
  // The rest is cut to 10 ms so that the test needn't sit through the usual time.
  const { shell, ended } = createHost(folder, undefined, { restAfterMs: 10 });
  const openWindow = () => shell.windows.create({ width: 500, height: 400, bridge: true });
  // The first window opens as soon as the shell is ready, so the browser isn't without one when
  // the test begins.
  shell.app.on("ready", openWindow);
  await shell.start();
  try {
    // The first round uses the window opened at the start. The second has none, so it opens one
    // after the browser has ended, which must start another.
    for (const window of [shell.windows.all()[0], null]) {
      const shown = window ?? openWindow();
      await shown.loadPage("chat");
      const browser = await connectToBrowser(folder);
      shown.close();
      await until(() => !browser.connected, "the browser to end");
      // The ended browser's port file would still be there in the next round, and
      // `connectToBrowser` would read the old port from it.
      rmSync(join(folder, "browser/DevToolsActivePort"), { force: true });
    }
  } finally {
    shell.app.quit();
    await ended;
    await removeFolder(folder);
  }
});

test("a browser for captures that fails or crashes is replaced", async () => {
  const host = await startHost();
  try {
    const capture = async () => {
      const window = host.shell.windows.create({ width: 320, height: 200, visible: false });
      try {
        // An alert holds up a page until someone closes it. Nobody sees this window, so the load
        // must get past it by itself.
        await window.loadUrl("data:text/html,<script>alert(1)</script>");
        return (await window.capturePage()).size;
      } finally {
        window.destroy();
      }
    };
    // A plain file stands where the profile's folder has to be, so the browser for captures can't
    // start.
    writeFileSync(join(host.folder, "capture"), "in the way of the profile");
    await expect(capture()).rejects.toThrow();
    await removeFolder(join(host.folder, "capture"));
    // The first picture shows that the failed start isn't remembered. The second shows that
    // captures go on after the only capture window was destroyed.
    expect(await capture()).toEqual({ width: 320, height: 200 });
    expect(await capture()).toEqual({ width: 320, height: 200 });
  } finally {
    await host.end();
  }
});

test("a second copy tells the first one and ends, and a lock left by another machine is no hindrance", async () => {
  const folder = mkdtempSync(join(tmpdir(), "mivo-shell-"));
  mkdirSync(join(folder, "browser"));
  // Chromium marks a profile in use with a link whose target is the machine's name and a process
  // number. This one names a machine that isn't this one, as in a folder that was moved or shared.
  symlinkSync("another-machine-1", join(folder, "browser/SingletonLock"));
  const first = await startHost(folder);
  try {
    expect(first.shell.app.takeSingleInstanceLock()).toBe(true);
    const told = new Promise((resolve) =>
      first.shell.app.on("secondInstance", (...values) => resolve(values)),
    );
    const second = createHost(folder);
    // The second copy must end before it gets ready, or both would work on the same folder.
    second.shell.app.on("ready", () => expect.unreachable());
    await second.shell.start();
    await second.ended;
    // Both copies live in this process, so the arguments are the same. Of the whole environment,
    // only the variable named in `handedOver` arrives.
    expect(await told).toEqual([process.argv, { MIVO_TEST_KEY: "key" }]);

    // Whoever reaches the lock may say anything.
    const toldAgain = new Promise((resolve) =>
      first.shell.app.on("secondInstance", (...values) => resolve(values)),
    );
    const start = { argv: ["x"], variables: { PATH: "/elsewhere", MIVO_TEST_KEY: "other" } };
    // The lock is held, so there is none to get. The message is delivered all the same, without a
    // shell on the sending side to choose the variables.
    expect(await takeInstanceLock({ userData: folder, start, onSecondInstance() {} })).toBeNull();
    // PATH is gone although it was sent, so the receiving side does its own sorting and doesn't
    // rely on the sender.
    expect(await toldAgain).toEqual([["x"], { MIVO_TEST_KEY: "other" }]);
  } finally {
    await first.end();
  }
});

test("quitting doesn't wait for a browser that never gets ready", async () => {
  const folder = mkdtempSync(join(tmpdir(), "mivo-shell-"));
  const stuck = join(folder, "stuck");
  writeFileSync(stuck, `#!/bin/sh\ntouch '${folder}/begun'\nexec sleep 60\n`);
  chmodSync(stuck, 0o755);
  const { shell, ended } = createHost(folder, stuck);
  const starting = shell.start();
  await until(() => existsSync(join(folder, "begun")), "the start");
  shell.app.quit();
  // The start has to settle as well, without an error, although its browser never came.
  await Promise.all([starting, ended]);
  await removeFolder(folder);
});

test("a program that can't begin says why and ends", async () => {
  const folder = mkdtempSync(join(tmpdir(), "mivo-shell-"));
  const { shell, ended } = createHost(folder);
  // The spy records the message and keeps it out of the test's output.
  const said = vi.spyOn(console, "error").mockReturnValue();
  try {
    const error = new Error("No room");
    shell.app.on("ready", () => {
      throw error;
    });
    void shell.start();
    await ended;
    expect(said).toHaveBeenCalledWith(error);
  } finally {
    said.mockRestore();
    // Its process would be gone by now.
    shell.app.quit();
    await until(() => !existsSync(join(folder, "browser/SingletonLock")), "the browser to end");
    await removeFolder(folder);
  }
});

test("dialogs open a window where there is none, and never replace a file unasked", async () => {
  const host = await startHost();
  try {
    const { dialogs } = host.shell;
    // A dialog is drawn into a DIV behind the body, so the last child of the document is a DIV
    // only while one stands.
    const overlayTag = `document.documentElement.lastElementChild.tagName`;
    /** Each key goes to the dialog that stands then; one follows another after a moment. */
    const press = async (name: string, ...keys: KeyInput[]) => {
      const page = await host.page(name);
      for (const key of keys) {
        await until(async () => (await page.evaluate(overlayTag)) === "DIV", "the dialog");
        // The window may close with the key.
        await page.keyboard.press(key).catch(() => {});
      }
    };
    // Without a window to belong to, the question gets one with the page "dialog". Enter takes the
    // default button, and the answer is its index: 1 for "Restart".
    const answer = dialogs.message({ message: "Restart?", buttons: ["Later", "Restart"], defaultButton: 1 });
    await press("dialog", "Enter");
    expect(await answer).toBe(1);
    await until(() => host.shell.windows.all().length === 0, "the dialog's window to close");

    const window = host.shell.windows.create({ width: 700, height: 500, bridge: true });
    await window.loadPage("chat");
    const file = join(host.folder, "there.json");
    writeFileSync(file, "precious");
    const saving = dialogs.saveFile({ suggested: file }, window);
    // Save; not replace; then another name.
    await press("chat", "Enter", "Enter", "End", "2", "Enter");
    // The first Enter accepts there.json, which exists, and the second declines to replace it. End
    // and "2" then make the name there.json2, which is free.
    expect(await saving).toBe(`${file}2`);
    const choosing = dialogs.chooseFolder({ startIn: host.folder }, window);
    // The keys add "/n" to the folder's path. No such folder exists yet, and after both Enters it
    // is the answer and has been made.
    await press("chat", "End", "/", "n", "Enter", "Enter");
    expect([await choosing, existsSync(join(host.folder, "n"))]).toEqual([join(host.folder, "n"), true]);

    // A script of the page can't answer in the user's place.
    const forged = dialogs.chooseFolder({ startIn: host.folder }, window);
    await until(async () => (await host.inPage(window, overlayTag)) === "DIV", "the dialog");
    // A closed shadow root reads as null from outside, so scripts of the page can't reach the
    // dialog's fields and buttons.
    expect(await host.inPage(window, "document.documentElement.lastElementChild.shadowRoot")).toBeNull();
    await host.inPage(window, `document.execCommand("insertText", false, "/elsewhere")`);
    // Text put in by a script ends the dialog without a choice instead of becoming the path.
    expect(await forged).toBeNull();
  } finally {
    await host.end();
  }
});

test("a question that the user didn't cause has a window of its own, and takes no press that was meant for something else", async () => {
  const host = await startHost();
  try {
    const { dialogs, windows } = host.shell;
    const window = windows.create({ width: 700, height: 500, bridge: true });
    await window.loadPage("chat");
    const buttons = ["No", "Yes"];
    const answer = dialogs.message({ message: "Allow it?", buttons, cancelButton: 0, quiet: true });
    const page = await host.page("dialog");
    const shown = `document.documentElement.lastElementChild.tagName === "DIV"`;
    await until(async () => (await page.evaluate(shown)) === true, "the question");
    // Its window gets the keyboard while the user is writing.
    await page.evaluate(`dispatchEvent(new Event("focus")), 0`);
    // These come right after the window got the focus. None may answer, not even Escape, which
    // would otherwise decline for the user.
    for (const key of ["Tab", "Enter", "Escape", "Space"] as const) await page.keyboard.press(key);
    const isAnswered = () => windows.all().length === 1;
    expect(isAnswered()).toBe(false);
    // A key that comes too early makes the next ones wait anew.
    await until(async () => {
      // The pause must be longer than the time for which the dialog ignores keys. Pressing at the
      // usual pace of `until`, every 20 ms, would start that time again and again.
      await wait(1100);
      if (!isAnswered()) await page.keyboard.press("Enter").catch(() => {});
      return isAnswered();
    }, "the answer");
    // No default button was given, and Enter then means "No", so a hasty press allows nothing.
    expect(await answer).toBe(0);
  } finally {
    await host.end();
  }
});

test("a window does nothing that only a browser does", async () => {
  const host = await startHost();
  try {
    const window = host.shell.windows.create({ width: 700, height: 500, bridge: true });
    await window.loadPage("chat");
    // With a single entry in the history, there is no earlier page that a key or gesture could
    // lead back to.
    await until(async () => (await host.inPage(window, "history.length")) === 1, "the way back to be gone");
    // The result tells whether the page stopped the browser's usual action. Each call adds a new
    // text field, which `target` can name as `field`.
    const refused = (event: string, target = "document.body") =>
      host.inPage(
        window,
        `(() => {
          const field = document.body.appendChild(document.createElement("textarea"));
          const event = new ${event};
          ${target}.dispatchEvent(event);
          return event.defaultPrevented;
        })()`,
      );
    const usual = "bubbles: true, cancelable: true";
    const drop = `DragEvent("drop", { ${usual}, dataTransfer: new DataTransfer() })`;
    // Both modifiers are held, so the same event counts as a shortcut whichever of them the
    // platform uses.
    const key = (name: string) =>
      `KeyboardEvent("keydown", { ${usual}, ctrlKey: true, metaKey: true, key: "${name}" })`;
    // A drop is refused on the page but allowed in a text field. Saving and reloading with F5 are
    // refused, while copying must keep working.
    expect(
      await Promise.all([
        refused(drop),
        refused(drop, "field"),
        refused(key("s")),
        refused(key("c")),
        refused(key("F5")),
      ]),
    ).toEqual([true, false, true, false, true]);
  } finally {
    await host.end();
  }
});

test("a menu's keys are heard, also where Shift makes another character of them", async () => {
  const host = await startHost();
  try {
    const chosen: string[] = [];
    const item = (accelerator: string) => ({ accelerator, run: () => chosen.push(accelerator) });
    host.shell.menus.setApplicationMenu([
      { type: "submenu", label: "File", items: ["CmdOrCtrl+N", "Shift+CmdOrCtrl+."].map(item) },
    ]);
    const window = host.shell.windows.create({ width: 700, height: 500, bridge: true });
    await window.loadPage("chat");
    const { keyboard } = await host.page("chat");
    await keyboard.down(process.platform === "darwin" ? "Meta" : "Control");
    await keyboard.press("KeyN");
    // Without Shift this matches neither item. The exact list at the end would show it if it did.
    await keyboard.press("Period");
    await keyboard.down("Shift");
    // With Shift the key gives ">" on a US layout, while the item names ".". Comparing only the
    // typed character would miss it.
    await keyboard.press("Period");
    await until(() => chosen.length === 2, "both items");
    expect(chosen).toEqual(["CmdOrCtrl+N", "Shift+CmdOrCtrl+."]);
  } finally {
    await host.end();
  }
});
