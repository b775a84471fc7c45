/** Which tools and words the user's successful work has in common. */
import { isRecord, trimmed } from "../../../../common/records.ts";
import type { ToolStats, ToolUsage } from "../../../../common/tools/toolRow.ts";
import { isAttendedEpisode, isSuccessful, type MemoryEpisode } from "../asks/memoryEpisode.ts";
import { occasionsOf } from "../asks/occasions.ts";

/**
 * Failed episodes count towards invocations and runs as well; only successes and credited runs
 * depend on the outcome.
 */
export function toolStatsFromEpisodes(episodes: readonly MemoryEpisode[]): Map<string, ToolStats> {
  const stats = new Map<string, ToolStats>();
  for (const episode of episodes.filter(isAttendedEpisode)) {
    const runs = toolRuns(episode.usage);
    // The set counts a tool once per episode, however often it is listed: two "grep" entries make
    // one invocation. Names are trimmed here as in toolRuns, or the lookup below would miss.
    for (const tool of new Set(episode.tools.map((name) => name.trim()).filter(Boolean))) {
      const entry = stats.get(tool) ?? newToolStats();
      stats.set(tool, entry);
      // A tool without a usage entry still counts as invoked, with no runs. The reverse doesn't
      // hold: usage of a tool that the episode doesn't list is ignored.
      const { count, redundant } = runs.get(tool) ?? { count: 0, redundant: 0 };
      entry.invocations++;
      entry.runs += count;
      entry.redundantRuns += redundant;
      if (isSuccessful(episode)) {
        entry.successes++;
        entry.creditedRuns += count - redundant;
      }
      // Recomputed after both counters are up to date; invocations is at least 1 by now, so
      // nothing is divided by zero.
      entry.successRate = entry.successes / entry.invocations;
      if (Number.isFinite(episode.ts)) entry.lastUsed = Math.max(entry.lastUsed ?? episode.ts, episode.ts);
    }
  }
  return stats;
}

function newToolStats(): ToolStats {
  return {
    invocations: 0,
    successes: 0,
    successRate: null,
    runs: 0,
    redundantRuns: 0,
    creditedRuns: 0,
    lastUsed: null,
  };
}

/**
 * Takes usage as unknown data: anything but a record with a list of tools gives an empty map, and
 * counts that aren't finite numbers become 0.
 */
function toolRuns(usage: unknown): Map<string, { count: number; redundant: number }> {
  const entries = isRecord(usage) && Array.isArray(usage.tools) ? usage.tools.filter(isRecord) : [];
  const whole = (value: unknown) => (Number.isFinite(value) ? Math.max(0, Math.floor(value as number)) : 0);
  return new Map(
    entries.flatMap(({ tool, runs, redundant }) => {
      const count = whole(runs);
      // Redundant runs are capped at the runs, so that count - redundant can't go below 0: 3 runs
      // with 5 redundant give 3 and 3. Entries without a name drop out, and of two with the same
      // name the later one wins.
      return trimmed(tool) ? [[trimmed(tool), { count, redundant: Math.min(count, whole(redundant)) }]] : [];
    }),
  );
}

/** The most useful first. */
export function toolUsageStats(episodes: readonly MemoryEpisode[]): ToolUsage[] {
  return [...toolStatsFromEpisodes(episodes)]
    .map(([tool, stats]) => ({ tool, ...stats }))
    .sort(
      (one, other) =>
        other.creditedRuns - one.creditedRuns ||
        other.successes - one.successes ||
        other.invocations - one.invocations ||
        one.tool.localeCompare(other.tool),
    );
}

export interface ToolAffinity {
  /** Successful episodes. */
  taskCount: number;
  tools: { tool: string; creditedRuns: number; successes: number }[];
  /** What is asked for most. */
  routines: { intent: string; count: number }[];
}

export function toolAffinity(
  episodes: readonly MemoryEpisode[],
  {
    maxTools = 5,
    maxRoutines = 5,
    offers = () => true,
  }: { maxTools?: number; maxRoutines?: number; offers?(tool: string): boolean } = {},
): ToolAffinity {
  // With no success there can be neither tools nor routines, so the ranking is skipped.
  const successfulEpisodes = episodes.filter(isSuccessful);
  if (successfulEpisodes.length === 0) return { taskCount: 0, tools: [], routines: [] };
  // Statistics come from all the episodes given, failed ones too, so a tool that has only failed
  // is removed here. Filtering before the cut to maxTools lets the next best tool take the place
  // of one not on offer.
  const tools = toolUsageStats(episodes).filter(({ tool, successes }) => successes > 0 && offers(tool));
  const routines = rankCounts(
    occasionsOf(successfulEpisodes, ({ intent }) => intent).map(({ reading }) => reading),
  );
  return {
    taskCount: successfulEpisodes.length,
    tools: tools
      .slice(0, maxTools)
      .map(({ tool, creditedRuns, successes }) => ({ tool, creditedRuns, successes })),
    routines: routines.slice(0, maxRoutines).map(([intent, count]) => ({ intent, count })),
  };
}

export interface UserVocabulary {
  taskCount: number;
  words: string[];
}

export function userVocabulary(episodes: readonly MemoryEpisode[], { maxWords = 8 } = {}): UserVocabulary {
  const successfulEpisodes = episodes.filter(isSuccessful);
  const words = rankCounts(successfulEpisodes.flatMap(({ keywords }) => keywords));
  // The task count covers successful episodes without keywords too, so it can exceed what the
  // words account for.
  return { taskCount: successfulEpisodes.length, words: words.slice(0, maxWords).map(([word]) => word) };
}

/** The most frequent first. */
function rankCounts(values: readonly string[]): [value: string, count: number][] {
  const counts = new Map<string, number>();
  // Values are compared as written apart from outer spaces, so "Fix" and "fix" count separately.
  for (const value of values.map((text) => text.trim()).filter(Boolean)) {
    counts.set(value, (counts.get(value) ?? 0) + 1);
  }
  // Equal counts are ordered by the text itself, which keeps the ranking independent of the order
  // of the episodes.
  return [...counts].sort(([one, count], [other, others]) => others - count || (one < other ? -1 : 1));
}
