/*
 * Pins down how `turnsOf` cuts a list before each prompt and which turn records it hands back
 * unchanged. Each step passes the turns of an earlier one as the known ones, so the order of the
 * steps matters. `toBe` checks for the same object, `toEqual` only for equal content.
 */
import { expect, test } from "vitest";
import type { StoredEvent } from "../../../../../common/sessions/sessionEvent.ts";
import { turnsOf } from "./turns.ts";

const row = (type: string): StoredEvent => ({ type });
const starts = (turns: ReturnType<typeof turnsOf>) =>
  turns.map(({ start, events }) => [start, events.length]);

test("a new event changes the last turn alone, an earlier beginning none, and another conversation all", () => {
  const events = ["session_started", "user_prompt", "assistant_done", "user_prompt"].map(row);
  const turns = turnsOf(events);
  expect(starts(turns)).toEqual([
    [0, 1],
    [1, 2],
    [3, 1],
  ]);
  const grown = turnsOf([...events, row("tool_call"), row("user_prompt")], turns);
  expect(starts(grown)).toEqual([
    [0, 1],
    [1, 2],
    [3, 2],
    [5, 1],
  ]);
  // The finished turn is the very same record, though the list around it is new.
  expect(grown[1]).toBe(turns[1]);
  expect(turnsOf([...events], turns)[2]).toBe(turns[2]);

  const beginning = [row("session_started"), row("user_prompt")];
  // Two rows put in front count as -2 and -1, so the known turns keep their numbers.
  const whole = turnsOf([...beginning, ...events], turns);
  expect(starts(whole).slice(0, 3)).toEqual([
    [-2, 1],
    [-1, 1],
    [0, 1],
  ]);
  expect(whole[3]).toBe(turns[1]);
  const later = turnsOf([...beginning, ...events, row("user_prompt")], whole);
  expect([later[4], later[5]?.start]).toEqual([whole[4], 4]);

  expect(starts(turnsOf([row("user_prompt")], grown))).toEqual([[0, 1]]);
  expect(turnsOf([], grown)).toEqual([]);
});
