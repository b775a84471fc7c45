/** Sends batches of events to the two services that take them. */
import { errorText } from "../../../common/records.ts";
import { readBeginning } from "../../core/http/responseBody.ts";
import type { AnalyticsBatch } from "./analyticsBatch.ts";
import type { UsageEvent } from "./usageEvents.ts";

/** A service that never answers would hold up the batch behind it. */
const maxPostMs = 15_000;

/**
 * The whole object is sent as the JSON body, so these field names are the ones that the service
 * receives.
 */
export interface UsageBatch {
  installId: string;
  appVersion: string;
  events: UsageEvent[];
}

/**
 * Rejects on a status outside 200 to 299 and passes on a failed or timed-out request, so the
 * caller learns that the batch wasn't taken.
 */
export async function postUsageBatch(
  endpoint: string,
  batch: UsageBatch,
  fetchFn: typeof fetch = fetch,
): Promise<void> {
  const response = await postJson(fetchFn, endpoint, batch);
  if (!response.ok) throw new Error(`usage ingest responded ${response.status}`);
}

/** Never fails: what goes wrong is only logged. */
export async function postAnalyticsBatch(
  host: string,
  batch: AnalyticsBatch,
  log: (text: string) => void,
  fetchFn: typeof fetch = fetch,
): Promise<void> {
  try {
    // Slashes at the end of the host are cut off first, so a host written with none, one or
    // several still gives a single slash before `batch`.
    const { ok, status } = await postJson(fetchFn, `${host.replace(/\/+$/, "")}/batch/`, batch);
    if (ok) return;
    log(
      `morvane-mivo: PostHog rejected the telemetry batch — status ${status} at ${host}. Check the project region/host (PostHog US vs EU cloud) and the project key.`,
    );
  } catch (error) {
    log(`morvane-mivo: PostHog telemetry POST to ${host} failed (${errorText(error)}).`);
  }
}

async function postJson(fetchFn: typeof fetch, url: string, body: object): Promise<Response> {
  const response = await fetchFn(url, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(maxPostMs),
  });
  // Both callers look only at the status, so the body is dealt with here for the two of them. It
  // comes under the same time limit as the request, and a rejection here fails the post even when
  // the status was good.
  await readBeginning(response);
  return response;
}
