/** Runs the user's own checks around tool calls. They can forbid a call or have the user asked, never allow one. */

import { errorText, isRecord, parseJson, textOf } from "../../../common/records.ts";
import type { LifecycleCheck } from "../../../common/settings/settings.ts";
import { wrapUntrusted } from "../../../common/text/fences.ts";
import { cleanText, elideShort, joinPromptParts } from "../../../common/text/text.ts";
import type { ShellRunner } from "../../../common/tools/shellRun.ts";
import type { ToolArguments, ToolResult } from "../../../common/tools/toolDefinition.ts";

/** A tool call as the checks read it. */
export interface CheckedCall {
  id: string;
  name: string;
  args: ToolArguments;
  command: string | null;
  cwd: string | null;
  summary: string;
}

export interface LifecycleVerdict {
  /**
   * "continue" only means no objection; "ask" sets forceApproval, and "deny" ends the run.
   */
  disposition: "continue" | "ask" | "deny";
  reason: string;
  /** What the check printed. */
  context: string;
}

export interface LifecycleReport {
  check: LifecycleCheck;
  /**
   * The three flags are present only when true, and exitCode may be null, which counts as a
   * failure.
   */
  result: { exitCode: number | null; output: string; aborted?: true; error?: true; timedOut?: true };
  interpretation: LifecycleVerdict;
}

export interface LifecycleRunResult {
  reports: LifecycleReport[];
  /** The report that forbade the call. */
  denied: LifecycleReport | null;
  /** The call needs the user's word. */
  forceApproval: boolean;
}

export interface LifecycleRun {
  checks: readonly LifecycleCheck[];
  event: LifecycleCheck["event"];
  call: CheckedCall;
  /** After the call only. */
  result?: ToolResult;
  exec: ShellRunner;
  cwd?: string | null;
  signal?: AbortSignal;
}

/**
 * Limits only the context kept for display. The decision is read from the unshortened text.
 */
const maxContextCharacters = 8000;

/** One check after the other, until one forbids the call. */
export async function runLifecycleChecks(run: LifecycleRun): Promise<LifecycleRunResult> {
  const reports: LifecycleReport[] = [];
  for (const check of matchingLifecycleChecks(run.checks, run.event, run.call.name)) {
    const report = await runCheck(check, run);
    reports.push(report);
    // An "ask" doesn't stop the loop, because a later check may still deny.
    if (report.interpretation.disposition === "deny") break;
  }
  const dispositions = reports.map(({ interpretation }) => interpretation.disposition);
  // The loop ends at the first denial, so only the last report can hold one. With no matching
  // check both lookups give undefined, and the result is null with no forced approval.
  const denied = dispositions.at(-1) === "deny" ? (reports.at(-1) ?? null) : null;
  return { reports, denied, forceApproval: dispositions.includes("ask") };
}

export function matchingLifecycleChecks(
  checks: readonly LifecycleCheck[],
  event: LifecycleCheck["event"],
  tool: string,
): LifecycleCheck[] {
  // Keeps the order of the given checks, which is the order they run in. An empty tool list means
  // every tool, as "*" does; other names must match exactly.
  return checks.filter(
    (check) =>
      check.enabled &&
      check.event === event &&
      (check.tools.length === 0 || check.tools.includes("*") || check.tools.includes(tool)),
  );
}

/**
 * Turns one run into a report. An error thrown by exec or while the input is serialised becomes a
 * report that denies, so a broken check can't let a call through.
 */
async function runCheck(
  check: LifecycleCheck,
  { event, call, result, exec, cwd, signal }: LifecycleRun,
): Promise<LifecycleReport> {
  try {
    // The check reads the call as JSON on stdin. Before the call, result is undefined and
    // JSON.stringify drops the key. keepStdout asks for the stream that the verdict prefers over
    // the mixed output.
    const run = await exec(
      { command: check.command, ...(cwd && { cwd }) },
      {
        timeoutMs: check.timeoutMs,
        signal,
        stdin: JSON.stringify({ event, call, result }),
        keepStdout: true,
      },
    );
    const { exitCode, aborted, timedOut } = run;
    return {
      check,
      result: {
        exitCode,
        output: textOf(run.output),
        ...(aborted && { aborted }),
        ...(timedOut && { timedOut }),
      },
      interpretation: lifecycleCheckVerdict(run),
    };
  } catch (error) {
    // There is no stdout here, so the verdict looks at the error text. A message such as "no
    // shell" is no JSON object, and the exit code of 1 then denies.
    const output = errorText(error);
    return {
      check,
      result: { exitCode: 1, error: true, output },
      interpretation: lifecycleCheckVerdict({ exitCode: 1, output }),
    };
  }
}

