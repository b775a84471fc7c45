/** Hands files to the threads that search them, and puts together what they find. */
import { availableParallelism } from "node:os";
import { newWalkLimit, type WalkedFile } from "../files/fileWalk.ts";
import { askSearchThread, maxThreads } from "./searchThreads.ts";
import type { FileFinding, PatternSearch, SearchAnswers } from "./searchWorker.ts";

export interface FoundFile extends Omit<FileFinding, "at"> {
  file: WalkedFile;
}

export interface FileSearchOptions extends Omit<PatternSearch, "maxLines" | "maxSlowFiles"> {
  signal?: AbortSignal;
  /** The search ends after this many lines. */
  maxLines?: number;
}

const [firstBatchSize, maxBatchSize] = [8, 250];
/** In more files, a pattern that takes too long isn't tried. */
export const maxSlowFiles = 3;

/** What was found, in the order of the files. A stop ends the search with what there is. */
export async function searchFiles(
  files: AsyncIterable<WalkedFile> | Iterable<WalkedFile>,
  { signal, maxLines = Number.POSITIVE_INFINITY, ...pattern }: FileSearchOptions,
): Promise<FoundFile[]> {
  const search: PatternSearch = { ...pattern, maxLines, maxSlowFiles };
  const batches = inBatches(files, maxBatchSize);
  const found: FoundFile[][] = [];
  let lines = 0;
  let slowFiles = 0;

  async function searchBatches(): Promise<void> {
    while (!signal?.aborted && lines < maxLines && slowFiles < maxSlowFiles) {
      const { value: batch } = await batches.next();
      if (!batch) return;
      const paths = batch.files.map(({ abs }) => abs);
      const findings = await askSearchThread({ kind: "files", search, files: paths }, signal);
      found[batch.index] = (findings ?? []).map(({ at, ...finding }) => {
        lines += finding.lines?.length ?? 0;
        if (finding.skipped === "slow") slowFiles++;
        return { file: batch.files[at] as WalkedFile, ...finding };
      });
    }
  }

  await Promise.all(Array.from({ length: Math.min(maxThreads, availableParallelism()) }, searchBatches));
  return found.flat();
}

/** The names below a folder that match. A stop leaves nothing of them. */
export async function searchNames(
  root: string,
  { signal, ...pattern }: Pick<FileSearchOptions, "source" | "flags" | "signal">,
): Promise<SearchAnswers["names"]> {
  const walk = newWalkLimit();
  const search: PatternSearch = { ...pattern, maxLines: Number.POSITIVE_INFINITY, maxSlowFiles };
  const found = await askSearchThread({ kind: "names", search, root, cap: walk.cap }, signal);
  return found ?? { names: [], slowNames: 0, walk, ignored: [] };
}

/** The first batches are small, so that few but long files also keep all threads busy. */
async function* inBatches<T>(items: AsyncIterable<T> | Iterable<T>, maxFiles: number) {
  let files: T[] = [];
  let index = 0;
  for await (const item of items) {
    if (files.push(item) < Math.min(maxFiles, firstBatchSize * 2 ** Math.floor(index / maxThreads))) continue;
    yield { index: index++, files };
    files = [];
  }
  if (files.length > 0) yield { index, files };
}
