/** A session's rows grouped by what they record, with the full prompt of every model request put together again. */
import { isRecord } from "../../../../common/records.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import { isDelegationTool } from "../../../../common/tools/toolDefinition.ts";

/**
 * A stored request row with its gaps filled from earlier rows of the same stream. `messages` is a
 * getter that makes a new array at each read, so hold on to the result in a loop; spreading or
 * serialising the request runs it too.
 */
export interface RebuiltRequest extends StoredEvent {
  stream: string;
  /** Whether the messages before the row's own are all known. */
  complete: boolean;
  readonly messages: unknown[];
  /**
   * Known without building `messages`. For an incomplete request it counts just the row's own
   * messages.
   */
  messageCount: number;
  tools: unknown[];
}

export interface TraceDigest {
  /**
   * 1 as soon as a single row carries `traceVersion` 1, otherwise 0.
   */
  version: 0 | 1;
  modelRequests: RebuiltRequest[];
  modelResponses: StoredEvent[];
  modelLimit: StoredEvent | null;
  /**
   * Two row types joined one after the other, so the list as a whole isn't in the order of the
   * log.
   */
  retries: StoredEvent[];
  approvals: { requested: StoredEvent[]; decisions: StoredEvent[] };
  tools: { calls: StoredEvent[]; results: StoredEvent[] };
  /**
   * Calls of delegation tools and results with a `delegation`; the same rows stand in `tools` as
   * well.
   */
  delegations: StoredEvent[];
  capabilities: {
    contracts: StoredEvent[];
    exercised: StoredEvent[];
    denied: StoredEvent[];
    routes: StoredEvent[];
  };
  interruptions: StoredEvent[];
  claims: StoredEvent[];
  /**
   * The last `assistant_done` row, or null when no answer was finished.
   */
  final: StoredEvent | null;
}

/**
 * Rows that aren't records are dropped first. The rest are grouped by type in one pass, and a type
 * that never occurred gives an empty list, or null where a single row is wanted.
 */
export function traceDigest(rows: readonly unknown[]): TraceDigest {
  const events = rows.filter(isRecord) as StoredEvent[];
  const byType = groupByType(events);
  const of = (type: string) => byType.get(type) ?? [];
  return {
    version: events.some(({ traceVersion }) => traceVersion === 1) ? 1 : 0,
    modelRequests: rebuildRequests(of("trace_model_request")),
    modelResponses: of("trace_model_response"),
    modelLimit: of("trace_model_limit").at(-1) ?? null,
    retries: [...of("trace_model_retry"), ...of("model_retry")],
    approvals: { requested: of("trace_approval_requested"), decisions: of("trace_tool_decision") },
    tools: { calls: of("tool_call"), results: of("tool_result") },
    delegations: events.filter(
      ({ type, tool, delegation }) =>
        (type === "tool_call" && isDelegationTool(tool)) || (type === "tool_result" && delegation),
    ),
    capabilities: {
      contracts: of("trace_capability_contract"),
      exercised: of("trace_capability_exercised"),
      denied: of("trace_capability_denied"),
      routes: of("trace_capability_route"),
    },
    interruptions: of("trace_interruption"),
    claims: of("trace_claim"),
    final: of("assistant_done").at(-1) ?? null,
  };
}

/**
 * Keeps the order of the log within each group, which `rebuildRequests` and the `.at(-1)` lookups
 * depend on.
 */
function groupByType(events: readonly StoredEvent[]): Map<string, StoredEvent[]> {
  const groups = new Map<string, StoredEvent[]>();
  for (const event of events) {
    const group = groups.get(event.type);
    if (group) group.push(event);
    else groups.set(event.type, [event]);
  }
  return groups;
}

interface StreamState {
  /** Shared by the requests that only added to it. */
  list: unknown[];
  /**
   * How much of `list` belongs to the stream's latest request. Each request remembers its own
   * length, as later ones may push onto the same list.
   */
  length: number;
  complete: boolean;
  tools: unknown[];
}

/** A request's row holds only the messages after those that it shares with the one before it. */
function rebuildRequests(rows: readonly StoredEvent[]): RebuiltRequest[] {
  // Streams are rebuilt apart from one another, so interleaved requests of two streams don't mix
  // their messages.
  const streams = new Map<string, StreamState>();
  return rows.map((row) => {
    const stream = typeof row.stream === "string" ? row.stream : "loop";
    const before = streams.get(stream) ?? { list: [], length: 0, complete: true, tools: [] };
    // A missing, negative or fractional index counts as 0, which means the row holds its whole
    // prompt.
    const fromIndex =
      Number.isInteger(row.fromIndex) && (row.fromIndex as number) >= 0 ? (row.fromIndex as number) : 0;
    const own = Array.isArray(row.messages) ? row.messages : [];
    // With 3 messages known, a `fromIndex` of 3 or less continues them, while 5 leaves messages 3
    // and 4 unknown. The stream then stays incomplete until a row starts at 0 again.
    const complete = fromIndex === 0 || (before.complete && fromIndex <= before.length);

    let { list } = before;
    // Earlier requests still read from the old list, so it may grow but never shrink. After [a, b,
    // c], a row from 3 with [d] pushes onto the same list, while a row from 2 with [x] copies [a,
    // b] first and gives [a, b, x]; cutting the list in place would change the earlier prompts.
    if (!complete || fromIndex === 0) list = [];
    else if (fromIndex < list.length) list = list.slice(0, fromIndex);
    const start = list.length;
    for (const message of own) list.push(message);
    const length = start + own.length;
    // A row without a list of tools takes over that of the request before it in the stream; an
    // empty list replaces it.
    const tools = Array.isArray(row.tools) ? row.tools : before.tools;
    streams.set(stream, { list, length, complete, tools });
    return {
      ...row,
      stream,
      complete,
      tools,
      messageCount: length,
      // Put together only when somebody looks: long sessions have many requests with long prompts.
      get messages() {
        // The cut hides messages that later requests have added to the shared list.
        return list.slice(0, length);
      },
    };
  });
}
