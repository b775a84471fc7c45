/** Where the time of a turn went. */
import { isCount, isRecord, type UnknownRecord } from "../../../../../common/records.ts";
import type { StoredEvent } from "../../../../../common/sessions/sessionEvent.ts";

export type LatencyKind =
  "network" | "model" | "server" | "tool" | "retry" | "round" | "approval" | "download";

/**
 * One stretch of a bar. Slices stand in the order in which they were collected, and the same kind
 * can occur more than once.
 */
export interface LatencySlice {
  kind: LatencyKind;
  ms: number;
}

export interface TurnLatency {
  slices: LatencySlice[];
  /** The time that a person took to decide. */
  approvalMs: number | null;
}

export const latencyKinds: Record<LatencyKind, { label: string; description: string }> = {
  network: {
    label: "Networking",
    description:
      "Client-observed request dispatch to response headers, less the service's reported processing time, plus the body read that follows. The remainder includes Mivo and the network path and is an approximation.",
  },
  model: {
    label: "Model processing",
    description:
      "The service's own processing measurement from its Server-Timing response header. For complete JSON responses it includes prompt processing and generation.",
  },
  server: {
    label: "Request + model (legacy)",
    description:
      "Request dispatched to response headers received. This older response carried no usable service timing, so the upload, server work and model processing remain fused.",
  },
  tool: {
    label: "Running tools",
    description:
      "A tool's own execution, measured around the call and excluding any time spent waiting for you to approve it.",
  },
  retry: {
    label: "Retries and backoff",
    description:
      "Attempts the service throttled or failed, plus the backoff waits between them. Absent when the first attempt answered.",
  },
  round: {
    label: "Model round (not broken down)",
    description:
      "The whole model round as one span. Sessions recorded before the round was broken into parts have only this.",
  },
  approval: {
    label: "Waiting for your approval",
    description:
      "Time this turn sat waiting for you to answer an approval prompt. Never drawn as a slice — a human pause would dwarf every measured millisecond of machine work.",
  },
  download: {
    label: "Reading the reply body",
    description:
      "Response headers received to response body read and parsed. Never drawn as a slice of its own: it is a handful of milliseconds of the same network path, so the bar folds it into networking.",
  },
};

/**
 * The order here is the order of the slices. The two network fields must stay neighbours, because
 * `roundSlices` merges a part only with the slice right before it.
 */
const roundFields: readonly (readonly [field: string, kind: LatencyKind])[] = [
  ["networkMs", "network"],
  ["downloadMs", "network"],
  ["modelProcessingMs", "model"],
  ["serverMs", "server"],
  ["retryMs", "retry"],
];

/**
 * Null stands for "not measured", which callers skip instead of drawing it as zero.
 */
function measured(value: unknown): number | null {
  return isCount(value) ? Math.round(value) : null;
}

/**
 * Splits one model round into its measured parts. With `networkMs` 120, `downloadMs` 5 and
 * `modelProcessingMs` 800 it gives network 125 and model 800.
 */
export function roundSlices(record: UnknownRecord): LatencySlice[] {
  const slices: LatencySlice[] = [];
  for (const [field, kind] of roundFields) {
    const ms = measured(record[field]);
    if (ms === null) continue;
    const last = slices.at(-1);
    if (last?.kind === kind) last.ms += ms;
    else slices.push({ kind, ms });
  }
  // The whole is used only where no part was measured; next to the parts it would count the same
  // time twice.
  const whole = measured(record.modelMs);
  return slices.length === 0 && whole !== null ? [{ kind: "round", ms: whole }] : slices;
}

/**
 * The latency of a single call: its round, then its own run. The approval time is taken from the
 * call, or else from the result, and the two are never added. A call without a result yet has no
 * tool slice.
 */
export function callLatency(call: StoredEvent, result: StoredEvent | undefined): TurnLatency {
  const ran = measured(result?.durationMs);
  return {
    slices: [...roundSlices(call), ...(ran === null ? [] : [{ kind: "tool" as const, ms: ran }])],
    approvalMs: measured(call.approvalMs) ?? measured(result?.approvalMs),
  };
}