export interface CheckOutcome {
  output: string;
  /** Whole and without the error stream, so that no warning there hides a decision. */
  stdout?: string;
  exitCode?: number | null;
  aborted?: boolean;
  timedOut?: boolean;
}

/** A decision that the check printed counts before how it ended. Whatever is unclear forbids the call. */
export function lifecycleCheckVerdict(outcome: CheckOutcome): LifecycleVerdict {
  const { exitCode, aborted, timedOut } = outcome;
  const output = textOf(outcome.output).trim();
  const context = output.slice(0, maxContextCharacters);
  const verdict = (disposition: LifecycleVerdict["disposition"], reason: string) => ({
    disposition,
    reason,
    context,
  });
  // A warning on the error stream could end up after the JSON in output, which would then no
  // longer end in a brace. Output is read only when stdout is absent or blank.
  const decision = printedDecision(textOf(outcome.stdout).trim() || output);
  switch (decision) {
    // No decision was printed, so how the run ended settles it below. A permissionDecision of null
    // is not undefined and is denied as unknown.
    case undefined:
      break;
    case "allow":
      return verdict(
        "deny",
        "Lifecycle checks cannot approve tool calls; permissionDecision=allow was refused.",
      );
    case "deny":
      return verdict("deny", "Lifecycle check requested that the tool call be denied.");
    case "ask":
      return verdict("ask", "Lifecycle check requested ordinary approval for the tool call.");
    default:
      return verdict("deny", "Lifecycle check returned an unknown permissionDecision.");
  }
  // Both flags are tested before the exit code, so a stopped run is denied even if it reports 0.
  if (aborted) return verdict("deny", "Lifecycle check was cancelled.");
  if (timedOut) return verdict("deny", "Lifecycle check timed out.");
  // A null or absent exit code also differs from 0 and is denied, with "unknown" in the reason.
  if (exitCode !== 0) {
    return verdict("deny", `Lifecycle check failed with exit code ${exitCode ?? "unknown"}.`);
  }
  return verdict("continue", "Lifecycle check passed.");
}

function printedDecision(text: string): unknown {
  // The whole text must be one object. A log line before or after it, as in "then" followed by
  // JSON, means that no decision was printed.
  if (!text.startsWith("{") || !text.endsWith("}")) return undefined;
  const answer = parseJson(text);
  return isRecord(answer) ? answer.permissionDecision : undefined;
}

/** What all checks said, for the model and the user. */
function lifecycleReportText(reports: readonly LifecycleReport[]): string {
  return reports
    .map(({ check, interpretation: { reason, context } }) => {
      // The reason stands outside the fence because it comes from the fixed sentences above; what
      // the check printed goes inside it, and blank output gets no fence.
      const said = `${heading(check)}${cleanText(reason, "Lifecycle check returned no reason.")}`;
      return context.trim() ? `${said}\n${wrapUntrusted(context.trim())}` : said;
    })
    .join("\n\n");
}

/**
 * Leaves out what the check printed and gives only the heading and the reason.
 */
export function lifecycleDenialText({ check, interpretation }: LifecycleReport): string {
  return `${heading(check)}${cleanText(interpretation.reason, "check denied the call")}`;
}

export function withLifecycleReports(reports: readonly LifecycleReport[], text: string): string {
  return joinPromptParts(text, lifecycleReportText(reports));
}

/**
 * An empty name falls through to the id, and an empty id to the fixed word.
 */
function heading({ name, id }: LifecycleCheck): string {
  return `Lifecycle check "${elideShort(name) || id || "lifecycle-check"}": `;
}
