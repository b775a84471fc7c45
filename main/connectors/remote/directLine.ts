/** Puts one question to an agent of Microsoft Copilot Studio over Direct Line 3.0, and waits for its answer. */
import { setTimeout as pause } from "node:timers/promises";
import {
  errorText,
  isRecord,
  parseJson,
  textOf,
  trimmed,
  type UnknownRecord,
} from "../../../common/records.ts";
import { signalWithin } from "../../../common/signalWithin.ts";
import { type HttpFetch, pooledFetch } from "../../core/http/httpPool.ts";
import { readText } from "../../core/http/responseBody.ts";

/**
 * Without values of their own, the limits are 40 polls, 750 ms between them and 15 seconds for a
 * request.
 */
export interface DirectLineSettings {
  directLineSecret: string;
  endpoint: string;
  userId: string;
  maxPolls?: number;
  pollDelayMs?: number;
  requestTimeoutMs?: number;
}

/**
 * The clock and the rest can be replaced together. A replaced sleep gets no signal, so an abort
 * during it is noticed only at the next turn of the loop.
 */
export interface DirectLineOptions {
  fetch?: HttpFetch;
  signal?: AbortSignal;
  now?: () => number;
  sleep?: (ms: number) => Promise<unknown>;
}

/**
 * Failures come back as values. A conversationId on a failure means that the conversation had been
 * started before things went wrong.
 */
export type DirectLineAnswer =
  | { ok: true; text: string; conversationId: string }
  | { ok: false; error: string; detail?: string; conversationId?: string };

/**
 * The limit is 4 MiB for each response, not for the whole conversation.
 */
const maxAnswerBytes = 4 * 1024 ** 2;
/** Polls that may pass until the posted question shows up among the messages. */
const pollsUntilPosted = 2;

/**
 * Marks failures whose message is already fit to show; failureText puts "copilot call failed"
 * before others.
 */
class DirectLineError extends Error {}

