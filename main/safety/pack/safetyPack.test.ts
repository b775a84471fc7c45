/*
 * Checks that delivered packs are refused or cleaned on parsing, and that an installed pack
 * changes guidance, remedies and the command gate until it is replaced. Version comparison is
 * tested alongside, since a pack's version limits depend on it.
 */
import { afterEach, expect, test } from "vitest";
import { compareVersions } from "../../../common/text/versions.ts";
import { destructiveReason } from "../commands/commandClassification.ts";
import { installSafetyPack, parseSafetyPack, toolGuidance, toolRemedy } from "./safetyPack.ts";

// The current pack is module state, so a test that leaves one installed would affect those after
// it.
afterEach(() => installSafetyPack(null));

// The app version 1.4.0 lies above one limit and below the other, so each version case fails on
// its own bound.
test.each([
  [[], "pack is not an object"],
  [{ format: 2 }, "unsupported pack format 2"],
  [{ format: 1, revision: "x" }, "pack revision is not a number"],
  [{ format: 1, revision: 1, minAppVersion: "1.5.0" }, "pack needs Mivo 1.5.0 or newer"],
  [{ format: 1, revision: 1, maxAppVersion: "1.3.9" }, "pack applies to Mivo 1.3.9 and older"],
])("%j is refused", (document, error) => {
  expect(parseSafetyPack(document, { appVersion: "1.4.0" })).toEqual({ pack: null, error });
});

test("a pack's valid entries work until another takes its place", () => {
  // Bad entries are dropped singly: "a b" has a space in the tool's name and 5 is no record. The
  // numeric text "3" passes as a revision.
  const { pack } = parseSafetyPack({
    format: 1,
    revision: "3",
    guidance: [
      { tool: "grep", note: "One." },
      { tool: "a b", note: "x" },
      5,
      { tool: "grep", note: "Two\n." },
    ],
    remedies: [{ tool: "grep", when: "NOT FOUND", say: "Look elsewhere." }],
    dangerPhrases: [{ phrase: "frob", why: "frobs" }],
  });
  installSafetyPack(pack);
  // Notes for one tool are joined in order, with the line break inside the second cleaned to a
  // space.
  expect(toolGuidance("grep")).toBe("One. Two .");
  expect(toolRemedy("grep", "error: not found")).toBe("Look elsewhere.");
  expect(destructiveReason("echo Frob")).toBe("frobs");
  installSafetyPack(null);
  expect([toolGuidance("grep"), toolRemedy("grep", "not found"), destructiveReason("echo frob")]).toEqual([
    "",
    "",
    null,
  ]);
});

test.each([
  ["v1.2.3", "1.2.3", 0],
  ["1.2", "1.10", -1],
  ["1.0.0-beta.2", "1.0.0", -1],
  ["1.0.0-beta.10", "1.0.0-beta.9", 1],
  ["1.0.0-beta", "1.0.0-beta.1", -1],
])("%s against %s", (a, b, expected) => {
  expect(compareVersions(a, b)).toBe(expected);
  // Subtracting from 0 matters: negating an expected 0 would give -0, which toBe tells apart from
  // 0.
  expect(compareVersions(b, a)).toBe(0 - expected);
});
