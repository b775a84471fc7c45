/** A tool call as it will run, in lines that hide nothing. */

import type { ApprovalRequest, ArgumentPreview } from "../../../../../common/pages/pageRecords.ts";
import { isRecord, textOf } from "../../../../../common/records.ts";
import { neutraliseLabel } from "../../../../../common/text/labels.ts";
import { countOf } from "../../../../../common/text/text.ts";

export interface CallLines {
  kind: "shell" | "operation";
  /** The command line, or what the call does. */
  text: string;
  directory: string;
  arguments: string[];
}

/** Takes a call's event or a request for approval. */
export function callDisplay(call: Readonly<Record<string, unknown>>): CallLines {
  const command = textOf(call.command).trim();
  const directory = neutraliseLabel(textOf(call.cwdLabel) || textOf(call.cwd));
  const lines = argumentLines(call.arguments);
  if (call.shell !== false && command) {
    return { kind: "shell", text: visibleCommand(command), directory, arguments: lines };
  }
  const text = [call.summary, command, call.tool].map((part) => neutraliseLabel(part)).find(Boolean) ?? "";
  return { kind: "operation", text, directory, arguments: lines };
}

/** Controls, characters without a shape or that turn the text around, and blanks that aren't the space they look like. */
const hiddenCharacters = /(?![ \n\t])[\p{C}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]/gu;
/** Enough of them would push the rest out of the box. */
const emptyLines = /(?<=^|\n)(?:[ \t]*\n){3,}/g;

/** What can't be seen is written out, so that the command that is read is the one that runs. */
function visibleCommand(command: string): string {
  return command
    .replace(hiddenCharacters, (character) => {
      const code = (character.codePointAt(0) ?? 0).toString(16).padStart(4, "0");
      return code.length > 4 ? `\\u{${code}}` : `\\u${code}`;
    })
    .replace(emptyLines, (lines) => `(${lines.split("\n").length - 1} empty lines)\n`);
}

/** Long arguments as they are. Where two differ in nothing but blanks, these can be seen. */
export function visibleTexts(texts: ApprovalRequest["texts"] = []): { name: string; text: string }[] {
  const words = texts.map(({ text }) => text.replace(/\s+/g, ""));
  return texts.map(({ name, text }, index) => {
    const hasTwin = words.indexOf(words[index] ?? "") !== words.lastIndexOf(words[index] ?? "");
    return { name, text: visibleCommand(hasTwin ? markedBlanks(text) : text) };
  });
}

/** An edit's diff, in which lines that change in nothing but blanks show them. */
export function visibleDiff(diff: string): string {
  const lines = diff.split("\n");
  const letters = (text: string) => text.replace(/\s+/g, "");
  const side = (mark: string) => {
    const texts = new Set(lines.filter((line) => line.startsWith(mark)).map((line) => line.slice(2)));
    return { texts, letters: new Set([...texts].map(letters)) };
  };
  const others = { "- ": side("+ "), "+ ": side("- ") };
  const shown = lines.map((line) => {
    const [mark, text] = [line.slice(0, 2), line.slice(2)];
    const other = mark === "- " || mark === "+ " ? others[mark] : null;
    const isRespaced = other?.letters.has(letters(text)) && !other.texts.has(text);
    return isRespaced ? mark + markedBlanks(text) : line;
  });
  return visibleCommand(shown.join("\n"));
}

function markedBlanks(text: string): string {
  return text.replaceAll(" ", "·").replaceAll("\t", "→\t").replaceAll("\n", "¶\n");
}

export function argumentLines(preview: unknown): string[] {
  if (!isRecord(preview)) return [];
  const { shown, omitted } = preview as Partial<ArgumentPreview>;
  const lines = (Array.isArray(shown) ? shown : []).map(
    ({ name, value }) => `${neutraliseLabel(name)}: ${neutraliseLabel(value)}`,
  );
  const more = typeof omitted === "number" ? omitted : 0;
  if (more > 0) lines.push(`(${countOf(more, "further argument")} not shown)`);
  return lines;
}
