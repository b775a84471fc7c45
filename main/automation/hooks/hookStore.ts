/** Every hook with its runs, kept in one file. */
import { randomUUID } from "node:crypto";
import type { HookApprovalKey } from "../../../common/hooks/hookViews.ts";
import { isOneOf, isRecord } from "../../../common/records.ts";
import type { HookDeletionDisposition } from "../../../common/settings/settings.ts";
import { takeJsonFile, writeJsonFile } from "../../core/files/jsonFile.ts";
import { unrefTimeout } from "../../core/process/unrefTimeout.ts";
import { shortEventId } from "./hookEvent.ts";
import {
  type HookApproval,
  type HookInvocation,
  type HookRecord,
  type HookRejection,
  type HooksFile,
  hookInstruction,
  hookName,
  hookStatuses,
  isUnderWay,
  newestApprovals,
  newestEntries,
  normalizeHookApproval,
  normalizeHookInvocation,
  normalizeHookPolicy,
  normalizeHookRecord,
  normalizeHooksFile,
  normalizeRejection,
  shortText,
} from "./hookRecords.ts";
import { parseHookSource } from "./parseHookSource.ts";

/** What pages send is looked at field by field. */
export interface NewHook {
  id?: unknown;
  name?: unknown;
  instruction?: unknown;
  source?: unknown;
  /**
   * Only an explicit false creates the hook paused. Left out, or anything else, it starts enabled.
   */
  enabled?: unknown;
  historyVisible?: unknown;
  policy?: unknown;
}

/**
 * The id is fixed once a hook exists, and a status takes the place of the enabled flag.
 */
export interface HookPatch extends Omit<NewHook, "id" | "enabled"> {
  /**
   * Stored inside the policy. Given as a boolean, it wins over the same field in a policy patch.
   */
  shareGlobalApprovals?: unknown;
  status?: unknown;
}

export type InvocationPatch = Partial<
  Pick<
    HookInvocation,
    "sessionId" | "status" | "summary" | "resultText" | "startedAt" | "endedAt" | "unread" | "archived"
  >
>;

/**
 * The state is replaced and not changed in place, so this one object can serve each store that
 * begins without a readable file.
 */
const noHooks: HooksFile = {
  hooks: [],
  invocations: [],
  seenEvents: [],
  rejections: [],
  deletionDisposition: "ask",
};

/**
 * Keeps the whole state in memory and writes all of it each time. Changes go one of three ways:
 * saved at once with errors thrown, noted and written in the next microtask, or written within
 * about a second. Records handed out are the stored objects themselves, so callers must not change
 * them.
 */
export class HookStore {
  readonly #file: string;
  readonly #now: () => number;
  readonly #id: () => string;
  /**
   * Replaced with each change, while records that didn't change stay the same objects. The rows
   * cached for pages rely on that.
   */
  #state: HooksFile;
  /**
   * Set exactly while a delayed write is due, which is how flush knows whether there is anything
   * to write.
   */
  #cancelWrite: (() => void) | null = null;

  constructor(
    file: string,
    { now = Date.now, id = randomUUID }: { now?: () => number; id?: () => string } = {},
  ) {
    if (!file) throw new Error("HookStore requires a file");
    this.#file = file;
    this.#now = now;
    this.#id = id;
    // Read just once. Later writes put the state in memory over whatever the file holds by then.
    this.#state = takeJsonFile(file, (value) => normalizeHooksFile(value, now())) ?? noHooks;
  }

