import { type FileHandle, open, readFile, stat } from "node:fs/promises";
import { textOf } from "../../../common/records.ts";
import { fenceToolOutput, fileAuthor } from "../../../common/text/fences.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { callPath } from "./callFolder.ts";
import { readingVerdict } from "./placeVerdicts.ts";
import { formatBytes, incompleteReadLabel, incompleteReadNotice, type ReadVerdict } from "./readVerdict.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "./toolResults.ts";

const name = "read_file";
const maxBytes = 256 * 1024;

export interface ReadFileOperations {
  readFile?: (path: string) => Promise<Buffer>;
  open?: (path: string) => Promise<Pick<FileHandle, "read" | "close">>;
  stat?: (path: string) => Promise<{ isFile(): boolean; size: number }>;
}

export function createReadFileTool(
  files: ReadFileOperations = {},
): ToolDefinition<{ path: string; verdict: ReadVerdict }> {
  const { stat: look = stat } = files;
  const cap = formatBytes(maxBytes);
  return {
    name,
    effect: "read",
    description: `Read a file on the user's machine and return its text contents. Read-only; a file larger than ${cap} comes back as its first ${cap} only, flagged INCOMPLETE — the tail is missing, so do not answer from it as though you had seen the whole file.`,
    parameters: {
      type: "object",
      properties: {
        path: {
          type: "string",
          description: "Absolute path, or relative to the working directory, of the file to read.",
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
    summarize: ({ path }) => `read ${textOf(path)}`,
    async run(args, context) {
      const path = callPath(args, context);
      const cancelled = cancelledResult(name, context);
      if (cancelled) return { ...cancelled, path };
      try {
        const found = await look(path);
        if (!found.isFile()) return failedResult(name, `not a regular file: ${path}`, { path });
        const { text, verdict } = await readStart(path, found.size, files);
        const { bytes, truncated } = verdict;
        return succeededResult(name, text, { path, aborted: false, bytes, truncated, verdict });
      } catch (error) {
        return failedResult(name, (error as Error).message, { path });
      }
    },
    render(result) {
      const path = cleanText(result.path);
      const unfinished = renderUnfinished(result, `read ${path}`, fileAuthor);
      if (unfinished) return unfinished;
      const { verdict } = result;
      const head = verdict?.truncated
        ? `[read ${path} — ${incompleteReadLabel(verdict)}]\n${incompleteReadNotice(verdict, textOf(result.path))}`
        : `[read ${path}]`;
      return fenceToolOutput(head, {
        fallbackAuthor: fileAuthor,
        text: result.output,
        empty: "(empty file)",
      });
    },
  };
}

/** The whole text, or of a long one the lines that fit. */
async function readStart(
  path: string,
  size: number,
  { readFile: read = readFile, open: openFile = open }: ReadFileOperations,
): Promise<{ text: string; verdict: ReadVerdict }> {
  const whole = size > maxBytes ? null : await read(path);
  // Files that the system makes up say that they have no size.
  const fileBytes = Math.max(size, whole?.length ?? 0);
  const truncated = fileBytes > maxBytes;
  const start = whole?.subarray(0, maxBytes) ?? (await readPrefix(await openFile(path)));
  const lastLineFeed = truncated ? start.lastIndexOf("\n") : -1;
  const bytes = lastLineFeed < 0 ? start : start.subarray(0, lastLineFeed + 1);
  return {
    text: bytes.toString(),
    verdict: {
      bytes: fileBytes,
      readBytes: bytes.length,
      truncated,
      wholeLines: !truncated || lastLineFeed >= 0,
    },
  };
}

async function readPrefix(file: Pick<FileHandle, "read" | "close">): Promise<Buffer> {
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(maxBytes), 0, maxBytes, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
