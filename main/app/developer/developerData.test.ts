/*
 * Tests both developer reports, each against files written beforehand into the test program's
 * folder. The local report is asked for through a page of the running program, so handler and
 * worker take part. The cloud report is called directly with a stub in place of the AWS reader,
 * which records the commands it is given.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { programForTests } from "../../../testing/runningProgram.ts";
import { readGlobalDevData } from "./globalData.ts";

const program = programForTests();
/**
 * Each row ends with a newline, so text appended afterwards forms a line of its own.
 */
const lines = (rows: unknown[]) => rows.map((row) => `${JSON.stringify(row)}\n`).join("");

test("developers see the last of each log, and what should have been recorded", async () => {
  const data = join(program.folder, "data");
  mkdirSync(join(data, "memory"));
  const usage = { model: "m", tokens: { total: 3 }, approvalWaits: 1 };
  const episodes = Array.from({ length: 6000 }, (_, ts) => ({ ts, outcome: "done", usage }));
  // The last line is cut off in the middle of its JSON, as if writing had been interrupted.
  writeFileSync(join(data, "memory/episodes.jsonl"), `${lines(episodes)}{"cut`);
  const session = join(data, "sessions/2031-01-31T10-00-00-000Z-abcd");
  mkdirSync(session, { recursive: true });
  writeFileSync(join(session, "events.jsonl"), lines([{ type: "tool_call" }, { type: "tool_call" }]));
  const page = await program.start();
  const report = await page.devData();
  // The figures fit a reading of the last 5000 lines: the cut one is dropped, which leaves 4999
  // episodes with ts 1001 to 5999, and 4999 times 3 tokens is 14997.
  expect(report).toMatchObject({
    episodes: { total: 4999, oldestTs: 1001, tokenTotal: 14997, byModel: [{ model: "m", count: 4999 }] },
    sessions: { count: 1, eventCounts: { tool_call: 2 } },
    observations: { total: 0, newestTs: null },
  });
  expect(report?.health.find(({ id }) => id === "trace-tool-decisions")?.severity).toBe("gap");
});

test("without a profile nothing is asked of the cloud, and an account without tables says so", async () => {
  mkdirSync(join(program.folder, "home/.aws"));
  // Only two of the four sections are usable profiles: the sso-session is no profile, and "a b" is
  // refused as a name because of its space.
  const config = "[default]\n[profile dev]\n[sso-session x]\n[profile a b]\n";
  writeFileSync(join(program.folder, "home/.aws/config"), config);
  await program.start();
  const asked: string[] = [];
  const read = (profile: string) =>
    readGlobalDevData({
      profile,
      region: "us-west-2",
      now: 0,
      home: join(program.folder, "home"),
      async readAws(args, _, isRead) {
        // Each command the report issues must pass its own check for reading.
        expect(isRead(args)).toBe(true);
        asked.push(args.slice(0, 2).join(" "));
        // Only the identity call gets content. The empty answers to the others stand for an
        // account with no tables and no buckets, hence "unknown" for the three findings after the
        // credentials.
        return { ok: true, value: args[0] === "sts" ? { Account: "42" } : {} };
      },
    });
  expect(await read("")).toMatchObject({ profiles: ["default", "dev"], account: null });
  expect(asked).toEqual([]);
  const { health } = await read("dev");
  expect(health.map(({ severity }) => severity)).toEqual(["ok", "unknown", "unknown", "unknown"]);
  expect(health[1]?.detail).toContain("in account 42 (0 tables listed)");
});
