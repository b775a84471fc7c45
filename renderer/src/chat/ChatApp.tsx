/** The chat window: past chats on the left, the conversation and the composer beside them. */
import { useEffect, useMemo, useRef } from "react";
import { escapeConsumed } from "../../shared/controls/popUps.ts";
import { createQuestions, QuestionDialog } from "../../shared/controls/Question.tsx";
import { NarrowPage } from "../../shared/shell/narrowPage.ts";
import { keyboardLayoutMap, matchInWindowShortcut } from "../../shared/shortcuts/keyPresses.ts";
import { PageApiProvider, pageApi } from "../../shared/state/pageApi.ts";
import { useStore } from "../../shared/state/store.ts";
import styles from "./ChatApp.module.css";
import { FeedbackArea } from "./feedback/FeedbackDialog.tsx";
import { MainPane } from "./MainPane.tsx";
import { AgentQuestionDialog } from "./questions/AgentQuestionDialog.tsx";
import { SettingsOverlay } from "./settings/SettingsOverlay.tsx";
import { Sidebar } from "./sidebar/Sidebar.tsx";
import { createChatRoot } from "./state/chatRoot.ts";
import { type ToolPages, ToolPagesProvider } from "./transcript/rowParts/toolPages.ts";
import { TriggerEditor } from "./triggers/TriggerEditor.tsx";

export function ChatApp() {
  const composerRef = useRef<HTMLTextAreaElement>(null);
  // Made once for the life of the window. The root below depends on it, so a new object here would
  // build a second root and run both effects again.
  const questions = useMemo(createQuestions, []);
  const root = useMemo(
    () =>
      createChatRoot({
        api: pageApi(),
        storage: localStorage,
        ask: questions.ask,
        // The window's content is inert while the settings are open and can't take the focus then;
        // the second try comes after the current work is done.
        focusComposer() {
          composerRef.current?.focus();
          // What covers the composer keeps the keyboard until the page is drawn anew.
          setTimeout(() => composerRef.current?.focus());
        },
        // Before the composer is mounted its ref is null, and so may be the active element:
        // without the null check the two would count as equal.
        isComposerFocused: () =>
          !document.hidden &&
          document.activeElement !== null &&
          document.activeElement === composerRef.current,
        narrow: new NarrowPage(560),
      }),
    [questions],
  );
  // Drafts are saved on pagehide because React runs no cleanup when the page itself goes away. The
  // cleanup undoes both steps, so a new root doesn't leave the old one running.
  useEffect(() => {
    composerRef.current?.focus();
    addEventListener("pagehide", root.saveDrafts);
    const end = root.start();
    return () => {
      removeEventListener("pagehide", root.saveDrafts);
      end();
    };
  }, [root]);
  useEffect(() => {
    const layout = keyboardLayoutMap();
    const onKey = (event: KeyboardEvent) => {
      // Keys pressed while an input method composes a character belong to it: Escape there drops
      // the composition and must not stop a task.
      if (event.isComposing) return;
      // The layout is asked for at each key press, so a map that arrives late or changes is used
      // without a new listener.
      const shortcut = matchInWindowShortcut(event, root.api.platform, layout.current());
      if (shortcut) event.preventDefault();
      if (shortcut === "open-settings") root.openSettingsAt();
      if (shortcut === "toggle-trigger-bar") root.toggleTriggerBar();
      if (shortcut === "send-feedback") root.openFeedback();
      // A pop-up that has already used this Escape keeps it for itself. Otherwise one press does
      // one thing: it closes the settings if they are open, and stops the running work only if
      // they are not.
      if (event.key !== "Escape" || escapeConsumed(event)) return;
      // Read from the store at the time of the press. A value taken from the render would have to
      // be among the effect's dependencies.
      if (root.store.get().settingsOpening) root.closeSettings();
      else root.stop();
    };
    document.addEventListener("keydown", onKey);
    return () => {
      layout.end();
      document.removeEventListener("keydown", onKey);
    };
  }, [root]);
  const { isCollapsed, settingsOpening, editedTrigger, tools } = useStore(root.store, (state) => ({
    isCollapsed: state.sidebarCollapsed,
    settingsOpening: state.settingsOpening,
    editedTrigger: state.triggerEditorDraft,
    tools: state.tools,
  }));
  // Gives a tool's name a way to its settings page, or undefined if the tool is not in the list,
  // so that a caller can tell whether there is something to open. The memo keeps the function the
  // same until the tools change, which spares the provider's readers a redraw.
  const toolPages = useMemo<ToolPages>(() => {
    const names = new Set(tools.map(({ name }) => name));
    return (name) => (names.has(name) ? () => root.openSettingsAt("tools:installed", name) : undefined);
  }, [root, tools]);
  // The dialogs stand outside the inert part, so they can still be used while the settings cover
  // the window. An agent's question waits until the settings are closed.
  return (
    <PageApiProvider value={root.api}>
      <div className={styles.window} inert={settingsOpening !== null}>
        {!isCollapsed && <Sidebar root={root} />}
        {!isCollapsed && (
          <div className={styles.shade} aria-hidden="true" onClick={() => root.setSidebarCollapsed(true)} />
        )}
        <ToolPagesProvider value={toolPages}>
          <MainPane root={root} composerRef={composerRef} />
        </ToolPagesProvider>
      </div>
      {!settingsOpening && <AgentQuestionDialog questions={root.agentQuestions} />}
      {settingsOpening && <SettingsOverlay root={root} opening={settingsOpening} ask={questions.ask} />}
      <QuestionDialog questions={questions} />
      <FeedbackArea feedback={root.feedback} />
      {editedTrigger && <TriggerEditor trigger={editedTrigger} onClose={root.closeTriggerEditor} />}
    </PageApiProvider>
  );
}
