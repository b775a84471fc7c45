/** The threads that match patterns. They wait for the next search, since starting one takes longer than most searches. */
import { once } from "node:events";
import type { Worker } from "node:worker_threads";
import { startWorker } from "../core/startWorker.ts";
import type { FileFinding, SearchRequest } from "./searchWorker.ts";

export const mostThreads = 4;
/** They hold some 15 MB each. */
const longestRestMs = 60_000;

const resting: Worker[] = [];
let dismissal: NodeJS.Timeout | undefined;

/** What one thread finds. When the signal fires, the thread is ended in the middle of its work and has found nothing. */
export async function askSearchThread(request: SearchRequest, signal?: AbortSignal): Promise<FileFinding[]> {
  const thread = resting.pop() ?? startWorker("searchWorker", import.meta.url);
  thread.ref();
  thread.postMessage(request);
  try {
    const [findings] = (await once(thread, "message", { signal })) as [FileFinding[]];
    rest(thread);
    return findings;
  } catch (error) {
    thread.terminate();
    if (signal?.aborted) return [];
    throw error;
  }
}

function rest(thread: Worker): void {
  thread.unref();
  resting.push(thread);
  // Searches side by side may have started more.
  if (resting.length > mostThreads) resting.shift()?.terminate();
  clearTimeout(dismissal);
  dismissal = setTimeout(() => {
    for (const idle of resting.splice(0)) idle.terminate();
  }, longestRestMs).unref();
}
