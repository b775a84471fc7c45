/** Adds up observations to spans, and spans to longer ones. */
import { type ActivityObservation, type ActivitySpan, spanKey } from "./activityRecords.ts";

/** From this pause on, the same window is a new span. */
export const spanGapMs = 900_000;

export interface FoldOptions {
  gapMs?: number;
  /** Until when the last window is known to have stayed in front. */
  endTs?: number;
}

export function spansFromObservations(
  observations: readonly ActivityObservation[],
  { gapMs = spanGapMs, endTs }: FoldOptions = {},
): ActivitySpan[] {
  const spans: ActivitySpan[] = [];
  let lastKey = "";
  let lastSeen = 0;
  for (const { ts, ...seen } of observations.toSorted((one, other) => one.ts - other.ts)) {
    const last = spans.at(-1);
    const key = spanKey(seen);
    const goesOn = last !== undefined && !seen.breakBefore && ts - lastSeen < gapMs;
    if (goesOn && key === lastKey) {
      last.endTs = ts;
      last.sampleCount = (last.sampleCount ?? 0) + 1;
    } else {
      // The window before was in front until this one came.
      if (goesOn) last.endTs = ts;
      spans.push({ startTs: ts, endTs: ts, ...seen, sampleCount: 1 });
    }
    lastKey = key;
    lastSeen = ts;
  }
  const last = spans.at(-1);
  if (last && endTs !== undefined && endTs >= lastSeen && endTs - lastSeen < gapMs) last.endTs = endTs;
  return spans;
}

export interface MergeOptions {
  gapMs?: number;
  /** Only the newest are kept. */
  maxSpans?: number;
}

export function mergeSpans(
  spans: readonly ActivitySpan[],
  { gapMs = spanGapMs, maxSpans = Number.POSITIVE_INFINITY }: MergeOptions = {},
): ActivitySpan[] {
  const keyed = spans.map((span) => ({ span: { ...span }, key: spanKey(span) }));
  keyed.sort(
    (one, other) =>
      one.span.startTs - other.span.startTs ||
      one.span.endTs - other.span.endTs ||
      compare(one.key, other.key) ||
      compare(rawKey(one.span), rawKey(other.span)),
  );
  const merged: typeof keyed = [];
  for (const { span, key } of withoutDuplicates(keyed)) {
    const last = merged.at(-1);
    const goesOn = last && !span.breakBefore && key === last.key && span.startTs - last.span.endTs < gapMs;
    if (!goesOn) {
      merged.push({ span, key });
      continue;
    }
    const before = last.span;
    if (before.sampleCount !== undefined || span.sampleCount !== undefined) {
      const counts = [before.sampleCount ?? 1, span.sampleCount ?? 1] as const;
      // Overlapping spans were made from the same observations.
      before.sampleCount = span.startTs <= before.endTs ? Math.max(...counts) : counts[0] + counts[1];
    }
    before.endTs = Math.max(before.endTs, span.endTs);
  }
  return merged.slice(Math.max(0, merged.length - maxSpans)).map(({ span }) => span);
}

type KeyedSpan = { span: ActivitySpan; key: string };

/** Of sorted spans. */
function withoutDuplicates(sorted: readonly KeyedSpan[]): KeyedSpan[] {
  const kept: KeyedSpan[] = [];
  for (const next of sorted) {
    const last = kept.at(-1);
    const isSame =
      last?.key === next.key &&
      last.span.startTs === next.span.startTs &&
      last.span.endTs === next.span.endTs;
    if (!last || !isSame) {
      kept.push(next);
      continue;
    }
    if (next.span.breakBefore) last.span.breakBefore = true;
    if (last.span.sampleCount !== undefined || next.span.sampleCount !== undefined) {
      last.span.sampleCount = Math.max(last.span.sampleCount ?? 1, next.span.sampleCount ?? 1);
    }
  }
  return kept;
}

function rawKey({ app, title, titleUnavailable }: ActivitySpan): string {
  return [app, title, titleUnavailable].join("\0");
}

function compare(one: string, other: string): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}
