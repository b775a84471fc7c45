/** When a throttled or failed model call is tried again, and what the user is told meanwhile. */

export const maxAttempts = 6;
const backoffBaseMs = 400;
const maxBackoffMs = 5000;
/**
 * Bounds a single wait: a service that asks for more isn't retried at all, and a header that can't
 * be read is met with exactly this wait.
 */
const maxWaitMs = 10_000;
const totalWaitMs = 20_000;

export type RetryAfter =
  { kind: "absent" } | { kind: "wait"; ms: number } | { kind: "unreadable"; header: string };

export type RetrySource = "retry-after" | "unreadable" | "backoff";

export type RetryDecision =
  | { retry: true; delayMs: number; source: RetrySource }
  | { retry: false; reason: "attempts" }
  | { retry: false; reason: "asked-to-wait-too-long"; requestedMs: number }
  | { retry: false; reason: "budget-spent"; elapsedMs: number };

export interface RetryNotice {
  /** The number of the coming attempt, from 1. */
  attempt: number;
  attempts: number;
  delayMs: number;
  status: number;
  source: RetrySource;
}

const months = "Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec";
const time = "\\d{2}:\\d{2}:\\d{2}";
/** The three forms that HTTP allows for a date. */
const httpDates = [
  new RegExp(`^(?:Mon|Tue|Wed|Thu|Fri|Sat|Sun), \\d{2} (?:${months}) \\d{4} ${time}(?: GMT)?$`, "i"),
  new RegExp(
    `^(?:Mon|Tues|Wednes|Thurs|Fri|Satur|Sun)day, \\d{2}-(?:${months})-\\d{2} ${time}(?: GMT)?$`,
    "i",
  ),
  new RegExp(`^(?:Mon|Tue|Wed|Thu|Fri|Sat|Sun) (?:${months}) [ \\d]\\d ${time} \\d{4}$`, "i"),
];

/**
 * Takes both forms of Retry-After, a count of seconds and a date. A sign or a fraction, as in "-1"
 * or "1.5", fits neither and comes back as unreadable, not as absent, so that the caller can wait
 * longer than its own backoff.
 */
export function parseRetryAfter(header: string | null | undefined, now = Date.now()): RetryAfter {
  const text = header?.trim() ?? "";
  if (text === "") return { kind: "absent" };
  if (/^\d+$/.test(text)) return { kind: "wait", ms: Number(text) * 1000 };
  // The form is checked first because Date.parse also accepts many strings that are no HTTP date.
  // A date without a zone gets GMT added, since it could otherwise be read as local time.
  const date = httpDates.some((form) => form.test(text))
    ? Date.parse(/ GMT$/i.test(text) ? text : `${text} GMT`)
    : Number.NaN;
  if (Number.isNaN(date)) return { kind: "unreadable", header: text };
  // A date that has already passed gives 0, which means an immediate retry and not a negative
  // delay.
  return { kind: "wait", ms: Math.max(0, date - now) };
}

export interface RetryQuestion {
  /** The attempt that failed, from 0. */
  attempt: number;
  attempts?: number;
  /** The sum of the waits so far. */
  elapsedMs: number;
  header: string | null | undefined;
  random?: () => number;
  now?: number;
}

export function retryDecision({
  attempt,
  attempts = maxAttempts,
  elapsedMs,
  header,
  random = Math.random,
  now,
}: RetryQuestion): RetryDecision {
  // Attempts count from 0, so with 6 of them the failure of attempt 5 is the last.
  if (attempt + 1 >= attempts) return { retry: false, reason: "attempts" };
  const asked = parseRetryAfter(header, now);
  // A longer wait is refused rather than cut short, as coming back early would only be throttled
  // again. "10" still passes, "11" ends the turn.
  if (asked.kind === "wait" && asked.ms > maxWaitMs) {
    return { retry: false, reason: "asked-to-wait-too-long", requestedMs: asked.ms };
  }
  // Each kind of wait passes through this budget check. After 15000 ms of waiting, a delay of 5000
  // still fits and 5001 doesn't.
  const wait = (delayMs: number, source: RetrySource): RetryDecision =>
    elapsedMs + delayMs > totalWaitMs
      ? { retry: false, reason: "budget-spent", elapsedMs }
      : { retry: true, delayMs, source };
  if (asked.kind === "wait") return wait(asked.ms, "retry-after");
  if (asked.kind === "unreadable") return wait(maxWaitMs, "unreadable");
  // Doubles from 400 ms: attempt 3 gives 3200, and attempt 4 would give 6400 but is held at 5000.
  const base = Math.min(backoffBaseMs * 2 ** attempt, maxBackoffMs);
  // Half of the base is fixed and half random, so that clients throttled together don't return
  // together. Attempt 0 waits 200 to 400 ms.
  return wait(Math.round(base / 2 + random() * (base / 2)), "backoff");
}

const reasons: Record<RetrySource, string> = {
  "retry-after": ", as the service asked",
  unreadable: ", the longest Mivo will wait for a Retry-After it cannot read",
  backoff: "",
};

export function retryNotice({ attempt, attempts, delayMs, status, source }: RetryNotice): string {
  const what =
    status === 429
      ? "Rate limited"
      : status === 408
        ? "Request timed out"
        : `Service unavailable (${status})`;
  return `${what} — retrying in ${secondsText(delayMs)}s${reasons[source]} (attempt ${attempt} of ${attempts}).`;
}

/** Seconds for people: tenths below one second, else whole. */
export function secondsText(ms: number): string {
  // The unit is chosen before rounding: 300 gives "0.3", 999 gives "1.0" and 1500 gives "2".
  return ms < 1000 ? (ms / 1000).toFixed(1) : String(Math.round(ms / 1000));
}

/**
 * Pass the same attempts as to retryDecision, or the message names the default instead of the
 * number that was tried.
 */
export function retryGiveUpMessage(
  decision: Extract<RetryDecision, { retry: false }>,
  status: number,
  attempts = maxAttempts,
): string {
  switch (decision.reason) {
    case "asked-to-wait-too-long":
      return `morvane: ${status} — the service asked for a ${Math.round(decision.requestedMs / 1000)}s wait, longer than Mivo will hold a turn. Try again shortly.`;
    case "budget-spent":
      return `morvane: ${status} — the service is still throttling after ${Math.round(decision.elapsedMs / 1000)}s of waiting. Try again shortly.`;
    case "attempts":
      return `morvane: gave up after ${attempts} attempts (last status ${status})`;
  }
}
