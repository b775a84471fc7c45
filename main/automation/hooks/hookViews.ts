/** Puts stored hooks and their runs into the words and numbers that pages show. */
import { type HookSource, hookSourceHead, type ScheduleSource } from "../../../common/hooks/hookSource.ts";
import type {
  HookApprovalView,
  HookDetail,
  HookHistoryRow,
  HookInvocationView,
  HookSourceView,
  HookStatusView,
  HookSummary,
  InvocationStatusView,
} from "../../../common/hooks/hookViews.ts";
import { crossesOnce } from "../../../common/pages/wire.ts";
import type { StoredSettings } from "../../../common/settings/settings.ts";
import { countOf } from "../../../common/text/text.ts";
import {
  type HookApproval,
  type HookInvocation,
  type HookRecord,
  type HookRejection,
  type HookStatus,
  type InvocationStatus,
  isUnderWay,
} from "./hookRecords.ts";
import type { HookStore } from "./hookStore.ts";

export interface HookViewsOptions {
  store: HookStore;
  /**
   * Asked anew for each view that needs it, so a changed setting shows without creating the views
   * again.
   */
  settings(): Pick<StoredSettings, "allowlist" | "showHooksInHistory">;
  platform: string;
}

export interface HookViews {
  detail(hook: HookRecord): HookDetail;
  listSummaries(): HookSummary[];
  /** Newest first, with the events that the hook couldn't take. */
  invocationRows(hookId: string): HookInvocationView[];
  /** Hooks among past chats, deleted ones included. */
  historyRows(): HookHistoryRow[];
}

/**
 * Follows from the status alone, with no look at the source itself. That works because a hook
 * whose source can't be opened is paused.
 */
const sourceHealth: Record<HookStatus, HookSummary["sourceHealth"]> = {
  enabled: "healthy",
  paused: "unknown",
  deleted: "offline",
};

/**
 * The place in the list is the number of the day, with Sunday as 0.
 */
const dayNames = ["Sundays", "Mondays", "Tuesdays", "Wednesdays", "Thursdays", "Fridays", "Saturdays"];
/**
 * Keys are the day numbers joined by commas, so a group is recognised only when its days are in
 * rising order.
 */
const dayGroups: Record<string, string> = {
  "0,1,2,3,4,5,6": "Every day",
  "1,2,3,4,5": "Weekdays",
  "0,6": "Weekends",
};

