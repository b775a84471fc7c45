/*
 * Follows an ask through memory. Its text and window become a signature with keys and keywords,
 * and these serve to rank earlier episodes as precedents. Episodes are also reduced to occasions
 * and weighed as readings, from which a vague ask gets its usual meaning or a list of candidates.
 * The tests use made-up episodes and mostly a fixed time, so that ages, and with them scores, come
 * out exact.
 */
import { describe, expect, test } from "vitest";
import { hookOrigin } from "../../../core/sessions/hookOrigin.ts";
import { isAttendedEpisode, type MemoryEpisode } from "./memoryEpisode.ts";
import { makeMemorySignature } from "./memorySignature.ts";
import { occasionsOf } from "./occasions.ts";
import { scorePrecedents } from "./precedents.ts";
import { dominantReading, isSplitReading, weighReadings } from "./readings.ts";
import { dayMs } from "./scores.ts";
import { checkIntentAmbiguity, isVagueAsk, usualReading } from "./vagueAsks.ts";

const hour = 3_600_000;
const now = 1000 * dayMs;

/**
 * Fills in an attended, completed episode of this very moment with empty keys, so that each test
 * names just the fields it is about.
 */
function episode(fields: Partial<MemoryEpisode>): MemoryEpisode {
  const keys = { coarseKey: "", fullKey: "", keywords: [], intent: "", tools: [] };
  return { ts: now, ...keys, outcome: "completed", cwd: null, unattended: false, ...fields };
}

describe("the signature of an ask", () => {
  test("the same ask in the same window has the same key, whatever its form", () => {
    const ask = { frontApp: "Code", windowTitle: "/Users/ann/p - Code", home: "/Users/ann" };
    // Capitals, the tab and the question mark are evened out, and the home folder in the title
    // becomes "~". "Can", "you" and "the" are stop words and don't become keywords.
    const signature = makeMemorySignature({ ...ask, intent: "Can you FIX the\tfailing tests?" });
    expect(signature).toMatchObject({
      app: "code",
      titlePattern: "~/p - code",
      intent: "can you fix the failing tests",
      keywords: ["fix", "failing", "tests"],
      questionKeywords: ["fix", "failing", "tests"],
    });
    expect(makeMemorySignature({ ...ask, intent: "can you fix the failing tests" }).fullKey).toBe(
      signature.fullKey,
    );
  });

  test("a question tells what the ask is about", () => {
    // Once there is a question, only its words count: "fix" from the first sentence is gone, and
    // "the" is a stop word.
    const { questionKeywords } = makeMemorySignature({ intent: "Fix it. Why does the build fail?" });
    expect(questionKeywords).toEqual(["why", "does", "build", "fail"]);
  });

  test("a secret is nowhere in it, nor is what stands for it a keyword", () => {
    const secret = "Sesame-Open-9";
    const signature = makeMemorySignature({
      windowTitle: `password=${secret} — Notes`,
      intent: `log in with password=${secret} now`,
    });
    expect(JSON.stringify(signature).toLowerCase()).not.toMatch(/sesame|open-9/);
    // The marker that replaces a secret is removed before the text is split into words; otherwise
    // its own words would end up as keywords. "In" is a stop word, "now" is not.
    expect(signature.keywords).toEqual(["log", "with", "password", "now"]);
  });

  test("of a long ask only the ends count, and no secret is cut where they begin", () => {
    const pasted = Array.from({ length: 40_000 }, (_, line) => `socket ${line} closed`).join("\n");
    // Moves the secret across the point where the last 1000 characters begin. With 975 characters
    // behind it, the whole "password=Sesame-Open-9" of 22 characters still fits; with 999, a plain
    // cut would keep only its last character. Redacting has to come before cutting, as half a
    // secret without its name is no longer recognised.
    for (let behind = 975; behind < 1000; behind++) {
      const end = " Why does this happen?".padStart(behind, "x ");
      const signature = makeMemorySignature({ intent: `${pasted} password=Sesame-Open-9${end}` });
      expect(signature.questionKeywords).toContain("happen");
      // A thousand characters from each end, the mark between them and the key separators make
      // about 2005.
      expect(signature.fullKey.length).toBeLessThan(2100);
      // Looks for "same" and not "sesame", because a cut would leave the tail of the word.
      expect(signature.fullKey).not.toMatch(/same|open-9/);
    }
  });
});

// The unattended flag outweighs an origin that claims somebody was there. A hook counts as watched
// only when its origin says so, and an old record that has just a surface can't say so.
test.each([
  [
    "unattended, whatever its origin",
    { unattended: true, origin: { surface: "hook", attended: true } },
    false,
  ],
  ["of a hook that somebody watched", { origin: hookOrigin({ hookId: 7, attended: true }) }, true],
  ["of a hook", { origin: hookOrigin({}) }, false],
  ["of an old hook", { surface: "hook" }, false],
  ["of the chat", { origin: { surface: "chat" } }, true],
])("a run %s", (_, fields, attended) => {
  expect(isAttendedEpisode(episode(fields))).toBe(attended);
});

