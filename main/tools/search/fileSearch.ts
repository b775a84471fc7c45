/** Hands files to the threads that search them, and puts together what they find. */
import { availableParallelism } from "node:os";
import type { WalkedFile } from "../files/fileWalk.ts";
import { askSearchThread, maxThreads } from "./searchThreads.ts";
import type { FileFinding, PatternSearch } from "./searchWorker.ts";

export interface FoundFile extends Omit<FileFinding, "at"> {
  file: WalkedFile;
}

export interface FileSearchOptions extends Omit<PatternSearch, "maxLines" | "maxSlowFiles"> {
  signal?: AbortSignal;
  /** The search ends with so many lines. */
  maxLines?: number;
}

/** Names are matched faster than they are handed over. */
const paces = { lines: { batchSize: 250, threads: maxThreads }, names: { batchSize: 2500, threads: 1 } };
const firstBatchSize = 8;
/** In more files, a pattern that takes too long isn't tried. */
export const maxSlowFiles = 3;

/** What was found, in the order of the files. A stop ends the search with what there is. */
export async function searchFiles(
  files: AsyncIterable<WalkedFile> | Iterable<WalkedFile>,
  { signal, maxLines = Number.POSITIVE_INFINITY, ...pattern }: FileSearchOptions,
): Promise<FoundFile[]> {
  const search: PatternSearch = { ...pattern, maxLines, maxSlowFiles };
  const { batchSize, threads } = paces[search.within];
  const batches = inBatches(files, batchSize);
  const found: FoundFile[][] = [];
  let lines = 0;
  let slowFiles = 0;

  async function searchBatches(): Promise<void> {
    while (!signal?.aborted && lines < maxLines && slowFiles < maxSlowFiles) {
      const { value: batch } = await batches.next();
      if (!batch) return;
      const names = batch.files.map(({ abs, rel }) => (search.within === "names" ? rel : abs));
      const findings = await askSearchThread({ search, files: names }, signal);
      found[batch.index] = findings.map(({ at, ...finding }) => {
        lines += finding.lines?.length ?? 0;
        if (finding.skipped === "slow") slowFiles++;
        return { file: batch.files[at] as WalkedFile, ...finding };
      });
    }
  }

  await Promise.all(Array.from({ length: Math.min(threads, availableParallelism()) }, searchBatches));
  return found.flat();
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
