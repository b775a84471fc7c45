/** Keeps the tool results of one round from filling the model's context window. */
import type { FileLines } from "../../../common/tools/shellRun.ts";
import { contextWindow } from "../../core/model/contextWindow.ts";
import { apportionTextBudget } from "../../core/model/requestBudget.ts";
import { countLines } from "../../tools/files/lineEndings.ts";
import {
  allLines,
  breakLongLines,
  clipLines,
  clipMiddle,
  truncateOutput,
  writeSpillFile,
} from "../../tools/shell/outputBounds.ts";

const resultsBudgetShare = 1 / 8;
const failedResultCap = 2000;

export interface RoundResult {
  tool: string;
  content: string;
  failed: boolean;
  /** The part of the content that shows lines of a file, and which. */
  output?: string;
  shownLines?: FileLines;
}

/** One result that was cut. */
export interface ResultBound {
  index: number;
  tool: string;
  fromChars: number;
  toChars: number;
  /** Empty when nothing had to be written. */
  spillPath: string;
}

export function roundResultsBudget(window = contextWindow()): number {
  return Math.max(1, Math.floor(window * resultsBudgetShare));
}

/** The lengths that too long results are cut to, the longest result first. */
export function boundResultLimits(
  results: readonly RoundResult[],
  budget: number,
): { index: number; limit: number }[] {
  const lengthOf = (index: number) => results[index]?.content.length ?? 0;
  const fitted = apportionTextBudget(
    results.map(({ content }) => content),
    budget,
  );
  return results
    .flatMap(({ content, failed }, index) => {
      const length = fitted[index]?.length ?? 0;
      if (length >= content.length) return [];
      return [{ index, limit: failed ? Math.min(failedResultCap, length) : length }];
    })
    .sort((one, other) => lengthOf(other.index) - lengthOf(one.index));
}

export async function boundRoundResults(
  results: readonly RoundResult[],
  { workspaceDir, budget = roundResultsBudget() }: { workspaceDir?: string; budget?: number } = {},
): Promise<{ contents: string[]; bounds: ResultBound[] }> {
  const contents = results.map(({ content }) => content);
  const bounds = boundResultLimits(results, budget).map(({ index, limit }): ResultBound => {
    const result = results[index] as RoundResult;
    const { tool, content } = result;
    const shown = cutShownLines(result, limit);
    const kept = shown === null && result.shownLines ? breakLongLines(content) : content;
    const spillPath = shown === null ? writeSpillFile(workspaceDir, tool || "tool-result", kept) : "";
    const clip = (text: string, budget: number) =>
      (spillPath && clipLines(text, budget, allLines(spillPath, text))) ||
      clipMiddle(text, budget, spillPath);
    const cut = shown ?? truncateOutput(kept, limit, spillPath, clip);
    contents[index] = cut;
    return { index, tool, fromChars: content.length, toChars: cut.length, spillPath };
  });
  return { contents, bounds };
}

/** What shows lines of a file needs no copy, unless they are too long. Null for everything else. */
function cutShownLines({ content, output = "", shownLines }: RoundResult, limit: number): string | null {
  const start = output && shownLines ? content.indexOf(output) : -1;
  if (!shownLines || start < 0) return null;
  const [head, rest] = [content.slice(0, start), content.slice(start + output.length)];
  const room = limit - head.length - rest.length;
  const { path, first, last } = shownLines;
  const isWhole = countLines(output) === last - first + 1;
  const clipped = clipLines(output, room, shownLines) ?? (isWhole ? null : clipMiddle(output, room, path));
  return clipped === null ? null : head + clipped + rest;
}
