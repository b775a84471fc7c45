/*
 * Checks the slice helpers from age wording up to the statistics behind habits, using plain values
 * and no files. The fitting tests use one-letter texts and a plain join, so that each expected
 * length can be counted by hand. The last test builds episodes through a small factory and sends
 * the same list through the tool statistics, the affinity and the vocabulary. All ages hang on a
 * fixed now, which keeps the results independent of the clock.
 */
import { describe, expect, test } from "vitest";
import type { MemoryEpisode } from "../asks/memoryEpisode.ts";
import { dayMs } from "../asks/scores.ts";
import { agePhrase, agePhrases } from "./agePhrases.ts";
import { fitSectionsToBudget, hardTrimSlice } from "./sliceBudget.ts";
import { assembleSlice } from "./sliceTexts.ts";
import { toolAffinity, toolStatsFromEpisodes, userVocabulary } from "./toolStats.ts";

const hour = 3_600_000;
const now = 1000 * dayMs;

test("ages are told in the unit that says enough, and apart where they would read alike", () => {
  const ages = [0, 1, 13, 14, 59, 60].map((days) => agePhrase(now - days * dayMs, now));
  expect(ages).toEqual(["today", "yesterday", "13 days ago", "2 weeks ago", "8 weeks ago", "2 months ago"]);
  // Four of these have a known time, and three fall within today. The newest of those is one hour
  // old and keeps the bare phrase; the others are measured from it, by 3 hours and by 1 ms.
  const stamps = [now - 4 * hour, now - hour, now - 30 * hour, undefined, now - hour - 1];
  expect(agePhrases(stamps, now)).toEqual([
    "today, 3 hours earlier",
    "today",
    "yesterday",
    "",
    "today, moments earlier",
  ]);
});

describe("a slice that is too long", () => {
  const sections = [
    { id: "cwd", variants: ["aaaa", "a"] },
    { id: "facts", variants: [] },
    { id: "affinity", variants: ["bbbb", "bb", "b"] },
    { id: "vocabulary", variants: ["cc"] },
  ] as const;
  const assemble = (texts: readonly string[]) => texts.join("");

  // The last column is what served reports: variants still available from the one in use, so the
  // longest of three gives 3 and a left-out section 0. At 7, affinity has shrunk twice, from 10
  // characters over 8 to 7, before cwd is touched. At 3 every section is at its shortest, and
  // vocabulary is dropped.
  test.each([
    [10, "aaaabbbbcc", [2, 3, 1]],
    [8, "aaaabbcc", [2, 2, 1]],
    [7, "aaaabcc", [2, 1, 1]],
    [4, "abcc", [1, 1, 1]],
    [3, "ab", [1, 1, 0]],
    [1, "a", [1, 0, 0]],
  ])("at %i characters, later sections give way first", (budget, text, kept) => {
    const { served, ...fitted } = fitSectionsToBudget(sections, { budget, assemble });
    expect(fitted.text).toBe(text);
    expect([served.cwd, served.affinity, served.vocabulary]).toEqual(kept);
  });

  test("what can't shrink is cut at a line, behind a note", () => {
    const text = `${"first line\n".repeat(3)}${"x".repeat(200)}`;
    // The text has 233 characters and the note 42, which leaves room for 47. The last line break
    // before that is at 32, so 32 characters stay and 201 go.
    const trimmed = hardTrimSlice(text, 90);
    expect(trimmed).toBe("[memory slice truncated: 201 chars elided]\nfirst line\nfirst line\nfirst line");
    expect(hardTrimSlice("x".repeat(300), 60)).toHaveLength(60);
    expect(hardTrimSlice(text, 10)).toBe("");
  });
});

test("the past stands together under its header; without it there is none", () => {
  expect(assembleSlice(["cwd", "places", "tasks"])).toMatch(/^Memory — .*:\ncwd\ntasks\n\nplaces$/);
  expect(assembleSlice(["", "places", "", "", "habits"])).toBe("places\n\nhabits");
});

test("habits are read from attended work that succeeded", () => {
  const episode = (fields: Partial<MemoryEpisode>): MemoryEpisode => ({
    ts: 1,
    coarseKey: "",
    fullKey: "",
    keywords: ["fix"],
    intent: "fix it",
    tools: ["grep", "grep"],
    outcome: "completed",
    cwd: null,
    unattended: false,
    ...fields,
  });
  // More redundant runs than runs are given for grep on purpose: the 5 is capped at 3, which
  // leaves no credited run. For ls 4 - 1 = 3 are credited, which puts it ahead of grep below.
  const usage = {
    tools: [
      { tool: "grep", runs: 3, redundant: 5 },
      { tool: "ls", runs: 4, redundant: 1 },
    ],
  };
  const episodes = [
    episode({ usage }),
    episode({ usage, tools: ["ls"], intent: "list", keywords: ["list"], ts: 2 }),
    episode({ outcome: "error", tools: ["broken"] }),
    episode({ unattended: true, tools: ["hooked"] }),
  ];
  expect(toolStatsFromEpisodes(episodes).get("grep")).toMatchObject({
    invocations: 1,
    runs: 3,
    redundantRuns: 3,
    creditedRuns: 0,
  });
  const attended = episodes.slice(0, 3);
  expect(toolAffinity(attended).tools.map(({ tool }) => tool)).toEqual(["ls", "grep"]);
  expect(userVocabulary(attended)).toEqual({ taskCount: 2, words: ["fix", "list"] });
});
