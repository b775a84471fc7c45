/** The records that cross between the pages and the main process. */
import type { HookApprovalKey } from "../hooks/hookViews.ts";
import type { JobRecord } from "../jobs/jobRecord.ts";
import type { DesktopContext } from "../sessions/desktopContext.ts";
import type { SessionEvent } from "../sessions/sessionEvent.ts";

export interface PagePoint {
  x: number;
  y: number;
}

export interface ImageAttachment {
  dataUrl: string;
}

export type OkOrError = { ok: true } | { ok: false; error: string };

export interface SessionEventMessage {
  sessionId: string;
  event: SessionEvent;
  /** Only on events of chat turns: whether their session is still the current one. */
  foreground?: boolean;
}

export type TurnState = "running" | "stopping" | "idle";

export interface BusyState {
  sessionId: string | null;
  busy: boolean;
  state: TurnState;
  /** The turn was asked by voice. */
  voice: boolean;
  /** Only when the turn goes on at a higher effort class. */
  escalation?: { to: string; reason: string };
}

export interface JobsSnapshot {
  /** Ids of the running background tasks. */
  running: string[];
  /** Newest first. */
  jobs: JobRecord[];
}

/** The first arguments of a call, each short and without secrets. */
export interface ArgumentPreview {
  shown: { name: string; value: string }[];
  omitted: number;
}

/** A tool call that waits for the user's verdict. */
export interface ApprovalRequest {
  id: string;
  sessionId: string | null;
  command: string | null;
  summary: string;
  shell: boolean;
  arguments: ArgumentPreview;
  /** What is written or run, where a short line can't show it. */
  texts?: { name: string; text: string }[];
  /** What an edit takes out of its file and puts in, line by line. */
  diff?: string;
  cwd?: string;
  /** The folder with the home folder folded. */
  cwdLabel: string;
  tool: string;
  tier: string;
  danger: boolean;
  reason: string | null;
  /** "Always" would add rules. */
  allowlistAction: boolean;
  curatable: boolean;
  /** Whether those rules hold in this folder only. */
  curateScope?: "folder" | "command";
  cost: string;
  hookId?: string;
  hookName?: string;
  hookRevision?: number;
  hookInvocationId?: string;
  hookApprovalKey?: HookApprovalKey;
  unattended?: true;
}

export interface ApprovalResolvedMessage {
  id: string;
  sessionId: string | null;
  /** How many still wait. */
  pending: number;
}

export interface PendingApprovalsView {
  sessionId: string | null;
  busy: boolean;
  approvals: ApprovalRequest[];
}

/** A prompt handed to a composer, with the part that the user is to fill in. */
export interface PrefillMessage {
  text: string;
  triggerId: string;
  prefillKey: string;
  inputRange: { start: number; end: number } | null;
}

/** Something that the user may want to ask for. */
export interface SuggestedIntent {
  intent: string;
  destination?: { locator: string; label?: string };
}

/** "unblock" goes on where a turn failed, "speculation" comes from what the user did before. */
export type SuggestionSource = "unblock" | "speculation" | "starter";

/** One of the suggestions on the home screen. */
export interface SuggestionFeedItem {
  id: string;
  source: SuggestionSource;
  intent: string;
  tools: string[];
  reason?: string;
  /** "capture" where it needs the screen. */
  action?: string;
  destination?: { locator: string; label?: string; kind?: string };
  confidence?: number;
  occurrences?: number;
}

/** What is suggested in an empty chat and on the home screen. */
export interface SuggestionsMessage {
  suggestions: SuggestedIntent[];
  feed: SuggestionFeedItem[];
}

/** Suggestions over other programs. */
export interface AmbientView {
  suggestions: SuggestedIntent[];
  /** Null for a list. */
  layout: AmbientLayout | null;
}

/** Where each suggestion stands in the window. */
export interface AmbientLayout {
  bubble: { width: number; height: number };
  placements: { index: number; anchored: boolean; x: number; y: number; side: string | null }[];
}

/** A capture as the overlay shows it. */
export interface CaptureView {
  /** Empty without a picture. */
  thumbnail: string;
  context: DesktopContext;
  mode: string;
  configured: boolean;
  /** What the prompt begins with. */
  prefill: string;
  /** Why the window isn't in the picture. */
  windowMiss: string;
  /** The tool that it was made for, in quotes. */
  intentTool: string;
}

export interface MiniBootstrap {
  configured: boolean;
  busy: boolean;
  state: TurnState;
  sessionId: string | null;
  needsApproval: boolean;
  prefill: string;
  prefillTriggerId: string;
  prefillKey: string;
  inputRange: PrefillMessage["inputRange"];
}

/** What became of a tool that the user wants to try. */
export interface TriedTool {
  ok: boolean;
  name: string;
  /** Something to ask for that would use it. */
  examplePrompt: string;
  warnings: string[];
}

export interface RenderErrorReport {
  name: string;
  message: string;
  stack: string;
  surface: string;
}

export interface SessionApprovalView {
  mode: string;
  /** Where edits are accepted. */
  folder: string | null;
}

export type SessionApprovalChange =
  { ok: true; view: SessionApprovalView } | { ok: false; error: string; view: SessionApprovalView };
