/** Prompts that pages send, and the user's word on tool calls. */

import { isRecord, textOf } from "../../../common/records.ts";
import { validateImageAttachments } from "../../../common/sessions/imageAttachments.ts";
import { toolShortcutPrompt } from "../../../common/shortcuts/shortcutBindings.ts";
import { reportAspectId } from "../../../common/tools/reportAspects.ts";
import { investigateRequest } from "../../automation/triggers/builtInRequests.ts";
import { rebuildConversation } from "../../core/sessions/conversation.ts";
import { hookOrigin } from "../../core/sessions/hookOrigin.ts";
import type { SessionStore } from "../../core/sessions/sessionStore.ts";
import type { PendingApprovals } from "../../turn/approval/pendingApprovals.ts";
import { type ChatSession, type ChatState, createChatSession } from "../../turn/runners/chatSession.ts";
import type { ChatTurnRequest } from "../../turn/runners/chatTurnPreparation.ts";
import type { ChatTurnRunner } from "../../turn/runners/chatTurnRunner.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { CaptureRecord } from "../captures/overlayCaptures.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";
import { askedChat, workingDirectoryView } from "./chatChoiceHandlers.ts";
import type { SeparateTasks } from "./separateTasks.ts";
import type { SessionEvents } from "./sessionEvents.ts";
import { claimTriggerDraft, type TriggerDrafts } from "./triggerDrafts.ts";

export interface TurnHandlersOptions {
  services: TurnServices;
  store: SessionStore;
  events: SessionEvents;
  chat: ChatState;
  runner: ChatTurnRunner;
  approvals: PendingApprovals;
  triggerDraftStore: TriggerDrafts;
  tasks: SeparateTasks;
  /** Whatever runs under an id: the chat's turn, a task beside it, an agent or a watch. */
  stopJob(id: string): void;
  /** The user took a place that was offered. */
  noteDestinationOutcome(destination: unknown): void;
  /** Whether a new chat with this prompt may end the turn that works. */
  mayEndTurn(prompt: string): Promise<boolean>;
  pendingCapture(): CaptureRecord | null;
  /** What the overlay asks about; it closes. */
  takeCapture(): CaptureRecord | null;
  /** Starts a turn once the chat window shows it, with the text that was copied if the user agrees. */
  startShown(request: ChatTurnRequest, copiedText?: string): void;
}

const notStartedText = "This task couldn't be started: its session can't be stored.";

