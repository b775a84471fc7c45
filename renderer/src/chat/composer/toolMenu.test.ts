/*
 * Checks the three steps of the tool menu: finding a sigil before the caret, filling the list for
 * it, and guessing which entry is meant. Inserting the picked entry, which needs a real text box,
 * is not covered here.
 */
import { expect, test } from "vitest";
import type { Trigger } from "../../../../common/triggers/trigger.ts";
import { meantEntry, toolMenuAt, toolMenuItems } from "./toolMenu.ts";

// The start is counted back from the caret: "see $git_d" has 10 characters, and 10 - 1 - 5 gives
// 4, the place of the sigil.
test.each([
  ["at the start", "/", { sigil: "/", query: "", start: 0 }],
  ["after a blank", "see $git_d", { sigil: "$", query: "git_d", start: 4 }],
  ["on a new line", "one\n/re", { sigil: "/", query: "re", start: 4 }],
  ["not in a path", "src/re", null],
  ["not past the word", "/re now", null],
])("a menu opens %s", (_, text, expected) => {
  // The caret stands at the end of each text.
  expect(toolMenuAt(text, text.length)).toEqual(expected);
});

const tool = (name: string, description = "") => ({ name, description, disabled: false, installed: true });

// "gr" also stands inside "egrep" and begins "grow", but the first name that begins with it wins.
// "finds" is only in a description, which does not count.
test.each([
  ["gr", 1],
  ["GREP", 1],
  ["", -1],
  ["5", -1],
  ["home", -1],
  ["finds", -1],
])("of what is typed as %j, entry %i is meant", (query, expected) => {
  const entries = [tool("egrep"), tool("grep", "Finds text"), tool("grow")].map(
    (one) => ({ kind: "tool", tool: one }) as const,
  );
  expect(meantEntry(entries, { sigil: "/", query, start: 0 })).toBe(expected);
});

/**
 * No name contains "trig", so the row with that query finds triggers only because the word itself
 * asks for all of them.
 */
const named = (count: number) => Array.from({ length: count }, (_, index) => `item ${index}`);

// With 10 of each, tools keep 4 of the 8 places. A single tool keeps just 1, leaving 7 for
// triggers, and 2 triggers leave 6 for tools. A "$" offers no triggers.
test.each([
  ["/", "", 10, 10, 4, 4],
  ["/", "", 2, 10, 2, 6],
  ["/", "", 10, 1, 7, 1],
  ["/", "trig", 10, 10, 8, 0],
  ["$", "", 10, 10, 0, 8],
] as const)(
  "%s%s offers, of %i triggers and %i tools, %i and %i",
  (sigil, query, triggers, tools, ...expected) => {
    const entries = toolMenuItems(
      {
        triggers: named(triggers).map((name) => ({ id: name, name, icon: "" }) as Trigger),
        tools: named(tools).map((name) => tool(name)),
      },
      { sigil, query, start: 0 },
    );
    const count = (kind: string) => entries.filter((entry) => entry.kind === kind).length;
    expect([count("trigger"), count("tool")]).toEqual(expected);
  },
);

test("tools that are called so come before those that are only described so", () => {
  // "do" stands in "dollar" and in "docker_ps". The described tool is passed in first, so the
  // order expected below can only come from the ranking.
  const tools = [tool("grep", "Finds a dollar"), tool("docker_ps", "Lists containers")];
  const entries = toolMenuItems({ triggers: [], tools }, { sigil: "/", query: "do", start: 0 });
  expect(entries).toMatchObject([{ tool: { name: "docker_ps" } }, { tool: { name: "grep" } }]);
});
