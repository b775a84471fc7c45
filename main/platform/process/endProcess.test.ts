/*
 * Checks that endProcess kills the process while a file request stays unanswered, and exits with
 * the given code once none is left. A named pipe plays the dead disk, since opening it to read
 * blocks until somebody opens it to write.
 */
import { execFileSync } from "node:child_process";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { endProcess } from "./endProcess.ts";

test.skipIf(process.platform === "win32")("a file that never answers doesn't keep the process", async () => {
  const pipe = join(temporaryFolder(), "pipe");
  execFileSync("mkfifo", [pipe]);
  const ends = { exit: vi.fn(), kill: vi.fn() };
  const reader = open(pipe, "r");
  await endProcess(0, ends);
  expect([ends.exit.mock.calls, ends.kill.mock.calls]).toEqual([[], [[]]]);
  const writer = await open(pipe, "w");
  await Promise.all([writer.close(), reader.then((file) => file.close())]);
  await endProcess(3, ends);
  expect(ends.exit).toHaveBeenCalledWith(3);
});
