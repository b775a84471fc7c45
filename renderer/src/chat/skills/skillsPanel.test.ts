/*
 * Runs the real panel against a fake main process, and checks both the requests that it makes and
 * the store that they leave behind. The cases cover the way from typed arguments over a run to
 * accepted parameters, work on two skills at once, and refusals. The last test takes the two
 * helpers of skillWords by themselves.
 */
import { expect, test } from "vitest";
import type { CatalogRoutine, ListedRoutine } from "../../../../common/routines/routine.ts";
import { fakeMain } from "../../../../testing/fakeMain.ts";
import { createSkillsPanel } from "./skillsPanel.ts";
import { lastFiredLabel, routineLiteralArgs } from "./skillWords.ts";

/**
 * The panel's methods read no more of a skill than these two fields.
 */
const skill = (id: string) => ({ id, name: id }) as ListedRoutine;

test("a skill runs with what was typed, and what it then asks for is taken over", async () => {
  const parameterizedRoutine = { id: "a" };
  const { api, called } = fakeMain({
    attemptRoutine: () => ({ ok: true, routines: [skill("a")], parameterizedRoutine }),
    saveRoutine: () => ({ ok: true, routines: [skill("b")] }),
  });
  const panel = createSkillsPanel(api, async () => false);
  panel.setParam("a", "path", "x");
  // Its value is a number, so the "7" typed next has to reach the request as 7.
  const limit = { stepId: "s1", tool: "grep", key: "limit", value: 5 };
  panel.setArgument("a", limit, "7");
  await panel.attempt(skill("a"), { dryRun: false });
  // An emptied box is sent as empty text; Number("") would have made it 0.
  panel.setArgument("a", limit, "");
  await panel.attempt(skill("a"), { dryRun: true });
  const request = { id: "a", params: { path: "x" } };
  expect(called("attemptRoutine")).toEqual([
    [{ ...request, dryRun: false, argumentOverrides: { s1: { limit: 7 } } }],
    [{ ...request, dryRun: true, argumentOverrides: { s1: { limit: "" } } }],
  ]);
  await panel.acceptParameters(skill("a"));
  expect(called("saveRoutine")).toEqual([[parameterizedRoutine, "a"]]);
  // The run's result and the overrides belonged to the old steps and are gone, while the typed
  // parameter stays. The key "a" remains in attempts, with undefined as its value.
  expect(panel.store.get()).toMatchObject({
    skills: [{ id: "b" }],
    attempts: new Map([["a", undefined]]),
    inputs: new Map([["a", { params: { path: "x" }, overrides: {} }]]),
  });
});

test("two skills are busy each for itself, and what is refused is told", async () => {
  // Takes the resolver of the run, so that the test decides when it ends.
  let end = (_: unknown) => {};
  const { api, called } = fakeMain({
    attemptRoutine: () => new Promise((resolve) => (end = resolve)),
    patchRoutine: () => ({ ok: false, error: "that patch is not on offer" }),
    // A folder that isn't usable must not be sent, so the draft below goes out without "/gone".
    workingDirectory: () => ({ usable: false, path: "/gone" }),
    draftRoutineFromSentence: () => Promise.reject(new Error("no")),
    installCatalogRoutine: () => ({ ok: false, error: "", catalog: [] }),
  });
  const panel = createSkillsPanel(api, async () => false);
  // Not awaited: "a" has to be still busy while "b" is patched and refused.
  const first = panel.attempt(skill("a"), { dryRun: true });
  await panel.patch(skill("b"), "s1", { id: "p", label: "", step: null });
  expect(panel.store.get()).toMatchObject({ busy: new Set(["a"]), error: "that patch is not on offer" });
  end({ ok: true, routines: [] });
  await first;
  // Nothing has been written yet, so this call asks for nothing, and one request is all that is
  // found below.
  await panel.draft();
  panel.setSentence(" Tidy up ");
  await panel.draft();
  expect(called("draftRoutineFromSentence")).toEqual([[{ sentence: "Tidy up", cwd: "" }]]);
  // The words stay as they were typed, spaces included; what was trimmed is the request.
  expect(panel.store.get()).toMatchObject({ error: "Couldn't draft that skill.", sentence: " Tidy up " });
  await panel.install({ id: "c", title: "C" } as CatalogRoutine);
  expect(panel.store.get()).toMatchObject({ error: "Couldn't install “C”.", busy: new Set() });
  await panel.remove(skill("a"));
  expect(called("deleteRoutine")).toEqual([]);
});

test("only what a user can type in is offered, and a run at the epoch is one", () => {
  // The boolean, the list and the placeholder are what has to be left out.
  const args = { path: "x", limit: 5, all: true, list: [], asked: "{{asked}}" };
  const literals = routineLiteralArgs({ steps: [{ id: "s1", tool: "grep", args }] });
  expect(literals.map(({ key }) => key)).toEqual(["path", "limit"]);
  // Zero is a valid time and must not pass for a missing one. 9e15 lies beyond the 8.64e15
  // milliseconds that a Date can hold.
  expect([0, undefined, 9e15].map(lastFiredLabel)).toEqual([
    "last fired 1970-01-01",
    "never fired",
    "never fired",
  ]);
});
