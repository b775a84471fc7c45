/*
 * Checks how an operation is judged by its verb, how much care its connector needs, and how its
 * tool is named. The tables go from the strongest evidence to the weakest, and several cases set
 * two sources against each other to show which one wins.
 */
import { describe, expect, test } from "vitest";
import { classifyConnectorVerb, connectorTier, type Operation, verbFromName } from "./operationClass.ts";
import { operationToolName } from "./operationToolName.ts";

// The first word decides if it is known, so "listAndDelete" reads. Otherwise all words are looked
// up with the riskier lists first: "users" is unknown, and "purge" then beats "list".
test.each([
  ["getUserList", "read"],
  ["table_write", "update"],
  ["listAndDelete", "read"],
  ["users-purge-list", "delete"],
  ["undo", "unknown"],
  ["", "unknown"],
])("the name %s says %s", (name, verb) => {
  expect(verbFromName(name)).toBe(verb);
});

describe("what is known best counts", () => {
  // Only the fields named in an expectation are compared. A declared "unknown" is an answer too,
  // and keeps the name "get_it" from making it a read.
  test.each<[string, Operation, object]>([
    ["a declared verb", { name: "get_it", verb: "unknown" }, { verb: "unknown", tier: "prompt" }],
    [
      "the more dangerous annotation",
      { name: "get", annotations: { destructiveHint: true, readOnlyHint: true }, effect: "remote" },
      { verb: "delete", tier: "danger", effects: ["remote"], destructive: true },
    ],
    [
      "an annotation over the name",
      { name: "get", annotations: { readOnlyHint: false } },
      { verb: "update" },
    ],
    ["a name", { name: "list" }, { verb: "read", tier: "safe", effects: [], readOnly: true }],
    ["a description that warns", { name: "go", description: "Delete rows" }, { verb: "delete" }],
    ["never one that vouches", { name: "go", description: "List all files" }, { verb: "unknown" }],
  ])("%s", (_, operation, expected) => {
    expect(classifyConnectorVerb(operation)).toMatchObject(expected);
  });
});

test("trust lowers the care that is needed, a floor raises it again", () => {
  expect(connectorTier({ trust: "builtin" })).toBe("safe");
  expect(connectorTier({ trust: "verified" })).toBe("prompt");
  expect(connectorTier({ trust: "builtin", tierFloor: "danger" })).toBe("danger");
});

test("a tool's name is one that model services take, and stays different from others", () => {
  expect(operationToolName("notion", "notion-search")).toBe("notion_notion-search");
  // Replacing the odd characters would make the first two equal, and cutting would do so to the
  // last two, which differ only at the end.
  const odd = ["files.read", "files/read", "x".repeat(70), `${"x".repeat(70)}y`];
  const names = odd.map((operation) => operationToolName("drive", operation));
  expect(new Set(names).size).toBe(odd.length);
  // The prefix takes 6 characters and the rest at most 58, which makes 64.
  for (const name of names) expect(name).toMatch(/^drive_[A-Za-z0-9_-]{1,58}$/);
  // The same operation must get the same name on each call.
  expect(names[0]).toBe(operationToolName("drive", "files.read"));
});
