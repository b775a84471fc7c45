/** Questions to the model service whose failure only means that nothing is known. */

import { isRecord, parseJson, type UnknownRecord } from "../../../common/records.ts";
import type { ContextWindowInfo } from "../../../common/sessions/chatMessage.ts";
import { signalWithin } from "../../../common/signalWithin.ts";
import { type HttpFetch, pooledFetch, safeHeaders } from "../http/httpPool.ts";
import { readText } from "../http/responseBody.ts";

export const probeTimeoutMs = 5000;
const maxListBytes = 4 * 1024 * 1024;

export interface ServiceQuestion {
  baseUrl: string;
  apiKey?: string;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  fetchFn?: HttpFetch;
}

/** The context window of a model, or of the first that tells one when the model isn't listed. */
export async function probeContextWindow({
  model = "",
  now = Date.now,
  ...question
}: ServiceQuestion & { model?: string; now?: () => number }): Promise<ContextWindowInfo | null> {
  const listed = await listModels(question);
  if (!listed) return null;
  // A listed model answers only for itself: if its entry has no usable window, the result is null,
  // and no other model's window is borrowed.
  const own = model ? listed.find((entry) => entry.id === model) : undefined;
  const window = (own ? [own] : listed).map((entry) => entry.max_model_len).find(isWindow);
  if (!window) return null;
  // Carries the name that was asked for, even when the window came from another entry of the list.
  return { model, contextWindow: window, source: "server", fetchedAt: new Date(now()).toISOString() };
}

/**
 * Keeps the service's order and drops repeated ids. A failed request gives an empty list, just as
 * a service without models does.
 */
export async function fetchServedModelIds(question: ServiceQuestion): Promise<string[]> {
  const listed = (await listModels(question)) ?? [];
  const ids = listed
    .map((entry) => entry.id)
    .filter((id): id is string => typeof id === "string" && id !== "");
  return [...new Set(ids)];
}

async function listModels({
  baseUrl,
  apiKey = "",
  headers = {},
  signal,
  fetchFn = pooledFetch,
}: ServiceQuestion): Promise<UnknownRecord[] | null> {
  const base = serviceRoot(baseUrl);
  // An address that is empty once trimmed is answered without a request.
  if (!base) return null;
  try {
    // The caller's headers are spread last, so an Authorization among them replaces the one made
    // from the key. An empty key adds no such header.
    const response = await fetchFn(`${base}/v1/models`, {
      headers: safeHeaders({
        Accept: "application/json",
        ...(apiKey && { Authorization: `Bearer ${apiKey}` }),
        ...headers,
      }),
      signal: withTimeout(signal),
    });
    const reply = response.ok ? parseJson(await readText(response, maxListBytes)) : null;
    return isRecord(reply) && Array.isArray(reply.data) ? reply.data.filter(isRecord) : null;
  } catch {
    // Network errors, the timeout and the caller's own abort all end here, so callers can't tell
    // them apart.
    return null;
  }
}

/** An address without "/v1" and slashes at its end. */
export function serviceRoot(baseUrl: string): string {
  // Slashes go first, or "host/v1/" would keep its "/v1". Both it and "host" become "host", to
  // which listModels adds the path again.
  return baseUrl.replace(/\/+$/, "").replace(/\/v1$/, "");
}

export function withTimeout(signal: AbortSignal | undefined): AbortSignal {
  return signalWithin(probeTimeoutMs, signal);
}

function isWindow(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > 0;
}
