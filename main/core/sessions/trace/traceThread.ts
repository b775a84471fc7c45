import { once } from "node:events";
import type { Trajectory } from "../../../../common/sessions/trajectory.ts";
import { startWorker } from "../../process/startWorker.ts";
import type { VerifiedTrace } from "./traceVerification.ts";
import type { TraceQuestion } from "./traceWorker.ts";

/** What a log tells, checked beside the main thread; null when it can't be read. */
export function askTraceThread(path: string, want: "trace"): Promise<VerifiedTrace | null>;
export function askTraceThread(path: string, want: "trajectory"): Promise<Trajectory | null>;
export async function askTraceThread(path: string, want: TraceQuestion["want"]): Promise<unknown> {
  const question: TraceQuestion = { path, want };
  const worker = startWorker("traceWorker", import.meta.url, question);
  try {
    const [answer] = await once(worker, "message");
    return answer;
  } catch {
    return null;
  } finally {
    void worker.terminate();
  }
}
