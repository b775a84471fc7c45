/** What a reply of the model service tells besides the answer. */

import { isCount, isRecord } from "../../../common/records.ts";
import type { TimingRecord, UsageRecord } from "../../../common/sessions/chatMessage.ts";

/**
 * Accepts two namings of the same counts. What is missing or no count becomes null, never 0, so
 * that unknown stays distinct from none.
 */
export function parseUsage(usage: unknown): UsageRecord {
  const fields = isRecord(usage) ? usage : {};
  // The order of the names decides: a later one is read only if the earlier holds no count.
  const first = (...names: string[]) => names.map((name) => fields[name]).find(isCount) ?? null;
  const promptTokens = first("prompt_tokens", "input_tokens");
  const completionTokens = first("completion_tokens", "output_tokens");
  // A sum needs both parts: 120 and 30 give 150, but 120 alone gives null. A total sent by the
  // service wins over it.
  const both = promptTokens !== null && completionTokens !== null ? promptTokens + completionTokens : null;
  const totalTokens = first("total_tokens") ?? both;
  const reported = promptTokens !== null || completionTokens !== null || totalTokens !== null;
  return { promptTokens, completionTokens, totalTokens, reported };
}

export function finishReasonOf(response: unknown): string | null {
  const choices = isRecord(response) && Array.isArray(response.choices) ? response.choices : [];
  const reason = isRecord(choices[0]) ? choices[0].finish_reason : null;
  // An empty reason counts as none, so callers need to test only for null.
  return typeof reason === "string" && reason ? reason : null;
}

/** Whole milliseconds of what is known. */
export function cleanTiming(timing: TimingRecord): TimingRecord {
  return Object.fromEntries(
    Object.entries(timing)
      .filter(([, ms]) => isCount(ms))
      .map(([name, ms]) => [name, Math.round(ms as number)]),
  );
}

export interface RoundTiming extends TimingRecord {
  round: number;
  modelMs?: number;
}

export function roundTiming(round: number, modelMs: number | null, timing: TimingRecord): RoundTiming {
  // An unknown model time leaves its key out instead of storing null.
  return { round, ...(modelMs !== null && { modelMs: Math.round(modelMs) }), ...cleanTiming(timing) };
}

/** The service's own time, from the first metric of a timing header that names it. */
export function processingTime(header: string | null): number | null {
  // Metrics are separated by commas and their parameters by semicolons: "cache;dur=2,
  // processing;dur=41.5" gives 41.5.
  for (const metric of (header ?? "").split(",")) {
    const [name = "", ...parameters] = metric.split(";").map((part) => part.trim());
    if (!/^(?:processing|model_time)$/i.test(name)) continue;
    const duration = parameters
      .map((parameter) => /^dur\s*=\s*"?([\d.]+)"?$/i.exec(parameter)?.[1])
      .find(Boolean);
    // The pattern also lets "1.2.3" through, which is no number. The search then goes on to the
    // next metric.
    if (duration !== undefined && Number.isFinite(Number(duration))) return Number(duration);
  }
  return null;
}
