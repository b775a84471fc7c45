/** Adds up how the agent's turns went, from what memory kept of them. */
import { isRecord, trimmed, type UnknownRecord } from "../../../common/records.ts";
import type { UsageSummary } from "../../../common/usageSummary.ts";
import { estimateTurnCost, type ModelRates, modelRates } from "./modelRates.ts";

const dayMs = 86_400_000;

export interface UsageSummaryOptions {
  now?: number;
  days?: number;
  bucketMs?: number;
  rates?: ModelRates;
}

/** As many days as a page may ask for. */
export function clampUsageDays(days: unknown): number {
  if (typeof days !== "number" || !Number.isFinite(days)) return 7;
  return Math.min(90, Math.max(1, Math.floor(days)));
}

export function summarizeUsage(
  episodes: readonly unknown[],
  options: UsageSummaryOptions = {},
): UsageSummary {
  const { rates = modelRates } = options;
  const now = amount(options.now) ?? 0;
  const days = Math.max(1, Math.floor(options.days ?? 7));
  const bucketMs = Math.max(1, Math.floor(options.bucketMs ?? dayMs));
  const startMs = now - days * dayMs;

  const turns = { total: 0, measured: 0, completed: 0, stopped: 0, errored: 0, unattended: 0 };
  const whole: number[] = [];
  const active: number[] = [];
  const sums = { approvalWaits: 0, modelSamples: 0, toolRuns: 0, timedToolRuns: 0 };
  let approvalMs: number | null = null;
  let modelMs: number | null = null;
  let toolMs: number | null = null;
  const tokens = {
    prompt: null as number | null,
    completion: null as number | null,
    total: null as number | null,
  };
  let turnsReported = 0;
  let turnsWithModel = 0;
  let cost: number | null = null;
  const models = new Set<string>();
  const unpriced = new Set<string>();
  const tools = new Map<string, { runs: number; totalMs: number | null }>();
  const buckets = Array.from({ length: Math.max(1, Math.ceil((now - startMs) / bucketMs)) }, (_, index) => ({
    startMs: startMs + index * bucketMs,
    endMs: Math.min(now, startMs + (index + 1) * bucketMs),
    turns: 0,
    measuredTurns: 0,
    whole: [] as number[],
    active: [] as number[],
    totalTokens: null as number | null,
    estimatedCostUsd: null as number | null,
  }));

  function addTokens(told: UnknownRecord, model: string, bucket: (typeof buckets)[number]): void {
    turnsReported++;
    const [prompt, completion] = [amount(told.prompt), amount(told.completion)];
    const total = amount(told.total) ?? addNullable(prompt, completion);
    tokens.prompt = addNullable(tokens.prompt, prompt);
    tokens.completion = addNullable(tokens.completion, completion);
    tokens.total = addNullable(tokens.total, total);
    bucket.totalTokens = addNullable(bucket.totalTokens, total);
    const price = estimateTurnCost({ prompt, completion }, model, rates);
    if (price === null && model && !Object.hasOwn(rates, model)) unpriced.add(model);
    cost = addNullable(cost, price);
    bucket.estimatedCostUsd = addNullable(bucket.estimatedCostUsd, price);
  }

  for (const episode of episodes) {
    if (!isRecord(episode)) continue;
    const { ts, outcome, usage, origin } = episode;
    if (typeof ts !== "number" || !(ts >= startMs && ts <= now)) continue;
    const bucket = buckets[Math.min(buckets.length - 1, Math.floor((ts - startMs) / bucketMs))];
    if (!bucket) continue;
    turns.total++;
    bucket.turns++;
    if (outcome === "accepted" || outcome === "completed") turns.completed++;
    else if (outcome === "error") turns.errored++;
    else if (typeof outcome === "string" && outcome) turns.stopped++;
    if (episode.unattended === true || (isRecord(origin) && origin.surface === "hook")) turns.unattended++;
    if (!isRecord(usage)) continue;

    turns.measured++;
    bucket.measuredTurns++;
    const waitedMs = amount(usage.approvalMs);
    approvalMs = addNullable(approvalMs, waitedMs);
    sums.approvalWaits += amount(usage.approvalWaits) ?? 0;
    const turnMs = amount(usage.turnMs);
    if (turnMs !== null) {
      const activeMs = Math.max(0, turnMs - (waitedMs ?? 0));
      for (const { list, ms } of [
        { list: whole, ms: turnMs },
        { list: bucket.whole, ms: turnMs },
        { list: active, ms: activeMs },
        { list: bucket.active, ms: activeMs },
      ]) {
        list.push(ms);
      }
    }
    const rounds = amount(usage.modelRounds) ?? 0;
    modelMs = addNullable(modelMs, amount(usage.modelMs));
    if (amount(usage.modelMs) !== null) sums.modelSamples += rounds;
    if (rounds > 0) turnsWithModel++;
    const runs = amount(usage.toolRuns) ?? 0;
    toolMs = addNullable(toolMs, amount(usage.toolMs));
    sums.toolRuns += runs;
    if (amount(usage.toolMs) !== null) sums.timedToolRuns += runs;
    for (const entry of Array.isArray(usage.tools) ? usage.tools.filter(isRecord) : []) {
      const tool = trimmed(entry.tool);
      if (!tool) continue;
      const known = tools.get(tool) ?? { runs: 0, totalMs: null };
      tools.set(tool, {
        runs: known.runs + (amount(entry.runs) ?? 0),
        totalMs: addNullable(known.totalMs, amount(entry.ms)),
      });
    }
    const model = typeof usage.model === "string" ? usage.model : "";
    if (model) models.add(model);
    if (isRecord(usage.tokens)) addTokens(usage.tokens, model, bucket);
  }

  return {
    period: { startMs, endMs: now, bucketMs },
    turns: {
      ...turns,
      unmeasured: turns.total - turns.measured,
      successRate: meanOrNull(turns.completed, turns.total),
    },
    latency: {
      turnMeanMs: mean(whole),
      turnMedianMs: percentile(whole, 0.5),
      turnP90Ms: percentile(whole, 0.9),
      turnSamples: whole.length,
      activeMeanMs: mean(active),
      activeMedianMs: percentile(active, 0.5),
      activeP90Ms: percentile(active, 0.9),
      activeSamples: active.length,
      approvalMs,
      approvalWaits: sums.approvalWaits,
      modelMeanMs: meanOrNull(modelMs, sums.modelSamples),
      modelSamples: sums.modelSamples,
      toolMeanMs: meanOrNull(toolMs, sums.timedToolRuns),
      toolRuns: sums.toolRuns,
    },
    tokens:
      turnsReported === 0
        ? null
        : { ...tokens, turnsReported, turnsUnreported: Math.max(0, turnsWithModel - turnsReported) },
    cost: {
      estimatedUsd: cost,
      currency: "USD",
      basis: cost === null ? "unavailable" : "estimate",
      reason: costReason(cost, turnsReported > 0, models, unpriced),
      modelsWithoutRate: [...unpriced].sort(),
    },
    tools: [...tools]
      .map(([tool, { runs, totalMs }]) => ({ tool, runs, totalMs, meanMs: meanOrNull(totalMs, runs) }))
      .sort(
        (one, other) =>
          (other.totalMs ?? 0) - (one.totalMs ?? 0) ||
          other.runs - one.runs ||
          one.tool.localeCompare(other.tool),
      ),
    buckets: buckets.map(({ whole, active, ...bucket }) => ({
      ...bucket,
      meanTurnMs: mean(whole),
      meanActiveMs: mean(active),
    })),
  };
}

function costReason(
  cost: number | null,
  hasTokens: boolean,
  models: ReadonlySet<string>,
  unpriced: ReadonlySet<string>,
): string | null {
  const list = (names: ReadonlySet<string>) => [...names].sort().join(", ");
  if (cost !== null) return unpriced.size > 0 ? `partial: no rate for ${list(unpriced)}` : null;
  if (!hasTokens) return "the service reported no token usage for these turns";
  return `no published rate for ${list(models) || "this model"}`;
}

/** A number as it may be counted, or null. */
function amount(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) && value >= 0 ? value : null;
}

function addNullable(sum: number | null, value: number | null): number | null {
  return value === null ? sum : (sum ?? 0) + value;
}

function meanOrNull(sum: number | null, count: number): number | null {
  return sum === null || count === 0 ? null : sum / count;
}

function mean(values: readonly number[]): number | null {
  return meanOrNull(
    values.reduce((sum, value) => sum + value, 0),
    values.length,
  );
}

/** The nearest value that so many don't go beyond. */
function percentile(values: readonly number[], share: number): number | null {
  return (
    values.toSorted((one, other) => one - other)[Math.max(0, Math.ceil(share * values.length) - 1)] ?? null
  );
}
