/** Folds a session's events into the rows of the conversation. An event's place in the list is its row's identity. */
import { isRating, type Rating } from "../../../../../common/feedback.ts";
import { isRecord, textOf } from "../../../../../common/records.ts";
import type { SessionRowType, StoredEvent } from "../../../../../common/sessions/sessionEvent.ts";
import { countOf } from "../../../../../common/text/text.ts";
import { milliseconds, toolResultSucceeded } from "./toolResults.ts";

/**
 * Totals of one run of tool events, counted by `summarizeToolRun` and put into words by
 * `toolRunSummaryText`.
 */
export interface ToolRunSummary {
  calls: number;
  failures: number;
  /** Reads outside the working folder. */
  outsideRoot: number;
  /**
   * Added up over the results, not read off a clock: two calls of 400 ms that ran side by side
   * still give 800.
   */
  durationMs: number;
  modelMs: number;
  /** All went well, inside the folder. */
  clean: boolean;
  ended: boolean;
}

/**
 * The indexes are places in the list given to `groupTranscript`. They ascend but can have gaps,
 * because a plan stated within a run is taken out and gets an item of its own.
 */
export type TranscriptItem =
  { kind: "event"; indexes: [number] } | { kind: "tools"; indexes: number[]; run: ToolRunSummary };

/** Which events have a row of their own in the conversation. `TranscriptRow` draws each of them. */
const knownTranscriptKinds = {
  session_started: true,
  user_prompt: true,
  assistant_done: true,
  error: true,
  tool_call: true,
  tool_result: true,
  // Drawn with their call.
  tool_output: false,
  tool_status: false,
  plan: true,
  working_directory: true,
  model_retry: true,
  context_status: true,
  file_changes: true,
  file_rewind: true,
  did_you_mean: true,
  next_actions: true,
  hook_event: false,
  round_results_bounded: false,
  peer_call: false,
  peer_call_result: false,
  peer_call_unreached: false,
  approval_requested: false,
  tool_feedback: false,
  response_feedback: false,
  ledger: false,
} as const satisfies Record<Exclude<SessionRowType, `trace_${string}`>, boolean>;

type KnownKinds = typeof knownTranscriptKinds;
/**
 * The names marked true above. `satisfies` demands an entry for each row type outside `trace_`, so
 * a new one does not compile until it is decided here.
 */
export type TranscriptKind = {
  [Kind in keyof KnownKinds]: KnownKinds[Kind] extends true ? Kind : never;
}[keyof KnownKinds];

export function isTranscriptKind(type: string): type is TranscriptKind {
  // The own-property check keeps a type such as "toString" from being found on the prototype.
  return Object.hasOwn(knownTranscriptKinds, type) && knownTranscriptKinds[type as keyof KnownKinds];
}

const toolKinds = new Set(["tool_call", "tool_result", "tool_output", "tool_status"]);

export function isToolEvent({ type }: StoredEvent): boolean {
  return toolKinds.has(type);
}

/**
 * Walks the list once and puts each event into exactly one item; outside a run, even a kind
 * without a row gets one. A call, a plan and the call's result at 0, 1 and 2 become a tools item
 * with [0, 2], then an event item with [1].
 */
export function groupTranscript(events: readonly StoredEvent[], liveTurn = false): TranscriptItem[] {
  const items: TranscriptItem[] = [];
  const lastEnd = events.findLastIndex(endsRun);
  // A run is over once a prompt, an answer or an error comes after it, or when no turn is live. In
  // a live turn the last run stays open even if all its calls have results.
  const runHasEnded = (last: number) => lastEnd > last || !liveTurn;
  for (let start = 0; start < events.length; ) {
    if (!isToolEvent(events[start] as StoredEvent)) {
      items.push({ kind: "event", indexes: [start++] });
      continue;
    }
    let last = start;
    const running = new Set<unknown>();
    const plans: number[] = [];
    for (let at = start; at < events.length; at++) {
      const event = events[at] as StoredEvent;
      if (event.type === "tool_call") running.add(event.callId);
      if (event.type === "tool_result") running.delete(event.callId);
      if (isToolEvent(event)) {
        // Moves on tool events alone, so rowless events at the tail stay out of the run and are
        // read again from `last + 1`.
        last = at;
        if (plans.length > 0 && running.size === 0) break;
      }
      // A plan is stated while its call runs; it ends the run once that call has its result.
      else if (event.type === "plan" && running.size > 0) plans.push(at);
      else if (isTranscriptKind(event.type)) break;
    }
    // A plan behind the last tool event is met again by the outer loop. Without this filter it
    // would get two items.
    const stated = plans.filter((index) => index < last);
    const indexes = Array.from({ length: last - start + 1 }, (_, offset) => start + offset).filter(
      (index) => !stated.includes(index),
    );
    items.push({ kind: "tools", indexes, run: summarizeToolRun(events, indexes, runHasEnded(last)) });
    for (const index of stated) items.push({ kind: "event", indexes: [index] });
    start = last + 1;
  }
  return items;
}

