/** Prompts that pages send, and the user's word on tool calls. */

import { isRecord, textOf } from "../../../common/records.ts";
import { validateImageAttachments } from "../../../common/sessions/imageAttachments.ts";
import { reportAspectId } from "../../../common/tools/reportAspects.ts";
import { rebuildConversation } from "../../core/sessions/conversation.ts";
import type { SessionStore } from "../../core/sessions/sessionStore.ts";
import type { ApprovalDeciderService } from "../../turn/approval/approvalDecider.ts";
import type { PendingApprovals } from "../../turn/approval/pendingApprovals.ts";
import { runBackgroundTask } from "../../turn/runners/backgroundTaskRunner.ts";
import { type ChatSession, type ChatState, createChatSession } from "../../turn/runners/chatSession.ts";
import type { ChatTurnRunner } from "../../turn/runners/chatTurnRunner.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { JobsArea } from "../jobs/startJobs.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";
import { workingDirectoryView } from "./chatChoiceHandlers.ts";
import type { SessionEvents } from "./sessionEvents.ts";

export interface TurnHandlersOptions {
  services: TurnServices;
  store: SessionStore;
  events: SessionEvents;
  chat: ChatState;
  runner: ChatTurnRunner;
  approvals: PendingApprovals;
  decider: ApprovalDeciderService;
  jobs: JobsArea;
  /** The user took a place that was offered. */
  placeChosen(destination: unknown): void;
}

const notStartedText = "This task couldn't be started: its session can't be stored.";

export function registerTurnHandlers(pages: PageHandlers, options: TurnHandlersOptions): void {
  const { services, store, events, chat, runner, approvals, decider, jobs } = options;
  const { tasks } = jobs;

  pages.handle("startChat", (_, prompt, destination, _prefillKey, attachments) => {
    const images = validateImageAttachments(attachments);
    if (!images.ok) return images;
    const place = isRecord(destination) ? destination.locator : destination;
    options.placeChosen(destination);
    return started(
      runner.startChatTurn({
        prompt: textOf(prompt),
        imageDataUrls: images.dataUrls,
        forceNew: true,
        destination: textOf(place),
        speculationSurface: "chat",
      }),
    );
  });

  pages.handle("followUp", (_, prompt, sessionId, attachments) => {
    const images = validateImageAttachments(attachments);
    if (!images.ok) return false;
    const forceNew = typeof sessionId !== "string" || sessionId !== chat.current?.id;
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
      chat.current?.busy ||
      events.workingIds().has(id)
    ) {
      return false;
    }
    if (id !== chat.current?.id) {
      const session = await resumedSession(id);
      // Reading takes a moment, in which another chat may have begun to work.
      if (!session || chat.current?.busy || events.workingIds().has(id)) return false;
      chat.current = session;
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
        origin: rebuilt.hook && { surface: "hook", attended: true, ...rebuilt.hook },
        autoApproveReads: settings.autoApproveReads,
        allowlist: [...settings.allowlist],
      });
    } catch {
      return null;
    }
  }

  pages.handle("startBackground", async (_, given, _prefillKey, attachments, sessionId) => {
    const images = validateImageAttachments(attachments);
    if (!images.ok) return images;
    const prompt = textOf(given);
    // The composer shows this folder, and its task has nobody to ask for one.
    const { path, source } = workingDirectoryView(options, prompt, sessionId);
    const isStarted = await new Promise((resolve) => {
      const task = {
        prompt,
        ...(path && source === "chosen" && { cwdOverride: path }),
        ...(path && source === "remembered" && { earlierFolder: path }),
        imageDataUrls: images.dataUrls,
        onSession: () => resolve(true),
      };
      void runBackgroundTask({ services, decider, jobs: tasks, running: tasks.running }, task).then((id) =>
        resolve(id !== null || !prompt.trim()),
      );
    });
    return isStarted ? ({ ok: true } as const) : ({ ok: false, error: notStartedText } as const);
  });

  pages.handle("stop", () => {
    runner.stopCurrentTurn();
    return true as const;
  });
  pages.handle("stopJob", (_, id) => {
    if (id === chat.current?.id && chat.current?.busy) runner.stopCurrentTurn();
    else if (jobs.stop(id)) approvals.denySession(id);
    return true as const;
  });

  pages.handle("approve", (_, { id, always }) =>
    approvals.resolve(id, { verdict: "run", always: always === true }),
  );
  pages.handle("deny", (_, { id }) => approvals.resolve(id, { verdict: "deny", source: "human" }));
  pages.handle("report", (_, { id, aspect }) =>
    approvals.resolve(id, { verdict: "report", aspect: reportAspectId(aspect) }),
  );
  pages.handle("pendingApprovals", () => ({
    sessionId: chat.current?.id ?? null,
    busy: chat.current?.busy === true,
    approvals: approvals.list(),
  }));
}

/** The page only hears whether the turn began; the rest comes as events. */
function started(start: ReturnType<ChatTurnRunner["startChatTurn"]>) {
  return start.ok ? ({ ok: true } as const) : start;
}
