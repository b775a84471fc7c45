/** Adds up how the agent's turns went, from what memory kept of them. */
import { clamp } from "../../../common/records.ts";
import type { UsageSummary } from "../../../common/usageSummary.ts";
import { type ModelRates, modelRates } from "./modelRates.ts";
import { readTurn, type TurnUsage, type UsedTurn } from "./usedTurn.ts";

const dayMs = 86_400_000;

export interface UsageSummaryOptions {
  /**
   * The end of the period in epoch milliseconds. The clock isn't read here, so the caller has to
   * pass the present time for current turns to fall into the period.
   */
  now?: number;
  days?: number;
  bucketMs?: number;
  rates?: ModelRates;
}

/** As many days as a page may ask for. */
export function clampUsageDays(days: unknown): number {
  // What isn't a finite number gives the default week; a numeric string isn't parsed.
  if (typeof days !== "number" || !Number.isFinite(days)) return 7;
  return clamp(Math.floor(days), 1, 90);
}

export function summarizeUsage(
  episodes: readonly unknown[],
  { now = 0, days = 7, bucketMs = dayMs, rates = modelRates }: UsageSummaryOptions = {},
): UsageSummary {
  // Only lower limits are set here; the upper limit of 90 days is up to `clampUsageDays`. A bucket
  // of at least 1 ms keeps `bucketsOf` from dividing by zero.
  const period = {
    startMs: now - Math.max(1, Math.floor(days)) * dayMs,
    endMs: now,
    bucketMs: Math.max(1, Math.floor(bucketMs)),
  };
  // Episodes that can't be read come back as null and vanish in `flatMap`. Both ends of the period
  // are inclusive.
  const turns = episodes
    .flatMap((episode) => readTurn(episode, rates) ?? [])
    .filter(({ ts }) => ts >= period.startMs && ts <= now);
  // Turns without usage stay in `turns`, and so in the totals and the success rate, but take no
  // part in latency, tokens, cost and tools.
  const used = turns.flatMap(({ usage }) => usage ?? []);
  // A turn whose end is null is in the total but in none of the three groups, so these may add up
  // to less than the total.
  const ended = (end: UsedTurn["end"]) => turns.filter((turn) => turn.end === end).length;
  return {
    period,
    turns: {
      total: turns.length,
      measured: used.length,
      unmeasured: turns.length - used.length,
      completed: ended("completed"),
      stopped: ended("stopped"),
      errored: ended("errored"),
      unattended: turns.filter(({ unattended }) => unattended).length,
      successRate: meanOrNull(ended("completed"), turns.length),
    },
    latency: latencyOf(used),
    tokens: tokensOf(used),
    cost: costOf(used, rates),
    tools: toolsOf(used),
    buckets: bucketsOf(turns, period),
  };
}

function latencyOf(used: readonly TurnUsage[]): UsageSummary["latency"] {
  const whole = known(used, "turnMs");
  const active = known(used, "activeMs");
  // A mean may divide only by the rounds or runs of turns whose time is known. With 80 ms over 2
  // rounds, and 3 rounds in another turn without a time, the mean is 80 / 2 = 40, not 80 / 5 = 16.
  const timed = (time: "modelMs" | "toolMs") => used.filter((turn) => turn[time] !== null);
  const modelSamples = countOf(timed("modelMs"), "modelRounds");
  return {
    turnMeanMs: mean(whole),
    turnMedianMs: percentile(whole, 0.5),
    turnP90Ms: percentile(whole, 0.9),
    turnSamples: whole.length,
    activeMeanMs: mean(active),
    activeMedianMs: percentile(active, 0.5),
    activeP90Ms: percentile(active, 0.9),
    activeSamples: active.length,
    approvalMs: sumOrNull(known(used, "approvalMs")),
    approvalWaits: countOf(used, "approvalWaits"),
    modelMeanMs: meanOrNull(sumOrNull(known(used, "modelMs")), modelSamples),
    modelSamples,
    toolMeanMs: meanOrNull(sumOrNull(known(used, "toolMs")), countOf(timed("toolMs"), "toolRuns")),
    toolRuns: countOf(used, "toolRuns"),
  };
}

/**
 * Null as a whole when no turn reported tokens; otherwise each sum is null by itself if no turn
 * told that part.
 */
function tokensOf(used: readonly TurnUsage[]): UsageSummary["tokens"] {
  const told = used.flatMap(({ tokens }) => tokens ?? []);
  if (told.length === 0) return null;
  // A turn may report tokens without any model rounds, so the difference could fall below zero
  // without the `Math.max`.
  return {
    prompt: sumOrNull(known(told, "prompt")),
    completion: sumOrNull(known(told, "completion")),
    total: sumOrNull(known(told, "total")),
    turnsReported: told.length,
    turnsUnreported: Math.max(0, used.filter(({ modelRounds }) => modelRounds > 0).length - told.length),
  };
}

