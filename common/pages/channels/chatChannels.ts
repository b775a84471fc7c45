/** What the user asks of the agent, what waits for their word, and what a chat is set to. */

import type { UnknownRecord } from "../../records.ts";
import type { GitContext, SessionModelView } from "../../sessions/sessionRecords.ts";
import type { WorkingFolderView } from "../../sessions/workingFolder.ts";
import type { HarnessDetection } from "../../settings/harnessDetection.ts";
import type {
  ApprovalRequest,
  ApprovalResolvedMessage,
  BusyState,
  CaptureView,
  ImageAttachment,
  MiniBootstrap,
  OkOrError,
  PendingApprovalsView,
  PrefillMessage,
  SessionApprovalChange,
  SessionApprovalView,
  SessionEventMessage,
} from "../pageRecords.ts";
import { event, eventOnceLoaded, type OptionalId, request, shaped } from "./pageOperation.ts";

export const chatRequests = {
  // Captures, turns and mini mode
  bootstrapOverlay: request<[], CaptureView>(),
  submit: request<[prompt: string, options?: { voice?: boolean }], true>(),
  cancel: request<[], true>(),
  followUp: request<[prompt: string, sessionId?: string | null, attachments?: ImageAttachment[]], boolean>(),
  startChat: request<
    [prompt: string, destination?: unknown, prefillKey?: string, attachments?: ImageAttachment[]],
    OkOrError
  >(),
  followUpSession: shaped<boolean>()((id: string, prompt: string, attachments?: ImageAttachment[]) => [
    { id, prompt, attachments },
  ]),
  captureAndChat: request<[prefill?: string], boolean>(),
  startInvestigation: request<[incident: string], OkOrError>(),
  askAboutConnectorError: request<[connectorId: string], OkOrError>(),
  enterMini: request<[], true>(),
  exitMini: request<[], true>(),
  closeMini: request<[prefillKey?: string], true>(),
  clearTriggerOpener: request<[prefillKey: string], boolean>(),
  miniBootstrap: request<[], MiniBootstrap>(),
  /** What the user has written into the small window, told at each change: the chat window gets it in the end. */
  keepMiniLine: request<[text: string], true>(),
  triggerDraftBootstrap: request<[], PrefillMessage | null>(),
  pendingApprovals: request<[], PendingApprovalsView>(),
  miniSubmit: request<
    [prompt: string, prefillKey?: string],
    { ok: boolean; busy: boolean; error?: string }
  >(),
  warm: request<[], true>(),
  /** The task works where the next message of that session would; null stands for a new chat. */
  startBackground: request<
    [prompt: string, prefillKey?: string, attachments?: ImageAttachment[], sessionId?: string | null],
    OkOrError
  >(),
  stopJob: request<[id: string], true>(),
  answerAgentQuestion: request<[{ jobId: string; requestId: string; answer: unknown }], boolean>(),
  stop: request<[], true>(),

  // Approvals
  approve: shaped<boolean>()((id: string, always?: boolean) => [{ id, always }]),
  deny: shaped<boolean>()((id: string) => [{ id }]),
  report: shaped<boolean>()((id: string, aspect?: string | null) => [{ id, aspect }]),

  // Model, effort, approval mode and working folder
  sessionModel: shaped<SessionModelView>()((id?: OptionalId) => [id ?? ""]),
  setSessionModel: shaped<SessionModelView>()((id: OptionalId, model: string) => [{ id, model }]),
  setSessionEffort: shaped<SessionModelView>()((id: OptionalId, effort: string) => [{ id, effort }]),
  sessionApproval: shaped<SessionApprovalView>()((id?: OptionalId): [{ id: string; mode?: string }] => [
    { id: id ?? "" },
  ]),
  setSessionApproval: shaped<SessionApprovalChange>()(
    (id: OptionalId, mode: string) => [{ id, mode }],
    "mivo:session-approval",
  ),
  workingDirectory: shaped<WorkingFolderView>()((options?: UnknownRecord | null) => [options ?? {}]),
  setWorkingDirectory: shaped<WorkingFolderView>()((path?: string | null, options?: UnknownRecord | null) => [
    path === undefined ? "" : path,
    options ?? {},
  ]),
  gitContext: request<[folder?: string], GitContext | null>(),
  detectHarnesses: request<[refresh?: boolean], HarnessDetection[]>(),
};

export const chatEvents = {
  event: event<SessionEventMessage>("chat"),
  miniError: event<{ text: string }>("mini"),
  busy: event<BusyState>("chat", "mini"),
  approval: event<ApprovalRequest>("chat", "mini"),
  approvalResolved: event<ApprovalResolvedMessage>("chat", "mini"),
  sessionApprovalChanged: event<SessionApprovalView & { id: string }>(),
  composerPrefill: eventOnceLoaded<PrefillMessage>("chat"),
  /** What the user wrote in the small window, for a chat or, without one, for a new chat. */
  composerLine: eventOnceLoaded<{ text: string; sessionId: string | null }>("chat"),
  miniPrefill: event<PrefillMessage>("mini"),
  newChat: event("chat"),
  /** The chat that begins next is one that another program asked for. */
  unaskedChat: eventOnceLoaded("chat"),
};
