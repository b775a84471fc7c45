/** The system message of a conversation: who the model is, where it works and how. */

import { textOf } from "../../../common/records.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import { cleanText } from "../../../common/text/text.ts";
import {
  job,
  methodFor,
  methods,
  noToolsGuidance,
  placesHeading,
  plainOpening,
  planGuidance,
  requestToolGuidance,
  screenshotOpening,
  toolGuidanceFor,
  toolsHeading,
} from "./abilityTexts.ts";
import { customInstructionsBlock } from "./customInstructions.ts";
import { dateLine, refreshDateLine } from "./dateLine.ts";
import { type McpPromptTemplate, mcpPromptsBlock } from "./promptTemplates.ts";

const mostInstalledNamed = 6;

export interface PromptSwitches {
  hasTools?: boolean;
  /** Whether the turn has the tool with this name; default all. */
  hasTool?: (name: string) => boolean;
  /** The model can ask for tools that are missing. */
  canRequestTool?: boolean;
  hasScreenshot?: boolean;
  /** Names of installed programs. */
  installed?: readonly string[];
  /** The context lists places where the user works. */
  hasDestinations?: boolean;
  hasWorkingDirectory?: boolean;
  /** Where relative paths begin. */
  workingDirectory?: string;
  customInstructions?: string;
  mcpPrompts?: readonly McpPromptTemplate[];
  includePlanPrompt?: boolean;
  now?: number | Date;
}

export function buildSystemPrompt(context: DesktopContext = {}, switches: PromptSwitches = {}): string {
  const { hasTools = true, hasScreenshot = true, hasWorkingDirectory = true } = switches;
  const { hasDestinations = false, customInstructions = "", mcpPrompts = [] } = switches;
  const ability = hasTools ? "withTools" : "withoutTools";
  const paragraphs = [
    `${hasScreenshot ? screenshotOpening : plainOpening[ability]}\n${job[ability]}`,
    surroundings(context, switches),
    hasTools ? toolsParagraph(switches) : noToolsGuidance,
    mcpPromptsBlock(mcpPrompts),
    ...(hasTools ? methodParagraphs(switches, methodFor(hasWorkingDirectory, hasDestinations)) : []),
  ];
  const main = paragraphs.filter(Boolean).join("\n\n");
  const preferences = customInstructionsBlock(customInstructions);
  return preferences ? `${main}\n${preferences}` : main;
}

/**
 * What a later turn changes in a system message: the date, and what is said of tools and working folder when this turn
 * has them and the text was written for one without, or the reverse. Texts of others hold none of it and stay.
 */
export function refreshSystemText(
  text: string,
  { timeZone }: DesktopContext = {},
  switches: PromptSwitches = {},
): string {
  const dated = refreshDateLine(text, switches.now ?? Date.now(), textOf(timeZone));
  return refreshFolder(refreshAbilities(stripRoundNotice(dated), switches), switches);
}

const machinePrefix = "Machine: ";
const folderPrefix = "Working directory: ";
const folderLine = (folder: string) => (folder ? [`${folderPrefix}${cleanText(folder)}`] : []);

/** The user picks the folder in the window, often without a word of it in the message. */
function refreshFolder(text: string, { workingDirectory = "" }: PromptSwitches): string {
  const lines = text.split("\n");
  const machine = lines.findIndex((line) => line.startsWith(machinePrefix));
  if (machine < 0) return text;
  const isTold = lines[machine + 1]?.startsWith(folderPrefix);
  return lines.toSpliced(machine + 1, isTold ? 1 : 0, ...folderLine(workingDirectory)).join("\n");
}

const roundNotice = /^You have \d+ rounds of tool use for this message\./;

/** Takes the note of a past turn's rounds out of a system message. */
export function stripRoundNotice(text: string): string {
  return text
    .split("\n")
    .filter((line) => !roundNotice.test(line))
    .join("\n");
}

function surroundings(
  context: DesktopContext,
  { installed = [], workingDirectory = "", now = Date.now() }: PromptSwitches,
): string {
  const platform = textOf(context.platform) || process.platform;
  const arch = textOf(context.arch) || process.arch;
  const date = dateLine(now, textOf(context.timeZone));
  return [
    `${machinePrefix}${platform} (${arch}). Home: ${textOf(context.home)}.`,
    ...folderLine(workingDirectory),
    ...(installed.length > 0 ? [`Installed: ${installed.slice(0, mostInstalledNamed).join(", ")}.`] : []),
    ...(date ? [date, dateRule] : []),
    "Capture context, from the moment the hotkey was pressed:",
    `- Frontmost app: ${cleanText(context.frontApp, "unknown")}`,
    `- Frontmost window title: ${cleanText(context.windowTitle, "unknown")}`,
  ].join("\n");
}

const dateRule = `That is the machine's clock, read when this turn started. It OUTRANKS anything you remember. Use it for
"today", "yesterday", "last week" and every date calculation, and never answer the current date from
memory.`;

function toolsParagraph({ canRequestTool = false, hasTool = () => true }: PromptSwitches): string {
  return toolGuidanceFor(hasTool) + (canRequestTool ? requestToolGuidance : "");
}

function methodParagraphs({ includePlanPrompt = true }: PromptSwitches, method: string): string[] {
  return includePlanPrompt ? [planGuidance, method] : [method];
}

/** With the paragraph's end, whichever tools it names. */
const writtenToolsParagraph = new RegExp(`\n\n${toolsHeading}\n.*?\n\n`, "s");

function refreshAbilities(text: string, switches: PromptSwitches): string {
  const { hasTools = true, hasWorkingDirectory = true } = switches;
  const written = methods.find((method) => text.includes(method.text));
  if (written && hasTools) {
    // The list of places is part of the message, whatever memory knows by now.
    return text.replace(written.text, methodFor(hasWorkingDirectory, written.hasDestinations));
  }
  if (written) {
    return text
      .replace(writtenToolsParagraph, `\n\n${noToolsGuidance}\n\n`)
      .replace(`\n\n${written.text}`, "")
      .replace(`\n\n${planGuidance}`, "")
      .replace(plainOpening.withTools, plainOpening.withoutTools)
      .replace(job.withTools, job.withoutTools);
  }
  if (!hasTools || !text.includes(noToolsGuidance)) return text;
  const method = methodFor(hasWorkingDirectory, text.includes(placesHeading));
  return text
    .replace(noToolsGuidance, [toolsParagraph(switches), ...methodParagraphs(switches, method)].join("\n\n"))
    .replace(plainOpening.withoutTools, plainOpening.withTools)
    .replace(job.withoutTools, job.withTools);
}
