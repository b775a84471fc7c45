/*
 * Runs the session search against real log files in a temporary folder and checks both the batches
 * sent on the way and the summary at the end. The logs are written once and shared by the tests,
 * which only read them. A small helper runs one search over the same five sessions in a fixed
 * order, collects the batches and can raise the abort signal after a given number of them.
 */
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { SessionSearchBatch } from "../../../common/sessions/sessionRecords.ts";
import { searchSessions } from "./sessionSearch.ts";

const folder = fs.mkdtempSync(join(tmpdir(), "search-"));
afterAll(() => fs.rmSync(folder, { recursive: true }));
/**
 * The decomposed É and the double space in `a` test the folding, and each İ in `turkish` takes two
 * units in lower case. `c` holds the word only in a row type that isn't searched, so it must never
 * match.
 */
const rows: Record<string, object[]> = {
  turkish: [{ type: "user_prompt", text: `${"İ".repeat(70)} dolmuş` }],
  a: [{ type: "user_prompt", text: `0123456789 E\u0301COLE  ${"x".repeat(500)}` }],
  b: [
    { type: "tool_result", command: "ls", output: "the école" },
    { type: "other", text: "école" },
  ],
  c: [{ type: "other", text: "école" }],
};
beforeAll(() => {
  for (const [id, list] of Object.entries(rows)) {
    fs.writeFileSync(join(folder, id), list.map((row) => `${JSON.stringify(row)}\n`).join(""));
  }
  // The spaces alone use up the 4,194,304 bytes that are read of one log, so the prompt behind
  // them is not reached and the summary says truncated.
  fs.writeFileSync(join(folder, "long"), `${" ".repeat(4_194_304)}\n{"type":"user_prompt","text":"école"}\n`);
});

async function search(
  query: string,
  { limit, abortAfter = 99 }: { limit?: number; abortAfter?: number } = {},
) {
  const batches: SessionSearchBatch[] = [];
  const signal = { aborted: false };
  const result = await searchSessions(
    { requestId: "r", query, limit },
    {
      sessions: () => ["a", "b", "c", "long", "turkish"].map((id) => ({ id, title: `Session ${id}` })),
      transcriptPath: (id) => join(folder, id),
      signal,
      onBatch(batch) {
        batches.push(batch);
        // The signal is raised inside the callback, so the search meets it at its next check. The
        // default of 99 is more than these searches send.
        signal.aborted = batches.length >= abortAfter;
      },
    },
  );
  return { batches, result };
}

test("titles come first, then each transcript as it is found, in any form of the letters", async () => {
  const { batches, result } = await search(" École ");
  expect(
    batches.map(({ where, matches, done }) => [where, matches.map(({ id }) => id).join(), done]),
  ).toEqual([
    ["title", "", false],
    ["transcript", "a", false],
    ["transcript", "b", false],
    ["transcript", "", true],
  ]);
  // The hit begins at 11, less than 60 from the start, so no "…" leads. The 60 characters behind
  // it are one space and 59 x.
  expect(result.matches[0]?.snippet).toBe(`0123456789 ÉCOLE ${"x".repeat(59)}…`);
  expect(result).toMatchObject({ scanned: 5, truncated: true, aborted: false, limited: false });
});

test.each([
  ["a short query looks at titles only", "zz", {}, [0, 0, true]],
  ["a blank query finds nothing", " ", {}, [0, 0, true]],
  ["a full list opens no transcript", "session", { limit: 2 }, [2, 0, true]],
])("%s", async (_, query, options, [found, scanned, done]) => {
  const { batches, result } = await search(query, options);
  expect([result.matches.length, result.scanned, batches.at(-1)?.done]).toEqual([found, scanned, done]);
  expect(batches).toHaveLength(1);
});

test("a hit behind letters that grow in lower case is shown with its words", async () => {
  const { result } = await search("dolmuş");
  // The hit is at 71 in the text but at 141 in lower case. Sixty characters before it are 59 İ and
  // the space.
  expect(result.matches[0]?.snippet).toBe(`…${"İ".repeat(59)} dolmuş`);
});

test("an aborted search sends nothing more and answers with what it has", async () => {
  const { batches, result } = await search("école", { abortAfter: 2 });
  expect(batches).toHaveLength(2);
  expect(result).toMatchObject({ aborted: true, matches: [{ id: "a" }] });
});
