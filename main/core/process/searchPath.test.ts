/*
 * Checks that a search goes on past a folder that can't be examined.
 */
import { expect, test } from "vitest";
import { isOnPath } from "./searchPath.ts";

test("a folder on the search path that can't be looked into hides no program behind it", () => {
  // Longer than file systems usually allow a name to be.
  const unusable = `/${"x".repeat(300)}`;
  const node = process.execPath.replace(/[^\\/]+$/, "");
  const env = { PATH: [unusable, node].join(process.platform === "win32" ? ";" : ":") };
  expect(isOnPath("node", { env, extraDirs: [] })).toBe(true);
  expect(isOnPath("no-such-program", { env, extraDirs: [] })).toBe(false);
});
