/** Hands files to the threads that search them, and puts together what they find. */
import { once } from "node:events";
import { availableParallelism } from "node:os";
import { Worker } from "node:worker_threads";
import type { WalkedFile } from "./fileWalk.ts";
import type { FileFinding, PatternSearch } from "./searchWorker.ts";

export interface FoundFile extends Omit<FileFinding, "at"> {
  file: WalkedFile;
}

export interface FileSearchOptions extends Omit<PatternSearch, "mostLines" | "fileTimeMs"> {
  signal?: AbortSignal;
  /** The search ends with so many lines. */
  mostLines?: number;
  fileTimeMs?: number;
}

/** Built, it lies beside the program. Run from source, as in tests, the program takes the last build's. */
const workerFile = new URL(
  import.meta.url.endsWith(".ts") ? "../../out/main/searchWorker.js" : "./searchWorker.js",
  import.meta.url,
);
/** Names are matched faster than a second thread starts. */
const paces = { lines: { batchSize: 1600, threads: 4 }, names: { batchSize: 2000, threads: 1 } };
/** With a pattern that is too slow for so many files, it isn't the files. */
export const mostSlowFiles = 3;

/** What was found, in the order of the files. A stop ends the search with what there is. */
export async function searchFiles(
  files: AsyncIterable<WalkedFile> | Iterable<WalkedFile>,
  { signal, mostLines = Number.POSITIVE_INFINITY, fileTimeMs = 2000, ...pattern }: FileSearchOptions,
): Promise<FoundFile[]> {
  const search: PatternSearch = { ...pattern, mostLines, fileTimeMs };
  const { batchSize, threads } = paces[search.within];
  const batches = inBatches(files, batchSize);
  const found: FoundFile[][] = [];
  let lines = 0;
  let slowFiles = 0;

  async function searchBatches(): Promise<void> {
    let worker: Worker | undefined;
    try {
      while (!signal?.aborted && lines < mostLines && slowFiles < mostSlowFiles) {
        const { value: batch } = await batches.next();
        if (!batch) return;
        worker ??= new Worker(workerFile, { workerData: search });
        worker.postMessage(batch.files.map(({ abs, rel }) => (search.within === "names" ? rel : abs)));
        const [findings] = (await once(worker, "message", { signal })) as [FileFinding[]];
        found[batch.index] = findings.map(({ at, ...finding }) => {
          lines += finding.lines?.length ?? 0;
          slowFiles += finding.skipped === "slow" ? 1 : 0;
          return { file: batch.files[at] as WalkedFile, ...finding };
        });
      }
    } catch (error) {
      if (!signal?.aborted) throw error;
    } finally {
      worker?.terminate();
    }
  }

  const threadCount = Math.min(threads, availableParallelism());
  await Promise.all(Array.from({ length: threadCount }, searchBatches));
  return found.flat();
}

async function* inBatches<T>(items: AsyncIterable<T> | Iterable<T>, size: number) {
  let files: T[] = [];
  let index = 0;
  for await (const item of items) {
    if (files.push(item) < size) continue;
    yield { index: index++, files };
    files = [];
  }
  if (files.length > 0) yield { index, files };
}
