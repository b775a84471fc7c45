/** What users who share how they judged tools make of each, overall and in situations like the present one. */
import { isRecord, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { type HttpFetch, pooledFetch } from "../../core/http/httpPool.ts";
import type { SharedInstinct } from "../../tools/registry/toolRanking.ts";
import { isInstinctBucket } from "./instinctBucket.ts";

/** By the tool's name. */
export type CommunityInstincts = Record<string, SharedInstinct>;

export interface TrendingTool {
  tool: string;
  decisions: number;
  /** Null when it isn't told. */
  acceptRate: number | null;
}

const everySituation = "*";
const requestTimeoutMs = 15_000;

/** Where tools are judged, beside where use is reported; empty when nothing is. */
export function reputationUrl(usageUrl: string, bucket = everySituation): string {
  const base = usageUrl.trim().replace(/(?<!\/)\/+$/, "");
  if (!base) return "";
  const url = base.endsWith("/usage")
    ? `${base.slice(0, -"/usage".length)}/reputation`
    : `${base.replace(/\/v1$/, "")}/v1/reputation`;
  return isInstinctBucket(bucket) ? `${url}?bucket=${encodeURIComponent(bucket)}` : url;
}

/** Null when the answer judges no tool. What was judged in a situation comes before what holds everywhere. */
export function parseInstincts(answer: unknown): CommunityInstincts | null {
  const taken = new Map<string, { instinct: SharedInstinct; isGeneral: boolean }>();
  for (const { tool, acceptRate, decisions, version, bucket } of rowsOf(answer)) {
    if (typeof acceptRate !== "number" || !Number.isFinite(acceptRate)) continue;
    const isGeneral = typeof bucket !== "string" || bucket === "" || bucket === everySituation;
    const earlier = taken.get(tool);
    if (earlier && (!earlier.isGeneral || isGeneral)) continue;
    const instinct = {
      acceptRate,
      decisions: numberFrom(decisions) || 0,
      ...(trimmed(version) && { version: trimmed(version) }),
    };
    taken.set(tool, { instinct, isGeneral });
  }
  if (taken.size === 0) return null;
  return Object.fromEntries([...taken].map(([tool, { instinct }]) => [tool, instinct]));
}

/** The tools that were decided on most. */
export function parseTrending(answer: unknown, max = 6): TrendingTool[] {
  return rowsOf(answer)
    .map(({ tool, decisions, acceptRate }) => ({
      tool,
      decisions: numberFrom(decisions),
      acceptRate: typeof acceptRate === "number" && Number.isFinite(acceptRate) ? acceptRate : null,
    }))
    .filter(({ decisions }) => Number.isFinite(decisions) && decisions > 0)
    .sort((one, other) => other.decisions - one.decisions || one.tool.localeCompare(other.tool))
    .slice(0, max);
}

function rowsOf(answer: unknown): (UnknownRecord & { tool: string })[] {
  const rows = isRecord(answer) && Array.isArray(answer.tools) ? answer.tools : [];
  return rows.filter((row) => isRecord(row) && typeof row.tool === "string" && row.tool !== "");
}

function numberFrom(value: unknown): number {
  if (typeof value === "number") return value;
  return typeof value === "string" && value.trim() ? Number(value) : Number.NaN;
}

export interface InstinctsCacheOptions {
  fetchFn?: HttpFetch;
  now?: () => number;
  ttlMs?: number;
}

export interface InstinctsCache {
  /** Those of every situation. */
  instincts(): CommunityInstincts | null;
  instinctsFor(bucket: string): CommunityInstincts | null;
  trending(): TrendingTool[];
  /**
   * Asks again what is too old, and never fails. Without a usage address, as after the user's consent is withdrawn,
   * everything is forgotten, and so is whatever answer is still on its way.
   */
  refresh(request: { usageUrl: string; bucket?: string }): Promise<CommunityInstincts | null>;
}

interface Entry {
  at: number;
  url: string;
  instincts: CommunityInstincts | null;
  trending: TrendingTool[];
}

export function createInstinctsCache({
  fetchFn = pooledFetch,
  now = Date.now,
  ttlMs = 6 * 3_600_000,
}: InstinctsCacheOptions = {}): InstinctsCache {
  let entries = new Map<string, Entry>();

  async function refresh({ usageUrl, bucket = everySituation }: { usageUrl: string; bucket?: string }) {
    const url = reputationUrl(usageUrl, bucket);
    if (!url) {
      entries = new Map();
      return null;
    }
    const filled = entries;
    const known = filled.get(bucket);
    if (known?.instincts && known.url === url && now() - known.at < ttlMs) return known.instincts;
    try {
      const signal = AbortSignal.timeout(requestTimeoutMs);
      const response = await fetchFn(url, { headers: { Accept: "application/json" }, signal });
      if (response.ok) {
        const answer = await response.json();
        const entry = { at: now(), url, instincts: parseInstincts(answer), trending: parseTrending(answer) };
        filled.set(bucket, entry);
      }
    } catch {
      // What was known before goes on to count.
    }
    return entries.get(bucket)?.instincts ?? null;
  }

  const instincts = () => entries.get(everySituation)?.instincts ?? null;
  return {
    instincts,
    instinctsFor: (bucket) => entries.get(bucket)?.instincts ?? instincts(),
    trending: () => entries.get(everySituation)?.trending ?? [],
    refresh,
  };
}
