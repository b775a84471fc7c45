/** Replaces exact texts in a file: all of a call's edits, or none. */
import { isUtf8 } from "node:buffer";
import { readFile, stat } from "node:fs/promises";
import { isRecord, textOf, type UnknownRecord } from "../../../common/records.ts";
import { fenceToolOutput, fileAuthor } from "../../../common/text/fences.ts";
import { cleanText, countOf } from "../../../common/text/text.ts";
import type { ResultWith, ToolContext, ToolResult } from "../../../common/tools/toolDefinition.ts";
import { writeInPlace } from "../../core/files/writeInPlace.ts";
import { type EditMatch, findEditMatch } from "./editMatch.ts";
import { dominantLineEnding, splitLines } from "./lineEndings.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "./toolResults.ts";

export const maxEdits = 32;
export const editFileName = "edit_file";
export const multiEditName = "multi_edit";

export interface EditFileOperations {
  readFile?: (path: string) => Promise<Buffer>;
  writeFile?: typeof writeInPlace;
}

/** What is wrong with one edit as it was given; null when nothing is. */
export function editInputError({ old_string: oldText, new_string: newText }: UnknownRecord): string | null {
  if (typeof oldText !== "string" || typeof newText !== "string") {
    return "old_string and new_string are required";
  }
  if (oldText === newText) return "new_string is identical to old_string — nothing to change";
  return oldText ? null : "old_string must not be empty (use write_file to create a file)";
}

export function multiEditInputError(edits: unknown): string | null {
  if (!Array.isArray(edits) || edits.length === 0) return "edits must contain at least one replacement";
  if (edits.length > maxEdits) return `edits cannot contain more than ${maxEdits} replacements`;
  return edits.every(isRecord) ? null : "each edit must be an object with old_string and new_string";
}

export async function applyEdits(
  tool: string,
  path: string,
  edits: readonly UnknownRecord[],
  context: Pick<ToolContext, "signal" | "beforeFileMutation">,
  files: EditFileOperations = {},
): Promise<ResultWith<EditFields>> {
  const { readFile: read = readRegularFile, writeFile: write = writeInPlace } = files;
  const fail = (message: string, more: Partial<ToolResult> = {}) =>
    failedResult(tool, message, { path, ...more });
  const cancelled = cancelledResult(tool, context);
  if (cancelled) return { ...cancelled, path };
  const problem = edits.map(editInputError).find((found) => found !== null);
  if (problem) return fail(problem);

  let bytes: Buffer;
  let text: string;
  try {
    bytes = await read(path);
    // Writing such a file back would turn every character that isn't UTF-8 into a replacement mark.
    if (!isUtf8(bytes))
      return fail("this file is not UTF-8 text, so editing it would damage it. It is unchanged.");
    text = bytes.toString();
  } catch (error) {
    return fail((error as Error).message);
  }
  const newline = dominantLineEnding(text);
  const matches: EditMatch[] = [];
  for (const { old_string, new_string, replace_all } of edits) {
    const edit = {
      oldText: old_string as string,
      newText: new_string as string,
      replaceAll: tool === multiEditName ? null : replace_all === true,
    };
    const match = findEditMatch(text, edit, newline);
    if ("problem" in match) {
      const place = tool === multiEditName ? `edit ${matches.length + 1}: ` : "";
      return fail(place + match.problem, { newline });
    }
    matches.push(match);
    text = match.text;
  }

  try {
    // A missing snapshot must not keep the file from being written.
    await context.beforeFileMutation?.(path).catch(() => {});
    // In place, so that links to the file and its mode survive.
    await write(path, text, { expected: bytes });
  } catch (error) {
    return fail((error as Error).message);
  }
  const replacements = matches.reduce((sum, match) => sum + match.replacements, 0);
  const editCount = matches.length;
  const retargeted = matches.some((match) => match.retargeted);
  const diff = matches
    .map(({ needle, inserted }) => `@@ ${path} @@\n${changedLines(needle, inserted)}`)
    .join("\n");
  const inEdits = tool === multiEditName ? ` in ${editCount} edits` : "";
  const output = [
    `edited ${path} (${countOf(replacements, "replacement")}${inEdits})`,
    diff,
    ...(retargeted
      ? [
          `(old_string matched after translating it to this file's ${newline} line endings; the file's line endings are unchanged)`,
        ]
      : []),
  ].join("\n");
  return succeededResult(tool, output, {
    path,
    aborted: false,
    replacements,
    editCount,
    diff,
    newline,
    retargeted,
  });
}

/** Reading a pipe may never end. */
async function readRegularFile(path: string): Promise<Buffer> {
  if (!(await stat(path)).isFile()) throw new Error(`not a regular file: ${path}`);
  return readFile(path);
}

/** What the result of an edit says of itself. */
export interface EditFields {
  path: string;
  replacements: number;
  diff: string;
}

/** An edit's result for the model. */
export function renderEditResult(result: ResultWith<EditFields>): string {
  const file = cleanText(result.path);
  const unfinished = renderUnfinished(result, `edit ${file}`, fileAuthor);
  if (unfinished) return unfinished;
  return fenceToolOutput(`[edited ${file} (${countOf(result.replacements ?? 0, "replacement")})]`, {
    fallbackAuthor: fileAuthor,
    text: result.diff,
    empty: "(no diff)",
  });
}

/**
 * What a call would change, in the form of its result but without the file's name, which the call tells already. Null for
 * other calls, and for one that would fail for what it was given.
 */
export function proposedDiff(tool: string, args: UnknownRecord): string | null {
  const edits = { [editFileName]: [args], [multiEditName]: args.edits }[tool];
  if (multiEditInputError(edits)) return null;
  const given = edits as UnknownRecord[];
  if (given.some(editInputError)) return null;
  return given
    .map(({ old_string, new_string }) => changedLines(textOf(old_string), textOf(new_string)))
    .join("\n@@\n");
}

function changedLines(removed: string, added: string): string {
  return [
    ...splitLines(removed).map((line) => `- ${line}`),
    ...splitLines(added).map((line) => `+ ${line}`),
  ].join("\n");
}
