/** Routines, which the user knows as skills: short plans over the tools that there are. */
import type { ConnectorCatalogEntry } from "../connectors/connectorEntry.ts";
import type { UnknownRecord } from "../records.ts";
import type { EffortClass } from "../sessions/effortClass.ts";
import type { ToolEffect, ToolTier } from "../tools/toolAssessment.ts";

export interface Routine {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly steps: readonly RoutineStep[];
  readonly parameters: readonly RoutineParameter[];
  readonly check: RoutineCheck;
  readonly effortClass: EffortClass;
  readonly provenance: "authored" | "graduated";
  /** The user's own words on it. */
  readonly prose: string;
  readonly version: number;
  /** The last real run, in milliseconds since 1970. */
  readonly lastFiredAt?: number;
  /** Of its skill file as last written. */
  readonly fileHash?: string;
  /** Real runs that passed, one after the other. */
  readonly cleanRuns: number;
  /** The agent may call it as a tool. */
  readonly graduated: boolean;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface RoutineStep {
  readonly id: string;
  readonly tool: string;
  /** With places such as `{{name}}` for parameters. */
  readonly args: UnknownRecord;
  readonly note?: string;
}

export interface RoutineParameter {
  readonly name: string;
  readonly description: string;
  readonly required: boolean;
  /** A value that it had; a number says that it is one. */
  readonly example?: string | number;
}

/** What says whether a run worked. */
export interface RoutineCheck {
  readonly kind: "output_contains" | "steps_succeeded";
  readonly value?: string;
}

/** How much care a routine needs, from the tools that it calls. */
export interface RoutineCaution {
  tier: ToolTier;
  effect: ToolEffect;
  reachesNetwork: boolean;
  /** Tools that this machine doesn't have. */
  missing: string[];
}

export interface RoutineRunOutcome {
  ok: boolean;
  dryRun: boolean;
  steps: RoutineStepOutcome[];
  output: string;
  /** The step that ended the run. */
  failedStep?: string;
  check: { kind: RoutineCheck["kind"]; passed: boolean; reason: string };
}

export interface RoutineStepOutcome {
  id: string;
  tool: string;
  ok: boolean;
  /** Only told of, not called. */
  skipped: boolean;
  output: string;
  error?: string;
}

/** A way to mend a step that failed. */
export interface RoutinePatch {
  id: string;
  label: string;
  /** Null drops the step. */
  step: RoutineStep | null;
}

export interface RoutineAttempt {
  /** As it is after the run. */
  routine: Routine;
  outcome: RoutineRunOutcome;
  derived: RoutineCaution;
  /** None when the run worked. */
  patches: RoutinePatch[];
  /** Arguments that differed between runs, and the routine that asks for them. */
  parameterProposal?: RoutineParameter[];
  parameterizedRoutine?: Routine;
}

/** A routine that can be given to others. */
export interface RoutineBundle {
  kind: "morvane-mivo/routine";
  schemaVersion: 1;
  routine: Pick<Routine, "name" | "description" | "steps" | "parameters" | "check">;
  /** The tools that it calls. */
  requires: string[];
}

/** A skill's way: tried, callable as a tool, and allowed to run unasked. */
export type RoutineLadderState = "candidate" | "skill" | "pinned";

export interface ListedRoutine extends Routine {
  derived: RoutineCaution;
  toolName: string;
  ladderState: RoutineLadderState;
}

/** A routine that others publish and that isn't installed here. */
export interface CatalogRoutine {
  id: string;
  title: string;
  summary: string;
  provenance: Required<NonNullable<ConnectorCatalogEntry["provenance"]>>;
  /** Of the routine. */
  name: string;
  /** Their number. */
  steps: number;
  requires: string[];
  delivered: true;
  /** Missing while routines can't run. */
  derived?: RoutineCaution;
}

export interface RoutineLists {
  routines: ListedRoutine[];
  catalog: CatalogRoutine[];
}

/** What a draft couldn't take over, and who wrote it. */
export interface RoutineDraftNote {
  /** The step that it is about. */
  step?: string;
  message: string;
}

export interface RoutineAttemptRequest {
  id: string;
  params?: UnknownRecord;
  /** Default true. */
  dryRun?: boolean;
  /** Other values for arguments of the steps, by step and argument, for this run alone. */
  argumentOverrides?: Readonly<Record<string, UnknownRecord>>;
}

export interface ImportedRoutine {
  routine: Routine;
  derived: RoutineCaution;
  /** Tools that this machine doesn't have; the routine is there all the same. */
  missing: string[];
}

/** A change brings the whole list along. */
export type RoutineReply<Result extends object> =
  | (Result & { ok: true; error?: undefined; routines: ListedRoutine[] })
  | (Partial<Result> & { ok: false; error: string; routines?: undefined });