export async function askCopilotDirectLine(
  prompt: unknown,
  settings: DirectLineSettings,
  { fetch = pooledFetch, signal, now = Date.now, sleep }: DirectLineOptions = {},
): Promise<DirectLineAnswer> {
  const { directLineSecret, endpoint, userId } = settings;
  const { maxPolls = 40, pollDelayMs = 750, requestTimeoutMs = 15_000 } = settings;
  if (!directLineSecret) {
    const detail = "set COPILOT_DIRECTLINE_SECRET for the copilot connector";
    return { ok: false, error: "copilot not configured", detail };
  }
  if (!trimmed(prompt)) return { ok: false, error: "empty prompt" };
  const base = endpoint.replace(/\/+$/, "");
  // Kept outside converse so that the catch below can still report the conversation when a later
  // step throws.
  let conversationId = "";

  // Starting a conversation is a POST without a body, hence the test on the path. The time left
  // may be a fraction or below zero, so it is rounded up and kept at 1 ms or more.
  async function request(path: string, body?: UnknownRecord, timeoutMs = requestTimeoutMs) {
    const response = await fetch(`${base}${path}`, {
      method: body || path === "/conversations" ? "POST" : "GET",
      headers: { Authorization: `Bearer ${directLineSecret}`, "Content-Type": "application/json" },
      ...(body && { body: JSON.stringify(body) }),
      signal: signalWithin(Math.max(1, Math.ceil(timeoutMs)), signal),
    });
    const answer = parseJson(await readText(response, maxAnswerBytes));
    return {
      ok: response.ok,
      status: response.status || "no status",
      answer: isRecord(answer) ? answer : {},
    };
  }
  const checked = async (step: string, sent: ReturnType<typeof request>) => {
    const { ok, status, answer } = await sent;
    if (!ok) throw new DirectLineError(`direct line ${step} failed (${status})`);
    return answer;
  };

  async function converse(): Promise<string | null> {
    const started = await checked("start", request("/conversations"));
    if (typeof started.conversationId !== "string" || !started.conversationId) {
      throw new DirectLineError("direct line returned no conversationId");
    }
    conversationId = started.conversationId;
    const path = `/conversations/${encodeURIComponent(conversationId)}/activities`;

    // What stands there already is no answer.
    const before = await request(path).catch(() => null);
    // The catch above swallows an abort too. Without this check the question could still be posted
    // after the user had cancelled.
    signal?.throwIfAborted();
    let watermark = before?.ok ? textOf(before.answer.watermark) : "";
    const seen = new Set(before?.ok ? activitiesOf(before.answer).map(({ id }) => id) : []);

    const message = { type: "message", from: { id: userId }, text: prompt };
    const posted = await checked("post", request(path, message));
    // Without an id from the service there is nothing to wait for, and the first fitting message
    // counts from the first poll on.
    let awaited = textOf(posted.id);

    // With the defaults this is 40 × 750 + 15000 = 45000 ms from now. Slow responses can therefore
    // end the loop before the polls are used up.
    const deadline = now() + maxPolls * pollDelayMs + requestTimeoutMs;
    for (let poll = 0; poll < maxPolls && now() < deadline; poll++) {
      signal?.throwIfAborted();
      const timeLeft = Math.min(requestTimeoutMs, deadline - now());
      const query = watermark && `?watermark=${encodeURIComponent(watermark)}`;
      // A request that runs out of time ends as "no reply", by way of null. The user's abort and
      // other errors go on to the catch in askCopilotDirectLine.
      const answer = await checked("poll", request(path + query, undefined, timeLeft)).catch((error) => {
        if (isTimeout(error) && !signal?.aborted) return null;
        throw error;
      });
      if (!answer) return null;
      // Activities without an id cannot be compared with the earlier ones, so they stay in.
      let candidates = activitiesOf(answer).filter(({ id }) => id === undefined || !seen.has(id));
      const place = awaited ? candidates.findIndex(({ id }) => id === awaited) : -1;
      // Messages before the question, such as a late greeting, are dropped. Once found, the
      // question is no longer awaited, so later polls are taken whole.
      if (place >= 0) {
        candidates = candidates.slice(place + 1);
        awaited = "";
      }
      // While the question is awaited the watermark stays put, so the next poll asks from the same
      // point and a message passed over now can be seen again. From the third poll, index 2, the
      // messages count even without the question.
      if (!awaited || poll >= pollsUntilPosted) {
        watermark = textOf(answer.watermark) || watermark;
        const reply = candidates.find((activity) => isReply(activity, userId));
        if (reply) return trimmed(reply.text);
      }
      const rest = Math.min(pollDelayMs, deadline - now());
      // There is no rest after the last poll. The built-in pause rejects on abort, so a cancelled
      // call does not sit out its delay.
      if (poll < maxPolls - 1 && rest > 0) await (sleep?.(rest) ?? pause(rest, undefined, { signal }));
    }
    return null;
  }

  try {
    const text = await converse();
    return text === null
      ? { ok: false, error: "no reply from copilot (timed out polling)", conversationId }
      : { ok: true, text, conversationId };
  } catch (error) {
    return { ok: false, error: failureText(error, signal), ...(conversationId && { conversationId }) };
  }
}

function activitiesOf({ activities }: UnknownRecord): UnknownRecord[] {
  return Array.isArray(activities) ? activities.filter(isRecord) : [];
}

/**
 * A message without a sender record counts as the agent's. Other activity types and blank texts
 * are passed over, and the search goes on.
 */
function isReply({ type, from, text }: UnknownRecord, userId: string): boolean {
  return type === "message" && (!isRecord(from) || from.id !== userId) && trimmed(text) !== "";
}

const isTimeout = (error: unknown) => error instanceof Error && error.name === "TimeoutError";

function failureText(error: unknown, signal: AbortSignal | undefined): string {
  // The signal is asked first, since a cancelled request may fail with an error of another name.
  if (signal?.aborted || (error instanceof Error && error.name === "AbortError")) return "aborted";
  return error instanceof DirectLineError ? error.message : `copilot call failed: ${errorText(error)}`;
}
