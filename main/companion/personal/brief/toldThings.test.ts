import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../testing/temporaryFolder.ts";
import { RetentionPolicy } from "../../../core/sessions/retentionPolicy.ts";
import { createToldThings } from "./toldThings.ts";

const hourMs = 3_600_000;

test("a thing is news once, while it stays, and again when it comes back", () => {
  const path = join(temporaryFolder(), "told.json");
  /** What is news at an hour, in a program that was just started. */
  const newsAt = (hour: number, there: string[]) => {
    const things = createToldThings(path, new RetentionPolicy(30));
    const news = things.newsOf(there, there, hour * hourMs);
    things.save();
    return [...news];
  };
  expect(newsAt(0, ["disk", "pull"])).toEqual(["disk", "pull"]);
  // The computer was off for days.
  expect(newsAt(60, ["pull"])).toEqual([]);
  expect(newsAt(61, ["disk", "pull"])).toEqual(["disk"]);
  expect(newsAt(62, ["pull"])).toEqual([]);
  expect(newsAt(63, ["disk", "pull"])).toEqual([]);
});
