import { once } from "node:events";
import { Worker } from "node:worker_threads";

/** Starts the worker `<name>.ts` that lies beside the module at `from`, which is its `import.meta.url`. */
export function startWorker(name: string, from: string, workerData?: unknown): Worker {
  // Built, it still lies beside it. Run from source, as in tests, it has to be bundled first.
  const worker = from.endsWith(".ts")
    ? new Worker(new URL("../../../testing/sourceWorker.mjs", import.meta.url), {
        argv: [new URL(`./${name}.ts`, from).href],
        workerData,
      })
    : new Worker(new URL(`./${name}.js`, from), { workerData });
  // One that fails just after it was given up must not end the program.
  return worker.on("error", () => {});
}

/** What a worker answers that is started for one question; fails with it, and when the signal fires. */
export async function askWorker(
  name: string,
  from: string,
  question: unknown,
  signal?: AbortSignal,
): Promise<unknown> {
  const worker = startWorker(name, from, question);
  try {
    const [answer] = await once(worker, "message", { signal });
    return answer;
  } finally {
    void worker.terminate();
  }
}
