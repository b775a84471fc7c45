/*
 * Puts a text on the user's clipboard and reports how many characters went there and how many they
 * displaced. A call passes the checks for cancellation, a clipboard, an empty text and too long a
 * text before the clipboard is touched. Then the old content is measured and the new text written,
 * in that order. Amounts are in code points throughout, so the limit, the summary and the result
 * agree.
 */
import { errorText } from "../../../common/records.ts";
import { clipText, countOf } from "../../../common/text/text.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "../files/toolResults.ts";

const name = "copy_text";
/** In code points. */
const maxCharacters = 256 * 1024;

export function createCopyTextTool(): ToolDefinition<{ characters: number; displaced: number }> {
  return {
    name,
    effect: "write",
    description:
      "Put text on the user's clipboard, ready to paste. Use this to finish an extraction — text read off an image or the screen, a table turned into CSV, a drafted reply — when the destination is an app Mivo cannot reach. Use write_file instead when the result belongs in a file. Replaces whatever was on the clipboard, so it always asks.",
    parameters: {
      type: "object",
      properties: {
        text: { type: "string", description: "The exact text to place on the clipboard." },
      },
      required: ["text"],
    },
    tier: "prompt",
    stop: "cancel",
    requires: { capabilities: ["clipboard"] },
    surface: "desktop",
    effects: ["worktree"],
    cost: "cheap",
    category: "Other",
    // The arguments are unchecked here, so a `text` that is no string is previewed as an empty
    // one.
    summarize: ({ text }) => `copy to the clipboard: ${previewOf(textFrom(text))}`,
    async run(args, context) {
      const cancelled = cancelledResult(name, context);
      if (cancelled) return cancelled;
      const { clipboard } = context;
      if (!clipboard) return failedResult(name, "no clipboard is available in this session");
      const text = textFrom(args.text);
      if (!text) return failedResult(name, "nothing to copy — `text` was empty");
      const characters = codePointsIn(text);
      if (characters > maxCharacters) {
        return failedResult(
          name,
          `${characters} characters is too much for the clipboard (limit ${maxCharacters}). Write it to a file instead.`,
        );
      }
      // Stays 0 when the old content can't be read, and the message then says nothing of a
      // replacement.
      let displaced = 0;
      try {
        displaced = codePointsIn(await clipboard.readText());
      } catch {
        // What was there can't be told, which is no reason not to copy.
      }
      // The old content must have been read by now, since this write replaces it.
      try {
        await clipboard.writeText(text);
      } catch (error) {
        return failedResult(name, `could not write the clipboard: ${clipText(errorText(error), 200)}`);
      }
      const replaced = displaced > 0 ? `, replacing ${displaced} that were there` : "";
      return succeededResult(
        name,
        `Copied ${countOf(characters, "character")} to the clipboard${replaced}.`,
        { characters, displaced },
      );
    },
    render(result) {
      const unfinished = renderUnfinished(result, "copy to the clipboard", "the clipboard");
      if (unfinished) return unfinished;
      // An absent `displaced` and one of 0 both leave out the replacement.
      const { characters = 0, displaced } = result;
      return `[copied ${countOf(characters, "character")} to the clipboard${displaced ? `, replacing ${displaced}` : ""}]`;
    },
  };
}

const textFrom = (value: unknown) => (typeof value === "string" ? value : "");

function previewOf(text: string): string {
  // The pair `\r\n` comes first in the pattern, so that it counts as one break. An empty text has
  // no lines, though `split` would give one.
  const lines = text === "" ? [] : text.split(/\r\n|\r|\n/);
  const start = clipText(lines[0], 60).trim();
  const size = `${countOf(codePointsIn(text), "character")}, ${countOf(lines.length, "line")}`;
  return start ? `${size} starting "${start}"` : size;
}

/** Without a list of them all, which a long text would make very large. */
function codePointsIn(text: string): number {
  // A surrogate pair has two units in `length`, so one is taken off for each pair: "😀" gives 2 - 1
  // = 1. A lone surrogate still counts as one.
  return text.length - (text.match(/[\ud800-\udbff][\udc00-\udfff]/g)?.length ?? 0);
}
