/** The program's windows on a real desktop, and what only the desktop can do with them. */
import { spawnSync } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createBrowserShell } from "../main/platform/browser/browserShell.ts";
import type { DesktopHost, Rect, ShellWindow } from "../main/platform/desktopShell.ts";
import { decodePicture } from "../main/platform/pictures.ts";
import { browserForTests, connectToBrowser, pageNamed, removeFolder, until } from "./browserWindows.ts";
import { type LinuxDesktop, startLinuxDesktop } from "./linuxDesktop.ts";

const folder = mkdtempSync(join(tmpdir(), "mivo-windows-"));
/**
 * The chat covers 100 to 860 across and 100 to 660 down, so the points tested below all lie over
 * it.
 */
const chatArea = { x: 100, y: 100, width: 760, height: 560 };
/**
 * This is the colour #f0f of the block, as `colourAt` returns it.
 */
const magenta = [255, 0, 255];
let desktop: LinuxDesktop;
let shell: DesktopHost;
let chat: ShellWindow;
let browser: Awaited<ReturnType<typeof connectToBrowser>>;
let ended: Promise<void>;
/** The desktop's number of the chat window. */
let chatId: string;

beforeAll(async () => {
  desktop = await startLinuxDesktop();
  // The panel has to be ready before the browser starts, so that an icon of the browser would show
  // up in its list.
  await until(() => panelIcons() !== null, "the panel to take icons");
  ended = new Promise((exit) => {
    shell = createBrowserShell({
      executable: browserForTests(folder),
      built: join(import.meta.dirname, "../out"),
      name: "Mivo",
      id: "mivo-test",
      version: "0",
      env: desktop.env,
      log() {},
      exit: () => exit(),
    });
  });
  shell.app.setFolder("userData", folder);
  // The load begins inside the ready handler, and its promise is kept here so that it can be
  // awaited after the start.
  let loaded: Promise<void> | undefined;
  shell.app.on("ready", () => {
    chat = shell.windows.create({ ...chatArea, minWidth: 720, minHeight: 480, bridge: true });
    loaded = chat.loadPage("chat");
  });
  await shell.start();
  await loaded;
  browser = await connectToBrowser(folder);
  await until(() => chat.focused, "the chat window to have the focus");
  await until(async () => {
    // The search prints one number a line. Only a single number is accepted, so `chatId` can't be
    // empty or hold two windows.
    chatId = await ownWindows();
    return /^\d+$/.test(chatId);
  }, "the desktop to see the chat window");
});

afterAll(async () => {
  // The question marks matter when the setup failed halfway. The browser has to end before the
  // desktop on which its windows stand.
  await browser?.disconnect();
  shell?.app.quit();
  await ended;
  await desktop?.end();
  await removeFolder(folder);
});

/** The search fails when any window goes meanwhile, such as one of the panel that is starting. */
const ownWindows = () => desktop.user("search", "--onlyvisible", "--class", "Morvane Mivo");

/** Who shows an icon in the panel; null while the panel takes none yet. */
function panelIcons(): string[] | null {
  const watcher = "org.kde.StatusNotifierWatcher";
  const property = [`string:${watcher}`, "string:RegisteredStatusNotifierItems"];
  const { status, stdout } = spawnSync(
    "dbus-send",
    [
      "--print-reply",
      `--dest=${watcher}`,
      "/StatusNotifierWatcher",
      "org.freedesktop.DBus.Properties.Get",
      ...property,
    ],
    { env: desktop.env, encoding: "utf8" },
  );
  // The reply lists each icon's owner in quotes. A failed call means that no panel is answering
  // yet, which differs from an empty list.
  return status === 0 ? [...stdout.matchAll(/string "(.*)"/g)].map(([, name]) => String(name)) : null;
}

/** A window over the chat that draws one block, at (40, 20) of 100 by 60. */
async function openBlock(options: object): Promise<{ window: ShellWindow; page: Page }> {
  // On the screen the block covers 340 to 440 across and 320 to 380 down. The point (350, 330)
  // lies in it, and (310, 310) lies beside it in the window.
  const area = { x: 300, y: 300, width: 300, height: 200 };
  const window = shell.windows.create({ ...area, frame: false, alwaysOnTop: true, bridge: true, ...options });
  const loaded = window.loadPage("dialog");
  if (!window.visible) window.showWithoutFocus();
  await loaded;
  const page = await pageNamed(browser, "dialog");
  // Both backgrounds are cleared so that a see-through window shows nothing but the block. The
  // drag region lets the pointer move the window by the block, and `heard` notes moves and clicks
  // in the window's own coordinates.
  await page.evaluate(`(() => {
    const style = "position: fixed; left: 40px; top: 20px; width: 100px; height: 60px; background: #f0f; app-region: drag";
    document.documentElement.style.background = document.body.style.background = "transparent";
    document.body.innerHTML = '<div id="block" style="' + style + '"></div>';
    globalThis.heard = [];
    for (const type of ["mousemove", "click"])
      addEventListener(type, (event) => heard.push(type + " " + event.clientX + "," + event.clientY));
  })()`);
  return { window, page };
}
type Page = Awaited<ReturnType<typeof pageNamed>>;

const colourAt = async (x: number, y: number) => {
  // The size asked for is far above the screen's, because a picture scaled down would make the
  // screen coordinates below point at the wrong pixels.
  const [screen] = await shell.capture.sources("screen", { width: 9999, height: 9999 });
  if (!screen) throw new Error("There is no picture of the screen.");
  const { width, pixels } = await decodePicture(await shell.images.toPng(await screen.thumbnail()));
  // A pixel takes four bytes, of which the last, its opacity, is left out.
  return [...pixels.subarray((y * width + x) * 4, (y * width + x) * 4 + 3)];
};
const isBlock = async (x: number, y: number) => String(await colourAt(x, y)) === String(magenta);

