/** Counts tool runs that could not have told anything new. */

import { isRecord } from "../../../common/records.ts";
import { canonicalJson } from "../../../common/text/canonicalJson.ts";

/**
 * From this many directory listings in a row, a listing is redundant whatever its arguments are.
 */
const listStreak = 2;
/**
 * Tools taken to change nothing, so earlier results still hold after them. A tool that is missing
 * here wipes the memory of all earlier calls, which makes later repeats count as credited.
 */
const readTools = new Set(["read_file", "list_dir", "grep", "glob", "locate", "crosscheck", "check_jobs"]);

export interface RunCounts {
  runs: number;
  redundant: number;
  /** The runs that count. */
  credited: number;
}

export interface RedundancyRecord extends RunCounts {
  byTool: Record<string, RunCounts>;
}

/** Takes tool names, calls, or whole session events. */
export function countRedundantToolRuns(entries: readonly unknown[]): RedundancyRecord {
  const counts = new Map<string, RunCounts>();
  // Holds, for each tool, the argument keys already asked since the last run of a tool outside
  // `readTools`.
  const seen = new Map<string, Set<string>>();
  let lists = 0;
  for (const entry of entries) {
    const { tool, args } = readEntry(entry);
    // Skipped entries don't reach the streak counter below, so two listings with a plan update
    // between them still count as consecutive.
    if (!tool || tool === "update_plan") continue;
    lists = tool === "list_dir" ? lists + 1 : 0;
    // The check comes before the call is remembered, so a first call is never its own repeat. For
    // grep X, grep X, write_file, grep X the second run is redundant and the last is credited
    // again: 4 runs, 1 redundant, 3 credited. Runs without known arguments can be redundant only
    // through the listing streak.
    const isRedundant = lists >= listStreak || (args !== "" && seen.get(tool)?.has(args) === true);
    const count = counts.get(tool) ?? { runs: 0, redundant: 0, credited: 0 };
    count.runs++;
    if (isRedundant) count.redundant++;
    else count.credited++;
    counts.set(tool, count);
    // After anything but a read, the same question may have another answer.
    if (!readTools.has(tool)) seen.clear();
    else if (args) seen.set(tool, (seen.get(tool) ?? new Set()).add(args));
  }
  const sum = (field: keyof RunCounts) =>
    [...counts.values()].reduce((total, count) => total + count[field], 0);
  // Sorting by name makes the order independent of which tool ran first. The names are Map keys
  // and so never equal, which is why the comparison has no 0.
  const byTool = Object.fromEntries([...counts].sort(([one], [other]) => (one < other ? -1 : 1)));
  return { runs: sum("runs"), redundant: sum("redundant"), credited: sum("credited"), byTool };
}

function readEntry(entry: unknown): { tool: string; args: string } {
  if (typeof entry === "string") return { tool: entry.trim(), args: "" };
  if (!isRecord(entry) || typeof entry.tool !== "string") return { tool: "", args: "" };
  // A record without a type passes as a plain call; one with another type is some other event,
  // even if it names a tool.
  if (typeof entry.type === "string" && entry.type !== "tool_call") return { tool: "", args: "" };
  return { tool: entry.tool.trim(), args: argumentKey(entry.args) };
}

/**
 * An empty key means "can't be compared". The run is still counted, but it is neither matched
 * against earlier ones nor remembered.
 */
function argumentKey(args: unknown): string {
  try {
    return args === undefined ? "" : canonicalJson(args);
  } catch {
    // Nested too deeply to compare.
    return "";
  }
}
