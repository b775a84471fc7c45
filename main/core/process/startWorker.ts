import { Worker } from "node:worker_threads";

/** Starts the worker `<name>.ts` that lies beside the module at `from`, which is its `import.meta.url`. */
export function startWorker(name: string, from: string, workerData?: unknown): Worker {
  // Built, it still lies beside it. Run from source, as in tests, it has to be bundled first.
  return from.endsWith(".ts")
    ? new Worker(new URL("../../../testing/sourceWorker.mjs", import.meta.url), {
        argv: [new URL(`./${name}.ts`, from).href],
        workerData,
      })
    : new Worker(new URL(`./${name}.js`, from), { workerData });
}
