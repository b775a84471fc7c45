/*
 * Builds the prompt for one poll of a standing watch and turns the agent's reply into a verdict.
 * The prompt asks for a closing line in a fixed form and the parser reads that form back, so the
 * two must change together. A claim of "met" is then held against the session's events and becomes
 * "unclear" unless a tool result among them succeeded.
 */
import type { JobWatch } from "../../../common/jobs/jobRecord.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";

export interface WatchVerdict {
  verdict: "met" | "not-met" | "unclear";
  /** One sentence that says why. */
  summary: string;
}

/** What the agent is asked at each poll. */
export function watchPollPrompt({ condition, path }: Pick<JobWatch, "condition" | "path">): string {
  const place = path ? `\nWhere to look: ${path}` : "";
  return `You are running one poll of a standing watch. The condition being watched: "${condition}"${place}

Check the CURRENT state of that condition using read-only tools only. Do not fix, change,
create, or retry anything — this is a check, not a task. Some tools may be denied; that is
expected policy, not an error. If you cannot verify the condition with the tools that run,
say so — do not guess.

Your reply MUST end with exactly one line in this form:
VERDICT: met — <one short sentence of evidence>
VERDICT: not-met — <one short sentence of current state>
VERDICT: unclear — <one short sentence of why you could not tell>`;
}

/** The agent's verdict. That a condition is met counts only when the agent has looked. */
export function checkWatchVerdict(text: string, events: readonly SessionEvent[]): WatchVerdict {
  const said = parseWatchVerdict(text);
  // "not-met" and "unclear" pass as they are; only "met" needs proof.
  if (said.verdict !== "met" || events.some(isLook)) return said;
  const summary = "the check claimed the condition was met without a successful read";
  return { verdict: "unclear", summary };
}

function isLook(event: SessionEvent): boolean {
  return (
    event.type === "tool_result" &&
    event.exitCode === 0 &&
    !event.denied &&
    !event.unavailable &&
    !event.aborted
  );
}

/** That of the last line which gives one. */
function parseWatchVerdict(text: string): WatchVerdict {
  // "VERDICT: met — tests pass" gives "met" and "tests pass". The lookahead refuses a hyphen right
  // after the word, so "met-ish" is no verdict.
  const lines = [...text.matchAll(/^[ \t]*VERDICT:\s*(met|not-met|unclear)\b(?!-)[ \t]*[—:-]?(.*)$/gim)];
  const [, verdict = "", summary = ""] = lines.at(-1) ?? [];
  if (!verdict) return { verdict: "unclear", summary: "the check did not report a verdict" };
  return { verdict: verdict.toLowerCase() as WatchVerdict["verdict"], summary: summary.trim() };
}
