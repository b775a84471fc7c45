/** The threads that match patterns. They wait for the next search, since starting one takes longer than most searches. */
import { EventEmitter, once } from "node:events";
import type { Worker } from "node:worker_threads";
import { startWorker } from "../../core/process/startWorker.ts";
import type { SearchAnswers, SearchRequests } from "./searchWorker.ts";

/** For all searches together. More threads would slow each other down, and take much memory. */
export const maxThreads = 4;
/** They hold some 15 MB each. */
const maxRestMs = 60_000;

const resting: Worker[] = [];
let atWork = 0;
/** Tells those who wait for a thread, in the order in which they came. */
const ends = new EventEmitter().setMaxListeners(0);
let dismissal: NodeJS.Timeout | undefined;

/** What one thread finds; null when the signal fires, which ends the thread in the middle of its work. */
export async function askSearchThread<Kind extends keyof SearchRequests>(
  request: SearchRequests[Kind] & { kind: Kind },
  signal?: AbortSignal,
): Promise<SearchAnswers[Kind] | null> {
  try {
    while (atWork >= maxThreads) await once(ends, "end", { signal });
    return (await ask(request, signal)) as SearchAnswers[Kind];
  } catch (error) {
    if (signal?.aborted) return null;
    throw error;
  }
}

async function ask(request: object, signal: AbortSignal | undefined): Promise<unknown> {
  const thread = resting.pop() ?? startWorker("searchWorker", import.meta.url);
  atWork++;
  try {
    thread.ref();
    thread.postMessage(request);
    const [answer] = await once(thread, "message", { signal });
    rest(thread);
    return answer;
  } catch (error) {
    thread.terminate();
    throw error;
  } finally {
    atWork--;
    ends.emit("end");
  }
}

function rest(thread: Worker): void {
  thread.unref();
  resting.push(thread);
  clearTimeout(dismissal);
  dismissal = setTimeout(() => {
    for (const idle of resting.splice(0)) idle.terminate();
  }, maxRestMs).unref();
}
