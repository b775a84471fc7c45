/** A routine from what a chat did: the calls that worked, with what the log kept of their arguments. */
import { isAbsolute } from "node:path";
import { isRecord, textOf, type UnknownRecord } from "../../../../common/records.ts";
import type { Routine, RoutineDraftNote } from "../../../../common/routines/routine.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import { isDelegationTool } from "../../../../common/tools/toolDefinition.ts";
import type { TraceDigest } from "../../../core/sessions/trace/traceDigest.ts";
import { normalizeRoutine, routineMaxSteps } from "../plan/routineRecords.ts";
import { planTool } from "./authorRequest.ts";

export interface TraceDraft {
  /** Null for a name that can't be. */
  routine: Routine | null;
  notes: RoutineDraftNote[];
}

export interface TraceDraftOptions {
  name: string;
  description?: string;
  now?: number;
  /** Whether a tool works at a service, which knows nothing of folders here. */
  isElsewhere?(tool: string): boolean;
}

export function draftRoutineFromTrace(
  { tools: { calls, results } }: Pick<TraceDigest, "tools">,
  { name, description = "", now = 0, isElsewhere = () => false }: TraceDraftOptions,
): TraceDraft {
  const succeeded = new Set(results.filter(hasSucceeded).map(({ callId }) => callId));
  const notes: RoutineDraftNote[] = [];
  const steps: object[] = [];
  for (const { tool, callId, args, cwd } of calls) {
    if (typeof tool !== "string" || !tool) continue;
    if (isDelegationTool(tool)) {
      notes.push({ message: `skipped ${tool}: a routine does not delegate` });
    } else if (tool === planTool) {
      notes.push({ message: `skipped ${tool}: a routine is a plan itself` });
    } else if (!succeeded.has(callId)) {
      notes.push({ message: `skipped ${tool}: that call did not succeed` });
    } else if (steps.length === routineMaxSteps) {
      notes.push({ message: `stopped at ${routineMaxSteps} steps; the rest of the session was not carried` });
      break;
    } else {
      const id = `s${steps.length + 1}`;
      const kept = replayableArgs(args, (message) => notes.push({ step: id, message }));
      steps.push({ id, tool, args: { ...kept, ...(!isElsewhere(tool) && folderOf(cwd, kept)) } });
    }
  }
  const check = { kind: "steps_succeeded" };
  return { routine: normalizeRoutine({ name, description, steps, parameters: [], check }, { now }), notes };
}

/** In another folder, what a call names would mean something else, unless it says wholly where it is. */
function folderOf(cwd: unknown, { path, output = path }: UnknownRecord): UnknownRecord {
  const isPlaced = [path, output].every((named) => isAbsolute(textOf(named)));
  return textOf(cwd) && !isPlaced ? { cwd } : {};
}

function hasSucceeded({ exitCode, error, aborted }: StoredEvent): boolean {
  return exitCode === 0 && !error && aborted !== true;
}

function replayableArgs(args: unknown, note: (message: string) => void): UnknownRecord {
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
