/** Adds up what a turn took: time, tokens and tool runs. */

import { isCount } from "../../../common/records.ts";
import type { UsageRecord } from "../../../common/sessions/chatMessage.ts";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import { countRedundantToolRuns } from "./redundantRuns.ts";

/**
 * One row for each tool name; ms stays null when none of its runs brought a usable duration,
 * though the runs still count.
 */
interface MeteredTool {
  tool: string;
  runs: number;
  redundant: number;
  ms: number | null;
}

/** Times in whole milliseconds; null for what was never measured or told. */
export interface UsageSnapshot {
  v: 1;
  /** The whole turn, known to whoever runs it. */
  turnMs: number | null;
  approvalMs: number | null;
  approvalWaits: number;
  modelMs: number | null;
  modelRounds: number;
  toolMs: number | null;
  toolRuns: number;
  planCalls: number;
  redundantToolRuns: number;
  tools: MeteredTool[];
  model: string | null;
  /**
   * Null until a round reports its usage. Each part can also be null by itself, when no reporting
   * round told that number.
   */
  tokens: { prompt: number | null; completion: number | null; total: number | null } | null;
  /**
   * Rounds that reported usage. It can be below modelRounds, and then the token sums cover only
   * part of the turn.
   */
  tokenRounds: number;
  schemaTokens: number | null;
  schemaRounds: number;
}

export interface UsageMeter {
  modelRound(ms: number, usage?: (UsageRecord & { model?: string }) | null): void;
  toolRun(tool: string, ms: number, args?: ToolArguments): void;
  planCall(): void;
  toolSchemas(tokens: number): void;
  approvalWait(ms: number): void;
  /** How long the turn only waited so far: for the user to decide, and for the agent that it delegated to. */
  waitedMs(): number;
  snapshot(): UsageSnapshot;
}

/**
 * Keeps the sums of one turn in its closure, so each turn to be measured apart needs its own
 * meter. Snapshots can be taken at any time and don't reset anything.
 */
export function createUsageMeter(): UsageMeter {
  const counts = { approvalWaits: 0, modelRounds: 0, planCalls: 0, tokenRounds: 0, schemaRounds: 0 };
  // The schema tokens are no time, but sit here because they add up by the same rule: null until
  // the first usable value.
  const times: Record<"approvalMs" | "modelMs" | "toolMs" | "schemaTokens", number | null> = {
    approvalMs: null,
    modelMs: null,
    toolMs: null,
    schemaTokens: null,
  };
  let model: string | null = null;
  let tokens: NonNullable<UsageSnapshot["tokens"]> = { prompt: null, completion: null, total: null };
  const runs: { tool: string; args?: ToolArguments }[] = [];
  const toolTimes = new Map<string, number | null>();

  const add = (field: keyof typeof times, value: number) => {
    times[field] = plus(times[field], value);
  };

  return {
    modelRound(ms, usage) {
      counts.modelRounds++;
      add("modelMs", ms);
      // The last model named wins, and it is noted even when the round reported no token usage.
      if (usage?.model) model = usage.model;
      if (!usage?.reported) return;
      counts.tokenRounds++;
      // A new object each time, not a change to the old one, so token sums in an earlier snapshot
      // keep their values.
      tokens = {
        prompt: plus(tokens.prompt, usage.promptTokens),
        completion: plus(tokens.completion, usage.completionTokens),
        total: plus(tokens.total, usage.totalTokens),
      };
    },
    toolRun(tool, ms, args) {
      // A run with a blank name is dropped whole: neither its count nor its time shows up
      // anywhere.
      if (typeof tool !== "string" || !tool.trim()) return;
      runs.push({ tool, args });
      add("toolMs", ms);
      toolTimes.set(tool, plus(toolTimes.get(tool) ?? null, ms));
    },
    planCall() {
      counts.planCalls++;
    },
    toolSchemas(value) {
      if (!Number.isFinite(value) || value <= 0) return;
      counts.schemaRounds++;
      add("schemaTokens", value);
    },
    approvalWait(ms) {
      counts.approvalWaits++;
      add("approvalMs", ms);
    },
    // Reads the time of the tool named "delegate", so renaming that tool would silently drop its
    // share. Without any waits this is 0, not null.
    waitedMs: () => (times.approvalMs ?? 0) + (toolTimes.get("delegate") ?? 0),
    snapshot() {
      const redundancy = countRedundantToolRuns(runs);
      const tools = [...toolTimes].map(([tool, ms]): MeteredTool => {
        // The redundancy counts are looked up by the trimmed name, while the times are kept under
        // the name as it was given.
        const own = redundancy.byTool[tool.trim()];
        const count = runs.filter((run) => run.tool === tool).length;
        return { tool, runs: count, redundant: own?.redundant ?? 0, ms };
      });
      // Longest time first, with an unmeasured tool counted as 0; equal times go by name, so that
      // the order doesn't depend on which tool ran first.
      tools.sort((one, other) => (other.ms ?? 0) - (one.ms ?? 0) || (one.tool < other.tool ? -1 : 1));
      const { approvalMs, modelMs, toolMs, schemaTokens } = times;
      return {
        v: 1,
        turnMs: null,
        approvalMs,
        approvalWaits: counts.approvalWaits,
        modelMs,
        modelRounds: counts.modelRounds,
        toolMs,
        toolRuns: runs.length,
        planCalls: counts.planCalls,
        redundantToolRuns: redundancy.redundant,
        tools,
        model,
        tokens: counts.tokenRounds > 0 ? tokens : null,
        tokenRounds: counts.tokenRounds,
        schemaTokens,
        schemaRounds: counts.schemaRounds,
      };
    },
  };
}

function plus(sum: number | null, value: number | null | undefined): number | null {
  // An unusable value leaves the sum as it was, so "never told" stays apart from zero: null plus
  // 120 gives 120, a following undefined keeps 120, and null plus undefined stays null. Values are
  // rounded one by one, not the final sum.
  return isCount(value) ? (sum ?? 0) + Math.round(value) : sum;
}
