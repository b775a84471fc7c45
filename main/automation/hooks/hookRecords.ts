/** Hooks and their runs as they are stored. Records are replaced, never changed. */
import type { HookSource } from "../../../common/hooks/hookSource.ts";
import type { HookApprovalKey } from "../../../common/hooks/hookViews.ts";
import { clamp, isRecord, oneOf, trimmed } from "../../../common/records.ts";
import type { HookDeletionDisposition } from "../../../common/settings/settings.ts";
import { capJsonValue, shortEventId, timeOr } from "./hookEvent.ts";
import { parseHookSource } from "./parseHookSource.ts";

/**
 * The dispatcher takes the smaller of queueLimit and its own 8, so a stored 32 still lets 8 events
 * wait.
 */
export interface HookPolicy {
  /** Events that may wait behind a running one. */
  readonly queueLimit: number;
  /** The least time between two events; 0 for none. */
  readonly cooldownMs: number;
  /** 0 for no limit. */
  readonly maxPerHour: number;
  /** What the user always allows in chats holds for its runs, too. */
  readonly shareGlobalApprovals: boolean;
}

export interface HookApproval extends HookApprovalKey {
  /** How often the call asked. */
  readonly prompts: number;
  readonly firstSeenAt: number;
  readonly lastSeenAt: number;
  readonly always: boolean;
  readonly revokedAt: number | null;
}

export const hookStatuses = ["enabled", "paused", "deleted"] as const;
export type HookStatus = (typeof hookStatuses)[number];

export interface HookRecord {
  readonly id: string;
  readonly name: string;
  /** What the agent is told to do for each event. */
  readonly instruction: string;
  readonly source: HookSource;
  /** One more with each change by the user. */
  readonly revision: number;
  readonly status: HookStatus;
  readonly historyVisible: boolean;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly lastInvocationAt: number | null;
  readonly invocationCount: number;
  readonly failureCount: number;
  readonly policy: HookPolicy;
  readonly approvals: readonly HookApproval[];
}

/**
 * The type below is derived from this list, and a stored status outside it is read as queued. A
 * new status that isn't an end has to be added to isUnderWay as well.
 */
const invocationStatuses = [
  "queued",
  "running",
  "waiting_approval",
  "done",
  "failed",
  "stopped",
  "denied",
] as const;
export type InvocationStatus = (typeof invocationStatuses)[number];

export function isUnderWay({ status }: Pick<HookInvocation, "status">): boolean {
  return status === "queued" || status === "running" || status === "waiting_approval";
}

/** One run of a hook, for one event. */
export interface HookInvocation {
  readonly id: string;
  readonly hookId: string;
  /** Empty until there is one. */
  readonly sessionId: string;
  readonly eventId: string;
  readonly eventType: string;
  readonly summary: string;
  readonly payload: unknown;
  readonly hookRevision: number;
  /** The hook as it was when the event was taken. */
  readonly hookSnapshot: unknown;
  readonly occurredAt: number;
  readonly receivedAt: number;
  /**
   * The dispatcher sets it when the run leaves the queue. A run that is stopped while it waits
   * gets an endedAt from it, but no startedAt.
   */
  readonly startedAt: number | null;
  readonly endedAt: number | null;
  readonly status: InvocationStatus;
  readonly resultText: string;
  readonly unread: boolean;
  readonly archived: boolean;
}

export interface SeenEvent {
  readonly hookId: string;
  readonly eventId: string;
  readonly seenAt: number;
}

export interface HookRejection {
  readonly hookId: string;
  readonly eventId: string;
  readonly eventType: string;
  readonly summary: string;
  readonly reason: string;
  readonly receivedAt: number;
}

/** All lists are oldest first. */
export interface HooksFile {
  readonly hooks: readonly HookRecord[];
  readonly invocations: readonly HookInvocation[];
  readonly seenEvents: readonly SeenEvent[];
  readonly rejections: readonly HookRejection[];
  readonly deletionDisposition: HookDeletionDisposition;
}

export const deletionDispositions = ["ask", "keep", "archive", "delete"] as const;
/**
 * Counts for a list as a whole, not for one hook: of 2,001 invocations the oldest goes, whichever
 * hook it belongs to.
 */
