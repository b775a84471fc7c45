/*
 * Runs the request tool against a real store in a temporary folder and reads back the file it
 * leaves, then tests the file lock that guards its writes. The tests cover how different spellings
 * of one gap fall together, what a damaged line does, and how a busy store is reported. They share
 * the folder, which is removed after the last one.
 */
import {
  appendFileSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { acquireFileLock } from "../../core/files/fileLock.ts";
import { gapHash, normalizedResources, normalizedSignature } from "./gapHash.ts";
import { createRequestToolTool } from "./requestTool.ts";
import { ToolRequestStore } from "./toolRequestStore.ts";

const folder = mkdtempSync(join(tmpdir(), "requests-"));
afterAll(() => rmSync(folder, { recursive: true }));

test("a gap is written once and counted; from the third time on, a routine is offered", async () => {
  // The folder "new" doesn't exist yet, so the store has to create it.
  const file = join(folder, "new", "requests.jsonl");
  // A fixed clock lets the written record be compared whole.
  const store = new ToolRequestStore(file, { now: () => "2026-01-02T03:04:05.000Z" });
  const tool = createRequestToolTool({ store });
  const ask = (capability_signature: string, ...touched_resources: string[]) =>
    tool.run({ capability_signature, touched_resources, reason: " No tool. " }, {});
  expect(await ask("Fold  paper", "desk", "Paper")).toMatchObject({ exitCode: 0, reused: false, hits: 1 });
  // As somebody else, or a crash, may have left it.
  appendFileSync(file, "not JSON");
  await ask("Cut paper");
  // Case, spaces, order and a repeated resource all differ from the first request, yet it is the
  // same gap.
  const second = await ask(" fold paper ", "Paper", "desk", "desk");
  expect(second).toMatchObject({ reused: true, hits: 2, offerRoutine: false });
  const third = await ask("FOLD PAPER", "Paper", "desk");
  expect(third).toMatchObject({ hits: 3, offerRoutine: true, invitesNaming: true, trustGranted: false });
  expect(third.output).toContain(
    "already existed; reused the persistent request. This exact capability has now been asked for 3 times — ",
  );
  const lines = readFileSync(file, "utf8").split("\n");
  // The counted request is updated in its own line, the unreadable line stays where it was, and
  // the new request follows it.
  expect(lines).toEqual([expect.any(String), "not JSON", expect.stringContaining("cut paper"), ""]);
  // The signature is lowercased but the resources keep their case. "Paper" sorts before "desk"
  // because capitals come first.
  expect(JSON.parse(lines[0] ?? "")).toEqual({
    type: "tool_request",
    ts: "2026-01-02T03:04:05.000Z",
    gap_hash: third.gap_hash,
    capability_signature: "fold paper",
    touched_resources: ["Paper", "desk"],
    status: "requested",
    hits: 3,
    reason: "No tool.",
  });
  // Two gaps after four requests; the unreadable line isn't counted.
  expect(store.all()).toHaveLength(2);
  expect(existsSync(`${file}.write.lock`)).toBe(false);
});

test("a signature may be a record, whose order and case don't matter", () => {
  const hashOf = (signature: unknown, resources?: unknown) =>
    gapHash(normalizedSignature(signature), normalizedResources(resources));
  // A key with undefined is dropped, undefined within a list becomes null, and a single resource
  // equals a list of one.
  expect(hashOf({ a: "X y", b: [1, null] }, "disk")).toBe(
    hashOf({ b: [1, undefined], c: undefined, a: "x  Y" }, ["disk"]),
  );
  // Resources may be paths or names in which case matters, so they aren't lowercased.
  expect(hashOf("a", "Disk")).not.toBe(hashOf("a", "disk"));
});

test("what can't be recorded is said", async () => {
  const file = join(folder, "busy.jsonl");
  // The test holds the lock itself. With a timeout of 0 the store gives up at once instead of
  // waiting for it.
  const lock = acquireFileLock(`${file}.write.lock`);
  const tool = createRequestToolTool({ store: new ToolRequestStore(file, { lockTimeoutMs: 0 }) });
  const result = await tool.run({ capability_signature: "x" }, {});
  expect(tool.render?.(result)).toContain(
    `error: tool request was not recorded: tool request store: ${file}.write.lock is held by another process`,
  );
  lock.release();
  // The failed attempt leaves nothing behind that would block the next one.
  expect((await tool.run({ capability_signature: "x" }, {})).exitCode).toBe(0);
  expect((await tool.run({ capability_signature: {} }, {})).output).toMatch(
    /^error: capability_signature is/,
  );
});

const hourMs = 3_600_000;
// A row holds what the lock file says, its age in seconds, and whether it may be taken over. The
// lock of a living process holds after 1 hour but not after 25. A file without a holder is
// respected while fresh and taken over after 60 seconds.
test.each([
  ["of a living process", { pid: process.pid, createdAt: Date.now() - hourMs, token: "a" }, 0, false],
  [
    "so old that the process is another",
    { pid: process.pid, createdAt: Date.now() - 25 * hourMs, token: "a" },
    0,
    true,
  ],
  ["of a process that is gone", { pid: 2 ** 30, createdAt: Date.now(), token: "a" }, 0, true],
  ["that is just being written", "", 0, false],
  ["that never was written", "", 60, true],
])("a lock %s", (_, holder, ageSeconds, isTaken) => {
  // All rows use the same path, and each overwrites what the one before it left.
  const path = join(folder, "lock");
  writeFileSync(path, holder && JSON.stringify(holder));
  // utimesSync takes seconds, while Date.now gives milliseconds.
  const changed = Date.now() / 1000 - ageSeconds;
  utimesSync(path, changed, changed);
  const acquire = () => acquireFileLock(path, { timeoutMs: 0 });
  if (isTaken) {
    const lock = acquire();
    expect(lock.held()).toBe(true);
    // held looks at the disk, so a holder notices when its lock file has been removed.
    rmSync(path);
    expect(lock.held()).toBe(false);
  } else expect(acquire).toThrow("is held by another process");
});
