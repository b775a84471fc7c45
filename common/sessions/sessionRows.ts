/**
 * The rows that the program writes into the log of a session, by their kind: a new kind is one entry here. Every field
 * that a reader may look for stands with its kind, so that none can be misspelt.
 */
import type { Rating } from "../feedback.ts";
import type { PlanSnapshot } from "./planBoard.ts";
import type { WorkingFolderView } from "./workingFolder.ts";

/** What one answer of the model took, in whole milliseconds where known. */
export type RowTiming = {
  round?: number;
  modelMs?: number;
  networkMs?: number;
  modelProcessingMs?: number;
  serverMs?: number;
  downloadMs?: number;
  retryMs?: number;
  /** Of earlier answers that have no row of their own. */
  carriedRounds?: RowTiming[];
};

/** How a session began. Only what is known is given. */
export type SessionStart = {
  frontApp?: string;
  windowTitle?: string;
  /** A small picture of the screen as a data URL. */
  screenshot?: string;
  trigger?: { id?: unknown; icon?: unknown };
  unattended?: boolean;
  /** Tells of the user's own affairs, which nobody asked about. */
  personal?: boolean;
  live?: boolean;
  conversationId?: string;
  remote?: unknown;
  origin?: unknown;
  hook?: true;
  hookId?: string;
  hookInvocationId?: string;
  hookRevision?: number;
  hookName?: string;
  hookOccurredAt?: string;
};

/** What is told of a call for which a person is asked. */
export type ApprovalDetails = { modality?: string; assessment?: unknown };

type ToolRow = { tool: string; callId: string };
type CapabilityRow = { traceVersion: 1; jobId?: string };

export type SessionRows = {
  session_started: SessionStart;
  user_prompt: {
    text: string;
    /** Where `text` names tools otherwise than the user did. */
    typed?: string;
    /** How many went along; they aren't kept. */
    images?: number;
    unattended?: boolean;
    remote?: boolean;
  };
  /** What a hook's run was begun by; belongs to the prompt before it. */
  hook_event: {
    eventId: string;
    sourceEventId: string;
    eventType: string;
    summary: string;
    payload: unknown;
  };
  assistant_done: RowTiming & {
    text: string;
    reasoning?: string;
    /** Holds words of others, which the model mustn't take for its own. */
    quoted?: true;
    stopped?: true;
    truncated?: true;
    /** Which limit ended the turn. */
    exhaustion?: string;
    /** Why the answer isn't whole. */
    incomplete?: { reason: string; tool: string | null };
    immediate?: true;
  };
  error: { text: string };

  tool_call: ToolRow &
    RowTiming & {
      args: unknown;
      command: string | null;
      shell: boolean;
      cwd: string | null;
      cwdLabel: string;
      summary: string;
      outsideRoot?: true;
      providerCallId?: string;
      approvalMs?: number;
    };
  tool_result: ToolRow &
    RowTiming & {
      command: string;
      /** Null when the call never ran. */
      exitCode: number | null;
      output: string;
      /** What there is to say of the run besides its output. */
      notice?: string;
      aborted?: boolean;
      error?: boolean;
      denied?: boolean;
      reported?: true;
      unavailable?: true;
      reason?: string;
      reportAspect?: string;
      durationMs?: number;
      approvalMs?: number;
      lifecycleChecks?: unknown[];
      /** Ran beside others; the last of them says how long all took. */
      batch?: string;
      batchMs?: number;
      delegation?: { mode: string; agent: string | null; jobId: string | null; label: string | null };
    };
  tool_output: ToolRow & { output: string };
  tool_status: ToolRow & { text: string; progress?: number; total?: number };
  round_results_bounded: { round: number; results: number; bounded: unknown[] };
  peer_call: { tool: string; via: string; peerDepth: number; summary: string; cwd: string | null };
  peer_call_result: { tool: string; via: string; peerDepth: number; exitCode: number | null };
  peer_call_unreached: { tool: string; via: string; peerDepth: number; reason: string; detail: string };
  approval_requested: ApprovalDetails & { tool: string; via: string; summary: string };

  tool_feedback: ToolRow & { rating: Rating; note: string };
  response_feedback: { responseId: string; tools: string[]; rating: Rating; note: string };

  plan: PlanSnapshot;
  working_directory: WorkingFolderView;
  model_retry: {
    text: string;
    attempt: number;
    attempts: number;
    delayMs: number;
    status: number;
    source: string;
  };
  context_status: {
    action: "threshold" | "compacting" | "compacted" | "failed";
    text: string;
    state: string;
    contextWindow: number;
    warningThreshold: number;
    compactionThreshold: number;
    blockingLimit: number;
    estimatedTokens: number;
    consecutiveFailures?: number;
    compactedTurns?: number;
    error?: string;
  };
  file_changes: { turnId: string; files: unknown[] };
  file_rewind: {
    turnId: string;
    ok: boolean;
    files: unknown[];
    error?: string;
    conflicts?: string[];
    restored?: string[];
  };
  did_you_mean: { original: string; candidates: readonly unknown[] };
  next_actions: { suggestions: unknown[] };
  ledger: { ledger: unknown; summary: string };

  trace_model_request: {
    traceVersion: 1;
    stream: string;
    round?: number;
    fromIndex: number;
    messages: unknown[];
    tools?: unknown;
    toolChoice?: unknown;
  };
  trace_model_response: { traceVersion: 1; stream: string; round?: number; message: unknown };
  trace_model_limit: { traceVersion: number; maxBytes: number };
  trace_approval_requested: ToolRow & {
    traceVersion: 1;
    modality: string;
    summary: string;
    assessment?: unknown;
  };
  trace_tool_decision: ToolRow & {
    traceVersion: 1;
    verdict: string;
    source: string;
    aspect?: string;
    reason?: string;
  };
  trace_capability_contract: CapabilityRow & {
    mode: string;
    contractId: string | null;
    requested: unknown;
    granted: unknown;
  };
  trace_capability_exercised: CapabilityRow & { contractId: string | null; use: unknown };
  trace_capability_denied: CapabilityRow & {
    contractId: string | null;
    use: unknown;
    code: string;
    reason: string;
  };
  trace_capability_route: CapabilityRow & {
    mode: string;
    requirement: unknown;
    provision: unknown;
    decision: unknown;
    selected: unknown;
    fallback?: unknown;
  };
  trace_interruption: { traceVersion: 1; reason: string; scope: string };
  trace_claim: { traceVersion: 1; channel: string; basis: unknown; text: string; spokenText?: string };
};
