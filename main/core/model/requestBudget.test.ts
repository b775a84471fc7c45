/*
 * Pins down the arithmetic around a model request: the tokens left for an answer, the clipping of
 * texts to a byte budget, the cap on the body, and the waits between attempts. The functions are
 * called directly with fixed windows, times and random numbers, so that each expected value can be
 * worked out by hand.
 */
import { expect, test } from "vitest";
import { clippingMarker } from "../../../common/text/text.ts";
import { clipToBytes } from "./clipToBytes.ts";
import { apportionTextBudget, checkBodySize, maxTokensFor, outputReserve } from "./requestBudget.ts";
import { parseRetryAfter, type RetrySource, retryDecision, retryNotice } from "./retries.ts";

// The last row: half of 5000 is reserved, 1200 are committed, and 1300 remain. In the large window
// the reserve stops at 4096, which leaves 126,976. The request for 0.5 is rounded down to 0 and
// then raised to 1.
test.each([
  [undefined, 0, 131_072, 2048],
  [200_000, 0, 131_072, 126_976],
  [0.5, 0, 131_072, 1],
  [2048, 1200, 5000, 1300],
])("max_tokens for %s with %i committed in %i is %i", (requested, committed, window, expected) => {
  expect(maxTokensFor(requested, committed, window)).toBe(expected);
});

test("images that fill the window leave no room and say so", () => {
  expect(outputReserve(6000)).toBe(3000);
  // The count in the message includes the reserve: 2500 + 2700.
  expect(() => maxTokensFor(2048, 2700, 5000)).toThrow("committed input (5200 tokens)");
});

test("the longest texts give way first, and what is left over goes to the first", () => {
  const texts = [100, 1000, 5000].map((size) => "x".repeat(size));
  // The 8 and 12 pay for the request and its three messages, which leaves 750 tokens or 3000
  // bytes. A cap of 1900 fills that exactly: 100 + 1000 + 1900.
  const sizes = apportionTextBudget(texts, 3000 / 4 + 8 + 12).map((text) => Buffer.byteLength(text));
  expect(sizes).toEqual([100, 1000, 1900]);
});

// Limits are in bytes, and characters stay whole: where five bytes remain beside the marker, two
// "é" of two bytes fit. When the marker itself doesn't fit, it is cut.
test.each([
  ["x".repeat(50), 40, `xxxxx${clippingMarker}`],
  ["x".repeat(50), 30, clippingMarker.slice(0, 28)],
  ["é".repeat(30), 40, `éé${clippingMarker}`],
  ["😀".repeat(20), 42, `😀${clippingMarker}`],
  ["short", 5, "short"],
  ["any", 0, ""],
])("clipToBytes of %j to %i", (text, limit, expected) => {
  expect(clipToBytes(text, limit)).toBe(expected);
});

test("a body is refused only above the cap, and images are named", () => {
  expect(() => checkBodySize(2_097_152, 0, 0)).not.toThrow();
  // One byte too many disappears in the rounding, so both sizes read 2.00 MiB.
  expect(() => checkBodySize(2_097_153, 0, 0)).toThrow("2.00 MiB, over the 2.00 MiB");
  expect(() => checkBodySize(3_000_000, 1_048_576, 2)).toThrow(
    "2 attached images account for 1.00 MiB of that.",
  );
});

/**
 * Dates are measured from this moment. A past one means no wait, not a negative one, and one
 * without a zone is read as UTC.
 */
const now = Date.parse("2026-01-01T00:00:00Z");
test.each([
  ["5", { kind: "wait", ms: 5000 }],
  ["Thu, 01 Jan 2026 00:00:09 GMT", { kind: "wait", ms: 9000 }],
  ["Thursday, 01-Jan-26 00:00:09", { kind: "wait", ms: 9000 }],
  ["Thu Jan  1 00:00:09 2026", { kind: "wait", ms: 9000 }],
  ["Thu, 01 Jan 2020 00:00:00 GMT", { kind: "wait", ms: 0 }],
  ["soon", { kind: "unreadable", header: "soon" }],
  [" ", { kind: "absent" }],
])("Retry-After %j", (header, expected) => {
  expect(parseRetryAfter(header, now)).toEqual(expected);
});

// `attempt` counts from 0, so 5 is the sixth and last, whatever the header asks. In the second row
// a wait of 8 s is refused for the 13 s already waited.
test.each([
  [
    { attempt: 0, elapsedMs: 0, header: "11" },
    { retry: false, reason: "asked-to-wait-too-long", requestedMs: 11_000 },
  ],
  [
    { attempt: 2, elapsedMs: 13_000, header: "8" },
    { retry: false, reason: "budget-spent", elapsedMs: 13_000 },
  ],
  [
    { attempt: 5, elapsedMs: 0, header: "1" },
    { retry: false, reason: "attempts" },
  ],
  [
    { attempt: 4, elapsedMs: 0, header: null },
    { retry: true, delayMs: 5000, source: "backoff" },
  ],
  [
    { attempt: 0, elapsedMs: 0, header: "?" },
    { retry: true, delayMs: 10_000, source: "unreadable" },
  ],
])("the decision for %j", (question, expected) => {
  expect(retryDecision({ ...question, random: () => 1 })).toEqual(expected);
});

// Here `attempt` counts from 1 and names the coming attempt.
test.each<[number, number, RetrySource, string]>([
  [503, 300, "backoff", "Service unavailable (503) — retrying in 0.3s (attempt 2 of 6)."],
  [429, 3000, "retry-after", "Rate limited — retrying in 3s, as the service asked (attempt 2 of 6)."],
])("the notice for %i", (status, delayMs, source, expected) => {
  expect(retryNotice({ attempt: 2, attempts: 6, delayMs, status, source })).toBe(expected);
});
