/** Work that outlives the turn which began it. */
import type { CapabilityProvision, EffectiveCapabilityContract } from "../tools/capability.ts";
import type { WorkOrigin } from "../tools/services.ts";
import type { QuestionRequest } from "./agentQuestion.ts";

/** A prompt that runs beside the chat, a coding agent that works for it, or a condition that is waited for. */
export const jobKinds = ["task", "agent", "watch"] as const;
export type JobKind = (typeof jobKinds)[number];

/** Only agents wait, for the user's answer; only watches expire. */
export const jobStatuses = ["running", "done", "failed", "stopped", "waiting", "expired"] as const;
export type JobStatus = (typeof jobStatuses)[number];
const terminalJobStatuses: readonly JobStatus[] = ["done", "failed", "stopped", "expired"];

export interface JobRecord {
  /** That of its session for a task. */
  readonly id: string;
  readonly label: string;
  readonly kind: JobKind;
  readonly origin: JobOrigin;
  /** The session that began it, or a task's own; empty when there is none. */
  readonly sessionId: string;
  readonly status: JobStatus;
  /** Milliseconds since 1970, as all times here. */
  readonly startedAt: number;
  readonly endedAt?: number;
  /** The file that its output is added to. */
  readonly tailPath: string;
  /** Which coding agent. */
  readonly target?: string;
  /** Where it works: a folder. */
  readonly destination?: string;
  readonly capabilityContract?: EffectiveCapabilityContract;
  readonly capabilityProvision?: CapabilityProvision;
  /** What came of it; the end of a long text. */
  readonly resultText?: string;
  /** Only while it waits. */
  readonly question?: string;
  /** Only while it waits; the user can answer a structured one. */
  readonly questionRequest?: QuestionRequest;
  readonly watch?: JobWatch;
  /** The program that works on it. */
  readonly process?: JobProcess;
}

/** Known again by both after the program itself has crashed. */
export interface JobProcess {
  readonly pid: number;
  readonly start: string;
}

/** Where the work was asked for. */
export type JobOrigin = Readonly<Omit<WorkOrigin, "sessionId">>;

export interface JobWatch {
  readonly condition: string;
  readonly deadlineAt: number;
  /** What may be read outside its folder. */
  readonly path?: string;
}

/** Whether a job is over for good. */
export function hasEnded({ status }: Pick<JobRecord, "status">): boolean {
  return terminalJobStatuses.includes(status);
}

/** What tools may know of the jobs. */
export interface JobLookup {
  get(id: string): JobRecord | null;
  /** Newest first. */
  list(filter?: { status?: JobStatus }): JobRecord[];
  /** The end of what it printed. */
  tail(id: string, bytes: number): string;
}