test("precedents: the window and the words count before age; what failed elsewhere never comes", () => {
  const signature = makeMemorySignature({ frontApp: "Code", windowTitle: "p", intent: "fix login test" });
  const { fullKey, coarseKey } = signature;
  // The same window gives 3 × 0.6 = 1.8, plus 1 for being recent and 0.5 for completion: 3.3. The
  // same ask has 3 from its full key and 0.5 from completion before any words count, so it leads
  // despite its 60 days. The rejected one gets 1 − 1 = 0, and only scores above 0 are kept.
  const scored = scorePrecedents(
    [
      episode({ intent: "rejected", outcome: "rejected" }),
      episode({ intent: "other, older", outcome: "accepted", ts: now - hour }),
      episode({ intent: "other", outcome: "accepted" }),
      episode({
        intent: "same ask",
        fullKey,
        coarseKey,
        keywords: ["fix", "login", "test"],
        ts: now - 60 * dayMs,
      }),
      episode({ intent: "same window", coarseKey, keywords: ["deploy"] }),
    ],
    signature,
    { now, k: 4 },
  );
  expect(scored.map((entry) => entry.episode.intent)).toEqual([
    "same ask",
    "same window",
    "other",
    "other, older",
  ]);
  // 1 for being recent and 1 for "accepted"; neither window nor words match.
  expect(scored[2]?.score).toBe(2);
});

test("a reading dominates by its share, from three uses on", () => {
  // Each letter is one use of a reading, all at the same time, so the weights differ only by how
  // often a letter occurs.
  const uses = (text: string) => [...text].map((reading) => ({ reading, ts: now }));
  const dominant = (text: string) =>
    dominantReading(weighReadings(uses(text), { now }), { totalCount: text.length });
  // Two uses are too few even when they agree. Three of four are enough for "a", while two against
  // two leave nothing dominant.
  expect([dominant("aa"), dominant("aaa"), dominant("aaab"), dominant("aabb")]).toEqual([
    null,
    "a",
    "a",
    null,
  ]);
  expect(isSplitReading(weighReadings(uses("aabb")))).toBe(true);
  // A use loses half its weight in 30 days.
  expect(weighReadings([{ reading: "a", ts: now - 30 * dayMs }], { now })[0]?.weight).toBe(0.5);
});

// Having no keywords is not enough to be vague: keywords are made of a to z and digits, so the
// Russian ask has none and still counts as clear. A number like "#7" also makes an ask specific.
test.each([
  ["deal with this", true],
  ["deploy", true],
  ["hello", true],
  ["fix the flaky login test", false],
  ["fix #7", false],
  ["почини тесты", false],
  ["répare ça", false],
])("vague: %s is %s", (intent, vague) => {
  expect(isVagueAsk(intent, makeMemorySignature({ intent }).keywords)).toBe(vague);
});

describe("what a vague ask usually means", () => {
  const meaning = (intent: string, readings: string[]) =>
    usualReading(
      makeMemorySignature({ intent }),
      readings.map((reading) => ({ reading, ts: now })),
      now,
    );
  // One more than the three uses a dominant reading needs, so that a null below comes from the ask
  // and not from too little history.
  const deploys = Array<string>(4).fill("deploy to staging");

  // The single word "deploy" is expanded since the reading begins with it; "staging" stands inside
  // the reading and is left alone. Greetings, thanks and short answers stay as they are even where
  // the history would offer something longer.
  test.each([
    ["a phrase that says nothing", "sort this out", deploys, "deploy to staging"],
    ["a word that the reading holds", "deploy", deploys, "deploy to staging"],
    ["a word in the middle of it", "staging", deploys, null],
    ["a greeting", "hello", deploys, null],
    ["nothing but a sign", "?", deploys, null],
    ["what was always meant as it is", "deploy", ["deploy", "deploy", "deploy"], null],
    ["thanks", "thanks", Array<string>(4).fill("deploy to staging, thanks"), null],
    ["a short answer", "ok yes, thank you", Array<string>(4).fill("ok yes, thank you for that"), null],
  ])("%s", (_, intent, readings, expected) => {
    expect(meaning(intent, readings)).toBe(expected);
  });
});

test("a chat is one occasion, by how it ended, and so is trying again within the hour", () => {
  const done = (intent: string, hours: number, sessionId?: string) =>
    episode({ intent, ts: now + hours * hour, sessionId });
  // The three chat entries collapse into the last, at hour 5. The others have no chat and are
  // compared with the attempt just before, even one that was itself dropped: 6.9 and 7.8 each
  // follow within 0.9 hours and go, although 7.8 is 1.8 hours after 6. Hour 9 comes 1.2 hours
  // after 7.8 and counts anew.
  const occasions = occasionsOf(
    [
      done("in the wrong place", 0, "chat"),
      done("in the right one", 0.1, "chat"),
      done("in the right one", 5, "chat"),
      done("before there were chats", 6),
      done("before there were chats", 6.9),
      done("before there were chats", 7.8),
      done("before there were chats", 9),
    ],
    ({ intent }) => intent,
  );
  expect(occasions.map(({ reading, ts }) => [reading, (ts - now) / hour])).toEqual([
    ["in the right one", 5],
    ["before there were chats", 6],
    ["before there were chats", 9],
  ]);
});

test("a vague ask is offered what it may mean, but not itself", () => {
  // Returns the mode followed by the candidates, so that one comparison covers both.
  const check = (intent: string, ...intents: string[]) => {
    const precedents = intents.map((text) => ({ episode: episode({ intent: text }), score: 1 }));
    const { mode, candidates } = checkIntentAmbiguity({ intent, keywords: [], precedents });
    return [mode, ...candidates.map(({ reading }) => reading)];
  };
  // "a" is offered once though two precedents hold it, and the ask itself is left out despite its
  // capital letter.
  expect(check("deal with this", "a", "a", "b", "Deal with this")).toEqual(["propose", "a", "b"]);
  // With the ask itself set aside a single candidate remains, which is no choice to put before the
  // user.
  expect(check("deal with this", "a", "deal with this")).toEqual(["proceed"]);
});
