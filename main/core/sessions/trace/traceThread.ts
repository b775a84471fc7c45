import type { Trajectory } from "../../../../common/sessions/trajectory.ts";
import { askWorker } from "../../process/startWorker.ts";
import type { VerifiedTrace } from "./traceVerification.ts";
import type { TraceQuestion } from "./traceWorker.ts";

/** What a log tells, checked beside the main thread; null when it can't be read. */
export function askTraceThread(path: string, want: "trace"): Promise<VerifiedTrace | null>;
export function askTraceThread(path: string, want: "trajectory"): Promise<Trajectory | null>;
export async function askTraceThread(path: string, want: TraceQuestion["want"]): Promise<unknown> {
  const question: TraceQuestion = { path, want };
  return askWorker("traceWorker", import.meta.url, question).catch(() => null);
}
