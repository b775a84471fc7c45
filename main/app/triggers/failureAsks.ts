/** Begins a chat about something that fails, with what can be seen of it. */
import { trimmed } from "../../../common/records.ts";
import {
  type BuiltInRequest,
  connectorErrorRequest,
  investigateRequest,
} from "../../automation/triggers/builtInRequests.ts";
import type { Sender } from "../../platform/desktopShell.ts";
import type { DesktopSight } from "../captures/desktopSight.ts";
import { investigationContext } from "../captures/investigationContext.ts";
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

/**
 * Both handlers end in `ask`, which treats a page of this program and any other sender
 * differently: the first gets the window in the usual way and the copied text, the second a quiet
 * start.
 */
export function registerFailureAsks(
  { shell, pages, windows }: Program,
  { settings, chats, sight, chatWindow: { showChatWindow } }: FailureAsksOptions,
): void {
  async function ask(sender: Sender, request: BuiltInRequest) {
    // Gathered before the chat window is shown, so the context is that of the desktop at the time
    // of asking.
    const { context, copiedText } = await investigationContext(sight, settings.store.load());
    // What fails has to do with the work that goes on.
    const current = chats.currentSession();
    // The folder is taken over only from a chat that is busy. Otherwise this is null or undefined,
    // and the spread below leaves `cwdOverride` out.
    const cwdOverride = current?.busy ? current.workingDirectory?.path : null;
    const isPage = shell.windows.ofSender(sender) !== null;
    // A draft that waits is given up only for a page's request; one from elsewhere leaves it
    // alone.
    if (isPage) cancelTriggerDraft(chats.triggerDraftStore);
    showChatWindow({ quiet: !isPage });
    // Looked up after the call that should show it, so that no chat starts without its window.
    if (!windows.get("chat")) return { ok: false, error: "chat-unavailable" } as const;
    const asked = { ...request, sessionContext: context, ...(cwdOverride && { cwdOverride }) };
    if (isPage) chats.startWithCopied(asked, copiedText);
    // Another program that asks gets nothing of what the user copied.
    else chats.startQuietly(asked);
    return { ok: true } as const;
  }

  pages.handle("startInvestigation", (sender, incident) =>
    ask(sender, investigateRequest(trimmed(incident))),
  );
  // An id that is blank after trimming is refused here, before any context is read or window
  // shown. The incident above has no such check.
  pages.handle("askAboutConnectorError", (sender, id) =>
    trimmed(id)
      ? ask(sender, connectorErrorRequest(trimmed(id)))
      : ({ ok: false, error: "invalid-connector" } as const),
  );
}
