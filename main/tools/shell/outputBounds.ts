/** Keeps tool output within what the model is given, and says what is missing and where the rest is. */
import { randomUUID } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { FileLines } from "../../../common/tools/shellRun.ts";
import { countLines } from "../files/lineEndings.ts";

/** In UTF-16 units. */
export const toolOutputBudget = 24_000;
const markerRoom = 60;
const lineNoteRoom = 160;
const envelopeRoom = 800;
const maxLabelCharacters = 40;

export function truncateOutput(text: string, budget: number, spillPath = "", clip = clipMiddle): string {
  if (text.length <= budget) return text;
  const items = text.trimStart().startsWith("[") ? parseArray(text) : null;
  return items ? truncateJsonArray(items, budget, spillPath) : clip(text, budget, spillPath);
}

export function clipMiddle(text: string, budget: number, spillPath = ""): string {
  if (text.length <= budget) return text;
  const note = spillPath && `; full output saved to ${spillPath}`;
  const keep = Math.max(0, Math.floor((budget - markerRoom - note.length) / 2));
  const tail = keep > 0 ? text.slice(-keep) : "";
  return `${text.slice(0, keep)}\n…[${text.length - 2 * keep} chars elided${note}]…\n${tail}`;
}

/** Leaves out whole lines of a text that shows `lines`, and says how to read them. Null where no whole line fits. */
export function clipLines(text: string, budget: number, lines: FileLines): string | null {
  if (text.length <= budget) return text;
  const { path, first, last } = lines;
  const room = Math.max(0, Math.floor((budget - lineNoteRoom - path.length) / 2));
  const front = text.slice(0, text.lastIndexOf("\n", room - 1) + 1);
  if (room === 0 || front === "") return null;
  const backStart = text.indexOf("\n", text.length - room - 1) + 1;
  const back = backStart > 0 ? text.slice(backStart) : "";
  const [shownFirst, shownLast] = [countLines(front), countLines(back)];
  const [from, to] = [first + shownFirst, last - shownLast];
  // As many as there was room for now.
  const atOnce = Math.min(to - from + 1, shownFirst + shownLast);
  return `${front}…[lines ${from} to ${to} are left out here; read them in ${path} with read_file, first_line ${from} and line_count ${atOnce}]…\n${back}`;
}

/**
 * So that each part of a text can be read by the number of its line, as with a web page that is one long line, or a
 * progress that writes over itself.
 */
export function breakLongLines(text: string): string {
  const broken = text.replace(/\r(?!\n)/g, "\n").replace(/(?:.{1000,1999}[\s>,;]|.{2000})(?=.)/gu, "$&\n");
  return broken === text ? text : `(lines of more than 2000 characters are broken here)\n${broken}`;
}

/** What a text says of itself that is kept whole in a file. */
export function allLines(path: string, text: string): FileLines {
  return { path, first: 1, last: countLines(text) };
}

/** Whole items from both ends, with their numbers, so that nobody counts what is left. */
export function truncateJsonArray(items: readonly unknown[], budget: number, spillPath = ""): string {
  const texts = items.map(itemText);
  const whole = `[${texts.join(",")}]`;
  if (whole.length <= budget) return whole;

  let front = 0;
  let back = 0;
  for (let room = budget - envelopeRoom; front + back < texts.length; ) {
    const next = front <= back ? texts[front] : texts[texts.length - 1 - back];
    room -= (next ?? "").length + 1;
    if (room < 0) break;
    if (front <= back) front++;
    else back++;
  }
  let envelope = truncatedArrayEnvelope(texts, front, back, spillPath);
  while (envelope.length > budget && front + back > 0) {
    if (back >= front) back--;
    else front--;
    envelope = truncatedArrayEnvelope(texts, front, back, spillPath);
  }
  return envelope;
}

/** Reading JSON knows no limit of depth, writing it does. */
function itemText(item: unknown): string {
  try {
    return JSON.stringify(item) ?? "null";
  } catch {
    return "null";
  }
}

function truncatedArrayEnvelope(
  texts: readonly string[],
  front: number,
  back: number,
  spillPath: string,
): string {
  const total = texts.length;
  const shown = front + back;
  const omitted = total - shown;
  const saved = spillPath
    ? ` The full ${total} items are saved at ${spillPath}; read that file instead of re-running with a broader query.`
    : "";
  const truncationNote = `This result was truncated to fit Mivo's tool-output budget. The tool returned ${total} items; only ${shown} are below (the first ${front} and the last ${back}), and ${omitted} are missing from the middle. Do not describe these items as all of them and do not count them for a total — the total is total_items (${total}). Re-run with a narrower filter or an explicit limit to see the rest.${saved}`;
  const gap = JSON.stringify({ omitted_items: omitted, note: `${omitted} items were omitted here.` });
  const items = [...texts.slice(0, front), gap, ...texts.slice(total - back)].join(",");
  return `{"truncated":true,"total_items":${total},"shown_items":${shown},"omitted_items":${omitted},"note":${JSON.stringify(truncationNote)},"items":[${items}]}`;
}

/**
 * Writes a text to a new file in the session's scratch folder; its path, or empty when that isn't possible. The label
 * begins its name, so it never holds what a command or a search was given: that may be a password.
 */
export function writeSpillFile(folder: string | undefined, label: string, text: string): string {
  if (!folder) return "";
  const slug = label
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-+|-+$/g, "")
    .slice(0, maxLabelCharacters);
  try {
    mkdirSync(folder, { recursive: true });
    const path = join(folder, `${slug || "spill"}-${randomUUID()}.txt`);
    writeFileSync(path, text, { mode: 0o600 });
    return path;
  } catch {
    return "";
  }
}

function parseArray(text: string): unknown[] | null {
  // Integers that a number can't hold stay exact as texts, since they are identifiers. Digits in texts are left alone.
  const exact = text.replace(/"[^"\\]*(?:\\.[^"\\]*)*"|-?\d{16,}(?![\d.eE])/g, (found) =>
    found.startsWith('"') || Number.isSafeInteger(Number(found)) ? found : `"${found}"`,
  );
  try {
    const value: unknown = JSON.parse(exact);
    return Array.isArray(value) ? value : null;
  } catch {
    return null;
  }
}
