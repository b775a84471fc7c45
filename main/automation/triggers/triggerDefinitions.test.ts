/*
 * Checks how loose definitions become complete triggers, how one is saved into a list and how
 * managed entries are left out. The same parser makes the lists that the save and exclude tests
 * start from. A fixed clock keeps generated ids predictable where the tests name or compare them.
 */
import { expect, test } from "vitest";
import type { Trigger } from "../../../common/triggers/trigger.ts";
import { excludeManagedEntries, parseTriggers, saveTrigger } from "./triggerDefinitions.ts";

const now = 1_700_000_000_000;
const stored = { id: "tr_standup", name: "Stand-up", prompt: "Write it" };

test("a definition is completed, and what it can't have is named", () => {
  // One definition with a fault in nearly each field: it is still accepted, since only name,
  // prompt and a slot in the context can refuse an entry.
  const { triggers, errors } = parseTriggers(
    {
      name: " Bug ",
      prompt: " File {input} ",
      icon: "too long an icon",
      hotkey: "Alt+G",
      captures: ["clipboard", "selection", "clipboard"],
      input: "maybe",
      tools: ["x"],
    },
    { now, shape: "synced" },
  );
  // The id is the clock in base 36. The unknown input falls back to "none" without an error.
  expect(triggers).toEqual([
    {
      id: "tr_loyw3v28",
      name: "Bug",
      icon: "",
      hotkey: "",
      prompt: " File {input} ",
      autoSend: true,
      input: "none",
      cwd: "",
      context: [],
      captures: ["clipboard"],
      display: "full",
      model: null,
      pinned: true,
    },
  ]);
  // Errors come in the order in which the parser checks the fields.
  expect(errors.map((error) => error.replace("Bug: ", "").split(" ")[0])).toEqual([
    "icon",
    "hotkey",
    "trigger",
    "selection",
  ]);
});

test.each([
  ["no JSON", "{", /^invalid JSON: /],
  ["a number", 5, "expected an array of triggers, got number"],
  ["null in a list", [null], "trigger entry must be an object, got null"],
  ["no name", { prompt: "x" }, "trigger name is required and must be a non-empty string"],
  ["no prompt", { name: "A", prompt: " " }, "A: prompt is required and must be a non-empty string"],
  ["two slots", { name: "A", prompt: "{input} {input}" }, "A: prompt may contain {input} at most once"],
  [
    "a slot in its context",
    { name: "A", prompt: "x", context: ["{input}"] },
    "A: {input} is supported only in prompt, not standing context",
  ],
])("%s is refused and changes nothing", (_, definition, error) => {
  const current = parseTriggers(stored).triggers;
  // A refusal hands back the list with the same content and exactly one error.
  const answer = saveTrigger(current, definition);
  expect(answer).toMatchObject({ ok: false, triggers: current });
  expect(answer.errors).toEqual([expect.stringMatching(error)]);
});

test("a trigger is replaced by its id, and a new one gets an id that is free", () => {
  const { triggers } = saveTrigger([], stored);
  const changed = saveTrigger(triggers, { ...stored, name: "Daily" });
  expect(changed.triggers).toMatchObject([{ id: "tr_standup", name: "Daily" }]);
  // Both saves start from the same clock, so the second "A" first gets the id of the first and
  // must move on to the next.
  const twice = ["A", "A"].reduce<Trigger[]>(
    (list, name) => saveTrigger(list, { name, prompt: "x" }, { now }).triggers,
    triggers,
  );
  expect(new Set(twice.map(({ id }) => id)).size).toBe(3);
});

test("the user's list leaves out what is managed, by id or by content", () => {
  const [managed, idless, own] = parseTriggers(["A", "B", "C"].map((name) => ({ name, prompt: "x" })))
    .triggers as [Trigger, Trigger, Trigger];
  // Taking the id out and adding the mark leaves the content key as it was, so the entry is found
  // although the user's copy has an id.
  const { id: _, ...content } = idless;
  expect(
    excludeManagedEntries([managed, idless, own], [managed, { ...content, __managedIdless: true }]),
  ).toEqual([own]);
});
