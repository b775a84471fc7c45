/*
 * Checks how git worktrees become branch and worktree choices, and how a model's serving state
 * becomes a notice. The tests share two fixed records and override single fields by spreading
 * them.
 */
import { expect, test } from "vitest";
import type { GitContext, SessionModelView } from "../../../../common/sessions/sessionRecords.ts";
import { branchChoices, modelChoices, unservedModelNotice, worktreeChoices } from "./pickerChoices.ts";

/**
 * Two worktrees share a branch and one has none, which covers both duplicates and the detached
 * case.
 */
const git: GitContext = {
  currentWorktreePath: "/w/b",
  currentBranch: "main",
  worktrees: [
    { path: "/w/a", branch: "main" },
    { path: "/w/b", branch: "main" },
    { path: "/w/c", branch: "" },
  ],
};

test("a branch stands for the first worktree that has it", () => {
  expect(branchChoices(git, "/w/a")).toEqual([{ value: "/w/a", label: "main" }]);
  // The current worktree is not the first on "main", so it is put in front as a disabled entry.
  expect(branchChoices(git, "/w/b")).toEqual([
    { value: "/w/b", label: "main", disabled: true },
    { value: "/w/a", label: "main" },
  ]);
  // Only the detached worktree is left: without branches there is no extra entry for the current
  // path either.
  expect(branchChoices({ ...git, worktrees: git.worktrees.slice(2) }, "/w/c")).toEqual([]);
  expect(worktreeChoices(git).map(({ label }) => label)).toEqual(["main · a", "main · b", "Detached · c"]);
});

/**
 * The pinned model is in neither list, so the unchanged record is the unserved case.
 */
const view: SessionModelView = {
  pinned: "old",
  effective: "old",
  models: ["new"],
  served: ["new"],
  custom: [],
  efforts: [],
  effort: "",
};

test.each([
  ["is not served", {}, "Old is not available from this endpoint yet. Sending will fail until it is."],
  ["was added by the user", { custom: ["old"] }, ""],
  ["may be served: nothing is known", { served: [] }, ""],
  ["is served", { pinned: "", effective: "new" }, ""],
])("the chosen model %s", (_, fields, notice) => {
  expect(unservedModelNotice({ ...view, ...fields })).toBe(notice);
});

test("a chosen model that is no longer offered stays among the choices", () => {
  // The missing model is added at the end, behind those on offer.
  expect(modelChoices(view)).toEqual(["new", "old"]);
});