function endsRun({ type }: StoredEvent): boolean {
  return type === "assistant_done" || type === "error" || type === "user_prompt";
}

export function summarizeToolRun(
  events: readonly StoredEvent[],
  indexes: readonly number[],
  ended: boolean,
): ToolRunSummary {
  const run = { calls: 0, failures: 0, outsideRoot: 0, durationMs: 0, modelMs: 0 };
  const rounds = new Set<unknown>();
  const called = new Set<unknown>();
  let results = 0;
  for (const index of indexes) {
    const event = events[index] as StoredEvent;
    if (event.type === "tool_call") {
      run.calls++;
      called.add(event.callId);
      if (event.outsideRoot === true) run.outsideRoot++;
      const hasRound = typeof event.round === "number";
      // The first call of a numbered round brings its model time: two calls of round 3 with 900 ms
      // each add 900, not 1800. A call without a round number counts by itself.
      if (!hasRound || !rounds.has(event.round)) run.modelMs += milliseconds(event.modelMs) ?? 0;
      if (hasRound) rounds.add(event.round);
    } else if (event.type === "tool_result") {
      results++;
      // A call that was refused before it ran has nothing but its result.
      if (!called.has(event.callId)) run.calls++;
      if (!toolResultSucceeded(event)) run.failures++;
      run.durationMs += milliseconds(event.durationMs) ?? 0;
    }
  }
  // A call that still waits for its result keeps the run from being clean: with two calls and one
  // result, `results >= run.calls` fails.
  const clean = run.calls > 0 && results >= run.calls && run.failures === 0 && run.outsideRoot === 0;
  return { ...run, clean, ended };
}

export function toolRunSummaryText({
  calls,
  failures,
  outsideRoot,
  durationMs,
  modelMs,
}: ToolRunSummary): string {
  // The split needs both times and 3 s in all: 2000 and 1000 are shown apart, while 500 and 400
  // show just the 400 ms of running.
  const isSlow = modelMs > 0 && durationMs > 0 && modelMs + durationMs >= 3000;
  const plain = durationMs > 0 ? ` (${durationMs} ms)` : "";
  const timing = isSlow ? ` (${modelMs} ms thinking · ${durationMs} ms running)` : plain;
  return [
    `Called ${countOf(calls, "tool")}${timing}`,
    failures > 0 && `${failures} didn't succeed`,
    outsideRoot > 0 && `${countOf(outsideRoot, "read")} outside the working folder`,
  ]
    .filter(Boolean)
    .join(" · ");
}

/** The last word of the user on each call or answer, by its id. */
export function latestRatings(
  events: readonly StoredEvent[],
  type: "tool_feedback" | "response_feedback",
  idField: "callId" | "responseId",
): Map<string, Rating> {
  const ratings = new Map<string, Rating>();
  for (const event of events) {
    const id = event[idField];
    if (event.type === type && typeof id === "string" && id && isRating(event.rating)) {
      // A later rating replaces the earlier one; an invalid one is skipped and leaves it standing.
      ratings.set(id, event.rating);
    }
  }
  return ratings;
}

export interface AnswerCredit {
  responseId: string;
  /** The tools that were called for the answer. */
  tools: string[];
}

/** `start` is where the events begin in the session's list. */
export function responsesByAnswer(events: readonly StoredEvent[], start = 0): Map<number, AnswerCredit> {
  const answers = new Map<number, AnswerCredit>();
  let tools: string[] = [];
  events.forEach((event, index) => {
    const { type, tool } = event;
    if (type === "user_prompt") tools = [];
    else if (type === "tool_call" && typeof tool === "string" && tool && !tools.includes(tool)) {
      tools.push(tool);
    } else if (type === "assistant_done") {
      // The key is the place within `events`, but the fallback id counts from the session's list,
      // so it stays the same when only a part is passed. With `start` 40, an answer at 2 without a
      // timestamp has key 2 and id "turn-42".
      answers.set(index, { responseId: responseIdOf(event, start + index), tools });
      // A new array, because the credit just stored keeps the old one; emptying that in place
      // would wipe its tools.
      tools = [];
    }
  });
  return answers;
}

function responseIdOf({ ts }: StoredEvent, index: number): string {
  return ts?.trim() ? ts : `turn-${index}`;
}

/** What an answer says, and whether that is a notice that the turn came to no real end. */
export function emptyReplyNotice({ text, incomplete }: StoredEvent): { text: string; notice: boolean } {
  const said = textOf(text);
  // Blanks alone count as no reply, but a real reply keeps its outer blanks.
  if (!said.trim()) return { text: "Mivo ended this turn without a reply.", notice: true };
  return { text: said, notice: incomplete === true || isRecord(incomplete) };
}
