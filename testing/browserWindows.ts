/** Lets a test see and use the windows that the program opened in a real browser. */
import { chmodSync, existsSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import puppeteer, { type Browser, type Page } from "puppeteer-core";
import { findBrowser } from "../scripts/findBrowser.mjs";

/** A program that starts the browser as the program asks, and lets this test in besides. */
export function browserForTests(folder: string, switches: readonly string[] = []): string {
  const browser = findBrowser(process.env);
  if (!browser) throw new Error("The tests need a browser: run `npm test`, which installs one.");
  const file = join(folder, "open-browser");
  writeFileSync(file, `#!/bin/sh\nexec '${browser}' --remote-debugging-port=0 ${switches.join(" ")} "$@"\n`);
  chmodSync(file, 0o755);
  return file;
}

export async function connectToBrowser(userData: string): Promise<Browser> {
  const file = join(userData, "browser/DevToolsActivePort");
  await until(() => existsSync(file) && readFileSync(file, "utf8").includes("\n"), "the browser to start");
  const [port, path] = readFileSync(file, "utf8").split("\n");
  return puppeteer.connect({ browserWSEndpoint: `ws://127.0.0.1:${port}${path}`, defaultViewport: null });
}

/** The program's window that shows a page, once it does. */
export async function pageNamed(browser: Browser, name: string): Promise<Page> {
  let found: Page | undefined;
  await until(async () => {
    // A page that is just opening can't tell its address yet, but its target can.
    found = (await browser.pages()).findLast((page) => page.target().url().endsWith(`/${name}.html`));
    return found !== undefined && (await found.evaluate("typeof mivo").catch(() => "")) === "object";
  }, `the ${name} window`);
  return found as Page;
}

export async function until(
  test: () => boolean | Promise<boolean>,
  what: string,
  timeoutMs = 45_000,
): Promise<void> {
  const deadline = Date.now() + timeoutMs;
  while (!(await test())) {
    if (Date.now() > deadline) throw new Error(`Waited in vain for ${what}.`);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

/**
 * A browser whose program was killed still writes for a moment, a long one on a busy machine. Only the
 * asynchronous `rm` also removes what appears between its tries.
 */
export function removeFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 30, retryDelay: 50 });
}
