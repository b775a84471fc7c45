/** The menu that a "/" or "$" opens in the composer's text. */
import { toolMention } from "../../../../common/tools/toolMention.ts";
import type { Trigger } from "../../../../common/triggers/trigger.ts";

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

/** What the menu offers: a trigger is pulled, a tool is named in the text. */
export type ToolMenuItem =
  { kind: "trigger"; trigger: Pick<Trigger, "id" | "name" | "icon"> } | { kind: "tool"; tool: ComposerTool };

const maxEntries = 8;
/** How many places are kept for tools when there are many triggers. */
const placesForTools = 4;

/** The menu for the text before the caret; null when none is open there. */
export function toolMenuAt(text: string, caret: number): ToolMenuState | null {
  const match = /(?:^|\s)([/$])([\w-]*)$/.exec(text.slice(Math.max(0, caret - 200), caret));
  if (!match) return null;
  const [, sigil, query = ""] = match;
  return { sigil: sigil as ToolMenuState["sigil"], query, start: caret - 1 - query.length };
}

export function toolMenuItems(
  { tools, triggers }: { tools: readonly ComposerTool[]; triggers: readonly Trigger[] },
  { query, sigil }: ToolMenuState,
): ToolMenuItem[] {
  const wanted = query.toLowerCase();
  // The word itself, as far as it is typed, asks for all of them.
  const name = "trigger".startsWith(wanted) || wanted.startsWith("trigger") ? "" : wanted;
  const foundTriggers =
    sigil === "/" ? triggers.filter((trigger) => trigger.name.toLowerCase().includes(name)) : [];
  const isNamed = (tool: ComposerTool) => tool.name.toLowerCase().includes(wanted);
  // Short words stand in many descriptions, and there is little room.
  const foundTools = [
    ...tools.filter(isNamed),
    ...tools.filter((tool) => !isNamed(tool) && tool.description.toLowerCase().includes(wanted)),
  ];
  const kept = foundTriggers.length > 0 ? Math.min(foundTools.length, placesForTools) : 0;
  return [
    ...foundTriggers.slice(0, maxEntries - kept).map((trigger) => ({ kind: "trigger" as const, trigger })),
    ...foundTools.map((tool) => ({ kind: "tool" as const, tool })),
  ].slice(0, maxEntries);
}

/** The entry that was probably meant by what is typed: its name begins with that. -1 for none, as in "costs $5". */
export function meantEntry(entries: readonly ToolMenuItem[], { query }: ToolMenuState): number {
  if (!query) return -1;
  return entries.findIndex((entry) => {
    const { name } = entry.kind === "tool" ? entry.tool : entry.trigger;
    return name.toLowerCase().startsWith(query.toLowerCase());
  });
}

/**
 * Puts the tool's mention, or nothing, in the place of what was typed for it. The browser takes it for typed text, so
 * that it can be undone.
 */
export function pickToolMenuItem(
  box: HTMLTextAreaElement,
  { start }: ToolMenuState,
  entry: ToolMenuItem,
): void {
  box.focus();
  box.setSelectionRange(start, box.selectionStart);
  if (entry.kind === "tool") document.execCommand("insertText", false, `${toolMention(entry.tool.name)} `);
  else document.execCommand("delete");
}
