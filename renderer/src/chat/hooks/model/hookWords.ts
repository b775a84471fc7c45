/** How the pages of hooks put times, sources and outcomes. */
import { type HookSourceField, hookSourceKinds } from "../../../../../common/hooks/hookSource.ts";
import type {
  HookDetail,
  HookInvocationView,
  HookSourceView,
  HookSummary,
  InvocationStatusView,
} from "../../../../../common/hooks/hookViews.ts";
import { joinLabel } from "../../../../../common/text/labels.ts";

/** In the user's own form; a text that isn't a time stays as it is. */
export function hookTimeText(time: string): string {
  // A text that is no time gives a date whose getTime is NaN; formatting it would read "Invalid
  // Date". The empty list of locales below means the user's own.
  const date = new Date(time);
  return Number.isNaN(date.getTime())
    ? time
    : date.toLocaleString([], { dateStyle: "medium", timeStyle: "short" });
}

/**
 * Under a second it counts whole milliseconds, under ten seconds it keeps one decimal, and beyond
 * that whole seconds.
 */
export function durationText(ms: number | undefined): string {
  if (ms === undefined || !Number.isFinite(ms)) return "—";
  // At least 1, so that a run of 0 ms doesn't look as if it never took place. The limit is tested
  // before rounding, so 999.6 reads "1000 ms".
  if (ms < 1000) return `${Math.max(1, Math.round(ms))} ms`;
  // Here, too, the limit comes before rounding: 9999 gives "10.0 s" and 10000 gives "10 s".
  return `${(ms / 1000).toFixed(ms < 10_000 ? 1 : 0)} s`;
}

/** The folder or the schedule. */
export function eventDetail({ kind, config }: HookSourceView): string {
  // Each kind has its own shape of config, so it is widened to let the field be looked up by a
  // computed name. A missing one becomes an empty text.
  const details: Partial<Record<HookSourceField, string>> = config;
  return details[hookSourceKinds[kind].field] ?? "";
}

/**
 * All three parts are marked as theirs, so joinLabel quotes each of them, the label and the
 * executor's name included.
 */
export function hookSourceLine({ source, executor }: Pick<HookSummary, "source" | "executor">): string {
  return joinLabel([source.label, eventDetail(source), executor.name].map((theirs) => ({ theirs })));
}

export const hookStatusWords = { active: "Active", paused: "Paused", deleted: "Deleted hook" } as const;

export const invocationStatusLabel: Record<InvocationStatusView, string> = {
  queued: "Queued",
  running: "Running",
  waiting_approval: "Waiting for approval",
  succeeded: "Completed",
  failed: "Failed",
  denied: "Denied",
  discarded: "Discarded",
};

/**
 * The keys are outcomes as they arrive, so they must match letter for letter. One that isn't
 * listed gets no text.
 */
const discardTexts: Partial<Record<string, string>> = {
  "queue-full": "Not run: too many events were waiting",
  "rate-limit": "Not run: the hook had reached its limit for an hour",
  cooldown: "Not run: the pause after the run before was not over",
  "stopped before execution": "Not run: the hook was paused or Mivo closed before its turn came",
  "interrupted by restart": "Mivo closed before it was over",
};

/** Why an event led to nothing; empty when it may have. */
export function discardText({ status, outcome }: Pick<HookInvocationView, "status" | "outcome">): string {
  // Another status gives false and an unknown outcome gives undefined; the last part turns both
  // into an empty text.
  return (status === "discarded" && discardTexts[outcome]) || "";
}

export type Activity = "working" | "unread" | "viewed";

/**
 * Work comes before unread: a hook with one run under way and three unread ones shows as working.
 */
export function hookActivity({ runningCount, unreadCount }: HookSummary): Activity {
  if (runningCount > 0) return "working";
  return unreadCount > 0 ? "unread" : "viewed";
}

/**
 * A run that waits for its turn or for an approval counts as working too, since it isn't over.
 */
export function invocationActivity({ status, unread }: HookInvocationView): Activity {
  if (status === "queued" || status === "running" || status === "waiting_approval") return "working";
  return unread ? "unread" : "viewed";
}

export function offlineDeliveryText({ policy, maxCount, maxAgeDays }: HookDetail["offlineDelivery"]): string {
  return policy === "buffer"
    ? `Buffer up to ${maxCount} events for ${maxAgeDays} days.`
    : "Discard events while offline.";
}

/** The hooks in which the searched words stand. */
export function foundHooks(hooks: readonly HookSummary[], search: string): readonly HookSummary[] {
  const wanted = search.trim().toLowerCase();
  // Each text is tested by itself, so the whole search must stand in one of them: " WEEKDAYS "
  // finds "Weekdays at 9:00", but words split between name and schedule find nothing.
  return hooks.filter(({ name, source }) =>
    [name, source.kind, source.eventType, eventDetail(source)].some((text) =>
      text.toLowerCase().includes(wanted),
    ),
  );
}
