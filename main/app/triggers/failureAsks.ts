/** Begins a chat about something that fails, with what can be seen of it. */
import { trimmed } from "../../../common/records.ts";
import {
  connectorErrorPrompt,
  connectorErrorTrigger,
  investigatePrompt,
  investigationTrigger,
} from "../../automation/triggers/builtInRequests.ts";
import type { DesktopSight } from "../captures/desktopSight.ts";
import { incidentContext } from "../captures/incidentContext.ts";
import type { ChatsArea } from "../chats/startChats.ts";
import { cancelTriggerDraft } from "../chats/triggerDrafts.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { ChatWindow } from "../windows/chatWindow.ts";

export interface FailureAsksOptions {
  settings: SettingsArea;
  chats: ChatsArea;
  sight: DesktopSight;
  chatWindow: ChatWindow;
}

export function registerFailureAsks(
  { pages, windows }: Program,
  { settings, chats, sight, chatWindow }: FailureAsksOptions,
): void {
  async function ask(prompt: string, trigger: typeof investigationTrigger) {
    const { context, contextExtra } = await incidentContext(sight, settings.store.load());
    // What fails has to do with the work that goes on.
    const current = chats.current();
    const cwdOverride = current?.busy ? current.workingDirectory?.path : null;
    cancelTriggerDraft(chats.drafts);
    chatWindow.show();
    if (!windows.get("chat")) return { ok: false, error: "chat-unavailable" } as const;
    chats.startIn("chat", {
      prompt,
      forceNew: true,
      sessionContext: context,
      contextExtra,
      sessionMeta: { trigger },
      ...(cwdOverride && { cwdOverride }),
    });
    return { ok: true } as const;
  }

  pages.handle("startInvestigation", (_, incident) =>
    ask(investigatePrompt(trimmed(incident)), investigationTrigger),
  );
  pages.handle("askAboutConnectorError", (_, id) =>
    trimmed(id)
      ? ask(connectorErrorPrompt(trimmed(id)), connectorErrorTrigger)
      : ({ ok: false, error: "invalid-connector" } as const),
  );
}
