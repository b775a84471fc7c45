/** Routines in the form in which they are given to others: the plan alone, without anything that happened to it. */
import { isRecord, textOf } from "../../../../common/records.ts";
import type { Routine, RoutineBundle, RoutineCaution } from "../../../../common/routines/routine.ts";
import { deriveRoutineCaution, type ToolFacts } from "../plan/routineCaution.ts";
import { normalizeRoutine, routineSchemaVersion } from "../plan/routineRecords.ts";

const bundleKind = "morvane-mivo/routine";

export function writeRoutineBundle({ name, description, steps, parameters, check }: Routine): RoutineBundle {
  return {
    kind: bundleKind,
    schemaVersion: routineSchemaVersion,
    routine: { name, description, steps, parameters, check },
    requires: [...new Set(steps.map(({ tool }) => tool))],
  };
}

export type ReadBundle =
  | { routine: null; reason: string }
  /** The reason says what this machine lacks for it. */
  | { routine: Routine; derived: RoutineCaution; missing: string[]; reason?: string };

/** A bundle from elsewhere; its routine begins anew. What it says of its tools is looked up, not believed. */
export function readRoutineBundle(
  value: unknown,
  facts: ToolFacts,
  { now = 0 }: { now?: number } = {},
): ReadBundle {
  if (!isRecord(value) || value.kind !== bundleKind) {
    return { routine: null, reason: "not a routine bundle" };
  }
  if (value.schemaVersion !== routineSchemaVersion) {
    return { routine: null, reason: `unsupported bundle version ${textOf(value.schemaVersion)}` };
  }
  const { routine: given } = value;
  const routine = isRecord(given) ? asCandidate(given, now) : null;
  if (!routine) return { routine: null, reason: "the bundle holds no usable routine" };
  const derived = deriveRoutineCaution(routine, facts);
  const { missing } = derived;
  const lacks = `needs ${missing.join(", ")}, which this device does not have`;
  return { routine, derived, missing, ...(missing.length > 0 && { reason: lacks }) };
}

/** Only the plan counts: an id or a history of another machine would replace or promote a routine of this one. */
function asCandidate({ name, description, steps, parameters, check }: Record<string, unknown>, now: number) {
  return normalizeRoutine({ name, description, steps, parameters, check }, { now });
}