const maxEntries = 2000;
const maxApprovals = 500;
/**
 * A larger snapshot is kept as the first 15,936 characters of its text. It then has no name field,
 * and a run falls back to the name of the current hook.
 */
const maxSnapshotBytes = 16_000;

/** Lists grow at their end, and keep only the newest entries. */
export const newestEntries = <Entry>(entries: readonly Entry[]) => entries.slice(-maxEntries);
export const newestApprovals = (approvals: readonly HookApproval[]) => approvals.slice(-maxApprovals);

export const shortText = (value: unknown, limit: number) => trimmed(value).slice(0, limit);
export const hookName = (value: unknown) => shortText(value, 120);
export const hookInstruction = (value: unknown) => shortText(value, 8000);

/** Undefined for what is no state of hooks at all. */
export function normalizeHooksFile(value: unknown, now: number): HooksFile | undefined {
  if (!isRecord(value)) return undefined;
  // A reader answers null for an entry it can't use, and the empty list in its place makes flatMap
  // leave it out. One broken entry so costs itself and not the list. What is no array counts as an
  // empty list.
  const all = <Entry>(list: unknown, read: (entry: unknown, now: number) => Entry | null) =>
    Array.isArray(list) ? list.flatMap((entry) => read(entry, now) ?? []) : [];
  const hooks = all(value.hooks, normalizeHookRecord);
  // Holds just the hooks that could be read, so the runs, seen events and rejections of a dropped
  // hook go with it. A hook with the status deleted is still in the list and keeps them.
  const ids = new Set(hooks.map(({ id }) => id));
  // Filters before it cuts; entries without a hook would otherwise take places among the newest
  // 2,000.
  const ofHooks = <Entry extends { hookId: string }>(entries: Entry[]) =>
    newestEntries(entries.filter(({ hookId }) => ids.has(hookId)));
  return {
    hooks,
    invocations: ofHooks(all(value.invocations, normalizeHookInvocation)),
    seenEvents: ofHooks(all(value.seenEvents, normalizeSeenEvent)),
    rejections: ofHooks(all(value.rejections, normalizeRejection)),
    deletionDisposition: oneOf(value.deletionDisposition, deletionDispositions, "ask"),
  };
}

/**
 * Id, name, instruction and a readable source are required. The other fields have fallbacks, so a
 * hook survives when they are missing or malformed.
 */
export function normalizeHookRecord(value: unknown, now: number): HookRecord | null {
  if (!isRecord(value)) return null;
  const id = shortText(value.id, 120);
  const name = hookName(value.name);
  const instruction = hookInstruction(value.instruction);
  if (!id || !name || !instruction) return null;
  let source: HookSource;
  // parseHookSource throws for a source it can't read. Uncaught, one such hook would end the
  // reading of the whole file.
  try {
    source = parseHookSource(value.source);
  } catch {
    return null;
  }
  const approvals = Array.isArray(value.approvals) ? value.approvals : [];
  // An unknown status becomes enabled. The history is hidden just for false or the text "false" in
  // upper or lower case; a missing value reads as "undefined" and leaves it visible.
  return {
    id,
    name,
    instruction,
    source,
    revision: wholeNumberFrom(value.revision, 1),
    status: oneOf(value.status, hookStatuses, "enabled"),
    historyVisible: !/^false$/i.test(String(value.historyVisible)),
    createdAt: timeOr(value.createdAt, now),
    updatedAt: timeOr(value.updatedAt, now),
    lastInvocationAt: timeOr(value.lastInvocationAt, null),
    invocationCount: wholeNumberFrom(value.invocationCount, 0),
    failureCount: wholeNumberFrom(value.failureCount, 0),
    policy: normalizeHookPolicy(value.policy),
    approvals: newestApprovals(approvals.flatMap((one) => normalizeHookApproval(one, now) ?? [])),
  };
}