export function registerTurnHandlers(pages: PageHandlers, options: TurnHandlersOptions): void {
  const { services, store, events, chat, runner, approvals, triggerDraftStore, tasks, stopJob } = options;
  const { mayEndTurn } = options;

  pages.handle("startChat", async (_, prompt, destination, prefillKey, attachments) => {
    const images = validateImageAttachments(attachments);
    if (!images.ok) return images;
    // What a trigger has prepared runs beside the turn.
    if (!prefillKey && !(await mayEndTurn(textOf(prompt)))) return { ok: false, error: "" };
    const place = isRecord(destination) ? destination.locator : destination;
    options.noteDestinationOutcome(destination);
    const drafted = claimTriggerDraft(triggerDraftStore, textOf(prompt), prefillKey);
    if (!drafted.ok) return drafted;
    return started(
      runner.startChatTurn({
        ...drafted.request,
        imageDataUrls: images.dataUrls,
        forceNew: true,
        destination: textOf(place),
        speculationSurface: "chat",
      }),
    );
  });

  pages.handle("submit", async (_, prompt, given) => {
    const waiting = options.pendingCapture();
    // The overlay stays as it is until the user has agreed; an investigation runs beside the turn.
    const endsTurn = waiting && waiting.intent?.kind !== "investigation";
    if (endsTurn && !(await mayEndTurn(textOf(prompt)))) return true as const;
    const capture = options.takeCapture();
    const voice = isRecord(given) && Boolean(given.voice);
    options.startShown({ ...overlayTurnRequest(textOf(prompt), capture), voice }, capture?.copiedText);
    return true as const;
  });

  pages.handle("miniSubmit", (_, given, prefillKey) => {
    const text = textOf(given);
    const busy = chat.currentSession?.busy === true;
    if (busy || !text.trim()) return { ok: false, busy };
    const drafted = claimTriggerDraft(triggerDraftStore, prefillKey ? text : text.trim(), prefillKey);
    if (!drafted.ok) return { ...drafted, busy };
    const forceNew = drafted.isFromTrigger || !chat.currentSession;
    return { ...started(runner.startChatTurn({ ...drafted.request, forceNew })), busy };
  });

  pages.handle("followUp", async (_, prompt, sessionId, attachments) => {
    const images = validateImageAttachments(attachments);
    if (!images.ok) return false;
    const forceNew = typeof sessionId !== "string" || sessionId !== chat.currentSession?.id;
    if (forceNew && !(await mayEndTurn(textOf(prompt)))) return false;
    return started(
      runner.startChatTurn({
        prompt: textOf(prompt),
        imageDataUrls: images.dataUrls,
        forceNew,
        speculationSurface: "chat",
      }),
    ).ok;
  });

  pages.handle("followUpSession", async (_, request) => {
    const { id, prompt: given, attachments } = isRecord(request) ? request : { id: "", prompt: "" };
    const images = validateImageAttachments(attachments);
    const prompt = textOf(given).trim();
    if (
      !images.ok ||
      !prompt ||
      typeof id !== "string" ||
      chat.currentSession?.busy ||
      events.workingIds().has(id)
    ) {
      return false;
    }
    if (id !== chat.currentSession?.id) {
      const session = chat.known(id) ?? (await resumedSession(id));
      // Reading takes a moment, in which another chat may have begun to work.
      if (!session || chat.currentSession?.busy || events.workingIds().has(id)) return false;
      chat.currentSession = session;
    }
    return started(runner.startChatTurn({ prompt, imageDataUrls: images.dataUrls })).ok;
  });

  /** A stored session as the current chat, with what was said in it. */
  async function resumedSession(id: string): Promise<ChatSession | null> {
    const context = services.baseContext();
    const settings = services.settings();
    try {
      // Its next turn tells the model what it would tell it in a new chat.
      const rebuilt = rebuildConversation(await store.read(id), "");
      if (!rebuilt) return null;
      return createChatSession({
        id,
        context,
        messages: rebuilt.messages,
        origin: rebuilt.hook && hookOrigin({ ...rebuilt.hook, attended: true }),
        autoApproveReads: settings.autoApproveReads,
        allowlist: [...settings.allowlist],
      });
    } catch {
      return null;
    }
  }

  pages.handle("startBackground", async (_, given, prefillKey, attachments, sessionId) => {
    const images = validateImageAttachments(attachments);
    if (!images.ok) return images;
    const prompt = textOf(given);
    const drafted = claimTriggerDraft(triggerDraftStore, prompt, prefillKey);
    if (!drafted.ok) return drafted;
    // The composer shows this folder, and its task has nobody to ask for one.
    const { path, source } = workingDirectoryView(options, prompt, sessionId);
    const task = {
      sessionApproval: chat.choices.of(askedChat(chat, sessionId)).approval,
      ...(path && source === "chosen" && { cwdOverride: path }),
      ...(path && source === "remembered" && { earlierFolder: path }),
      ...drafted.request,
      imageDataUrls: images.dataUrls,
    };
    const id = await (drafted.isFromTrigger ? tasks.startAsking(task) : tasks.start(task));
    return id !== null || !prompt.trim()
      ? ({ ok: true } as const)
      : ({ ok: false, error: notStartedText } as const);
  });

  pages.handle("stop", () => {
    runner.stopCurrentTurn();
    return true as const;
  });
  pages.handle("stopJob", (_, id) => {
    stopJob(id);
    return true as const;
  });

  pages.handle("approve", (_, { id, always }) =>
    approvals.resolveApproval(id, { verdict: "run", always: always === true }),
  );
  pages.handle("deny", (_, { id }) => approvals.resolveApproval(id, { verdict: "deny", source: "human" }));
  pages.handle("report", (_, { id, aspect }) =>
    approvals.resolveApproval(id, { verdict: "report", aspect: reportAspectId(aspect) }),
  );
  pages.handle("pendingApprovals", () => ({
    sessionId: chat.currentSession?.id ?? null,
    busy: chat.currentSession?.busy === true,
    approvals: approvals.list(),
  }));
}

/** What is asked of a capture; one that was made for a tool names it. */
function overlayTurnRequest(prompt: string, capture: CaptureRecord | null): ChatTurnRequest {
  const intent = capture?.intent;
  if (!intent) return { prompt, capture };
  if (intent.kind === "tool") {
    return { prompt: toolShortcutPrompt(intent.tool, prompt), capture, forceNew: true };
  }
  return { ...investigateRequest(prompt), capture };
}

/** The page only hears whether the turn began; the rest comes as events. */
function started(start: ReturnType<ChatTurnRunner["startChatTurn"]>) {
  return start.ok ? ({ ok: true } as const) : start;
}