  /**
   * By default deleted hooks are left out and hidden ones are included.
   */
  list({ includeDeleted = false, includeHidden = true } = {}): HookRecord[] {
    return this.#state.hooks.filter(
      ({ status, historyVisible }) =>
        (includeDeleted || status !== "deleted") && (includeHidden || historyVisible),
    );
  }

  /** Deleted ones, too. */
  get(id: string): HookRecord | null {
    return this.#state.hooks.find((hook) => hook.id === id) ?? null;
  }

  create({ id, enabled, historyVisible, ...input }: NewHook): HookRecord {
    const now = this.#now();
    // The status and visibility are settled here, and the normalizer looks at the rest. It gives
    // null for input that can't make a hook.
    const hook = normalizeHookRecord(
      {
        name: input.name,
        instruction: input.instruction,
        source: input.source,
        policy: input.policy,
        id: shortText(id, 120) || this.#id(),
        status: enabled === false ? "paused" : "enabled",
        historyVisible: historyVisible !== false,
      },
      now,
    );
    if (!hook) throw new Error("hook requires a name, instruction, and supported source");
    // Deleted hooks are found too, so their ids can't be used again and their old runs never pass
    // to a new hook.
    if (this.get(hook.id)) throw new Error("hook id already exists");
    this.#save({ hooks: [...this.#state.hooks, hook] });
    return hook;
  }

  /** Null for a hook that isn't there any more. Throws for what can't be. */
  update(id: string, patch: HookPatch): HookRecord | null {
    const hook = this.get(id);
    // A deleted hook can't be edited, and resuming it doesn't bring it back.
    if (!hook || hook.status === "deleted") return null;
    const { shareGlobalApprovals: share, historyVisible, status } = patch;
    // A field gets a key here only if the patch holds something usable for it, and the number of
    // keys then decides whether there is a change at all. A policy patch is laid over the old
    // policy, so that { queueLimit: 3 } leaves its other fields alone. A source that can't be
    // parsed throws here, before anything is stored.
    const changes: Partial<HookRecord> = {
      ...(typeof patch.name === "string" && { name: hookName(patch.name) }),
      ...(typeof patch.instruction === "string" && { instruction: hookInstruction(patch.instruction) }),
      ...(patch.source !== undefined && { source: parseHookSource(patch.source) }),
      ...((patch.policy !== undefined || typeof share === "boolean") && {
        policy: normalizeHookPolicy({
          ...hook.policy,
          ...(isRecord(patch.policy) && patch.policy),
          ...(typeof share === "boolean" && { shareGlobalApprovals: share }),
        }),
      }),
      ...(typeof historyVisible === "boolean" && { historyVisible }),
      ...(status !== hook.status && isOneOf(status, hookStatuses) && { status }),
    };
    // Pausing a paused hook ends here: same record, same revision, no write.
    if (Object.keys(changes).length === 0) return hook;
    const next = { ...hook, ...changes, revision: hook.revision + 1, updatedAt: this.#now() };
    // Checked on the merged record, as a name of blanks has become empty only by now. Nothing has
    // been stored yet.
    if (!next.name || !next.instruction) throw new Error("hook name and instruction cannot be empty");
    return this.#replaceHook(next);
  }

  /**
   * Goes through update, so it raises the revision and gives null for a deleted hook. Also called
   * when a hook's source can't be opened.
   */
  pause(id: string): HookRecord | null {
    return this.update(id, { status: "paused" });
  }

  resume(id: string): HookRecord | null {
    return this.update(id, { status: "enabled" });
  }

  setHistoryVisible(id: string, visible: boolean): HookRecord | null {
    return this.update(id, { historyVisible: visible });
  }

  /** Its record stays, with its approvals and runs. */
  delete(id: string): HookRecord | null {
    const hook = this.get(id);
    // Unlike an update, this leaves the revision as it was.
    return hook && this.#replaceHook({ ...hook, status: "deleted", updatedAt: this.#now() });
  }

  /** False for an event that the hook has had before. */
  acceptEvent(hookId: string, event: string): boolean {
    const eventId = shortEventId(event.trim());
    // An event without an id can't be told from another, so it is accepted each time and not
    // remembered.
    if (!eventId) return true;
    const { seenEvents } = this.#state;
    // Compared per hook: two hooks may each take the same event once. The id was shortened in the
    // same way before it was stored, so long ids still match.
    if (seenEvents.some((seen) => seen.hookId === hookId && seen.eventId === eventId)) return false;
    this.#saveSoon({
      seenEvents: newestEntries([...seenEvents, { hookId, eventId, seenAt: this.#now() }]),
    });
    return true;
  }

  recordRejection(
    hookId: string,
    event: { eventId?: string; type?: string; summary?: string; receivedAt?: number },
    reason = "rejected",
  ): HookRejection | null {
    // The event's type is stored under another name, hence the extra field. When the normalizer
    // gives null, nothing is stored.
    const rejection = normalizeRejection({ ...event, eventType: event.type, hookId, reason }, this.#now());
    if (rejection) this.#saveSoon({ rejections: newestEntries([...this.#state.rejections, rejection]) });
    return rejection;
  }

  rejections(hookId: string): HookRejection[] {
    return newestFirst(this.#state.rejections.filter((rejection) => rejection.hookId === hookId));
  }

  startInvocation({
    hookId,
    event,
    hookSnapshot,
  }: {
    hookId: string;
    event: Partial<Record<"eventId" | "type" | "summary" | "payload" | "occurredAt" | "receivedAt", unknown>>;
    hookSnapshot?: unknown;
  }): HookInvocation {
    const hook = this.get(hookId);
    if (!hook) throw new Error("hook not found");
    const now = this.#now();
    // The run keeps a copy of these fields, so it still shows what it was started with after the
    // hook is edited.
    const { id, name, instruction, source, revision, policy } = hook;
    // The event is spread first, so that nothing in it can replace the id, the hook or the
    // revision set below it.
    const invocation = normalizeHookInvocation(
      {
        ...event,
        id: this.#id(),
        hookId,
        eventType: event.type,
        hookRevision: revision,
        hookSnapshot: hookSnapshot ?? { id, name, instruction, source, revision, policy },
      },
      now,
    );
    if (!invocation) throw new Error("failed to create hook invocation");
    // The total is kept on the hook and not counted from the list, so it stays right when runs are
    // removed. The revision doesn't move, as the user changed nothing.
    const counted = {
      ...hook,
      lastInvocationAt: invocation.receivedAt,
      invocationCount: hook.invocationCount + 1,
      updatedAt: now,
    };
    // Hook and run go into one change, so the file never has the run without its count. Events
    // seen shortly before are written along with them.
    this.#note({
      hooks: this.#hooksWith(counted),
      invocations: newestEntries([...this.#state.invocations, invocation]),
    });
    return invocation;
  }

  updateInvocation(id: string, patch: InvocationPatch): HookInvocation | null {
    const { invocations } = this.#state;
    const index = invocations.findIndex((invocation) => invocation.id === id);
    // An unknown id gives index -1, which holds nothing, and so ends in null below.
    const old = invocations[index];
    if (!old) return null;
    // If the patched run doesn't pass the normalizer, the old one stays.
    const next = normalizeHookInvocation({ ...old, ...patch }, this.#now()) ?? old;
    const hook = this.get(old.hookId);
    // Counts the step into a failure, not the state. Running to failed adds one, and a second
    // patch that says failed again adds none.
    const hasFailed = next.status !== old.status && (next.status === "failed" || next.status === "denied");
    this.#note({
      invocations: invocations.with(index, next),
      ...(hook && hasFailed && { hooks: this.#hooksWith({ ...hook, failureCount: hook.failureCount + 1 }) }),
    });
    return next;
  }

  /** The user has opened the chat of a run. Null when that is no news. */
  markInvocationViewed(sessionId: string): HookInvocation | null {
    const run = this.#state.invocations.find((one) => one.sessionId === sessionId && one.unread);
    return run ? this.updateInvocation(run.id, { unread: false }) : null;
  }

  /** Newest first. */
  invocations(hookId: string, { includeArchived = true } = {}): HookInvocation[] {
    return newestFirst(
      this.#state.invocations.filter(
        (invocation) => invocation.hookId === hookId && (includeArchived || !invocation.archived),
      ),
    );
  }

  /** Ends what the last run of the program left in the middle; answers how many. */
  stopLeftInvocations(): number {
    const count = this.#state.invocations.filter(isUnderWay).length;
    // All the runs left over get the same end time, and one change covers them all. With none
    // left, nothing is written.
    const end = { status: "stopped", endedAt: this.#now(), resultText: "interrupted by restart" } as const;
    if (count > 0) {
      this.#note({
        invocations: this.#state.invocations.map((one) => (isUnderWay(one) ? { ...one, ...end } : one)),
      });
    }
    return count;
  }

  /** The sessions in which hooks work just now. */
  workingSessionIds(): string[] {
    // A run that has no session yet gives an empty array, which flatMap drops.
    return this.#state.invocations.filter(isUnderWay).flatMap(({ sessionId }) => sessionId || []);
  }

  /** The call has asked once more. */
  noteApprovalPrompt(hookId: string, key: HookApprovalKey): HookApproval | null {
    return this.#noteApproval(hookId, key, {});
  }

  alwaysApprove(hookId: string, key: HookApprovalKey): HookApproval | null {
    return this.#noteApproval(hookId, key, { always: true });
  }

  revokeApproval(hookId: string, key: HookApprovalKey): HookApproval | null {
    const hook = this.get(hookId);
    // A revoked approval doesn't match, so revoking twice gives null the second time.
    const index = hook?.approvals.findIndex((approval) => isFor(approval, key)) ?? -1;
    const old = hook?.approvals[index];
    if (!hook || !old) return null;
    const revoked = { ...old, always: false, revokedAt: this.#now() };
    // Saved at once, so a failed write reaches the caller, though in memory the approval is
    // already gone. The entry stays in the list as revoked.
    this.#replaceHook({ ...hook, approvals: hook.approvals.with(index, revoked) });
    return revoked;
  }

  /** The one that lets the call run unasked. */
  matchingApproval(hookId: string, key: HookApprovalKey): HookApproval | null {
    // An approval that has only been noted has no standing permission and isn't found here.
    return this.get(hookId)?.approvals.find((approval) => approval.always && isFor(approval, key)) ?? null;
  }

  /** What becomes of the records of a hook's runs with it; those whose chats are kept must still lead there. */
  disposeInvocations(
    hookId: string,
    disposition: HookDeletionDisposition,
    keptSessions: ReadonlySet<string>,
  ): void {
    // Any other choice leaves runs and rejections as they are.
    if (disposition !== "archive" && disposition !== "delete") return;
    this.#save({
      invocations: this.#state.invocations.flatMap((run) => {
        if (run.hookId !== hookId || keptSessions.has(run.sessionId)) return run;
        // Archived runs stay in the list with a flag, and deleted ones vanish as an empty array.
        // Rejections go in both cases.
        return disposition === "archive" ? { ...run, archived: true } : [];
      }),
      rejections: this.#state.rejections.filter((rejection) => rejection.hookId !== hookId),
    });
  }

  /** Writes what can wait a moment. */
  flush(): void {
    try {
      if (this.#cancelWrite) this.#write();
    } catch {
      // The next change tries again.
    }
  }

  /** The user brought the chat of a run back from the archive. */
  restoreInvocation(sessionId: string): void {
    const run = this.#state.invocations.find((one) => one.sessionId === sessionId && one.archived);
    if (run) this.updateInvocation(run.id, { archived: false });
  }

  #noteApproval(hookId: string, key: HookApprovalKey, patch: Partial<HookApproval>): HookApproval | null {
    const hook = this.get(hookId);
    if (!hook) return null;
    const now = this.#now();
    const index = hook.approvals.findIndex((approval) => isFor(approval, key));
    const old = hook.approvals[index];
    // The patch comes last, so that an approval for good overrides the old value, while an empty
    // patch only counts the prompt and its time.
    const next = old
      ? { ...old, prompts: old.prompts + 1, lastSeenAt: now, ...patch }
      : normalizeHookApproval({ ...key, ...patch }, now);
    if (!next) return null;
    // A known entry keeps its place. Only a new one can make the list longer, so only then is it
    // passed through newestApprovals.
    const approvals = old ? hook.approvals.with(index, next) : newestApprovals([...hook.approvals, next]);
    this.#note({ hooks: this.#hooksWith({ ...hook, approvals }) });
    return next;
  }

  #hooksWith(hook: HookRecord): HookRecord[] {
    // An unknown id changes nothing, and the other hooks stay the same objects.
    return this.#state.hooks.map((one) => (one.id === hook.id ? hook : one));
  }

  #replaceHook(hook: HookRecord): HookRecord {
    this.#save({ hooks: this.#hooksWith(hook) });
    return hook;
  }

  /** For what the user decides: they are told when it can't be stored. It holds all the same. */
  #save(changes: Partial<HooksFile>): void {
    this.#state = { ...this.#state, ...changes };
    this.#write();
  }

  /** For what is noted of runs, which go on also when the disk is full. */
  #note(changes: Partial<HooksFile>): void {
    this.#saveSoon(changes);
    // Before anything else happens, but once for what is noted together.
    queueMicrotask(() => this.flush());
  }

  /**
   * For changes that come by the thousand, as with new files. They are stored a moment later, or with the next run that
   * starts.
   */
  #saveSoon(changes: Partial<HooksFile>): void {
    this.#state = { ...this.#state, ...changes };
    // The first change starts the timer and later ones don't push it back. A thousand events
    // within that second make one write, and a steady stream can't put it off for ever.
    this.#cancelWrite ??= unrefTimeout(() => this.flush(), 1000);
  }

  #write(): void {
    // Whatever was waiting is part of the state written now, so the timer has no more to do. It is
    // cleared before writing: after a failure nothing counts as due, and the next change can set a
    // new timer.
    this.#cancelWrite?.();
    this.#cancelWrite = null;
    writeJsonFile(this.#file, { schemaVersion: 1, ...this.#state });
  }
}

/**
 * The version must match too, so a tool that has changed has to ask again.
 */
function isFor(approval: HookApproval, { shape, tool, version }: HookApprovalKey): boolean {
  return (
    approval.revokedAt === null &&
    approval.shape === shape &&
    approval.tool === tool &&
    approval.version === version
  );
}

function newestFirst<Entry extends { receivedAt: number }>(entries: Entry[]): Entry[] {
  // Sorts in place, so callers must pass an array of their own, as filter gives them. Entries of
  // the same time keep their stored order.
  return entries.sort((one, other) => other.receivedAt - one.receivedAt);
}
