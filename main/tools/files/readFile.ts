/*
 * Reads a file for the model, either from its start up to a fixed number of bytes or from a wanted
 * line on. `run` checks the arguments, then the kind of file, then a probe of its first bytes, and
 * only then reads the text. What it found is stored in one of `verdict`, `range` or `fileLines`,
 * and `render` picks the wording by which of them is there. A partial read thus carries its own
 * notice of how to go on.
 */
import { type FileHandle, open, readFile, stat } from "node:fs/promises";
import { textOf, type UnknownRecord } from "../../../common/records.ts";
import { fenceToolOutput, fileAuthor } from "../../../common/text/fences.ts";
import { cleanText, countOf } from "../../../common/text/text.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { callPath } from "./callFolder.ts";
import { decodeFileText } from "./fileText.ts";
import { countLines } from "./lineEndings.ts";
import { type LineRange, readFully, readLineRange, type WantedLines } from "./lineRange.ts";
import { nonTextProblem, probedBytes } from "./nonText.ts";
import { readingVerdict } from "./placeVerdicts.ts";
import {
  cutLineNotice,
  formatBytes,
  incompleteReadLabel,
  incompleteReadNotice,
  lineRangeLabel,
  type ReadVerdict,
} from "./readVerdict.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "./toolResults.ts";

const name = "read_file";
/**
 * The most bytes of a file that one call returns, 262,144, for both ways of reading. The
 * description and the tests state the same limit.
 */
const maxBytes = 256 * 1024;
const cap = formatBytes(maxBytes);

type OpenFile = Pick<FileHandle, "read" | "close">;

/**
 * Each one left out falls back to Node's own function. `readFile` goes by path, while the probe,
 * the long files and the line ranges go through the handle from `open`.
 */
export interface ReadFileOperations {
  readFile?: (path: string) => Promise<Buffer>;
  open?: (path: string) => Promise<OpenFile>;
  stat?: (path: string) => Promise<{ isFile(): boolean; size: number }>;
}

/** One of them: how much was read from the start on, which lines were, or how many there are before the wanted ones. */
interface ReadFields {
  path: string;
  verdict: ReadVerdict;
  range: LineRange;
  fileLines: number;
}

