/** Hooks and their runs as pages see them. Times are ISO-8601 texts. */
import type { HookDeletionDisposition } from "../settings/settings.ts";
import type {
  DayTime,
  HookSourceField,
  HookSourceHead,
  HookSourceKind,
  hookSourceKinds,
} from "./hookSource.ts";

export type HookSourceView = {
  [Kind in HookSourceKind]: HookSourceHead<Kind> & {
    config: Record<(typeof hookSourceKinds)[Kind]["field"], string> & HookSourceDetails[Kind];
  };
}[HookSourceKind];

/** What there is to know besides what the user filled in. */
interface HookSourceDetails extends Record<HookSourceKind, object> {
  "file-created": { recursive: boolean; pattern?: string };
  schedule: { intervalMs: number; anchorAt: number } & Partial<DayTime>;
}

export type HookStatusView = "active" | "paused" | "deleted";

export interface HookSummary {
  id: string;
  name: string;
  status: HookStatusView;
  source: HookSourceView;
  executor: { name: string; platform: string };
  latestInvocationAt: string | null;
  invocationCount: number;
  successCount: number;
  failureCount: number;
  runningCount: number;
  unreadCount: number;
  historyVisible: boolean;
  lastOutcome: InvocationStatusView | null;
  sourceHealth: "healthy" | "unknown" | "offline";
  updatedAt: string | null;
}

/** What makes one call of a hook the same as another. */
export interface HookApprovalKey {
  readonly shape: string;
  readonly tool: string;
  readonly version: string;
}

export interface HookApprovalView extends HookApprovalKey {
  /** How often the call asked; unknown for the rules of chats. */
  occurrences?: number;
  /** Runs without asking. */
  active: boolean;
  /** From what the user always allows in chats. */
  inherited?: true;
}

export interface HookDetail extends HookSummary {
  revision: string;
  instruction: string;
  createdAt: string | null;
  execution: { shareGlobalApprovals: boolean; readOnlyAutoRun: true };
  offlineDelivery: {
    policy: "buffer" | "discard";
    maxCount: number;
    maxAgeDays: number;
    reconnect: "review";
  };
  approvals: {
    needsReview: HookApprovalView[];
    alwaysApproved: HookApprovalView[];
    inheritedGlobal: HookApprovalView[];
  };
}

export type InvocationStatusView =
  "queued" | "running" | "waiting_approval" | "succeeded" | "failed" | "denied" | "discarded";

/** One run of a hook. */
export interface HookInvocationView {
  id: string;
  hookId: string;
  /** Empty until the run has begun. */
  sessionId: string;
  eventId: string;
  eventAt: string | null;
  receivedAt: string | null;
  summary: string;
  status: InvocationStatusView;
  outcome: string;
  durationMs?: number;
  startedAt: string | null;
  completedAt: string | null;
  unread: boolean;
  error: string | null;
  payload: unknown;
  hookRevision: number;
}

/** All runs of a hook, as one row among the chats. */
export interface HookHistoryRow {
  id: string;
  kind: "hook";
  title: string;
  started: string;
  app: "";
  hasImage: false;
  working: boolean;
  unread: boolean;
  hookId: string;
  latestInvocationAt: string | null;
  invocationCount: number;
  hookStatus: HookStatusView;
  historyVisible: boolean;
  deletedHook: boolean;
}

/** What a page sends to make or change a hook. */
export interface HookInput {
  name: string;
  source: HookSourceHead<HookSourceKind> & { config: Partial<Record<HookSourceField, string>> };
  instruction: string;
  execution: { shareGlobalApprovals: boolean; readOnlyAutoRun: true };
}

export interface HooksSettings {
  showHooksInHistory: boolean;
  /** What becomes of its runs' chats when a hook is deleted. */
  deletionDisposition: HookDeletionDisposition;
}

/** Asked for a decision, nothing was deleted yet. */
export type HookDeletion<Row> =
  | { ok: false; needsDisposition: true }
  | { ok: true; hook: HookDetail; hooks: HookSummary[]; sessions: Row[] };

export interface HookChangeEvent {
  kind: "hook" | "invocation";
  /** Empty when it concerns them all. */
  hookId: string;
  invocationId?: string;
  action?: HookAction;
}

export type HookAction = "created" | "updated" | "paused" | "resumed" | "changed" | "deleted" | "settings";
