/** How much of a file a read covered, and how the model is told, so that nobody takes a part for the whole. */
import { lineBreakPattern } from "../../../common/text/text.ts";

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

/** The long form, with the way to the rest. */
export function incompleteReadNotice(verdict: ReadVerdict, path: string): string {
  const { bytes, readBytes, wholeLines } = verdict;
  const cut = wholeLines
    ? "The text below ends at a line boundary partway through the file, NOT at its end: the last line shown is NOT the file's last line."
    : "The file's first line is longer than the cap, so the text below stops MID-LINE: what looks like a complete line is a fragment.";
  return `[INCOMPLETE] This read returned the first ${formatBytes(readBytes)} of a ${formatBytes(bytes)} file (${share(verdict)}); everything after that was never read. ${cut} These results are PARTIAL: tell the user the file was only partly read — do not answer as though you have seen all of it — and use grep to search the whole file, or run_command with tail/sed to reach the part you need.${pointer(path, readBytes)}`;
}

/** Empty for a path that would break out of its line. */
function pointer(path: string, readBytes: number): string {
  if (!path || lineBreakPattern.test(path)) return "";
  // What a shell would still read inside the quotes.
  const quoted = `"${path.replace(/["$`]|\\(?=["$`\\]|$)/g, "\\$&")}"`;
  return ` The rest is still on disk at ${path} (read_file would cap it again the same way); reach it with \`tail -c +${readBytes + 1} ${quoted}\` or a narrower grep instead of re-reading from the start.`;
}

function share({ readBytes, bytes }: ReadVerdict): string {
  if (bytes <= 0) return "0%";
  const percent = (readBytes / bytes) * 100;
  if (percent > 0 && percent < 1) return "<1%";
  return percent > 99 && percent < 100 ? ">99%" : `${Math.round(percent)}%`;
}
