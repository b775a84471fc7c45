/** The user's triggers, and what a pulled one has put into the composer. */
import type { PrefillMessage } from "../../../../common/pages/pageRecords.ts";
import type { Trigger } from "../../../../common/triggers/trigger.ts";
import { continuedSession, draftOf, newChatText } from "./chatState.ts";
import type { Drafts } from "./drafts.ts";
import type { Navigation } from "./navigation.ts";
import type { RootContext } from "./rootContext.ts";

export interface TriggerActions {
  pullTrigger(id: string): void;
  /** Opens the editor; what has no id yet becomes a new trigger. */
  editTrigger(trigger: Partial<Trigger>): void;
  closeTriggerEditor(): void;
  /** Offers a chat's first message as a trigger. */
  saveAsTrigger(sessionId: string): Promise<void>;
  toggleTriggerBar(): void;
  followTriggers(): () => void;
}

export interface TriggerActionsOptions {
  startNewChat: Navigation["startNewChat"];
  drafts: Pick<Drafts, "changeDraft" | "endPrefill">;
}

export function createTriggerActions(
  context: RootContext,
  { startNewChat, drafts }: TriggerActionsOptions,
): TriggerActions {
  const { api, store } = context;
  /** Drafts that came or went: an answer from before is out of date. */
  let prefillGeneration = 0;
  /** As it came. What the user has made of it is theirs. */
  let preparedText = "";

  function applyComposerPrefill({ text, prefillKey, inputRange }: PrefillMessage): void {
    if (!prefillKey) return;
    // Without a range, the user has filled it in already, in the small window.
    const isFilledIn = inputRange === null;
    if (prefillKey === store.get().activePrefillKey) {
      // A window that has just opened may have asked for the text before it was told that.
      const isUntouched = draftOf(store.get(), prefillKey).text === preparedText;
      if (isFilledIn && isUntouched) drafts.changeDraft({ text }, prefillKey);
      // The page was loaded anew, and only knows what stands in the composer.
      if (!isFilledIn) preparedText = text;
      return;
    }
    prefillGeneration++;
    void startNewChat();
    preparedText = isFilledIn ? "" : text;
    drafts.changeDraft({ text }, prefillKey);
    store.set({
      activePrefillKey: prefillKey,
      triggerInputRange: inputRange ?? { start: text.length, end: text.length },
      emptyText: "Trigger ready — add anything else, then press ⏎.",
    });
  }

  context.dropTriggerOpener = ({ onlyUntouched = false } = {}) => {
    const { activePrefillKey } = store.get();
    // While another chat is shown, the draft waits for the next new one.
    if (!activePrefillKey || continuedSession(store.get()) !== null) return;
    if (onlyUntouched && isChanged(activePrefillKey)) return;
    void api.clearTriggerOpener(activePrefillKey).catch(() => {});
    forget(activePrefillKey);
  };

  function isChanged(key: string): boolean {
    const { text, images } = draftOf(store.get(), key);
    return text !== preparedText || images.length > 0;
  }

  function forget(key: string, { keepsText = isChanged(key) } = {}): void {
    store.set({ activePrefillKey: null });
    drafts.endPrefill(key, { keepsText });
    if (continuedSession(store.get()) === null) store.set({ emptyText: newChatText });
  }

  return {
    pullTrigger: (id) => void api.pullTrigger(id).catch(() => {}),
    editTrigger: (triggerEditorDraft) => store.set({ triggerEditorDraft }),
    closeTriggerEditor: () => store.set({ triggerEditorDraft: null }),
    async saveAsTrigger(sessionId) {
      const answer = await api.triggerFromSession(sessionId).catch(() => null);
      if (answer?.ok) store.set({ triggerEditorDraft: answer.draft as Partial<Trigger> });
    },
    toggleTriggerBar() {
      const isHidden = store.get().settings?.triggerBarHidden === true;
      void api.setTriggerBarHidden(!isHidden).catch(() => {});
    },
    followTriggers() {
      const ends = [
        api.onTriggersChanged(({ triggers }) => store.set({ triggers })),
        api.onComposerPrefill(applyComposerPrefill),
        api.onTriggerDraftResolved(({ token, status }) => {
          prefillGeneration++;
          if (token !== store.get().activePrefillKey) return;
          // A draft that was sent has left the composer; one that has expired is a text like any other.
          forget(token, { keepsText: status === "claimed" || status === "expired" });
        }),
      ];
      api.listTriggers().then(
        (answer) => store.set({ triggers: answer?.triggers ?? [] }),
        () => {},
      );
      const before = prefillGeneration;
      const { activePrefillKey: stored } = store.get();
      const restore = (prefill: PrefillMessage | null) => {
        if (before !== prefillGeneration) return;
        // Prepared before the window closed, and void since.
        if (stored && stored !== prefill?.prefillKey) forget(stored, { keepsText: true });
        if (prefill) applyComposerPrefill(prefill);
      };
      api.triggerDraftBootstrap().then(restore, () => restore(null));
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
