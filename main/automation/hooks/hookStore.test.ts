/*
 * Exercises the hook store against real files in temporary folders: what survives a reopening,
 * what is refused, and how revisions and approvals count. Each test gets its store from one
 * helper, which can also open a second store on the same file, as a restart would. Flushing comes
 * before reading the file, since events and runs are not written at once.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { HookStore } from "./hookStore.ts";

const source = { type: "schedule", schedule: "every 15 minutes" };
const input = { name: "Tidy", instruction: "Tidy up.", source };

function newStore(file = join(temporaryFolder(), "hooks.json")) {
  // Each look at the clock gives the next number, and stores opened by the same helper call share
  // it, so times keep rising across a reopening.
  let time = 1000;
  const open = () => new HookStore(file, { now: () => time++ });
  return { file, store: open(), open };
}

test("what is stored comes back, without what can't be read any more", () => {
  const { file, store, open } = newStore();
  const { id } = store.create(input);
  const other = store.create({ ...input, name: "Other" }).id;
  for (const hookId of [id, other]) {
    store.startInvocation({ hookId, event: { eventId: "e", summary: "Scheduled" } });
    expect(store.acceptEvent(hookId, "e")).toBe(true);
  }
  store.flush();
  const stored = JSON.parse(readFileSync(file, "utf8"));
  expect(stored.schemaVersion).toBe(1);
  // The second hook gets a source of an unknown kind, which should cost only that hook and what
  // belongs to it.
  stored.hooks[1].source = { type: "webhook" };
  writeFileSync(file, JSON.stringify(stored));

  const again = open();
  expect(again.list()).toEqual([store.get(id)]);
  expect(again.invocations(id)).toMatchObject([{ status: "queued", hookSnapshot: { name: "Tidy" } }]);
  expect(again.invocations(other)).toEqual([]);
  // The remembered event still blocks a repeat for the hook that was kept. For the lost one it
  // counts as new, as its seen events went with it.
  expect(again.acceptEvent(id, "e")).toBe(false);
  expect(again.acceptEvent(other, "e")).toBe(true);
  expect(again.stopLeftInvocations()).toBe(1);
  again.flush();
  expect(open().invocations(id)).toMatchObject([{ status: "stopped", resultText: "interrupted by restart" }]);
});

test("a file that can't be read is moved aside", () => {
  const { file, store, open } = newStore();
  store.create(input);
  writeFileSync(file, "{ half");
  expect(open().list()).toEqual([]);
  const [aside = ""] = readdirSync(join(file, "..")).filter((name) => name.includes("corrupt"));
  expect(readFileSync(join(file, "..", aside), "utf8")).toBe("{ half");
});

test("each change by the user is a revision, and what can't be is refused", () => {
  const { store } = newStore();
  const { id } = store.create(input);
  const revision = (patch: object) => store.update(id, patch)?.revision;
  // The name is the same as before, yet it counts as a change: only a status is compared with the
  // old value.
  expect(revision({ name: "Tidy" })).toBe(2);
  expect(revision({ status: "paused" })).toBe(3);
  expect(revision({ status: "paused" })).toBe(3);
  // Two fields in one patch make one revision, and the limit given as text is stored as a number.
  expect(revision({ policy: { queueLimit: "3" }, shareGlobalApprovals: true })).toBe(4);
  expect(store.get(id)?.policy).toMatchObject({ queueLimit: 3, shareGlobalApprovals: true });
  expect(() => store.update(id, { name: " " })).toThrow("hook name and instruction cannot be empty");
  expect(() => store.update(id, { source: { type: "schedule", schedule: "x" } })).toThrow(/an interval/);
  expect(() => store.create({ ...input, id })).toThrow("hook id already exists");
  expect(() => store.create({ ...input, source: {} })).toThrow(/^hook requires a name, instruction/);
  store.delete(id);
  expect(revision({ name: "Back" })).toBeUndefined();
});

test("a call is approved for good in one version of its tool, until that is taken back", () => {
  const { store } = newStore();
  const { id } = store.create(input);
  const key = { shape: "git fetch", tool: "run_command", version: "builtin" };
  store.noteApprovalPrompt(id, key);
  expect(store.matchingApproval(id, key)).toBeNull();
  // Approving counts as a prompt as well, so the one noted above becomes two.
  expect(store.alwaysApprove(id, key)).toMatchObject({ prompts: 2, always: true });
  expect(store.matchingApproval(id, key)).not.toBeNull();
  expect(store.matchingApproval(id, { ...key, version: "2" })).toBeNull();
  store.revokeApproval(id, key);
  expect(store.matchingApproval(id, key)).toBeNull();
  // A revoked approval isn't taken up again: the next prompt begins a new entry at 1, and the old
  // one stays beside it, which makes two.
  expect(store.noteApprovalPrompt(id, key)).toMatchObject({ prompts: 1, revokedAt: null });
  expect(store.get(id)?.approvals).toHaveLength(2);
});
