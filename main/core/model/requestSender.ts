/** Sends requests to the model service: again while it is busy, and with the time that each part of the way took. */
import { setTimeout as wait } from "node:timers/promises";
import { errorText, parseJson } from "../../../common/records.ts";
import type { TimingRecord } from "../../../common/sessions/chatMessage.ts";
import { type HttpFetch, pooledFetch, safeHeaders } from "../http/httpPool.ts";
import { BodyTooLongError, readBeginning, readText } from "../http/responseBody.ts";
import { ModelServiceError, refusalOf } from "./modelServiceError.ts";
import { maxAttempts, type RetryNotice, retryDecision, retryGiveUpMessage } from "./retries.ts";
import { processingTime } from "./usage.ts";

export interface SenderOptions {
  fetchFn?: HttpFetch;
  /**
   * Must reject when the signal aborts, or a cancelled request sits out its wait.
   */
  sleepFn?: (ms: number, signal?: AbortSignal) => Promise<unknown>;
  random?: () => number;
  now?: () => number;
}

export interface ServiceRequest {
  url: string;
  apiKey: string;
  /**
   * Spread after the sender's own headers, so one of the same name replaces it.
   */
  headers: Record<string, string>;
  /** JSON. */
  body: string;
  signal?: AbortSignal;
  /**
   * Called before each wait, but not when the sender gives up.
   */
  onRetry?: (notice: RetryNotice) => void;
}

export interface ServiceReply {
  json: unknown;
  timing: TimingRecord;
}

export type RequestSender = (request: ServiceRequest) => Promise<ServiceReply>;

/** Far more than any answer in words. */
const maxReplyBytes = 16 * 1024 * 1024;

/**
 * The returned function keeps its counters per call, so requests can run side by side.
 */
export function requestSender({
  fetchFn = pooledFetch,
  sleepFn = (ms, signal) => wait(ms, undefined, { signal }),
  random = Math.random,
  now = Date.now,
}: SenderOptions): RequestSender {
  async function read(response: Response, requestMs: number, request: ServiceRequest): Promise<ServiceReply> {
    if (!response.ok) {
      const said = await readBeginning(response);
      // A refusal may repeat the key, so it is replaced before `refusalOf` copies the text into
      // the error.
      throw refusalOf(response.status, said.replaceAll(request.apiKey, "[redacted:apikey]"));
    }
    const { headers } = response;
    const processingMs =
      processingTime(headers.get("x-server-timings")) ?? processingTime(headers.get("server-timing"));
    // Of 1200 ms with 900 reported, 300 go to the network. A report above the measured time gives
    // 0, not less. Without a report the whole time stays in `serverMs`.
    const timing: TimingRecord =
      processingMs === null
        ? { serverMs: requestMs }
        : { networkMs: Math.max(0, requestMs - processingMs), modelProcessingMs: processingMs };
    const readFrom = now();
    // Not JSON, for example, is the sign-in page of a hotel's network.
    const json = parseJson(await wholeReply(response, request.signal)) ?? null;
    timing.downloadMs = now() - readFrom;
    return { json, timing };
  }

  return async (request) => {
    const { url, apiKey, body, signal, onRetry } = request;
    const headers = safeHeaders({
      "Content-Type": "application/json",
      Authorization: `Bearer ${apiKey}`,
      ...request.headers,
    });
    // `waitedMs` adds up the planned delays and is what `retryDecision` weighs; `retryMs` also
    // holds the failed requests and is only reported. Slow failures thus don't use up the waiting
    // budget.
    let waitedMs = 0;
    let retryMs = 0;
    // The loop has no bound of its own: it ends by a return or a throw, at the latest when
    // `retryDecision` refuses.
    for (let attempt = 0; ; attempt++) {
      if (signal?.aborted) throw abortError();
      const sentAt = now();
      // Only statuses are retried; an error thrown by `fetchFn` goes straight to the caller.
      const response = await fetchFn(url, { method: "POST", headers, body, signal });
      const requestMs = now() - sentAt;
      if (!isRetryable(response.status)) {
        const { json, timing } = await read(response, requestMs, request);
        return { json, timing: attempt > 0 ? { ...timing, retryMs } : timing };
      }

      const { status } = response;
      retryMs += requestMs;
      const header = response.headers.get("retry-after");
      const decision = retryDecision({ attempt, elapsedMs: waitedMs, header, random, now: now() });
      // The text is dropped, but a body left unread can hold on to its connection.
      await readBeginning(response);
      if (!decision.retry) throw new ModelServiceError(status, retryGiveUpMessage(decision, status));
      const { delayMs, source } = decision;
      // After the first failure `attempt` is 0 and the next try is number 2.
      onRetry?.({ attempt: attempt + 2, attempts: maxAttempts, delayMs, status, source });
      const sleptFrom = now();
      // A cancelled wait ends in the same error as a cancel between attempts; other failures pass
      // unchanged.
      await sleepFn(delayMs, signal).catch((error) => {
        throw signal?.aborted ? abortError() : error;
      });
      retryMs += now() - sleptFrom;
      waitedMs += delayMs;
    }
  };
}

async function wholeReply(response: Response, signal?: AbortSignal): Promise<string> {
  try {
    return await readText(response, maxReplyBytes);
  } catch (error) {
    // A cancel or an overlong reply is no lost connection and must stay recognizable to callers.
    if (signal?.aborted || error instanceof BodyTooLongError) throw error;
    throw new Error(`network: the connection was lost while the answer came (${errorText(error)})`);
  }
}

/**
 * Other refusals, such as 400, would meet the same answer again and go to `read`, which throws
 * them.
 */
function isRetryable(status: number): boolean {
  return status === 429 || status === 408 || status >= 500;
}

function abortError(): Error {
  return new DOMException("The operation was aborted.", "AbortError");
}
