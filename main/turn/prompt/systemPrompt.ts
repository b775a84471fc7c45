/** The system message of a conversation: who the model is, where it works and how. */

import { textOf } from "../../../common/records.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import { cleanText, joinPromptParts } from "../../../common/text/text.ts";
import {
  jobText,
  methodText,
  noToolsText,
  plainOpening,
  planText,
  screenshotOpening,
} from "./abilityTexts.ts";
import { customInstructionsBlock } from "./customInstructions.ts";
import { dateLine } from "./dateLine.ts";
import { type McpPromptTemplate, mcpPromptsBlock } from "./promptTemplates.ts";
import { type HasTool, requestToolAdvice, toolAdvice } from "./toolAdvice.ts";

/**
 * Programs beyond the sixth are dropped without a note.
 */
const maxInstalledNamed = 6;

/** What the first turn of a conversation settles for all of it. */
export interface SettledSwitches {
  hasScreenshot?: boolean;
  /** Names of installed programs. */
  installed?: readonly string[];
  /** The context lists places where the user works. */
  hasDestinations?: boolean;
  customInstructions?: string;
  mcpPrompts?: readonly McpPromptTemplate[];
  /**
   * Not enough by itself: the plan text also needs the update_plan tool in the turn.
   */
  includePlanPrompt?: boolean;
}

/** What each turn brings anew: its time, its tools and its folder. */
export interface TurnSwitches {
  now?: number | Date;
  hasTools?: boolean;
  /** Default all. */
  hasTool?: HasTool;
  /** The model can ask for tools that are missing. */
  canRequestTool?: boolean;
  hasWorkingDirectory?: boolean;
  /** Where relative paths begin. */
  workingDirectory?: string;
}

/**
 * The two halves share no field, so laying a turn's switches over the settled ones replaces
 * nothing that the first turn fixed.
 */
export type PromptSwitches = SettledSwitches & TurnSwitches;

/**
 * For a later turn the result is compared with the message already sent, so equal input has to
 * give equal text. Anything that varies from call to call would make each turn replace the
 * message.
 */
export function buildSystemPrompt(context: DesktopContext = {}, switches: PromptSwitches = {}): string {
  const { hasTools = true, hasScreenshot = true, customInstructions = "", mcpPrompts = [] } = switches;
  const ability = hasTools ? "withTools" : "withoutTools";
  // Parts are set apart by a blank line and empty ones vanish, which is why the template block may
  // simply be empty when no server offers any.
  const main = joinPromptParts(
    `${hasScreenshot ? screenshotOpening : plainOpening[ability]}\n${jobText[ability]}`,
    surroundings(context, switches),
    hasTools ? toolsParagraph(switches) : noToolsText,
    mcpPromptsBlock(mcpPrompts),
    ...(hasTools ? methodParagraphs(context, switches) : []),
  );
  const preferences = customInstructionsBlock(customInstructions);
  return preferences ? `${main}\n${preferences}` : main;
}

function surroundings(
  context: DesktopContext,
  { installed = [], workingDirectory = "", now = Date.now() }: PromptSwitches,
): string {
  // A context without platform or architecture falls back to those of the running process.
  const platform = textOf(context.platform) || process.platform;
  const arch = textOf(context.arch) || process.arch;
  // Empty for an invalid time. The rule on the clock is then left out as well, since it speaks of
  // the line before it.
  const date = dateLine(now, textOf(context.timeZone));
  return [
    `Machine: ${platform} (${arch}). Home: ${textOf(context.home)}.`,
    ...(workingDirectory ? [`Working directory: ${cleanText(workingDirectory)}`] : []),
    ...(installed.length > 0 ? [`Installed: ${installed.slice(0, maxInstalledNamed).join(", ")}.`] : []),
    ...(date ? [date, dateRule] : []),
    "Capture context, from the moment the hotkey was pressed:",
    `- Frontmost app: ${cleanText(context.frontApp, "unknown")}`,
    `- Frontmost window title: ${cleanText(context.windowTitle, "unknown")}`,
  ].join("\n");
}

/**
 * Starts with "That" and so makes sense only directly below the date line.
 */
const dateRule = `That is the machine's clock, read when this turn started. It OUTRANKS anything you remember. Use it for
"today", "yesterday", "last week" and every date calculation, and never answer the current date from
memory.`;

/**
 * Reached only in a turn with tools. A turn without them gets a fixed text instead, even if it
 * could request some.
 */
function toolsParagraph({ canRequestTool = false, hasTool = () => true }: TurnSwitches): string {
  return canRequestTool ? `${toolAdvice(hasTool)}\n${requestToolAdvice}` : toolAdvice(hasTool);
}

/**
 * Returns a list so that plan and method become paragraphs of their own, with the plan first.
 */
function methodParagraphs(
  { windowTitle }: DesktopContext,
  {
    includePlanPrompt = true,
    hasTool = () => true,
    hasWorkingDirectory = true,
    hasDestinations = false,
    hasScreenshot = true,
  }: PromptSwitches,
): string[] {
  // Judged after cleaning, so a title that cleans to nothing counts as none and the method doesn't
  // send the model to look for a folder in it.
  const hasWindowTitle = cleanText(windowTitle) !== "";
  const method = methodText({ hasTool, hasWorkingDirectory, hasDestinations, hasScreenshot, hasWindowTitle });
  return includePlanPrompt && hasTool("update_plan") ? [planText, method] : [method];
}
