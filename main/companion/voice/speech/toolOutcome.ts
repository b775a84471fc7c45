/** Says in a sentence what the tools of a turn did, from the session's rows and not from the model's answer. */
import { isRecord, textOf } from "../../../../common/records.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import { cleanText } from "../../../../common/text/text.ts";
import { stoppedTurnLedger } from "../../../core/sessions/stoppedTurnLedger.ts";

/**
 * The label is what a row gives as its command, or the tool's name again where it has none;
 * spokenToolName falls back on it when the tool's name can't be spoken.
 */
interface ToolEntry {
  tool: string;
  label: string;
}

/**
 * The order decides when a row carries more than one mark: the first one found wins, so a row both
 * denied and unavailable is told as denied.
 */
const refusals = ["denied", "reported", "unavailable"] as const;

/** Empty when no tool was involved. */
export function toolOutcomeSentence(events: unknown): string {
  // Anything but an array counts as no rows, and entries that aren't records are dropped, so odd
  // input leads to an empty sentence and not to an error.
  const rows = (Array.isArray(events) ? events : []).filter(isRecord) as StoredEvent[];
  const refused = { denied: [], reported: [], unavailable: [] } as Record<
    (typeof refusals)[number],
    ToolEntry[]
  >;
  // Refused results are kept out of this list, since they have groups of their own and the ledger
  // sorts what is left.
  const ran: StoredEvent[] = [];
  for (const row of rows) {
    const refusal = row.type === "tool_result" ? refusals.find((mark) => row[mark]) : undefined;
    if (refusal) refused[refusal].push({ tool: textOf(row.tool), label: textOf(row.command || row.tool) });
    else ran.push(withFailure(row));
  }
  const { completed, cancelled, unknown } = stoppedTurnLedger(ran);
  const succeeded = completed.filter(({ ok }) => ok);
  const failed = completed.filter(({ ok }) => !ok);
  const { denied, reported, unavailable } = refused;

  const all = [completed, cancelled, unknown, denied, reported, unavailable];
  // Calls are counted, not names. Two successes of "read_file" and a failure of "grep" give "Three
  // tools ran; read file succeeded; the grep failed."
  const count = all.reduce((sum, entries) => sum + entries.length, 0);
  if (count === 0) return "";
  const tools = `${capitalised(numberWord(count))} tool${count === 1 ? "" : "s"} ran`;
  if (succeeded.length === count) return `${tools} and succeeded.`;

  const parts = [
    told(succeeded, (names) => `${names} succeeded`),
    told(failed, (names) => `the ${names} failed`),
    told(cancelled, (names, were) => `${names} ${were} cancelled`),
    told(denied, (names, were) => `${names} ${were} not approved`),
    told(reported, (names, were) => `${names} ${were} sent back as malformed`),
    told(unavailable, (names, were) => `${names} ${were} unavailable`),
    told(unknown, (names) => `${names} did not report a result`),
  ];
  return `${tools}; ${parts.filter(Boolean).join("; ")}.`;
}

/** A result with an error failed, whatever its exit code says. */
function withFailure(row: StoredEvent): StoredEvent {
  // Aborted results pass unchanged, so that an error beside the abort doesn't give them a failing
  // exit code.
  if (row.type !== "tool_result" || !row.error || row.aborted) return row;
  // An exit code other than zero is kept; zero or a missing one becomes 1. The row is copied, so
  // the session's own record stays as it was.
  return { ...row, exitCode: typeof row.exitCode === "number" && row.exitCode !== 0 ? row.exitCode : 1 };
}

function told(entries: readonly ToolEntry[], say: (names: string, were: string) => string): string {
  return entries.length === 0 ? "" : say(joinNames(toolNames(entries)), entries.length > 1 ? "were" : "was");
}

const numberWords = ["zero", "one", "two", "three", "four", "five", "six", "seven", "eight", "nine", "ten"];

function numberWord(count: number): string {
  // Counts above ten fall outside the list and are told in digits, such as "11".
  return numberWords[count] ?? String(count);
}

function capitalised(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** Each name once, in the order of their first calls. */
function toolNames(entries: readonly ToolEntry[]): string[] {
  // Duplicates are removed after the names are made speakable, so several tools without a usable
  // name become a single "a tool".
  return [...new Set(entries.map(spokenToolName))];
}

function spokenToolName({ tool, label }: ToolEntry): string {
  // The tool's name is tried before the label. Text with spaces or slashes, or longer than 40
  // characters, fails the pattern, which keeps whole command lines from being read aloud.
  const name = [tool, label].map((text) => cleanText(text)).find((text) => /^[\w.:-]{1,40}$/.test(text));
  return name?.replaceAll("_", " ").trim() || "a tool";
}

function joinNames(names: readonly string[]): string {
  // Two names give "a and b", three give "a, b, and c", and a single name stands alone.
  if (names.length < 3) return names.join(" and ");
  return `${names.slice(0, -1).join(", ")}, and ${names.at(-1)}`;
}
