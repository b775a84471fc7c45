/** How much of a file a read covered, and how the model is told, so that nobody takes a part for the whole. */
import { lineBreakPattern } from "../../../common/text/text.ts";
import type { LineRange } from "./lineRange.ts";

export interface ReadVerdict {
  /** Size of the file on disk. */
  bytes: number;
  /** How many of them the text was made from. */
  readBytes: number;
  /** The file is longer than what is read at once. */
  truncated: boolean;
  /** The text ends where a line ends. */
  wholeLines: boolean;
}

const units = ["KiB", "MiB", "GiB", "TiB"];

/** A size with at most one decimal. */
export function formatBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  let value = bytes / 1024;
  let unit = 0;
  for (; value >= 1024 && unit < units.length - 1; unit++) value /= 1024;
  return `${value >= 100 ? Math.round(value) : Number(value.toFixed(1))} ${units[unit]}`;
}

/** For the head of a result. */
export function incompleteReadLabel(verdict: ReadVerdict): string {
  const { bytes, readBytes, wholeLines } = verdict;
  const cut = wholeLines ? "" : ", and the last line shown is CUT MID-LINE";
  return `INCOMPLETE — read only the first ${formatBytes(readBytes)} of ${formatBytes(bytes)} (${share(verdict)}); the rest was NOT read and this is NOT the end of the file${cut}; results are PARTIAL, do not report them as a complete answer`;
}

/** The long form, with the way to the rest, which begins after `lastLine`. */
export function incompleteReadNotice(verdict: ReadVerdict, path: string, lastLine = 0): string {
  const { bytes, readBytes, wholeLines } = verdict;
  const cut = wholeLines
    ? "The text below ends at a line boundary partway through the file, NOT at its end: the last line shown is NOT the file's last line."
    : "The file's first line is longer than the cap, so the text below stops MID-LINE: what looks like a complete line is a fragment.";
  const rest = wholeLines
    ? ` The rest is still on disk at ${path}; go on with \`first_line\` ${lastLine + 1} instead of re-reading from the start.`
    : tailPointer(path, readBytes);
  return `[INCOMPLETE] This read returned the first ${formatBytes(readBytes)} of a ${formatBytes(bytes)} file (${share(verdict)}); everything after that was never read. ${cut} These results are PARTIAL: tell the user the file was only partly read — do not answer as though you have seen all of it — and use grep to search the whole file, or read_file with \`first_line\` to reach the part you need.${isOneLine(path) ? rest : ""}`;
}

/** Which lines were read, for the head of a result. */
export function lineRangeLabel({ first, last, more, isCut }: LineRange): string {
  if (isCut) return `only the beginning of line ${first}, which is longer than is read at once`;
  const lines = first === last ? `line ${first}` : `lines ${first} to ${last}`;
  return more ? `${lines}; more follow, from line ${last + 1} on` : `${lines}, where the file ends`;
}

/** How to go on in a line that is too long for one read. */
export function cutLineNotice({ endByte }: LineRange, path: string): string {
  return `[INCOMPLETE] The text below stops MID-LINE: what looks like a complete line is a fragment.${isOneLine(path) ? tailPointer(path, endByte) : ""}`;
}

function tailPointer(path: string, readBytes: number): string {
  return ` The rest is still on disk at ${path} (read_file would cap it again the same way); reach it with \`tail -c +${readBytes + 1} ${inShellQuotes(path)}\` or a narrower grep instead of re-reading from the start.`;
}

/** Others would break out of theirs. */
function isOneLine(path: string): boolean {
  return path !== "" && !lineBreakPattern.test(path);
}

/** A path in a command for the model, without what a shell would still read inside the quotes. */
export function inShellQuotes(path: string): string {
  return `"${path.replace(/["$`]|\\(?=["$`\\]|$)/g, "\\$&")}"`;
}

function share({ readBytes, bytes }: ReadVerdict): string {
  if (bytes <= 0) return "0%";
  const percent = (readBytes / bytes) * 100;
  if (percent > 0 && percent < 1) return "<1%";
  return percent > 99 && percent < 100 ? ">99%" : `${Math.round(percent)}%`;
}
