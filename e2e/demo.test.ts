/*
 * Starts the demo through its script, ends it in the middle of an answer, once by closing the
 * window and once by an interrupt, and checks that it exits properly and empties its temporary
 * folder.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { browserForTests, connectToBrowser, pageNamed, until } from "../testing/browserWindows.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";

test.each(["its window is closed", "Ctrl+C is pressed"])(
  "the demo ends while it answers, and leaves nothing, when %s",
  async (end) => {
    const folder = temporaryFolder();
    const temporary = join(folder, "temporary");
    mkdirSync(temporary);
    // Without these two the demo can't open its window on the desktop of whoever runs the tests.
    const { DISPLAY: _, WAYLAND_DISPLAY: __, ...env } = process.env;
    const demo = spawn(process.execPath, ["scripts/start.mjs", "--demo"], {
      env: {
        ...env,
        HOME: folder,
        XDG_RUNTIME_DIR: folder,
        TMPDIR: temporary,
        MORVANE_MIVO_BROWSER: browserForTests(folder),
      },
      stdio: ["ignore", "pipe", "pipe"],
    });
    // Like a terminal that was closed: what the program says reaches nobody.
    demo.stdout.destroy();
    demo.stderr.destroy();
    onTestFinished(() => void demo.kill("SIGKILL"));
    // Listened for before anything ends the demo, so that the exit can't be missed.
    const ended = once(demo, "exit");
    await until(() => readdirSync(temporary).length > 0, "the demo's folder");
    // The only entry in the temporary folder is the demo's own, and the browser is reached through
    // it.
    const browser = await connectToBrowser(join(temporary, readdirSync(temporary)[0] as string));
    const chat = await pageNamed(browser, "chat");
    await chat.locator("textarea").fill("Hello");
    await chat.keyboard.press("Enter");
    await chat.locator("::-p-text(Working…)").wait();
    if (end === "Ctrl+C is pressed") demo.kill("SIGINT");
    else await chat.close();
    await browser.disconnect();
    // Code 0 and no signal: even after the interrupt the demo has to finish by itself and not be
    // killed by it.
    expect(await ended).toEqual([0, null]);
    expect(readdirSync(temporary)).toEqual([]);
  },
);
