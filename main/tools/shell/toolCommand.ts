/** How tools run helper commands: in the turn's folder, with its stop signal and its live output. */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { textOf, trimmed } from "../../../common/records.ts";
import { indentText } from "../../../common/text/text.ts";
import type { ShellRunRequest, ShellRunResult } from "../../../common/tools/shellRun.ts";
import type { ToolContext, ToolResult } from "../../../common/tools/toolDefinition.ts";
import { allLines, truncateOutput, writeSpillFile } from "./outputBounds.ts";
import { shellQuote } from "./shellQuote.ts";
import { execCommand } from "./shellRunner.ts";

export interface CommandOutcome {
  ok: boolean;
  /** All that was printed, for people and the model. */
  out: string;
  /** Standard output alone and uncut, for whoever reads it. */
  stdout: string;
  result: ShellRunResult;
}

const defaultTextLimit = 12_000;

export function runToolCommand(
  context: ToolContext,
  command: string,
  cwd = "",
  more: Pick<ShellRunRequest, "isLook"> = {},
): Promise<ShellRunResult> {
  const { exec = execCommand, defaultCwd = "", signal, onToolOutput } = context;
  return exec(
    { command, cwd: cwd || defaultCwd, ...more },
    { signal, onOutput: onToolOutput, keepStdout: true },
  );
}

export async function runToolCommandOk(
  context: ToolContext,
  command: string,
  cwd = "",
  more: Pick<ShellRunRequest, "isLook"> = {},
): Promise<CommandOutcome> {
  const result = await runToolCommand(context, command, cwd, more);
  // Programs that wait for an answer print nothing that would tell why they failed.
  const out = `${textOf(result.output).trim()}${result.timedOut ? "\n(timed out)" : ""}`.trim();
  return { ok: result.exitCode === 0, out, stdout: result.stdout?.trim() ?? out, result };
}

/** One answer of the model, or empty. */
export async function completeOnce(
  context: ToolContext,
  request: { system: string; user: string },
): Promise<string> {
  try {
    return trimmed(await context.complete?.(request));
  } catch {
    return "";
  }
}

export function clipToolText(value: unknown, limit = defaultTextLimit, spillPath = ""): string {
  return truncateOutput(textOf(value), limit, spillPath);
}

/** Clips a text that is kept whole in the session's scratch folder. */
export function clipWithSpill(
  text: string,
  context: ToolContext,
  label: string,
  limit = defaultTextLimit,
): Pick<ToolResult, "output" | "shownLines"> {
  if (text.length <= limit) return { output: text };
  const path = writeSpillFile(context.workspaceDir, label, text);
  return { output: clipToolText(text, limit, path), ...(path && { shownLines: allLines(path, text) }) };
}

/** A value from outside as one argument on one line. */
export function shellQuoteLine(value: unknown): string {
  return shellQuote(textOf(value).replace(/\s+/g, (blank) => (/[\r\n]/.test(blank) ? " " : blank)));
}

/** Hands a long text to a program by a private file that is gone afterwards. */
export async function withTempTextFile<T>(text: string, use: (path: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), "mivo-tool-text-"));
  try {
    const path = join(folder, "content.txt");
    await writeFile(path, text, { mode: 0o600 });
    return await use(path);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** What a tool did, step by step, and how it ended. A step that begins with two blanks belongs to the one before. */
export function stepsReport(steps: readonly string[], finalText: string): string {
  return [
    ...steps.map((step) => (step.startsWith("  ") ? step : `• ${step}`)),
    ...(finalText ? [indentText(finalText)] : []),
  ].join("\n");
}
