/** What the home screen tells of the user's work, from what this machine remembers. */
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import type { ToolUsage } from "../../../../common/tools/toolRow.ts";

/**
 * A span of seven times 24 hours back from now, not a calendar week.
 */
const weekMs = 7 * 86_400_000;
const topToolsMax = 3;

export interface HomeActivityModel {
  /** Tasks that used a tool, added up over the tools. */
  toolRuns: number;
  toolsUsed: number;
  /**
   * Successes over runs, summed over all tools, so that a much used tool weighs more; null when
   * there were no runs.
   */
  successRate: number | null;
  /** `share` is of the first one. */
  topTools: { tool: string; invocations: number; successRate: number | null; share: number }[];
  tasksThisWeek: number;
  tasksTotal: number;
  hasActivity: boolean;
}

/** Other rows stand for what is no chat. */
export function taskRows(sessions: readonly SessionListRow[]): SessionListRow[] {
  // A chat is a row without a kind, so unreadable rows drop out just as those of hooks do.
  return sessions.filter(({ kind }) => !kind);
}

/**
 * Takes the time as an argument and changes none of its input, so the same rows and time give the
 * same result.
 */
export function summarizeHomeActivity(
  usage: readonly ToolUsage[],
  sessions: readonly SessionListRow[],
  now: number,
): HomeActivityModel {
  const sum = (key: "invocations" | "successes") => usage.reduce((total, row) => total + row[key], 0);
  const toolRuns = sum("invocations");
  // One credited run anywhere switches the ranking for all tools, so that places and shares rest
  // on a single measure. If `a` has 9 runs and no credit, and `b` has 1 run and 3 credits, only
  // `b` is listed, with a share of 1.
  const measure = usage.some(({ creditedRuns }) => creditedRuns > 0) ? "creditedRuns" : "invocations";
  // `filter` makes a new array, so the sort doesn't reorder the caller's rows, which come from the
  // store. Ties go by name to keep the order steady.
  const ranked = usage
    .filter((row) => row[measure] > 0)
    .sort((one, other) => other[measure] - one[measure] || one.tool.localeCompare(other.tool));
  // Above zero whenever there is a row, thanks to the filter, so the shares can't divide by zero.
  const most = ranked[0]?.[measure] ?? 1;
  const tasks = taskRows(sessions);
  return {
    toolRuns,
    toolsUsed: usage.filter(({ invocations }) => invocations > 0).length,
    successRate: toolRuns === 0 ? null : sum("successes") / toolRuns,
    topTools: ranked.slice(0, topToolsMax).map((row) => ({
      tool: row.tool,
      invocations: row.invocations,
      successRate: row.successRate,
      share: row[measure] / most,
    })),
    tasksThisWeek: tasks.filter(({ started }) => {
      const age = now - Date.parse(started);
      // Rows dated in the future are left out, and so is a date that can't be parsed: its age is
      // NaN, which fails both comparisons. Both still count in `tasksTotal`.
      return age >= 0 && age <= weekMs;
    }).length,
    tasksTotal: tasks.length,
    hasActivity: toolRuns > 0 || tasks.length > 0,
  };
}

export interface HomeStat {
  id: string;
  label: string;
  value: string;
  detail: string;
}

/** Of the last `days`: what a reply usually takes, and what all of them cost. Null where that isn't known. */
export interface RecentUse {
  replyMedianMs: number | null;
  spendUsd: number | null;
  days: number;
}

/**
 * Tasks and tool runs always get a tile, even at zero; the other three are left out when their
 * value is null, so the length of the result varies.
 */
export function homeStats(
  activity: HomeActivityModel,
  { replyMedianMs, spendUsd, days }: RecentUse,
): HomeStat[] {
  const { tasksThisWeek, tasksTotal, toolRuns, toolsUsed, successRate } = activity;
  const last = `last ${countNoun(days, "day")}`;
  const stat = (id: string, label: string, value: string, detail: string) => ({ id, label, value, detail });
  return [
    stat(
      "tasks",
      "Tasks this week",
      tasksThisWeek.toLocaleString(),
      `${countNoun(tasksTotal, "task")} in your history`,
    ),
    stat("tool-runs", "Tool runs", toolRuns.toLocaleString(), `across ${countNoun(toolsUsed, "tool")}`),
    ...(successRate === null
      ? []
      : [stat("clean", "Finished cleanly", percent(successRate), "of tool runs in kept tasks")]),
    ...(replyMedianMs === null
      ? []
      : [stat("latency", "Typical reply", formatLatency(replyMedianMs), `median, ${last}`)]),
    ...(spendUsd === null ? [] : [stat("spend", "Spend", formatUsd(spendUsd), `estimated, ${last}`)]),
  ];
}

/**
 * Adds a plain "s" for every count but 1, zero included, so it suits only nouns with a regular
 * plural.
 */
export function countNoun(count: number, noun: string): string {
  return `${count.toLocaleString()} ${noun}${count === 1 ? "" : "s"}`;
}

/**
 * Takes a fraction, not a percentage: 0.125 gives 13%.
 */
export function percent(share: number): string {
  return `${Math.round(share * 100)}%`;
}

export function formatLatency(ms: number): string {
  // Compares the rounded value, or 999.6 would read as 1000 ms.
  if (Math.round(ms) < 1000) return `${Math.round(ms)} ms`;
  const seconds = Math.round(ms / 1000);
  // The unit is chosen by rounded seconds, so 59,600 ms becomes 1 m and not 60 s. One decimal is
  // kept below ten seconds: 2345 gives 2.3 s, and 12,345 gives 12 s.
  if (seconds < 60) return `${(ms / 1000).toFixed(ms < 10_000 ? 1 : 0)} s`;
  // Taken from the rounded seconds too, so it stays below 60; a rest of zero is left out.
  const rest = seconds % 60;
  return `${Math.floor(seconds / 60)} m${rest ? ` ${rest} s` : ""}`;
}

/**
 * An amount such as 0.004 would otherwise round to $0.00 and look as if nothing had been spent.
 */
export function formatUsd(dollars: number): string {
  return dollars > 0 && dollars < 0.01 ? "<$0.01" : `$${dollars.toFixed(2)}`;
}
