/** A session as a list of who did what, with whose permission, as pages show it. */
import type { TraceIntegrity } from "./traceIntegrity.ts";

export type RunStatus = "running" | "completed" | "stopped" | "failed";

export interface TrajectoryRun {
  id: string;
  /** From 1. */
  ordinal: number;
  startedAt: string;
  endedAt: string;
  status: RunStatus;
  prompt: string;
  origin: unknown;
  totalEntries: number;
  visibleEntries: number;
  omittedEntries: number;
}

export interface TrajectoryEntry {
  id: number;
  runId: string;
  callId?: string;
  ts: string;
  kind: string;
  title: string;
  summary: string;
  status?: string;
  details: unknown;
  /** Who did it, and where that was asked for. */
  provenance: unknown;
  authorization?: unknown;
}

export interface Trajectory {
  version: 0 | 1;
  integrity: TraceIntegrity;
  modelEnvelopes: number;
  origin: unknown;
  totalRuns: number;
  omittedRuns: number;
  runs: TrajectoryRun[];
  totalEntries: number;
  omittedEntries: number;
  limited: boolean;
  entries: TrajectoryEntry[];
}
