/** What was done in a chat lately, in a few short lines without secrets. */
import { textOf } from "../../../common/records.ts";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { clipText } from "../../../common/text/text.ts";

export const maxTrailLines = 40;
const maxLineCharacters = 240;

export function trailText(value: unknown): string {
  // Secrets are taken out before the text is cut, because half a secret at the cut might no longer
  // be recognised as one.
  return clipText(redactSecrets(textOf(value)).clean, maxLineCharacters).trim();
}

/**
 * Events without a line don't count towards the limit: with a limit of 2, a prompt, a tool call,
 * an unknown event and an error give the call and the error. A limit of 0 or less means all
 * events.
 */
export function transcriptDigest(events: readonly StoredEvent[], limit = maxTrailLines): string[] {
  const lines: string[] = [];
  // From the end, so that a long chat isn't read for its last lines.
  for (let at = events.length - 1; at >= 0 && (limit <= 0 || lines.length < limit); at--) {
    const line = lineOf(events[at] as StoredEvent);
    if (line !== null) lines.push(line);
  }
  // The lines were gathered newest first, so they are turned back into the order of the chat.
  return lines.reverse();
}

function lineOf(event: StoredEvent): string | null {
  const { type, text, tool } = event;
  switch (type) {
    case "user_prompt":
      return `you: ${trailText(text)}`;
    case "assistant_done":
      return `mivo: ${trailText(text)}${event.stopped ? " [stopped]" : ""}`;
    case "tool_call":
      return `→ ${trailText(tool)}: ${trailText(event.command || event.summary)}`;
    case "tool_result": {
      // Blank space at the start goes first, or output such as "\n\nready\nmore" would give an
      // empty line instead of "ready".
      const output = trailText(textOf(event.output).trimStart().split("\n", 1)[0]);
      return `← ${trailText(tool)}: ${statusOf(event)}${output && ` — ${output}`}`;
    }
    case "error":
      return `! ${trailText(text)}`;
    default:
      return null;
  }
}

function statusOf(result: StoredEvent): string {
  const { exitCode } = result;
  // A flag wins over the exit code, and the first in this list wins over the others. Without a
  // flag, 0 reads "ok", 2 reads "exit 2", and a missing code "done".
  const mark = ["denied", "unavailable", "reported"].find((flag) => result[flag] === true);
  if (mark) return mark;
  if (exitCode === 0) return "ok";
  return typeof exitCode === "number" ? `exit ${exitCode}` : "done";
}
