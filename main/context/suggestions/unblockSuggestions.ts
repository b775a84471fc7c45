/** Proposes what could help after a command failed. */
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";

export interface UnblockSuggestion {
  intent: string;
  tools: ["run_command"];
  reason: string;
}

type Advice = Pick<UnblockSuggestion, "intent" | "reason">;

interface UnblockRule {
  id: string;
  pattern: RegExp;
  suggest(found: RegExpExecArray): Advice;
}

/**
 * Builds a rule whose advice is fixed; the match only decides whether it applies, and what was
 * found is ignored.
 */
function always(id: string, pattern: RegExp, intent: string, reason: string): UnblockRule {
  return { id, pattern, suggest: () => ({ intent, reason }) };
}

/**
 * The order counts: suggestions come out in the order of these rules, and the limit in
 * `unblockSuggestions` cuts off the later ones.
 */
export const unblockRules: readonly UnblockRule[] = [
  always(
    "docker-daemon",
    /cannot connect to the docker daemon|is the docker daemon running|docker daemon is not running|error during connect.{0,500}?docker|the docker daemon.{0,500}?not running/i,
    "Start the Docker daemon",
    "the Docker daemon isn't running",
  ),
  {
    id: "command-not-found",
    pattern:
      /command not found:[ \t]+([\w.-]{1,40})(?![\w.-])|(?:^|[:\s])([\w.-]{1,40}): command not found(?!:[ \t]+[\w.-])/im,
    // Exactly one group is set, depending on which wording matched. `zsh: command not found: rg`
    // fills `behind`, `bash: rg: command not found` fills `before`; both give "Install rg".
    suggest([, behind, before]) {
      const name = behind ?? before;
      return { intent: `Install ${name}`, reason: `\`${name}\` isn't installed` };
    },
  },
  always(
    "permission-denied",
    /permission denied|operation not permitted|\beacces\b|are you root|must be run as root/i,
    "Re-run the command with elevated permissions",
    "the command was blocked by permissions",
  ),
  {
    id: "port-in-use",
    pattern: /(?:address already in use|port is already allocated|eaddrinuse)(.{0,500})/i,
    suggest([, rest = ""]) {
      const [digits = ""] = /\d+/.exec(rest.replace(/\b\d{1,3}(?:\.\d{1,3}){3}\b/g, "")) ?? [];
      const port = digits.length > 1 ? `port ${digits.slice(0, 5)}` : "that port";
      return { intent: `Find and stop the process using ${port}`, reason: "the port is already in use" };
    },
  },
  always(
    "module-not-found",
    /cannot find module|module not found|modulenotfounderror|no module named|cannot find package/i,
    "Install the project dependencies",
    "a dependency is missing",
  ),
  always(
    "not-a-git-repo",
    /not a git repository/i,
    "Initialize a git repository here",
    "this directory isn't a git repository",
  ),
  always(
    "gh-not-authed",
    /gh auth login|not logged (?:into|in to) any github|to get started with github cli|authentication required.{0,500}?\bgh\b/i,
    "Log in to the GitHub CLI",
    "the GitHub CLI isn't authenticated",
  ),
];

export interface TurnOutcome {
  assistantText: string;
  /** The last result of a tool. */
  result: UnknownRecord | null;
}

/**
 * Looks only at what followed the last prompt. Without a prompt the index is -1, so the slice
 * starts at 0 and takes in all events.
 */
export function lastTurnOutcome(events: readonly StoredEvent[]): TurnOutcome {
  const turn = events.slice(events.findLastIndex(({ type }) => type === "user_prompt") + 1);
  const text = turn.findLast(({ type }) => type === "assistant_done")?.text;
  const result = turn.findLast(({ type }) => type === "tool_result") ?? null;
  return { assistantText: typeof text === "string" ? text : "", result };
}

export function unblockSuggestions(
  { assistantText, result }: TurnOutcome,
  { max = 3 } = {},
): UnblockSuggestion[] {
  // A command that the user denied or that was aborted didn't fail by itself, so there is nothing
  // to unblock.
  if (!isRecord(result) || result.denied || result.aborted) return [];
  if (typeof result.exitCode !== "number" || result.exitCode === 0) return [];
  const output = typeof result.output === "string" ? result.output : "";
  // The line break keeps a `.{0,500}` from running out of the output's last line into the
  // assistant's text.
  const text = `${output}\n${assistantText}`;
  const suggestions = new Map<string, UnblockSuggestion>();
  // `suggest` is called apart from its rule, so it can't use `this`. The patterns have no `g`
  // flag, so each `exec` starts at the beginning of the text.
  for (const { pattern, suggest } of unblockRules) {
    const found = pattern.exec(text);
    const advice = found && suggest(found);
    // The first rule with an intent wins; a later one with the same intent is dropped, even if its
    // reason differs.
    if (advice && !suggestions.has(advice.intent)) {
      suggestions.set(advice.intent, {
        intent: advice.intent,
        tools: ["run_command"],
        reason: advice.reason,
      });
    }
  }
  return [...suggestions.values()].slice(0, max);
}
