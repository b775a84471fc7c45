/** A routine from what a chat did: the calls that worked, with what the log kept of their arguments. */
import { isRecord, textOf } from "../../../../common/records.ts";
import type { Routine, RoutineDraftNote } from "../../../../common/routines/routine.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import { isDelegationTool } from "../../../../common/tools/toolDefinition.ts";
import type { TraceDigest } from "../../../core/sessions/trace/traceDigest.ts";
import { normalizeRoutine, routineMaxSteps } from "../plan/routineRecords.ts";

export interface TraceDraft {
  /** Null for a name that can't be. */
  routine: Routine | null;
  notes: RoutineDraftNote[];
}

/** Whose commands mean something else in another folder. */
const toolsWithFolder = ["run_command", "run_js"];

export function draftRoutineFromTrace(
  { tools: { calls, results } }: Pick<TraceDigest, "tools">,
  { name, description = "", now = 0 }: { name: string; description?: string; now?: number },
): TraceDraft {
  const succeeded = new Set(results.filter(hasSucceeded).map(({ callId }) => callId));
  const notes: RoutineDraftNote[] = [];
  const steps: object[] = [];
  for (const { tool, callId, args, cwd } of calls) {
    if (typeof tool !== "string" || !tool) continue;
    if (isDelegationTool(tool)) {
      notes.push({ message: `skipped ${tool}: a routine does not delegate` });
    } else if (!succeeded.has(callId)) {
      notes.push({ message: `skipped ${tool}: that call did not succeed` });
    } else if (steps.length === routineMaxSteps) {
      notes.push({ message: `stopped at ${routineMaxSteps} steps; the rest of the session was not carried` });
      break;
    } else {
      const id = `s${steps.length + 1}`;
      const kept = replayableArgs(args, (message) => notes.push({ step: id, message }));
      const folder = toolsWithFolder.includes(tool) && typeof cwd === "string" && cwd ? { cwd } : {};
      steps.push({ id, tool, args: { ...folder, ...kept } });
    }
  }
  const check = { kind: "steps_succeeded" };
  return { routine: normalizeRoutine({ name, description, steps, parameters: [], check }, { now }), notes };
}

function hasSucceeded({ exitCode, error, aborted }: StoredEvent): boolean {
  return exitCode === 0 && !error && aborted !== true;
}

function replayableArgs(args: unknown, note: (message: string) => void): object {
  if (!isRecord(args)) return {};
  if (isCut(args)) {
    note("the trace truncated this call's arguments; the step needs them filled in");
    return {};
  }
  const kept = Object.entries(args).filter(([key, value]) => {
    if (isWhole(value)) return true;
    note(`"${key}" was redacted in the trace and cannot be replayed; supply it as a parameter`);
    return false;
  });
  return Object.fromEntries(kept);
}

/** Whether the log kept all of a value. With a part of it, a step would run another command or write another file. */
function isWhole(value: unknown): boolean {
  if (Array.isArray(value)) return value.every(isWhole);
  if (isRecord(value)) return !isCut(value) && Object.values(value).every(isWhole);
  return !/\[redacted(?::[a-z]+)?\]|…\[truncated\]$/.test(textOf(value));
}

function isCut(value: object): boolean {
  return "_truncated" in value;
}