export function createHookViews({ store, settings, platform }: HookViewsOptions): HookViews {
  function summary(hook: HookRecord): HookSummary {
    const { id, name, source, invocationCount, historyVisible } = hook;
    // Archived runs are left out, so the counts below can be lower than the total kept on the
    // hook. With five runs of which three are archived, the total says 5, but successes and
    // failures add up to 2 at most.
    const runs = store.invocations(id, { includeArchived: false });
    const countWith = (...statuses: InvocationStatus[]) =>
      runs.filter(({ status }) => statuses.includes(status)).length;
    return {
      id,
      name,
      status: hookStatusView(hook.status),
      sourceHealth: sourceHealth[hook.status],
      source: hookSourceView(source),
      executor: { name: "This device", platform },
      latestInvocationAt: isoTime(hook.lastInvocationAt ?? runs[0]?.receivedAt),
      invocationCount,
      successCount: countWith("done"),
      failureCount: countWith("failed", "denied"),
      runningCount: runs.filter(isUnderWay).length,
      unreadCount: runs.filter(({ unread }) => unread).length,
      historyVisible,
      lastOutcome: runs[0] ? invocationStatusView(runs[0].status) : null,
      updatedAt: isoTime(hook.updatedAt),
    };
  }

  /** By the stored record, which is replaced when a run changes. All other rows needn't be sent to a page again. */
  const rows = new WeakMap<object, HookInvocationView>();
  // Works only because the store puts a new object in place of a run that changes: that one misses
  // the cache and gets a new row. A record changed in place would go on showing its old row. The
  // weak keys let a row go together with its record.
  function rowOf<Stored extends object>(stored: Stored, view: (stored: Stored) => HookInvocationView) {
    const row = rows.get(stored) ?? crossesOnce(view(stored));
    rows.set(stored, row);
    return row;
  }

  return {
    detail(hook) {
      const { shareGlobalApprovals, queueLimit } = hook.policy;
      // Each approval lands in exactly one of the first two lists, and a revoked one is back among
      // those to review. A queue limit of 3 reads as a buffer of 3, and a limit of 0 as
      // discarding.
      return {
        ...summary(hook),
        revision: String(hook.revision),
        instruction: hook.instruction,
        createdAt: isoTime(hook.createdAt),
        execution: { shareGlobalApprovals, readOnlyAutoRun: true },
        offlineDelivery: {
          policy: queueLimit > 0 ? "buffer" : "discard",
          maxCount: queueLimit,
          maxAgeDays: 7,
          reconnect: "review",
        },
        approvals: {
          needsReview: hook.approvals.filter((one) => !isStanding(one)).map(approvalView),
          alwaysApproved: hook.approvals.filter(isStanding).map(approvalView),
          inheritedGlobal: shareGlobalApprovals ? settings().allowlist.map(inheritedView) : [],
        },
      };
    },
    // Deleted hooks are left out. Those hidden from history are still listed.
    listSummaries: () => store.list().map(summary),
    // Both lists are already sorted, but they have to be merged. Times are text in one UTC format
    // here, so comparing the text compares the times, and a row without a time goes last.
    invocationRows: (hookId) =>
      [
        ...store.invocations(hookId, { includeArchived: false }).map((run) => rowOf(run, invocationView)),
        ...store.rejections(hookId).map((rejection) => rowOf(rejection, rejectionView)),
      ].sort((one, other) => (other.receivedAt ?? "").localeCompare(one.receivedAt ?? "")),
    historyRows() {
      // Only an explicit false turns the rows off, so a setting that is missing shows them.
      if (settings().showHooksInHistory === false) return [];
      return store
        .list({ includeDeleted: true, includeHidden: false })
        .flatMap((hook) => historyRow(hook, store.invocations(hook.id, { includeArchived: false })) ?? []);
    },
  };
}

function historyRow(hook: HookRecord, runs: readonly HookInvocation[]): HookHistoryRow | null {
  const [newest] = runs;
  // Only unarchived runs are passed in, so a hook that never ran, or whose runs are all archived,
  // has no row. The caller drops the null.
  if (!newest) return null;
  const { id: hookId, name, historyVisible, invocationCount } = hook;
  const deletedHook = hook.status === "deleted";
  const latestInvocationAt = isoTime(hook.lastInvocationAt ?? newest.receivedAt);
  const working = runs.some(isUnderWay);
  // A row isn't marked unread while a run is under way: with one finished run unread and another
  // running, it shows as working only, and as unread once that has ended.
  return {
    id: `hook:${hookId}`,
    kind: "hook",
    title: deletedHook ? `Deleted hook · ${name}` : name,
    started: latestInvocationAt ?? "",
    app: "",
    hasImage: false,
    working,
    unread: !working && runs.some(({ unread }) => unread),
    hookId,
    latestInvocationAt,
    invocationCount,
    hookStatus: hookStatusView(hook.status),
    historyVisible,
    deletedHook,
  };
}

function hookStatusView(status: HookStatus): HookStatusView {
  // Just this one status has another name on pages. Paused and deleted pass through.
  return status === "enabled" ? "active" : status;
}

function hookSourceView(source: HookSource): HookSourceView {
  switch (source.type) {
    case "file-created": {
      // The stored directory is called path on pages, and an empty pattern is left out altogether.
      const { type, directory: path, recursive, pattern } = source;
      return { ...hookSourceHead(type), config: { path, recursive, ...(pattern && { pattern }) } };
    }
    case "schedule": {
      // The type goes into the head. All the other stored fields are sent along with the readable
      // label.
      const { type, ...kept } = source;
      return { ...hookSourceHead(type), config: { schedule: scheduleLabel(source), ...kept } };
    }
  }
}