export function normalizeHookPolicy(value: unknown): HookPolicy {
  const policy = isRecord(value) ? value : {};
  // Number turns "12" into 12, and null or an empty text into 0, which is a value and not a gap.
  // The usual value is for a missing field or a text that is no number. For queueLimit, 99 becomes
  // 32, 2.5 becomes 3, "many" becomes 8 and null becomes 0.
  const within = (field: unknown, most: number, usual: number) => {
    const number = field === undefined ? Number.NaN : Number(field);
    return Number.isNaN(number) ? usual : Math.round(clamp(number, 0, most));
  };
  return {
    queueLimit: within(policy.queueLimit, 32, 8),
    cooldownMs: within(policy.cooldownMs, 3_600_000, 0),
    maxPerHour: within(policy.maxPerHour, 10_000, 0),
    shareGlobalApprovals: policy.shareGlobalApprovals === true,
  };
}

export function normalizeHookApproval(value: unknown, now: number): HookApproval | null {
  if (!isRecord(value)) return null;
  const shape = shortText(value.shape, 500);
  const tool = shortText(value.tool, 200);
  if (!shape || !tool) return null;
  // Nothing but a literal true counts as always; a text such as "true" doesn't.
  return {
    shape,
    tool,
    version: shortText(value.version, 120) || "unknown",
    prompts: wholeNumberFrom(value.prompts, 1),
    firstSeenAt: timeOr(value.firstSeenAt, now),
    lastSeenAt: timeOr(value.lastSeenAt, now),
    always: value.always === true,
    revokedAt: timeOr(value.revokedAt, null),
  };
}

export function normalizeHookInvocation(value: unknown, now: number): HookInvocation | null {
  if (!isRecord(value)) return null;
  const id = shortText(value.id, 120);
  const hookId = shortText(value.hookId, 120);
  if (!id || !hookId) return null;
  // Reading an event id again doesn't change it: a hashed one has 7 + 64 = 71 characters, and
  // shortEventId leaves up to 200 as they are. So it still matches the id among the seen events.
  return {
    id,
    hookId,
    sessionId: shortText(value.sessionId, 200),
    eventId: shortEventId(value.eventId),
    eventType: shortText(value.eventType, 120),
    summary: shortText(value.summary, 320),
    payload: capJsonValue(value.payload),
    hookRevision: wholeNumberFrom(value.hookRevision, 1),
    hookSnapshot: isRecord(value.hookSnapshot) ? capJsonValue(value.hookSnapshot, maxSnapshotBytes) : null,
    occurredAt: timeOr(value.occurredAt, now),
    receivedAt: timeOr(value.receivedAt, now),
    startedAt: timeOr(value.startedAt, null),
    endedAt: timeOr(value.endedAt, null),
    status: oneOf(value.status, invocationStatuses, "queued"),
    resultText: shortText(value.resultText, 2000),
    unread: value.unread === true,
    archived: value.archived === true,
  };
}

function normalizeSeenEvent(value: unknown, now: number): SeenEvent | null {
  if (!isRecord(value)) return null;
  // An empty id stands for an event that is always new, so there is nothing to remember. An empty
  // hook id needs no check: no hook has one, and normalizeHooksFile filters the entry out.
  const eventId = shortEventId(value.eventId);
  return eventId
    ? { hookId: shortText(value.hookId, 120), eventId, seenAt: timeOr(value.seenAt, now) }
    : null;
}

export function normalizeRejection(value: unknown, now: number): HookRejection | null {
  if (!isRecord(value)) return null;
  const hookId = shortText(value.hookId, 120);
  const reason = shortText(value.reason, 120);
  if (!hookId || !reason) return null;
  return {
    hookId,
    eventId: shortEventId(value.eventId),
    eventType: shortText(value.eventType, 120),
    summary: shortText(value.summary, 320),
    reason,
    receivedAt: timeOr(value.receivedAt, now),
  };
}

/**
 * timeOr serves as the test for a finite number. 2.9 becomes 2, and -3 with a least value of 0
 * becomes 0. The text "5" becomes the least value, because text isn't converted here as it is in
 * the policy.
 */
function wholeNumberFrom(value: unknown, least: number): number {
  return Math.max(least, Math.floor(timeOr(value, least)));
}
