/** The menu that a "/" or "$" opens in the composer's text. */
import { toolMention } from "../../../../common/tools/toolMention.ts";

export interface ToolMenuState {
  sigil: "/" | "$";
  query: string;
  /** Where the sigil stands in the text. */
  start: number;
}

export interface ComposerTool {
  name: string;
  description: string;
  disabled: boolean;
  /** False for one that could be added. */
  installed: boolean;
}

const mostEntries = 8;

/** The menu for the text before the caret; null when none is open there. */
export function toolMenuAt(text: string, caret: number): ToolMenuState | null {
  const match = /(?:^|\s)([/$])([\w-]*)$/.exec(text.slice(Math.max(0, caret - 200), caret));
  if (!match) return null;
  const [, sigil, query = ""] = match;
  return { sigil: sigil as ToolMenuState["sigil"], query, start: caret - 1 - query.length };
}

export function toolMenuEntries(tools: readonly ComposerTool[], { query }: ToolMenuState): ComposerTool[] {
  const wanted = query.toLowerCase();
  return tools
    .filter(
      ({ name, description }) =>
        name.toLowerCase().includes(wanted) || description.toLowerCase().includes(wanted),
    )
    .slice(0, mostEntries);
}

/** The text with the tool's mention in place of what was typed for it, and where the caret goes. */
export function pickTool(
  text: string,
  caret: number,
  { start }: ToolMenuState,
  name: string,
): { text: string; caret: number } {
  const mention = `${toolMention(name)} `;
  return { text: text.slice(0, start) + mention + text.slice(caret), caret: start + mention.length };
}