export function createReadFileTool({
  readFile: read = readFile,
  open: openFile = open,
  stat: look = stat,
}: ReadFileOperations = {}): ToolDefinition<ReadFields> {
  return {
    name,
    effect: "read",
    description: `Read a file on the user's machine and return its text contents. Read-only; a file larger than ${cap} comes back as its first ${cap} only, flagged INCOMPLETE — the tail is missing, so do not answer from it as though you had seen the whole file. Pass \`first_line\` to read on, or to read any other part of a file of any size.`,
    parameters: {
      type: "object",
      properties: {
        path: {
          type: "string",
          description: "Absolute path, or relative to the working directory, of the file to read.",
        },
        first_line: {
          type: "integer",
          description: "Number of the first line to return, from 1 on. Defaults to the start of the file.",
        },
        line_count: {
          type: "integer",
          description: `How many lines to return. Defaults to as many as fit into ${cap}.`,
        },
      },
      required: ["path"],
    },
    tier: "safe",
    stop: "cancel",
    surface: "desktop",
    effects: [],
    cost: "cheap",
    category: "Inspect",
    classify: (args, context) => readingVerdict(args, context, "Reading it"),
    summarize: (args) => `read ${textOf(args.path)}${wantedLabel(args)}`,
    // Whatever `callPath` throws, as for a relative path without a folder, passes to the caller;
    // errors further down become failed results. Unclear line numbers are refused before the disk
    // is touched.
    async run(args, context) {
      const path = callPath(args, context);
      const cancelled = cancelledResult(name, context);
      if (cancelled) return { ...cancelled, path };
      const fail = (message: string) => failedResult(name, message, { path });
      const wanted = wantedLines(args);
      if (wanted === "unclear") return fail("`first_line` and `line_count` must be whole numbers from 1 on");
      let file: OpenFile | undefined;
      try {
        // Looked at before it is opened, since opening a named pipe for reading can wait for a
        // writer without end.
        const status = await look(path);
        if (!status.isFile()) return fail(`not a regular file: ${path}`);
        const { size } = status;
        file = await openFile(path);
        // Probed before the two ways part, so that asking for lines of a binary file is refused as
        // well.
        const problem = nonTextProblem(await readFully(file, probedBytes, 0), {
          path,
          size,
          hasBin: context.hasBin,
        });
        if (problem) return fail(problem);
        if (!wanted) {
          // A large file is read only as far as the cap, which bounds the memory. Others are read
          // to their end by path, whatever size they claimed.
          const bytesRead = size > maxBytes ? await readFully(file, maxBytes, 0) : await read(path);
          const { text, verdict } = startOf(bytesRead, size);
          const { bytes, truncated } = verdict;
          // `last` is where `incompleteReadNotice` goes on: with 29,127 lines shown, it names
          // `first_line` 29128.
          const shownLines = { path, first: 1, last: countLines(text) };
          return succeededResult(name, text, { path, aborted: false, bytes, truncated, verdict, shownLines });
        }
        const found = await readLineRange(file, wanted, maxBytes);
        // A first line past the end is an answer, not a failure, so the exit code is 0 and the
        // model learns the real count.
        if ("fileLines" in found) {
          const end = `there is no line ${wanted.first}: the file has ${countOf(found.fileLines, "line")}`;
          return succeededResult(name, end, { path, aborted: false, ...found });
        }
        const { text, range } = found;
        const shownLines = { path, first: range.first, last: range.last };
        return succeededResult(name, text, { path, aborted: false, range, shownLines });
      } catch (error) {
        return fail((error as Error).message);
      } finally {
        // Runs after each return above too. `file` is still undefined when `look` or `openFile`
        // failed, or for a folder.
        await file?.close();
      }
    },
    render(result) {
      const path = cleanText(result.path);
      const unfinished = renderUnfinished(result, `read ${path}`, fileAuthor);
      if (unfinished) return unfinished;
      if (result.fileLines !== undefined) return `[read ${path} — ${result.output}]`;
      const { verdict, range, shownLines } = result;
      // The notices get the path as it is, not the cleaned one of the head, because their commands
      // must name the real file.
      const file = textOf(result.path);
      // Each branch closes the bracket that the head below opens, and puts a notice on the line
      // after it.
      const part = range
        ? ` — ${lineRangeLabel(range)}]${range.isCut ? `\n${cutLineNotice(range, file)}` : ""}`
        : verdict?.truncated
          ? ` — ${incompleteReadLabel(verdict)}]\n${incompleteReadNotice(verdict, file, shownLines?.last)}`
          : "]";
      return fenceToolOutput(`[read ${path}${part}`, {
        fallbackAuthor: fileAuthor,
        text: result.output,
        empty: "(empty file)",
      });
    },
  };
}

/** Null for the whole file. Some services fill in what isn't wanted, with 0 or null. */
function wantedLines({ first_line, line_count }: UnknownRecord): WantedLines | null | "unclear" {
  // A number sent as text counts too: "4" becomes 4.
  const [first, count] = [first_line, line_count].map((value) => (value ? Number(value) : undefined));
  // The default of 1 lets a missing value pass, while -3, 2.5 and NaN don't.
  const isClear = [first, count].every((value = 1) => Number.isSafeInteger(value) && value > 0);
  if (!isClear) return "unclear";
  return first || count ? { first: first ?? 1, count } : null;
}

function wantedLabel({ first_line, line_count }: UnknownRecord): string {
  if (!first_line && !line_count) return "";
  const start = `from line ${textOf(first_line) || 1} on`;
  return ` (${line_count ? `${textOf(line_count)} lines ${start}` : start})`;
}

/** The whole text, or of a long one the lines that fit. */
function startOf(read: Buffer, size: number): { text: string; verdict: ReadVerdict } {
  // Files that the system makes up say that they have no size.
  const fileBytes = Math.max(size, read.length);
  // A file of exactly 262,144 bytes is still whole; one more byte makes it truncated.
  const truncated = fileBytes > maxBytes;
  const start = read.subarray(0, maxBytes);
  const lastLineFeed = truncated ? start.lastIndexOf("\n") : -1;
  // Cut after the last line feed that fits: "a\n" before an endless second line leaves 2 bytes.
  // Without a line feed the whole cap is kept, and `wholeLines` becomes false.
  const bytes = lastLineFeed < 0 ? start : start.subarray(0, lastLineFeed + 1);
  return {
    text: decodeFileText(bytes),
    verdict: {
      bytes: fileBytes,
      readBytes: bytes.length,
      truncated,
      wholeLines: !truncated || lastLineFeed >= 0,
    },
  };
}
