/*
 * Checks which texts can claim a waiting draft and how a draft ends, with a clock set by hand and
 * a list of the reported ends.
 */
import { beforeEach, expect, test } from "vitest";
import { createTriggerDraftStore } from "./triggerDrafts.ts";

let time = 0;
let ends: string[];
beforeEach(() => {
  time = 0;
  ends = [];
});
const makeStore = () =>
  createTriggerDraftStore({ now: () => time, onResolved: ({ status }) => void ends.push(status) });
/**
 * The empty range lies between the two blanks, so "Fix " and " now" are fixed.
 */
const draft = { prompt: "Fix  now", inputRange: { start: 4, end: 4 }, requiresInput: true };

test.each([
  ["Fix it now", "claimed", ["claimed"]],
  ["Fix  now", "input-required", []],
  ["Fix    now", "input-required", []],
  ["Mend it now", "draft-mismatch", []],
])("%j is %s", (text, status, expected) => {
  const store = makeStore();
  const { token } = store.issue(draft);
  expect(store.claim(token, text).status).toBe(status);
  expect(ends).toEqual(expected);
  // A refused claim leaves the draft waiting.
  expect(store.peek() === null).toBe(status === "claimed");
});

test("only the newest draft waits, and not for long", () => {
  const store = makeStore();
  const first = store.issue(draft);
  const second = store.issue(draft);
  expect(store.claim(first.token, "Fix it now").status).toBe("token-mismatch");
  // Exactly the default lifetime, which already counts as too old. Expiry empties the store, so
  // the later cancel finds no token.
  time = 600_000;
  expect(store.claim(second.token, "Fix it now").status).toBe("expired");
  expect(store.cancel(second.token).status).toBe("token-mismatch");
  expect(ends).toEqual(["replaced", "expired"]);
});
