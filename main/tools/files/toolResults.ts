/** The forms that results of all tools share. */
import { cancelledOutput, commandAuthor, fenceToolOutput } from "../../../common/text/fences.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { ResultWith, ToolContext, ToolResult } from "../../../common/tools/toolDefinition.ts";

/** What a call answers that was stopped before it did anything; null while it may go on. */
export function cancelledResult(tool: string, { signal }: Pick<ToolContext, "signal">): ToolResult | null {
  return signal?.aborted ? { tool, exitCode: null, aborted: true, output: cancelledOutput } : null;
}

/** A failure that the tool expected, told in full sentences. */
export function failedResult(tool: string, message: string, more: Partial<ToolResult> = {}): ToolResult {
  return { tool, exitCode: 1, error: true, output: `error: ${message}`, ...more };
}

export function succeededResult<Own extends object>(tool: string, output: string, own: Own): ResultWith<Own> {
  return { tool, exitCode: 0, output, ...own };
}

/** A call that was stopped or failed, for the model: `what` it was to do, then why not. Null when it went well. */
export function renderUnfinished(
  { aborted, error, output }: ToolResult,
  what: string,
  fallbackAuthor?: string,
): string | null {
  if (!aborted && !error) return null;
  const [state, empty] = aborted ? ["cancelled by user", "(cancelled)"] : ["error", "(no reason given)"];
  return fenceToolOutput(`[${state}] ${what}`, { fallbackAuthor, text: output, empty });
}

/** How a call ended, in brackets. */
function resultState(result: ToolResult, timeLimitSeconds: number): string {
  if (result.denied) return "[denied by user]";
  if (result.aborted) return "[cancelled by user]";
  return result.timedOut ? `[timed out after ${timeLimitSeconds}s]` : `[exit ${result.exitCode}]`;
}

/** A command's result for the model: how it ended, the command, and what it printed as its own words. */
export function renderCommandResult(result: ToolResult, timeLimitSeconds = 120): string {
  const state = `${resultState(result, timeLimitSeconds)} ${cleanText(result.command)}`.trimEnd();
  const head = result.notice ? `${state}\n${result.notice}` : state;
  return fenceToolOutput(head, { fallbackAuthor: commandAuthor, text: result.output });
}