test("a window opens on top without a frame and the focus, is hidden for real and comes back", async () => {
  // A busy desktop shows the window only when its page has long loaded.
  desktop.manager.kill("SIGSTOP");
  const { window } = await openBlock({ visible: false, inTaskbar: false });
  desktop.manager.kill("SIGCONT");
  await until(() => isBlock(350, 330), "the window to be on top");
  expect([chat.focused, window.focused]).toEqual([true, false]);
  await until(async () => /^\d+\n\d+$/.test(await ownWindows()), "the desktop to see both windows");

  window.hide();
  await until(async () => !(await isBlock(350, 330)), "the window to go");
  // The window is moved while hidden. At x 310 the block reaches to 450 and covers 445, but at x
  // 300 it ends at 440, so this one point tells both places apart.
  window.setBounds({ x: 310 });
  window.show();
  await until(() => isBlock(445, 330), "the window to be back in another place");
  window.setBounds({ x: 300 });
  await until(async () => !(await isBlock(445, 330)), "the old place");
  await until(() => window.focused, "the window's focus");
  chat.focus();
  await until(() => chat.focused, "the chat's focus");
  // The chat has the focus now, yet the block still covers it, so being on top doesn't depend on
  // the focus.
  expect(await isBlock(350, 330)).toBe(true);
  window.minimize();
  await until(async () => !(await isBlock(350, 330)), "the window to go to the task bar");
  window.showWithoutFocus();
  await until(() => isBlock(350, 330), "the window to be back");
  expect([chat.focused, window.focused]).toEqual([true, false]);

  // The window goes along with the pointer that holds it.
  await desktop.user("mousemove", "350", "330", "mousedown", "1", "sleep", "0.3", "mousemove", "450", "380");
  await until(() => isBlock(530, 425), "the window to follow");
  await desktop.user("mouseup", "1");
  await until(() => window.bounds.x === 400 && window.bounds.y === 350, "the new place");
  window.close();
});

test("a see-through window shows what lies below and lets the pointer through until its page takes it", async () => {
  // The colour is read before the window opens, to compare with what shows through it later.
  const below = await colourAt(310, 310);
  const { window, page } = await openBlock({ transparent: true, focusable: false, visible: false });
  window.passPointer(true, { forwardMoves: true });
  await until(() => isBlock(350, 330), "the block");
  await until(async () => String(await colourAt(310, 310)) === String(below), "what lies below");
  // The block now covers 450 to 550 across, so 350 has to become see-through again and 500 has to
  // be filled.
  await page.evaluate(`void (document.getElementById("block").style.left = "150px")`);
  await until(async () => !(await isBlock(350, 330)) && (await isBlock(500, 330)), "the moved block");

  const chatPage = await pageNamed(browser, "chat");
  await chatPage.evaluate(`(globalThis.clicks = 0, addEventListener("click", () => clicks++), 0)`);
  await desktop.user("mousemove", "500", "330");
  // The pointer at (500, 330) is at (200, 30) in the window. The page hears of the move although
  // the click that follows goes to the chat below.
  await until(async () => String(await page.evaluate("heard")).includes("mousemove 200,30"), "the move");
  await desktop.user("click", "1");
  await until(async () => (await chatPage.evaluate("clicks")) === 1, "the click on the chat");

  // The desktop's own view of the focus is kept too, as a click on this window must not change it.
  const focused = await desktop.user("getwindowfocus");
  window.passPointer(false);
  await until(async () => {
    // The change may take a moment to reach the desktop, so the click is repeated until the page
    // hears one.
    await desktop.user("click", "1");
    return String(await page.evaluate("heard")).includes("click 200,30");
  }, "the click on the block");
  expect([chat.focused, window.focused, await desktop.user("getwindowfocus")]).toEqual([
    true,
    false,
    focused,
  ]);
  window.close();
});

test("a window has a least size, and the desktop tells the pointer's place and pictures of other windows", async () => {
  // The desktop is asked for a size below the least one, and the window has to stop at 720 by 480.
  await desktop.user("windowsize", chatId, "300", "200");
  const size = ({ width, height }: Rect) => [width, height];
  await until(() => size(chat.bounds).join() === "720,480", "the least size");

  await desktop.user("mousemove", "33", "44");
  expect(await shell.displays.cursor()).toEqual({ x: 33, y: 44 });
  // The pointer has just moved, so the user can't have been idle for 60 seconds.
  await until(() => shell.power.idleState(60) === "active", "the idle time");
  const others = await shell.capture.sources("window", { width: 200, height: 100 });
  expect(others.map(({ name }) => name)).not.toContain("Morvane Mivo");
  await until(async () => {
    const windows = await shell.capture.sources("window", { width: 200, height: 100 });
    const panel = await windows.find(({ name }) => name === "xfce4-panel")?.thumbnail();
    return panel?.isEmpty === false;
  }, "the panel's picture");
});

test("the panel shows no icon of the browser", () => {
  // An empty list also proves that the panel still answers, since otherwise this would be null.
  expect(panelIcons()).toEqual([]);
});

test("the next window opens also while the browser ends with the last one", async () => {
  // Closing the last window lets the browser end. The next one is asked for at once, without
  // waiting for that, so it may meet a browser that is already on its way out.
  for (const window of shell.windows.all()) window.close();
  const next = shell.windows.create({ ...chatArea, bridge: true });
  await next.loadPage("chat");
  await until(() => next.focused, "the next window to have the focus");
});
