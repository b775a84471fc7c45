/*
 * Gives a test shell windows whose `loadUrl` never settles, then checks how a page capture ends.
 */
import { expect, test } from "vitest";
import { createTestShell } from "../../../testing/testShell.ts";
import { desktopCapabilities } from "./desktopCapabilities.ts";

test("the capture of a page that never finishes loading fails, and its window goes", async () => {
  const shell = createTestShell();
  const create: typeof shell.windows.create = (options) =>
    Object.assign(shell.windows.create(options), { loadUrl: () => new Promise(() => {}) });
  // A limit of 0 ms lets the timeout fire at once, so the test needs no fake timers.
  const { capture } = desktopCapabilities({ ...shell, windows: { ...shell.windows, create } }, new Set(), 0);
  await expect(capture?.({ url: "https://example.org/", path: "/none/page.png" })).rejects.toThrow("in time");
  expect(shell.windows.all()).toEqual([]);
});
