/** Checks the seals of a log in a thread of its own, as a long one takes seconds. */
import { readFileSync } from "node:fs";
import { parentPort, workerData } from "node:worker_threads";
import { type VerifiedTrace, verifyTrace } from "./traceVerification.ts";
import { buildTrajectory } from "./trajectory.ts";

export interface TraceQuestion {
  path: string;
  /** The trace itself, or how its runs went. */
  want: "trace" | "trajectory";
}

const { path, want } = workerData as TraceQuestion;
const trace: VerifiedTrace = verifyTrace(readFileSync(path, "utf8"));
parentPort?.postMessage(
  want === "trace" ? trace : buildTrajectory(trace.trusted, { integrity: trace.integrity }),
);
