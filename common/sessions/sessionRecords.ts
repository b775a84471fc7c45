/** Past and present chats as the pages list, open and search them. */
import type { HookHistoryRow } from "../hooks/hookViews.ts";
import type { ModelLevel } from "../settings/modelLevels.ts";
import type { StoredEvent } from "./sessionEvent.ts";

/** A trigger to be, made of how a session began. */
export interface SessionTriggerDraft {
  name: string;
  prompt: string;
  captures: string[];
  icon: string;
}

export interface SessionListRow {
  id: string;
  /** Its log can't be read; `reason` says why. */
  kind?: "unreadable";
  started: string;
  title: string;
  reason?: string;
  app: string;
  live: boolean;
  conversationId: string;
  hook: boolean;
  hookId: string;
  hookInvocationId: string;
  hookRevision: number | null;
  unattended: boolean;
  archived: boolean;
  hasImage: boolean;
  /** A turn runs in it. */
  working: boolean;
  unread: boolean;
  triggerIcon: string;
  projectPath: string | null;
  projectLabel: string;
}

/** What the list of past chats holds. */
export type HistoryRow = SessionListRow | HookHistoryRow;

/** The hook that began a session. */
export interface HookProvenance {
  hookId: string;
  name: string;
  revision?: string;
  occurredAt: string;
  deleted: boolean;
}

export interface SessionLoadView {
  id: string;
  /** It is the current chat and works. */
  live: boolean;
  events: StoredEvent[];
  /** Where the turns before these end in the log. */
  earlier?: number;
  hookProvenance: HookProvenance | null;
  /** It was deleted. Another failure, which may pass, is only told in `events`. */
  isGone?: true;
}

export interface SessionMatch {
  id: string;
  where: "title" | "transcript";
  /** Empty for a title. */
  snippet: string;
}

export interface SessionSearchBatch {
  requestId: string;
  query: string;
  where: SessionMatch["where"];
  matches: SessionMatch[];
  /** No more batches follow. */
  done: boolean;
}

export interface SessionSearchSummary {
  requestId: string;
  query: string;
  matches: SessionMatch[];
  /** Transcripts that were opened. */
  scanned: number;
  /** Some transcript was longer than is read. */
  truncated: boolean;
  aborted: boolean;
  limited: boolean;
}

/** What the model was sent and answered around one row of a session. */
export interface TurnDebugView {
  found: boolean;
  /** Why there is nothing to show; null when there is. */
  unavailable: "off" | "limit" | "missing" | "not-found" | null;
  prompt: {
    messages: unknown[];
    tools: unknown[];
    toolChoice?: unknown;
    complete: boolean;
    round: number | null;
  } | null;
  response: unknown;
  toolCall: unknown;
  availableTools: string[];
  /** Whole milliseconds by what they were spent on. */
  latency: Record<string, number>;
}

export interface SessionModelView {
  /** Chosen for this chat, or empty. */
  pinned: string;
  effective: string;
  models: string[];
  served: string[];
  custom: string[];
  efforts: readonly ModelLevel[];
  effort: string;
}

export interface GitContext {
  /** Null when the folder lies in none of them. */
  currentWorktreePath: string | null;
  /** Empty when detached. */
  currentBranch: string;
  worktrees: { path: string; branch: string }[];
}

export interface FileRewindResult {
  ok: boolean;
  sessionId: string;
  turnId: string;
  files: unknown[];
  error?: string;
  conflicts?: string[];
  restored?: string[];
}
