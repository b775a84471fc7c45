/*
 * Lets the small window's page open, leave and close mini mode, keep the line being typed, and
 * read the state it starts from. A waiting trigger draft decides how leaving goes: it moves to the
 * chat window's composer, with the typed line in place of its text. The draft is only peeked at,
 * so it stays in the store; closing with a key is what cancels it here.
 */
import type { PrefillMessage } from "../../../common/pages/pageRecords.ts";
import { textOf } from "../../../common/records.ts";
import type { ChatsArea } from "../chats/startChats.ts";
import { cancelTriggerDraft, prefillOf } from "../chats/triggerDrafts.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { MiniWindow } from "../windows/miniWindow.ts";

/** What the small window's page asks, and the way there and back. */
export function registerMiniHandlers(
  { pages }: Program,
  { settings, chats, miniWindow }: { settings: SettingsArea; chats: ChatsArea; miniWindow: MiniWindow },
): void {
  const { triggerDraftStore, approvals } = chats;
  const waitingPrefill = (): PrefillMessage | null => {
    const draft = triggerDraftStore.peek();
    return draft && prefillOf(draft);
  };

  pages.handle("enterMini", () => {
    miniWindow.showMiniWindow();
    return true as const;
  });
  pages.handle("exitMini", () => {
    const prefill = waitingPrefill();
    // The user may have filled in some of it.
    const text = prefill && miniWindow.takeLine();
    // The range was counted in the draft's own text and may not fit what the user made of it, so
    // it is dropped.
    if (text) miniWindow.prefillComposer({ ...prefill, text, inputRange: null });
    else if (prefill) miniWindow.prefillComposer(prefill);
    else miniWindow.exitMiniMode();
    return true as const;
  });
  // Without a key a waiting draft stays, and just the window closes.
  pages.handle("closeMini", (_, key) => {
    if (key) cancelTriggerDraft(triggerDraftStore, key);
    miniWindow.closeMiniWindow();
    return true as const;
  });
  pages.handle("keepMiniLine", (_, text) => {
    miniWindow.keepLine(textOf(text));
    return true as const;
  });
  pages.handle("miniBootstrap", () => {
    // Without a draft the page still gets empty strings and a null range, so it needs no case of
    // its own.
    const { text = "", triggerId = "", prefillKey = "", inputRange = null } = waitingPrefill() ?? {};
    const { id = null, busy = false } = chats.currentSession() ?? {};
    return {
      configured: settings.model.client().configured,
      busy,
      state: busy ? ("running" as const) : ("idle" as const),
      sessionId: id,
      needsApproval: approvals.list().length > 0,
      prefill: text,
      prefillTriggerId: triggerId,
      prefillKey,
      inputRange,
    };
  });
}
