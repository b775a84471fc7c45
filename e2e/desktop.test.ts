/** The program on a real desktop, reached from another program's window. */
import { type ChildProcess, spawn } from "node:child_process";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openNativeDesktop } from "../main/platform/native/openNativeDesktop.ts";
import { until } from "../testing/browserWindows.ts";
import { type LinuxDesktop, startLinuxDesktop } from "../testing/linuxDesktop.ts";
import { callsTools } from "../testing/services/modelService.ts";
import { type StartedProgram, startedProgram } from "./startedProgram.ts";

let desktop: LinuxDesktop;
let program: StartedProgram;
let other: ChildProcess;

// The desktop comes first, as the other two need its display and bus. The foreign window is opened
// last, so that it, and not the program, has the focus when the first shortcut is pressed.
beforeAll(async () => {
  desktop = await startLinuxDesktop();
  const { DISPLAY, DBUS_SESSION_BUS_ADDRESS } = desktop.env;
  program = await startedProgram({ env: { DISPLAY, DBUS_SESSION_BUS_ADDRESS } });
  other = spawn("xfce4-panel", ["--preferences"], { env: desktop.env, stdio: "ignore" });
  await until(async () => (await focused()).includes("Panel Preferences"), "another program's window");
});

afterAll(async () => {
  // The question marks cover a setup that failed halfway. The desktop is ended even if ending the
  // program fails, and after it, since the program's windows live there.
  other?.kill("SIGKILL");
  try {
    await program?.end();
  } finally {
    await desktop?.end();
  }
});

/** The name and the size of the window that has the focus. */
const focused = () => desktop.user("getwindowfocus", "getwindowname", "getwindowgeometry");

/** A test that looks into a window while it opens would take the focus from it. */
const hasFocus = (size: string) =>
  until(async () => (await focused()).includes(`Geometry: ${size}`), `a window of ${size}`);

const chatText = () => program.chat.evaluate("document.querySelector('main').textContent");

test("a shortcut captures the screen, and what is typed then begins a chat about it", async () => {
  // Answered once the desktop has taken the program's keys.
  await program.chat.evaluate(`mivo.saveSettings({ hotkey: "Alt+Shift+K" })`);
  // The keys go to the desktop while another program has the focus, so only a shortcut registered
  // with the desktop can answer them.
  await desktop.user("key", "alt+shift+k");
  // Typing before the new window has the focus would send the letters to the other program.
  await hasFocus("640x320");
  await desktop.user("type", "What is this?");
  await desktop.user("key", "Return");
  await until(async () => String(await chatText()).includes("What is this?"), "the chat");
  await until(() => program.service.chats().length > 0, "the question to arrive");
  // The picture must be in the latest message of the first request, along with the question.
  expect(JSON.stringify(program.service.chats()[0]?.messages.at(-1))).toContain("image_url");
});

// Builds on the test before: the program is shared, its chat is the one continued, and the
// question here is the second request.
test("the small window goes on with the chat, and gives its place back", async () => {
  await desktop.user("key", "alt+shift+m");
  await hasFocus("460x116");
  const visible = () => desktop.user("search", "--onlyvisible", "--class", "Morvane Mivo");
  // The search prints one window id per line, so a line break means that two of the program's
  // windows are still visible.
  await until(async () => !(await visible()).includes("\n"), "the chat window to step aside");
  await desktop.user("type", "And this?");
  await desktop.user("key", "Return");
  await until(() => program.service.chats().length > 1, "the second question to arrive");
  await desktop.user("type", "One more");
  // Leaves the small window with unsent text in it, which has to turn up in the chat window's
  // composer.
  await desktop.user("key", "Escape");
  await until(async () => (await focused()).includes("Morvane Mivo"), "the chat window");
  expect(await chatText()).toContain("And this?");
  const written = () => program.chat.$eval("textarea", (box) => (box as { value: string }).value);
  await until(async () => (await written()) === "One more", "what was written to come along");
  // Emptied so that the tests after this one start with a blank composer.
  await program.chat.locator("textarea").fill("");
});

test("what waits for the user's word brings the minimised window back, and leaves them the keyboard", async () => {
  const { service, chat, home } = program;
  const visible = () => desktop.user("search", "--onlyvisible", "--class", "Morvane Mivo");
  // Kept to check at the end that the very same window came back, and not a new one.
  const id = await visible();
  // The other program gets the focus before the window is minimised; the test ends by checking
  // that it still has it.
  await desktop.user("search", "--onlyvisible", "--name", "Panel Preferences", "windowactivate", "--sync");
  await desktop.user("windowminimize", "--sync", id);
  await until(async () => (await visible()) === "", "the window to go");
  // A command needs approval, which is what has to bring the window back.
  service.answer(callsTools(["run_command", { command: "touch x", cwd: home }]));
  await chat.evaluate(`mivo.startChat("Go on")`);
  await chat.waitForSelector('article[data-ready="true"]');
  expect(await visible()).toBe(id);
  expect(await focused()).toContain("Panel Preferences");
});

test("the icon in the panel brings the closed window back", async () => {
  await program.chat.close();
  // A connection of the test's own to the desktop, used for looking at the screen; the program has
  // no part in it.
  const native = await openNativeDesktop({
    platform: "linux",
    name: "Test",
    id: "test",
    icon: "",
    env: desktop.env,
    log() {},
    onGone() {},
  });
  try {
    let place = -1;
    await until(async () => {
      // Without a picture the width is 0, nothing is found, and the next try takes another.
      const { width = 0, pixels = [] } = (await native.pictures?.screen()) ?? {};
      // The only violet thing in the panel.
      place = Array.from({ length: width }).findIndex((_, x) => {
        // A pixel takes four bytes and rows follow one another, so column x of row 14 begins at
        // (14 * width + x) * 4. With a width of 1000, column 10 begins at byte 56,040.
        const [red = 0, green = 0, blue = 0] = pixels.slice((14 * width + x) * 4, (14 * width + x) * 4 + 3);
        // Violet is strong in blue, with clearly more red than green: 120, 60, 220 passes, while
        // pure blue fails for want of red and grey for want of any difference.
        return blue > 180 && red > 70 && blue - green > 80 && red - green > 10;
      });
      return place > 0;
    }, "the icon");
    // The place found is the icon's left edge in that row; two pixels further right the click
    // lands inside it.
    await desktop.user("mousemove", String(place + 2), "14", "click", "1");
    await until(async () => (await focused()).includes("Morvane Mivo"), "the window");
  } finally {
    await native.close();
  }
});
