/*
 * Checks which earlier asks are offered again and how they are ranked. Past episodes with a score
 * go in, and the proposals that come out are compared by their text or as a whole.
 */
import { expect, test } from "vitest";
import type { MemoryEpisode } from "../memory/asks/memoryEpisode.ts";
import { dayMs } from "../memory/asks/scores.ts";
import { proposeIntents } from "./intentProposals.ts";

/** Each ask made once a day, or as often as `apart` says. */
function precedents(
  intents: string[],
  { apart = dayMs, score = 1, ...fields }: Partial<MemoryEpisode> & { apart?: number; score?: number } = {},
) {
  return intents.map((intent, index) => {
    const keys = { coarseKey: "", fullKey: "", keywords: [], tools: ["run_command"] };
    const episode = {
      ...keys,
      ts: index * apart,
      intent,
      outcome: "completed",
      cwd: null,
      unattended: false,
      ...fields,
    };
    return { episode, score };
  });
}
const twice = (intent: string) => [intent, intent];

// One prefix is dropped from the ask, but two different ones rule it out. The long ask has over 80
// characters, so its first sentence stands for it; the long sentence has no end to cut at.
// "facade" has no digit, which a commit needs.
test.each([
  ["asked on two days", twice("fix the tests"), "fix the tests"],
  ["with a path in front once", ["~/app fix the tests", "fix the tests"], "fix the tests"],
  ["about two subjects", ["api: run build", "web: run build"], undefined],
  [
    "a long ask by its first sentence",
    twice(`run the checks. ${"then do more ".repeat(9)}`),
    "run the checks.",
  ],
  ["a long sentence", twice("do this and that ".repeat(9)), undefined],
  ["an address", twice("read https://a.b"), undefined],
  ["a commit", twice("revert 3f9a2c1d"), undefined],
  ["an issue", twice("close #42"), undefined],
  ["a word of letters that could be digits", twice("update the facade"), "update the facade"],
])("%s", (_, intents, expected) => {
  expect(proposeIntents(precedents(intents))[0]?.intent).toBe(expected);
});

// The three asks span 40 minutes, so they don't reach the two occasions needed.
test("trying again within the hour is one occasion", () => {
  expect(proposeIntents(precedents(["a", "a", "a"], { apart: 20 * 60_000 }))).toEqual([]);
});

// Two asks with score 1 give 2 * 1.1 = 2.2. The folder makes that 2.75, and a rate of 0 makes it
// 1.65. Divided by 2.75 they are 1, 0.8 and 0.6.
test("the present folder and accepted tools speak for an ask; the strongest has 1", () => {
  const destination = { locator: "~/p", path: "/h/p", label: "p", kind: "repo" } as const;
  const known = [
    ...precedents(twice("plain")),
    ...precedents(twice("here"), { cwd: "/h/p" }),
    ...precedents(twice("disliked"), { tools: ["sweep"] }),
  ];
  const instincts = { sweep: { acceptRate: 0 } };
  expect(proposeIntents(known, { destination, instincts })).toEqual([
    {
      intent: "here",
      tools: ["run_command"],
      confidence: 1,
      occurrences: 2,
      destination: { locator: "~/p", label: "p", kind: "repo" },
    },
    { intent: "plain", tools: ["run_command"], confidence: 0.8, occurrences: 2 },
    { intent: "disliked", tools: ["sweep"], confidence: 0.6, occurrences: 2 },
  ]);
});