/** All that was measured between the last prompt and this answer. */
export function answerLatency(events: readonly StoredEvent[], answer: number): TurnLatency {
  // Starts before the answer, which would otherwise end the search at once. If nothing is found,
  // `start` becomes -1 and the slice below begins at the first event.
  let start = answer - 1;
  while (start >= 0 && !["user_prompt", "assistant_done"].includes(events[start]?.type ?? "")) start--;
  const slices: LatencySlice[] = [];
  const rounds = new Set<unknown>();
  const batches = new Set<string>();
  let approvalMs: number | null = null;
  // Adds the rounds that an event carries along, then its own. A numbered round counts once, with
  // the figures of the first record that names it; a record without a number is added each time.
  const addRounds = (event: StoredEvent) => {
    const carried = Array.isArray(event.carriedRounds) ? event.carriedRounds.filter(isRecord) : [];
    for (const record of [...carried, event]) {
      if (typeof record.round === "number") {
        if (rounds.has(record.round)) continue;
        rounds.add(record.round);
      }
      slices.push(...roundSlices(record));
    }
  };
  for (const event of events.slice(start + 1, answer + 1)) {
    // The answer is inside the range, since the round that wrote it can be recorded on it.
    if (event.type === "assistant_done") addRounds(event);
    if (event.type !== "tool_call" && event.type !== "tool_result") continue;
    addRounds(event);
    const waited = measured(event.approvalMs);
    // Stays null until some wait was measured, so that "no approval" differs from a wait of 0 ms.
    if (waited !== null) approvalMs = (approvalMs ?? 0) + waited;
    if (event.type !== "tool_result") continue;
    const batch = typeof event.batch === "string" ? event.batch : "";
    const ran = measured(batch ? event.batchMs : event.durationMs);
    // Results of one batch share its time: three results with `batchMs` 500 add 500 once. Results
    // without a batch each add their own `durationMs`, because the empty name is never put into
    // the set. A batch is marked only when its time was measured, so a later result can still
    // supply it.
    if (ran === null || batches.has(batch)) continue;
    if (batch) batches.add(batch);
    slices.push({ kind: "tool", ms: ran });
  }
  return { slices, approvalMs };
}

/**
 * Sums the slices by kind, in the order in which each kind first appears. Approval comes last and
 * only here, so it never takes width in the bar.
 */
export function latencyLegend({ slices, approvalMs }: TurnLatency): LatencySlice[] {
  const sums = new Map<LatencyKind, number>();
  for (const { kind, ms } of slices) sums.set(kind, (sums.get(kind) ?? 0) + ms);
  const legend = [...sums].map(([kind, ms]) => ({ kind, ms }));
  return approvalMs === null ? legend : [...legend, { kind: "approval", ms: approvalMs }];
}

/** Rounded to seconds first, so that 99,960 ms are 100 s and not 100.0 s. */
export function formatMs(ms: number): string {
  if (ms < 1000) return `${ms} ms`;
  const seconds = (ms / 1000).toFixed(1);
  return Number(seconds) >= 100 ? `${Math.round(ms / 1000)} s` : `${seconds} s`;
}

/** In percent; even a short slice can be seen. */
export function sliceWidths(slices: readonly LatencySlice[]): number[] {
  const total = slices.reduce((sum, { ms }) => sum + ms, 0);
  // Without any time the slices share the bar equally, which also avoids a division by zero.
  if (total <= 0) return slices.map(() => 100 / slices.length);
  // Raising short slices pushes the sum above 100, so the widths are scaled back afterwards.
  // Slices of 1 and 999 ms become 1.5 and 99.9, then about 1.48 and 98.52.
  const raised = slices.map(({ ms }) => Math.max(1.5, (ms / total) * 100));
  const sum = raised.reduce((all, width) => all + width, 0);
  return raised.map((width) => (width / sum) * 100);
}
