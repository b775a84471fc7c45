import { clipText } from "../../../common/text/text.ts";
import { frameClipboard } from "../../automation/triggers/triggerExpansion.ts";
import type { DesktopShell } from "../../platform/desktopShell.ts";

/** The text that the user copied last, for the model; empty unless they agree, since it may be a password. */
export async function agreedCopiedText(
  { dialogs }: Pick<DesktopShell, "dialogs">,
  text: string,
): Promise<string> {
  const answer = await dialogs.message({
    type: "question",
    message: "Send the text you copied, too?",
    detail: clipText(text.trim(), 300),
    buttons: ["Leave it out", "Send it"],
    defaultButton: 0,
    cancelButton: 0,
  });
  return answer === 1 ? frameClipboard(text) : "";
}
