import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createLogWriter, createWriteLog, logFilePath } from "./programLog.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-log-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const now = () => new Date("2026-01-31T08:15:02.123Z");

test("each message is one private line without secrets or controls, also on standard output", () => {
  const file = join(folder, "logs", "mivo.log");
  const printed: string[] = [];
  const writeLog = createWriteLog(
    () => file,
    (text) => printed.push(text),
  );
  writeLog("API_TOKEN=abc123def456 sent");
  expect(printed.join()).not.toContain("abc123def456");
  expect(readFileSync(file, "utf8")).not.toContain("abc123def456");
  expect(statSync(file).mode & 0o777).toBe(0o600);

  const { write } = createLogWriter(join(folder, "other.log"), { now });
  write("one\ntwo\u001b[31m");
  write("x".repeat(5000));
  expect(readFileSync(join(folder, "other.log"), "utf8").split("\n")).toEqual([
    "2026-01-31T08:15:02.123Z one two\\u001b[31m",
    `2026-01-31T08:15:02.123Z ${"x".repeat(4000)}…`,
    "",
  ]);
});

test("a full file becomes the only backup", () => {
  const file = join(folder, "mivo.log");
  writeFileSync(`${file}.1`, "older");
  writeFileSync(file, "x".repeat(2_097_151));
  const { write } = createLogWriter(file, { now });
  write("fits");
  expect(readFileSync(`${file}.1`, "utf8")).toBe("older");
  write("next");
  expect(readFileSync(file, "utf8")).toBe("2026-01-31T08:15:02.123Z next\n");
  expect(statSync(`${file}.1`).size).toBeGreaterThan(2_097_152);
});

test("a log that can't be written is given up", () => {
  writeFileSync(join(folder, "file"), "");
  const file = join(folder, "file", "mivo.log");
  const { write } = createLogWriter(file);
  write("lost");
  rmSync(join(folder, "file"));
  write("lost as well");
  expect(existsSync(file)).toBe(false);
});

test.each([
  ["/tmp/own.log", "/tmp/own.log"],
  ["", join("/logs", "mivo.log")],
])("MORVANE_MIVO_LOG_FILE=%j", (given, expected) => {
  expect(logFilePath("/logs", { MORVANE_MIVO_LOG_FILE: given })).toBe(expected);
});
