/** What only a browser with real windows does; they stand on a screen that nobody sees. */
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, onTestFinished, test } from "vitest";
import { findBrowser } from "../scripts/findBrowser.mjs";
import { removeFolder, until } from "../testing/browserWindows.ts";
import { startedProgram } from "./startedProgram.ts";

// Limited to Linux because the tests need the Xvfb server. One screen is started for the whole
// group, and each test opens its own program on it.
describe.runIf(process.platform === "linux")("on a display", () => {
  let screen: ChildProcess;
  let display: string;

  beforeAll(async () => {
    // With `-displayfd 1` Xvfb picks a free display itself and writes its number to standard
    // output, hence the pipe there. A fixed number could clash with a display already in use.
    screen = spawn("Xvfb", ["-displayfd", "1", "-screen", "0", "1600x1000x24"], {
      stdio: ["ignore", "pipe", "ignore"],
    });
    // `once` gives the event's arguments as an array, here one chunk. A chunk of "99" and a line
    // break becomes ":99".
    const [number] = await once(screen.stdout as NodeJS.ReadableStream, "data");
    display = `:${String(number).trim()}`;
  });
  afterAll(() => void screen.kill());

  test("the window opens where it was left, without the bars of a browser", async () => {
    const chatBounds = { x: 40, y: 60, width: 1200, height: 800 };
    const { chat, end } = await startedProgram({
      display,
      settings: { onboarded: true, chatBounds },
    });
    try {
      // The position is that of the outer window but the size is that of the page inside it. The
      // two match the saved bounds only if no browser bars take room from the page.
      const place = () => chat.evaluate("[screenX, screenY, innerWidth, innerHeight].join()");
      await until(async () => (await place()) === "40,60,1200,800", "the window to stand there");
    } finally {
      await end();
    }
  });

  test("the chat window takes the place of the greeting", async () => {
    const program = await startedProgram({ display, settings: {} });
    try {
      const greeting = await program.window("onboarding");
      await greeting.locator("button ::-p-text(Explore Mivo)").click();
      await (await program.window("chat")).waitForSelector("textarea");
      await until(() => greeting.isClosed(), "the greeting to close");
    } finally {
      await program.end();
    }
  });

  test("a program that is killed while its window opens leaves no browser", async () => {
    const folder = mkdtempSync(join(tmpdir(), "mivo-killed-"));
    const browser = join(folder, "slow-browser");
    // For a call with `--app=` the script leaves the file `opens` as a sign, then waits until its
    // parent is gone; `kill -0` merely asks whether the process exists. The real browser therefore
    // starts after the program has died.
    const waits = `case "$*" in *--app=*) touch '${folder}/opens'; while kill -0 $PPID; do sleep 0.05; done;; esac`;
    writeFileSync(browser, `#!/bin/sh\n${waits}\nexec '${findBrowser(process.env)}' "$@"\n`);
    chmodSync(browser, 0o755);
    const program = spawn(process.execPath, ["out/main/main.js"], {
      env: {
        PATH: process.env.PATH,
        HOME: folder,
        DISPLAY: display,
        MORVANE_MIVO_USER_DATA: folder,
        MORVANE_MIVO_BROWSER: browser,
      },
      stdio: "ignore",
    });
    // Registered before the first wait, so the program and its folder are cleared away even if
    // that wait fails.
    onTestFinished(async () => {
      program.kill("SIGKILL");
      await removeFolder(folder);
    });
    await until(() => existsSync(join(folder, "opens")), "the window to open");
    program.kill("SIGKILL");
    // The random folder name is part of the script's path, so any process that still has it among
    // its arguments counts as left over.
    await until(
      () => !execFileSync("ps", ["-eo", "args"], { encoding: "utf8" }).includes(folder),
      "the browser to end",
    );
  });
});
