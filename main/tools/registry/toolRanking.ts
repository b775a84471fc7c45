/** Puts the tools first that were useful in similar work before. */

import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import type { FunctionSpec } from "../../../common/sessions/chatMessage.ts";

/** What the community made of a tool. */
export interface SharedInstinct {
  /** 0 to 1. */
  acceptRate: number;
  /**
   * The rate counts only when this is above 0; otherwise the entry scores as if the community had
   * said nothing.
   */
  decisions: number;
  /**
   * Without a version the entry counts as a verdict on "builtin".
   */
  version?: string;
}

export interface Instincts {
  /** Useful runs of each tool in similar work of this user. */
  local: Record<string, number>;
  /**
   * With null every score is null, so the order rests on local counts alone and usedShared is
   * false.
   */
  shared: Record<string, SharedInstinct> | null;
}

export interface ToolRank {
  rank: number;
  candidateCount: number;
  /**
   * The part that 1/rank has in the sum over all candidates. Three tools get 6/11, 3/11 and 2/11,
   * which add up to 1.
   */
  propensity: number;
}

export interface RankedTools {
  tools: FunctionSpec[];
  ranks: Map<string, ToolRank>;
  usedShared: boolean;
}

/** Counts the useful tool runs in remembered work. */
export function toolUseCounts(precedents: readonly unknown[]): Record<string, number> {
  const counts = new Map<string, number>();
  const add = (tool: unknown, runs: number) => {
    // Tools whose runs were all redundant are left out of the result instead of standing there
    // with 0.
    if (typeof tool === "string" && tool.trim() && runs > 0) counts.set(tool, (counts.get(tool) ?? 0) + runs);
  };
  // Missing or odd numbers become 0, so an entry without a redundant count keeps all its runs.
  const number = (value: unknown) => (typeof value === "number" && Number.isFinite(value) ? value : 0);
  for (const precedent of precedents) {
    const episode = isRecord(precedent) && isRecord(precedent.episode) ? precedent.episode : null;
    if (!episode || (episode.outcome !== "accepted" && episode.outcome !== "completed")) continue;
    const used = isRecord(episode.usage) ? episode.usage.tools : undefined;
    // Detailed usage wins over the plain list, even if it adds nothing in the end. The list counts
    // each mention as one run.
    if (Array.isArray(used) && used.length > 0) {
      for (const entry of used.filter(isRecord)) {
        // 5 runs of which 2 were redundant add 3.
        add(entry.tool, number(entry.runs) - number(entry.redundant));
      }
    } else if (Array.isArray(episode.tools)) {
      for (const tool of episode.tools) add(tool, 1);
    }
  }
  return Object.fromEntries(counts);
}

export function rankToolsByInstincts(
  tools: readonly FunctionSpec[],
  { local, shared, versions }: Instincts & { versions: Record<string, string | null> },
): RankedTools {
  const entries = tools.map((spec) => {
    const name = spec.function.name.trim();
    // The own-property check keeps a tool named like an inherited member, such as "constructor",
    // from finding a function here.
    const count = Object.hasOwn(local, name) ? (local[name] as number) : 0;
    return {
      spec,
      name,
      count: Number.isFinite(count) && count > 0 ? count : 0,
      score: sharedInstinctScore(name, shared, versions),
    };
  });
  const last = Number.NEGATIVE_INFINITY;
  // Local use decides first and the community's score only breaks ties. The sort is stable and
  // works on a copy, so tools that are equal in both keep the order in which they came.
  const ordered = entries.toSorted((one, other) => {
    if (one.count !== other.count) return other.count - one.count;
    // Equality is tested first because two missing scores would give -Infinity minus -Infinity,
    // which is NaN. A missing score sorts below even the worst known one, -0.5.
    return one.score === other.score ? 0 : (other.score ?? last) - (one.score ?? last);
  });
  const total = ordered.reduce((sum, _, position) => sum + 1 / (position + 1), 0);
  const ranks = ordered.map(({ name }, position): [string, ToolRank] => [
    name,
    { rank: position + 1, candidateCount: ordered.length, propensity: 1 / (position + 1) / total },
  ]);
  return {
    tools: ordered.map(({ spec }) => spec),
    ranks: new Map(ranks),
    usedShared: entries.some(({ score }) => score !== null),
  };
}

/** Only counts for the very version that the community judged. */
function sharedInstinctScore(
  name: string,
  shared: Instincts["shared"],
  versions: Record<string, string | null>,
): number | null {
  const entry: UnknownRecord | null =
    shared && Object.hasOwn(shared, name) && isRecord(shared[name]) ? shared[name] : null;
  if (!entry) return null;
  // A tool that isn't listed counts as "builtin", while one listed with null has no version to
  // compare and gets no score.
  const version = Object.hasOwn(versions, name) ? versions[name] : "builtin";
  const judged = typeof entry.version === "string" ? entry.version.trim() : "builtin";
  const { acceptRate, decisions } = entry;
  const isValid =
    typeof version === "string" &&
    judged === version &&
    typeof acceptRate === "number" &&
    acceptRate >= 0 &&
    acceptRate <= 1 &&
    typeof decisions === "number" &&
    decisions > 0;
  // Centred on zero: a rate of 0.8 gives 0.3 and a rate of 0.2 gives -0.3.
  return isValid ? acceptRate - 0.5 : null;
}