export function scheduleLabel({ intervalMs, daysOfWeek, timeOfDay }: Omit<ScheduleSource, "type">): string {
  if (!daysOfWeek || !timeOfDay) {
    // Rounded to whole minutes and never below one: 900,000 ms gives 15, 90,000 ms gives 2, and
    // 20,000 ms would round to 0 but gives 1.
    return `every ${countOf(Math.max(1, Math.round(intervalMs / 60_000)), "minute")}`;
  }
  const names = daysOfWeek.map((day) => dayNames[day] ?? "");
  // Days 1 to 5 read as Weekdays, day 1 alone as Mondays, and days 1 and 3 as Mon, Wed.
  const days =
    dayGroups[daysOfWeek.join()] ??
    (names.length === 1 ? names[0] : names.map((name) => name.slice(0, 3)).join(", "));
  // Only the minute is padded, so hour 9 and minute 5 give 9:05.
  return `${days} at ${timeOfDay.hour}:${String(timeOfDay.minute).padStart(2, "0")}`;
}

/**
 * The same condition under which the store lets a call run unasked, so pages list as approved what
 * really is.
 */
function isStanding({ always, revokedAt }: HookApproval): boolean {
  return always && revokedAt === null;
}

function approvalView({ shape, tool, version, prompts, always }: HookApproval): HookApprovalView {
  return { shape, tool, version, occurrences: prompts, active: always };
}

function inheritedView(shape: string): HookApprovalView {
  // Global entries are plain text. One that begins with the prefix names its tool after it, and
  // all others are taken as commands. The shape itself keeps the prefix.
  const tool = shape.startsWith("tool:") ? shape.slice("tool:".length) : "run_command";
  return { shape, tool, version: "global", active: true, inherited: true };
}

function invocationView(run: HookInvocation): HookInvocationView {
  const { id, hookId, sessionId, eventId, startedAt, endedAt, status, resultText } = run;
  const { unread, payload, hookRevision } = run;
  // The duration is there only when both times are known, and it is held at 0 if the clock was set
  // back during the run: a start at 5000 and an end at 4000 give 0, not -1000. The result text
  // doubles as the error only for failed and denied runs.
  return {
    id,
    hookId,
    sessionId,
    eventId,
    eventAt: isoTime(run.occurredAt),
    receivedAt: isoTime(run.receivedAt),
    summary: run.summary || "Hook event",
    status: invocationStatusView(status),
    outcome: resultText,
    ...(startedAt !== null && endedAt !== null && { durationMs: Math.max(0, endedAt - startedAt) }),
    startedAt: isoTime(startedAt),
    completedAt: isoTime(endedAt),
    unread,
    error: status === "failed" || status === "denied" ? resultText : null,
    payload,
    hookRevision,
  };
}

function rejectionView(rejection: HookRejection): HookInvocationView {
  const { hookId, eventId, summary, reason, receivedAt } = rejection;
  // Made to fit among the runs. A rejection has no id of its own here, so one is built from its
  // time and event. No chat belongs to it, hence the empty session.
  return {
    id: `refused:${receivedAt}:${eventId}`,
    hookId,
    sessionId: "",
    eventId,
    eventAt: null,
    receivedAt: isoTime(receivedAt),
    summary: summary || "Hook event",
    status: "discarded",
    outcome: reason,
    startedAt: null,
    completedAt: null,
    unread: false,
    error: null,
    payload: null,
    hookRevision: 0,
  };
}

function invocationStatusView(status: InvocationStatus): InvocationStatusView {
  if (status === "done") return "succeeded";
  // A stopped run gets the same word as an event that was refused. The remaining statuses keep
  // their names.
  return status === "stopped" ? "discarded" : status;
}

/** Null for a time that isn't known or can't be written. */
function isoTime(time: number | null | undefined): string | null {
  // A missing time becomes NaN, and thus an invalid date, on which toISOString would throw. Zero
  // is a real time and is written as such.
  const date = new Date(time ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}
