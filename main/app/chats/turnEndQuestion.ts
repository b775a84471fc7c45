/*
 * Decides whether a prompt may start a new chat while another is at work, and asks the user in a
 * dialog if that would stop it. The cheap checks come first, and the dialog opens only when a
 * running turn is really at stake.
 */
import { isTextPart } from "../../../common/sessions/chatMessage.ts";
import type { HistoryRow } from "../../../common/sessions/sessionRecords.ts";
import { clipText } from "../../../common/text/text.ts";
import type { DesktopShell } from "../../platform/desktopShell.ts";
import type { ChatSession, ChatState } from "../../turn/runners/chatSession.ts";
import type { FeedbackRouting } from "../../turn/runners/chatTurnPreparation.ts";

export interface TurnEndQuestionOptions {
  shell: Pick<DesktopShell, "dialogs" | "windows">;
  chat: ChatState;
  sessionListRows(): HistoryRow[];
  feedback: FeedbackRouting;
}

const maxTitleCharacters = 80;

/** Whether the user lets a new chat begin, which ends the turn that works. Asked only when there is one. */
export function createTurnEndQuestion({ shell, chat, sessionListRows, feedback }: TurnEndQuestionOptions) {
  // Shared by all calls of the returned function, so one dialog is open at a time.
  let isAsking = false;
  return async function mayEndTurn(prompt: string): Promise<boolean> {
    const { currentSession } = chat;
    if (!currentSession?.busy || currentSession.stopped) return true;
    // That begins no chat.
    if (feedback.route(prompt).route === "form") return true;
    // A second prompt is refused at once and doesn't wait for the open question.
    if (isAsking) return false;
    isAsking = true;
    try {
      const row = sessionListRows().find(({ id }) => id === currentSession.id);
      // An empty title also falls back to the first prompt.
      const title = clipText(row?.title || promptOf(currentSession), maxTitleCharacters);
      const answer = await shell.dialogs.message(
        {
          type: "question",
          message: `Mivo is still working on “${title}”. Stop it and start this instead?`,
          buttons: ["Stop it", "Cancel"],
          // Whoever presses Enter twice stops nothing.
          defaultButton: 1,
          cancelButton: 1,
        },
        shell.windows.focusedWindow() ?? undefined,
      );
      // The answer is the index of the button, so 0 is "Stop it".
      return answer === 0;
    } finally {
      // Also runs when the dialog fails; otherwise every later question would be refused unasked.
      isAsking = false;
    }
  };
}

/** A chat that isn't stored has no title. */
function promptOf({ messages }: ChatSession): string {
  // Without a user message this gives an empty text.
  const content = messages.find(({ role }) => role === "user")?.content ?? "";
  return typeof content === "string" ? content : (content.find(isTextPart)?.text ?? "");
}
