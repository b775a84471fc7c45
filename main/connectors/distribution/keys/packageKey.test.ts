/*
 * Checks that differently written package keys end in one id, and that only exact versions count
 * as naming a release.
 */
import { expect, test } from "vitest";
import { isExactVersion, normalizePackageKey, packageKeyId } from "./packageKey.ts";

test("a package has one name, however it is written", () => {
  expect(packageKeyId({ sourceId: " Mine ", kind: "MCP", name: " Ａ/b " })).toBe('["mine","mcp","A/b"]');
  // With several wrong parts only one is reported, the name first: the first key below has a bad
  // sourceId too.
  const wrong = (key: object, part: string) =>
    expect(() => normalizePackageKey(key)).toThrow(`Invalid package ${part}`);
  wrong({ sourceId: "?", kind: "mcp", name: ".a" }, "name");
  wrong({ sourceId: "?", kind: "?", name: "a" }, "sourceId");
  wrong({ sourceId: "a", kind: 1, name: "a" }, "kind");
});

test.each([
  ["1.10.0", true],
  ["1.2.3-rc.1", true],
  ["LATEST", false],
  ["^1.2.0", false],
  ["1.2.x", false],
  ["", false],
])("version %j names one release: %s", (version, exact) => {
  expect(isExactVersion(version)).toBe(exact);
});
