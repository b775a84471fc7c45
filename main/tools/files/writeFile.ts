/*
 * Writes a text file for a tool call, and before that works out how much an existing file would
 * lose. Judging comes first: it sizes the present contents, words the warning and keeps a mark of
 * the file under the call's own arguments object. The run then takes the same arguments, refuses
 * unsuitable targets, compares the file with that mark and only then creates folders and writes.
 * The result's fields feed one wording that serves both the output and the rendered line.
 */
import { readFileSync, statSync } from "node:fs";
import { mkdir, stat } from "node:fs/promises";
import { dirname, extname, isAbsolute, resolve } from "node:path";
import { attemptQuietly, textOf } from "../../../common/records.ts";
import { fileAuthor } from "../../../common/text/fences.ts";
import { cleanText, countOf } from "../../../common/text/text.ts";
import type { AssessmentContext, ClassifyResult } from "../../../common/tools/toolAssessment.ts";
import type { ToolArguments, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { isNetworkPath } from "../../core/files/paths.ts";
import { changedMeanwhileText, writeInPlace } from "../../core/files/writeInPlace.ts";
import { isOutsideRoot } from "../../safety/paths/sensitivePaths.ts";
import { callPath, judgedCallPath } from "./callFolder.ts";
import { countLines } from "./lineEndings.ts";
import { officeFormats } from "./nonText.ts";
import { writingVerdict } from "./placeVerdicts.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "./toolResults.ts";

const name = "write_file";
/** Lines of larger files aren't counted. */
const maxCountedBytes = 4 * 1024 * 1024;

/**
 * Lets a caller replace the calls that `run` makes to the file system. Judging and the comparison
 * with the kept mark use `node:fs` directly, so they look at the real disk whatever is passed
 * here.
 */
export interface WriteFileOperations {
  writeFile?: (path: string, text: string) => Promise<void>;
  mkdir?: (path: string, options: { recursive: true }) => Promise<unknown>;
  stat?: (path: string) => Promise<{ isFile(): boolean }>;
}

export function createWriteFileTool(files: WriteFileOperations = {}): ToolDefinition {
  // The new names are needed: a default such as `stat = stat` would refer to the variable being
  // declared and throw.
  const { writeFile: write = writeInPlace, mkdir: makeFolder = mkdir, stat: look = stat } = files;
  return {
    name,
    effect: "write",
    description:
      "Create a file with the given text contents. If the file already exists, this REPLACES all of its contents — use edit_file to change part of an existing file. Creates parent directories as needed. Always asks before writing.",
    parameters: {
      type: "object",
      properties: {
        path: {
          type: "string",
          description: "Absolute path, or relative to the working directory, of the file to write.",
        },
        content: { type: "string", description: "The full text contents to write to the file." },
      },
      required: ["path", "content"],
    },
    tier: "prompt",
    stop: "cancel",
    classify: judgeOverwrite,
    // A relative path gets an empty shape, since the same words mean another file in another
    // folder. `/a/b/../c.txt` becomes `path:/a/c.txt`, so different spellings of one path share a
    // shape.
    approvalShape: ({ path }) =>
      typeof path === "string" && isAbsolute(path) ? `path:${resolve(path)}` : "",
    summarize: ({ path }) => `write ${textOf(path)}`,
    async run(args, context) {
      const path = callPath(args, context);
      const { content } = args;
      const cancelled = cancelledResult(name, context);
      if (cancelled) return { ...cancelled, path };
      if (typeof content !== "string") {
        return failedResult(name, "`content` must be the file's full text. Nothing was written.", { path });
      }
      // Lower case, so that `Report.DOCX` is looked up as `.docx`.
      const ending = extname(path).toLowerCase();
      if (officeFormats.has(ending)) {
        const problem = `no program opens plain text as a ${ending} file. Write another format, such as .md or .csv, or have a program make this one. Nothing was written.`;
        return failedResult(name, problem, { path });
      }
      // Any failure to look counts as "not there". If the cause is more serious, making the folder
      // or writing reports it below.
      const found = await look(path).catch(() => null);
      // Writing to a pipe may never end, and a device would lose what it holds.
      if (found && !found.isFile()) return failedResult(name, `not a regular file: ${path}`, { path });
      // Has to come before the snapshot and the write, as nothing has been touched yet and the
      // user's newer contents are still whole.
      if (hasNewContent(args, path)) return failedResult(name, changedMeanwhileText, { path });
      const existed = found !== null;
      try {
        // A missing snapshot must not keep the file from being written.
        await context.beforeFileMutation?.(path).catch(() => {});
        // With `recursive`, a folder that already exists is no error.
        await makeFolder(dirname(path), { recursive: true });
        // In place, so that links to the file and its mode survive.
        await write(path, content);
      } catch (error) {
        return failedResult(name, (error as Error).message, { path });
      }
      // Counted as UTF-8, not as characters: "é" has length 1 but gives 2 bytes.
      const bytes = Buffer.byteLength(content);
      return succeededResult(name, writtenText({ path, existed, bytes }), {
        path,
        aborted: false,
        existed,
        bytes,
      });
    },
    render(result) {
      // The cleaned path replaces the raw one in the spread below, so both wordings show the same
      // text.
      const path = cleanText(result.path);
      const unfinished = renderUnfinished(result, `write ${path}`, fileAuthor);
      return unfinished ?? `[${writtenText({ ...result, path })}]`;
    },
  };
}

function writtenText({ path, existed, bytes }: Record<string, unknown>): string {
  return `${existed ? "overwrote" : "wrote"} ${path} (${bytes} bytes)`;
}

/** A file with something in it is never replaced without telling how much is lost, and where that really is. */
export function judgeOverwrite(args: ToolArguments, context: AssessmentContext): ClassifyResult {
  const { root } = context;
  if (!textOf(args.path).trim()) return "safe";
  // Worked out first because it is the answer wherever there is nothing to lose or the file can't
  // be looked at.
  const place = writingVerdict(args, context);
  let path: string;
  let found: ContentMark | null;
  try {
    path = judgedCallPath(args, context);
    // Returns before the file is touched, so merely judging a call makes no contact with a network
    // place outside the root. No mark is kept then, and `hasNewContent` has nothing to compare.
    if (isNetworkPath(path) && isOutsideRoot(path, { root })) return place;
    found = contentMark(path);
  } catch {
    return place;
  }
  // Null is kept too: it says that the call was judged and there was nothing to lose, which
  // differs from having no entry.
  judgedContents.set(args, found);
  if (!found) return place;
  const { size } = found;
  // Latin-1 turns each byte into one character, so bytes of any encoding can be read. If reading
  // fails, the warning gives the size alone, as it does for a file above the limit.
  const lines =
    size > maxCountedBytes ? null : attemptQuietly(() => countLines(readFileSync(path, "latin1")), null);
  const amount = lines === null ? sizeText(size) : `${countOf(lines, "line")} (${sizeText(size)})`;
  const loss = `Overwriting an existing file: all ${amount} of ${cleanText(path)} will be replaced, and Mivo cannot undo this.`;
  return {
    tier: "danger",
    danger: true,
    reason: typeof place === "string" ? loss : `${loss} ${place.reason}`,
  };
}

/**
 * `size` is for the warning's wording, `mark` for telling whether the file is still the same.
 */
interface ContentMark {
  size: number;
  mark: string;
}

/** What each call would replace as it was when the call was judged. */
const judgedContents = new WeakMap<ToolArguments, ContentMark | null>();

/** Null where there is nothing to lose. */
function contentMark(path: string): ContentMark | null {
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found?.isFile() || found.size === 0) return null;
  const { ino, size, mtimeMs } = found;
  // The inode number shows a file swapped for another, and the time shows an edit that left the
  // size as it was.
  return { size, mark: `${ino}:${size}:${mtimeMs}` };
}

/** The user may take long to decide, and go on working meanwhile. */
function hasNewContent(args: ToolArguments, path: string): boolean {
  const judged = judgedContents.get(args);
  if (judged === undefined) return false;
  const found = contentMark(path);
  // A file that has appeared since a null mark counts as new content. One that has been deleted or
  // emptied doesn't, because nothing would be lost.
  return found !== null && found.mark !== judged?.mark;
}

/**
 * Units step by 1024: 1023 stays in bytes, 1536 gives "1.5 KB" and 1048576 gives "1.0 MB".
 */
function sizeText(bytes: number): string {
  if (bytes < 1024) return countOf(bytes, "byte");
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}