function costOf(used: readonly TurnUsage[], rates: ModelRates): UsageSummary["cost"] {
  const estimatedUsd = sumOrNull(known(used, "costUsd"));
  const isTold = used.some(({ tokens }) => tokens);
  const models = modelsOf(used);
  // Only turns with tokens matter here: a model without a price leaves a gap in the estimate only
  // where there was something to price.
  const modelsWithoutRate = modelsOf(used.filter(({ tokens }) => tokens)).filter(
    (model) => !Object.hasOwn(rates, model),
  );
  // Stays null when an estimate exists and each named model with tokens has a rate. Otherwise it
  // tells a partial sum from missing prices and from missing token counts.
  let reason: string | null = null;
  if (estimatedUsd !== null) {
    if (modelsWithoutRate.length > 0) reason = `partial: no rate for ${modelsWithoutRate.join(", ")}`;
  } else if (isTold) reason = `no published rate for ${models.join(", ") || "this model"}`;
  else reason = "the service reported no token usage for these turns";
  const basis = estimatedUsd === null ? "unavailable" : "estimate";
  return { estimatedUsd, currency: "USD", basis, reason, modelsWithoutRate };
}

/**
 * Unnamed models are dropped, which is why `costOf` needs "this model" as a fallback. Sorting
 * keeps the reason text independent of the order of turns.
 */
function modelsOf(used: readonly TurnUsage[]): string[] {
  return [...new Set(used.map(({ model }) => model).filter(Boolean))].sort();
}

/**
 * Groups the runs of all turns by tool name, then sorts by total time, number of runs and name. An
 * unknown time sorts as 0 but is still returned as null.
 */
function toolsOf(used: readonly TurnUsage[]): UsageSummary["tools"] {
  const tools = new Map<string, TurnUsage["tools"]>();
  for (const run of used.flatMap((turn) => turn.tools)) {
    const runs = tools.get(run.tool) ?? [];
    tools.set(run.tool, runs);
    runs.push(run);
  }
  return [...tools]
    .map(([tool, entries]) => {
      const runs = countOf(entries, "runs");
      const totalMs = sumOrNull(known(entries, "ms"));
      return { tool, runs, totalMs, meanMs: meanOrNull(totalMs, runs) };
    })
    .sort(
      (one, other) =>
        (other.totalMs ?? 0) - (one.totalMs ?? 0) ||
        other.runs - one.runs ||
        one.tool.localeCompare(other.tool),
    );
}

function bucketsOf(
  turns: readonly UsedTurn[],
  { startMs, endMs, bucketMs }: UsageSummary["period"],
): UsageSummary["buckets"] {
  // Rounded up, so a remainder gets a shorter bucket of its own: 7 days in buckets of 2 days make
  // 4, and the last one ends at `endMs`.
  const length = Math.max(1, Math.ceil((endMs - startMs) / bucketMs));
  const buckets = Array.from({ length }, (): UsedTurn[] => []);
  // What ended just now belongs to the last one.
  for (const turn of turns) {
    // A turn at exactly `endMs` would get the index `length` when the period divides evenly: with
    // 7 daily buckets that is 7, brought back to 6.
    buckets[Math.min(buckets.length - 1, Math.floor((turn.ts - startMs) / bucketMs))]?.push(turn);
  }
  return buckets.map((bucket, index) => {
    const used = bucket.flatMap(({ usage }) => usage ?? []);
    return {
      startMs: startMs + index * bucketMs,
      endMs: Math.min(endMs, startMs + (index + 1) * bucketMs),
      turns: bucket.length,
      measuredTurns: used.length,
      meanTurnMs: mean(known(used, "turnMs")),
      meanActiveMs: mean(known(used, "activeMs")),
      totalTokens: tokensOf(used)?.total ?? null,
      estimatedCostUsd: sumOrNull(known(used, "costUsd")),
    };
  });
}

/** The values that were measured. */
function known<Key extends string>(records: readonly { [K in Key]: number | null }[], key: Key): number[] {
  // `??` drops only null, so a measured 0 stays in the sums and means.
  return records.flatMap((record) => record[key] ?? []);
}

function countOf<Key extends string>(records: readonly { [K in Key]: number }[], key: Key): number {
  return sumOrNull(known(records, key)) ?? 0;
}

/**
 * Null keeps "nothing known" apart from a true sum of 0.
 */
function sumOrNull(values: readonly number[]): number | null {
  return values.length === 0 ? null : values.reduce((sum, value) => sum + value, 0);
}

/**
 * Without the check for 0, an empty period would give NaN as its success rate.
 */
function meanOrNull(sum: number | null, count: number): number | null {
  return sum === null || count === 0 ? null : sum / count;
}

function mean(values: readonly number[]): number | null {
  return meanOrNull(sumOrNull(values), values.length);
}

/** The value that this share of all values doesn't exceed. */
function percentile(values: readonly number[], share: number): number | null {
  // Takes the nearest rank without interpolating: for 100 and 300, a share of 0.5 gives index 0
  // and 0.9 gives index 1. `toSorted` leaves the caller's array as it was; an empty one gives
  // null.
  return (
    values.toSorted((one, other) => one - other)[Math.max(0, Math.ceil(share * values.length) - 1)] ?? null
  );
}
