/*
 * Checks how stored settings become form fields, when a field counts as modified, how custom
 * instructions are clipped and which settings a search leaves in view. The functions are called
 * directly with plain values, so no panel, store or timer is involved and the cases can run in any
 * order.
 */
import { expect, test } from "vitest";
import { clipCustomInstructions, customInstructionsBudget, stripClipMarker } from "./customInstructions.ts";
import {
  announcementSettingKeys,
  isFieldModified,
  settingsDefaults,
  toSettingsForm,
} from "./settingsForm.ts";
import { developerPages } from "./settingsNav.ts";
import {
  type SettingsRowId,
  type SettingsSectionId,
  settingsFieldKeywords,
  settingsInView,
  settingsSearchIndex,
} from "./settingsSearch.ts";

test("stored values become texts and switches, and what is missing its default", () => {
  const given = {
    sessionRetentionDays: 0,
    hotkeyText: "",
    allowNetworkReads: null,
    autoApproveReads: 0,
    delegationStrategy: "auto",
    allowlist: ["git status", 7, "make"],
    personalSources: ["github", "slack"],
  };
  // A zero survives because it is turned into "0" before the empty check, while the empty
  // hotkeyText falls back to its default. The 7 is dropped from allowlist since it is no string,
  // and any delegationStrategy other than "smart" reads as "fixed".
  expect(toSettingsForm(given)).toEqual({
    ...settingsDefaults,
    sessionRetentionDays: "0",
    allowlist: "git status\nmake",
    personalSources: "github, slack",
  });
});

// Blank lines and outer blanks are trimmed away before comparing, but the order of the lines
// counts.
test.each([
  ["\n  make \n\ngit status", "make\ngit status", false],
  ["make\ngit status", "git status\nmake", true],
])("%j differs from %j: %s", (allowlist, stored, modified) => {
  const form = { ...settingsDefaults, allowlist };
  expect(isFieldModified(form, { ...settingsDefaults, allowlist: stored }, "allowlist")).toBe(modified);
});

test("instructions fill their room with whole characters", () => {
  // The euro sign takes 3 bytes in UTF-8, so 2730 of them fill 8190 of 8192 bytes and one more
  // would not fit whole.
  const { text, clipped } = clipCustomInstructions("€".repeat(4000));
  expect([text.length * 3, clipped]).toEqual([8190, true]);
  expect(clipCustomInstructions("a".repeat(8192)).clipped).toBe(false);
  expect([819, 820].map((left) => customInstructionsBudget("a".repeat(8192 - left)).nearLimit)).toEqual([
    true,
    false,
  ]);
  const marker = "\n…[clipped to model input budget]";
  expect(stripClipMarker(`short${marker}`)).toBe(`short${marker}`);
  // The marker takes 35 bytes, and 8157 + 35 = 8192: it is stripped from a text that fills the
  // budget, but kept after "short", where the user may have typed it.
  expect(stripClipMarker(`${"a".repeat(8157)}${marker}`)).toBe("a".repeat(8157));
});

test.each([
  ["", ["privacy"], undefined],
  [" Sign In ", ["connection", "tools"], undefined],
  ["in sign", [], []],
  ["token", ["connection"], ["apiKey"]],
  ["watch met", [], []],
  ["Keep detailed local model", ["privacy"], ["sessionModelTrace"]],
  ["project's AGENTS.md — the", ["customization"], ["includeProjectAgentsMd"]],
])("a search for %j finds %j", (query, sections, rows) => {
  const shown = settingsInView("privacy", query, { pages: developerPages, rows: announcementSettingKeys });
  const allSections = Object.keys(settingsSearchIndex) as SettingsSectionId[];
  const allRows = Object.values(settingsFieldKeywords).flatMap((of) => Object.keys(of) as SettingsRowId[]);
  expect(allSections.filter(shown.shown)).toEqual(sections);
  // Cases with undefined rows check the sections alone.
  if (rows) expect(allRows.filter(shown.row)).toEqual(rows);
});
