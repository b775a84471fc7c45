/** Keeps on this machine which window was in front: the last days in single observations, what is older in spans. */
import fs from "node:fs";
import { join } from "node:path";
import { attemptQuietly, isRecord } from "../../../common/records.ts";
import { LineFile } from "../../core/files/lineFile.ts";
import {
  type ActivityObservation,
  type ActivitySpan,
  sanitizeObservation,
  sanitizeSpan,
} from "./activityRecords.ts";
import { mergeSpans, spansFromObservations } from "./activitySpans.ts";

export const activityRetentionMs = 172_800_000;

export interface ActivityStoreOptions {
  maxRows?: number;
  maxSpans?: number;
  retentionMs?: number;
  /** Between two looks for what is too old. */
  pruneCheckMs?: number;
}

export interface TimeRange {
  from?: number;
  to?: number;
  /** The newest are taken. */
  limit?: number;
}

export interface StoredActivity {
  rowCount: number;
  spanCount: number;
  newestTs: number | null;
}

/** Nothing but the constructor throws. */
export class ActivityHistoryStore {
  readonly path: string;
  readonly spanPath: string;
  readonly #rows: LineFile<ActivityObservation>;
  readonly #spans: LineFile<ActivitySpan>;
  readonly #maxRows: number;
  readonly #maxSpans: number;
  readonly #retentionMs: number;
  readonly #pruneCheckMs: number;
  #lastPruneAt: number | null = null;

  constructor(folder: string, options: ActivityStoreOptions = {}) {
    if (!folder.trim()) throw new TypeError("Activity History rootDir is required");
    this.path = join(folder, "observations.jsonl");
    this.spanPath = join(folder, "spans.jsonl");
    this.#rows = new LineFile(this.path, readObservations);
    this.#spans = new LineFile(this.spanPath, (rows) =>
      mergeSpans(rows.flatMap((row) => sanitizeSpan(row) ?? [])),
    );
    this.#maxRows = options.maxRows ?? 100_000;
    this.#maxSpans = options.maxSpans ?? 10_000;
    this.#retentionMs = options.retentionMs ?? activityRetentionMs;
    this.#pruneCheckMs = options.pruneCheckMs ?? 300_000;
    fs.mkdirSync(folder, { recursive: true, mode: 0o700 });
    attemptQuietly(() => fs.chmodSync(folder, 0o700), undefined);
  }

  /** What was stored; null when that isn't worth it or failed. */
  append(record: unknown, { now = Date.now() } = {}): ActivityObservation | null {
    const observation = sanitizeObservation(record, { now });
    if (!observation) return null;
    if (this.#lastPruneAt === null || now - this.#lastPruneAt >= this.#pruneCheckMs) {
      this.#lastPruneAt = now;
      this.prune({ now });
    }
    return attemptQuietly(() => {
      if (this.#rows.read().length < this.#maxRows) this.#rows.append(observation);
      else this.#replaceOldest(observation);
      return observation;
    }, null);
  }

  /** Oldest first. */
  list({
    from = Number.NEGATIVE_INFINITY,
    to = Number.POSITIVE_INFINITY,
    limit,
  }: TimeRange = {}): ActivityObservation[] {
    const rows = attemptQuietly(() => this.#rows.read(), []).filter(({ ts }) => ts >= from && ts <= to);
    return newest(
      rows.toSorted((one, other) => one.ts - other.ts),
      Math.min(limit ?? this.#maxRows, this.#maxRows),
    );
  }

  /** Those that touch the range, oldest first. */
  listSpans({
    from = Number.NEGATIVE_INFINITY,
    to = Number.POSITIVE_INFINITY,
    limit,
  }: TimeRange = {}): ActivitySpan[] {
    const spans = attemptQuietly(() => this.#spans.read(), []).filter(
      ({ startTs, endTs }) => endTs >= from && startTs <= to && from <= to,
    );
    return newest(spans, Math.min(limit ?? this.#maxSpans, this.#maxSpans));
  }

  /** Turns what is older into spans, and says how many observations those were. */
  prune({
    now = Date.now(),
    before = now - this.#retentionMs,
  }: {
    now?: number;
    before?: number;
  } = {}): number {
    return attemptQuietly(() => {
      const rows = this.#rows.read();
      const kept = rows.filter(({ ts }) => ts >= before);
      if (kept.length < rows.length) {
        this.#fold(
          rows.filter(({ ts }) => ts < before),
          before,
        );
        this.#rows.write(kept);
      }
      this.#lastPruneAt = now;
      return rows.length - kept.length;
    }, 0);
  }

  /** Whether both files are empty now. */
  clear(): boolean {
    const isEmptied = [this.#rows, this.#spans].map((file) =>
      attemptQuietly(() => {
        file.write([]);
        return true;
      }, false),
    );
    if (isEmptied.includes(false)) return false;
    this.#lastPruneAt = null;
    return true;
  }

  status(): StoredActivity {
    const rows = attemptQuietly(() => this.#rows.read(), []);
    const spans = attemptQuietly(() => this.#spans.read(), []);
    const ends = mergeSpans([...spans, ...spansFromObservations(rows)]).map(({ endTs }) => endTs);
    const newestTs = ends.reduce<number | null>((latest, end) => Math.max(latest ?? end, end), null);
    return { rowCount: rows.length, spanCount: spans.length, newestTs };
  }

  #replaceOldest(observation: ActivityObservation): void {
    const rows = [...this.#rows.read(), observation].sort((one, other) => one.ts - other.ts);
    const kept = newest(rows, this.#maxRows);
    this.#fold(rows.slice(0, rows.length - kept.length), kept[0]?.ts);
    this.#rows.write(kept);
  }

  #fold(leaving: readonly ActivityObservation[], endTs: number | undefined): void {
    const spans = spansFromObservations(leaving, { endTs });
    if (spans.length === 0) return;
    this.#spans.write(mergeSpans([...this.#spans.read(), ...spans], { maxSpans: this.#maxSpans }));
  }
}

function readObservations(rows: readonly unknown[]): ActivityObservation[] {
  // Without its time a row tells nothing.
  return rows.flatMap((row) =>
    isRecord(row) && row.ts !== undefined ? (sanitizeObservation(row, { now: 0 }) ?? []) : [],
  );
}

function newest<Row>(rows: readonly Row[], count: number): Row[] {
  return rows.slice(Math.max(0, rows.length - Math.max(0, count)));
}
