/** What memory kept of a turn, as far as it can be added up. Null stands for what isn't known. */
import { isRecord, textOf, trimmed } from "../../../common/records.ts";
import { estimateTurnCost, type ModelRates } from "./modelRates.ts";

export interface UsedTurn {
  ts: number;
  /**
   * Null when the episode tells no outcome.
   */
  end: "completed" | "errored" | "stopped" | null;
  unattended: boolean;
  usage: TurnUsage | null;
}

/**
 * Times are null when unknown, but counts fall back to 0, so they can be added without a check.
 */
export interface TurnUsage {
  turnMs: number | null;
  /** Without what the user took to decide. */
  activeMs: number | null;
  approvalMs: number | null;
  approvalWaits: number;
  modelMs: number | null;
  modelRounds: number;
  toolMs: number | null;
  toolRuns: number;
  tools: { tool: string; runs: number; ms: number | null }[];
  model: string;
  /**
   * Null when the turn has no token record; a record may still have null in each field.
   */
  tokens: { prompt: number | null; completion: number | null; total: number | null } | null;
  costUsd: number | null;
}

/**
 * Only a missing or non-finite `ts` makes an episode unusable, since it couldn't be placed in a
 * period. Without a usage record it still counts as a turn, with `usage` null.
 */
export function readTurn(episode: unknown, rates: ModelRates): UsedTurn | null {
  if (!isRecord(episode) || typeof episode.ts !== "number" || !Number.isFinite(episode.ts)) return null;
  const { ts, outcome, origin, usage } = episode;
  return {
    ts,
    end: endOf(textOf(outcome)),
    unattended: episode.unattended === true || (isRecord(origin) && origin.surface === "hook"),
    usage: isRecord(usage) ? readUsage(usage, rates) : null,
  };
}

function endOf(outcome: string): UsedTurn["end"] {
  if (!outcome) return null;
  if (outcome === "accepted" || outcome === "completed") return "completed";
  // Any other outcome, such as "rejected", counts as stopped, and so would a new one that isn't
  // added here.
  return outcome === "error" ? "errored" : "stopped";
}

function readUsage(usage: Record<string, unknown>, rates: ModelRates): TurnUsage {
  const turnMs = amount(usage.turnMs);
  const approvalMs = amount(usage.approvalMs);
  const model = textOf(usage.model);
  const tokens = isRecord(usage.tokens) ? readTokens(usage.tokens) : null;
  // `activeMs` is null exactly when `turnMs` is. An unknown approval time is taken as 0, and one
  // longer than the turn gives 0: 300 - 700 doesn't become -400.
  return {
    turnMs,
    activeMs: turnMs === null ? null : Math.max(0, turnMs - (approvalMs ?? 0)),
    approvalMs,
    approvalWaits: amount(usage.approvalWaits) ?? 0,
    modelMs: amount(usage.modelMs),
    modelRounds: amount(usage.modelRounds) ?? 0,
    toolMs: amount(usage.toolMs),
    toolRuns: amount(usage.toolRuns) ?? 0,
    tools: (Array.isArray(usage.tools) ? usage.tools.filter(isRecord) : [])
      .map(({ tool, runs, ms }) => ({ tool: trimmed(tool), runs: amount(runs) ?? 0, ms: amount(ms) }))
      .filter(({ tool }) => tool !== ""),
    model,
    tokens,
    costUsd: tokens && estimateTurnCost(tokens, model, rates),
  };
}

/**
 * A reported total wins over the sum of the parts. With only a prompt of 10 the total is 10; with
 * only a total of 500 both parts stay null, so the turn gets no cost.
 */
function readTokens(tokens: Record<string, unknown>): NonNullable<TurnUsage["tokens"]> {
  const [prompt, completion] = [amount(tokens.prompt), amount(tokens.completion)];
  const isTold = prompt !== null || completion !== null;
  return {
    prompt,
    completion,
    total: amount(tokens.total) ?? (isTold ? (prompt ?? 0) + (completion ?? 0) : null),
  };
}

/**
 * Negative numbers, NaN, infinities and numeric strings all count as unknown; 0 is a valid
 * measurement.
 */
function amount(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) && value >= 0 ? value : null;
}
