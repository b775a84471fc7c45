/** One run of a routine: its steps in their order, until one fails. */
import { errorText, isRecord, textOf, type UnknownRecord } from "../../../../common/records.ts";
import type {
  Routine,
  RoutineRunOutcome,
  RoutineStep,
  RoutineStepOutcome,
} from "../../../../common/routines/routine.ts";
import {
  type ToolContext,
  type ToolDefinition,
  tellsOfError,
} from "../../../../common/tools/toolDefinition.ts";
import { callPlace } from "../../../tools/files/callFolder.ts";
import { effectOf } from "../../../tools/registry/toolLevels.ts";
import { assessToolCall, surveyedPlace } from "../../../turn/approval/toolCallAssessment.ts";
import { missingRequiredParams, substituteArgs, typedParams } from "./placeholders.ts";
import type { RoutineRegistry } from "./routineCaution.ts";

export interface RoutineRun {
  registry: RoutineRegistry;
  params?: UnknownRecord;
  ctx: ToolContext;
  /** Calls only what reads, and nothing that holds secrets; default false. */
  dryRun?: boolean;
  /** Of each step, in characters. */
  outputLimit?: number;
}

/**
 * Holds for each step, not for the run: 24 steps can still join to 24 × 4000 characters plus 23
 * line breaks.
 */
const maxOutput = 4000;
const maxErrorCharacters = 200;

/**
 * Missing parameters, failing tools and a failed check come back in the outcome with `ok: false`
 * instead of being thrown, so callers have to look at `ok`.
 */
export async function runRoutine(
  routine: Routine,
  { registry, params: given = {}, ctx, dryRun = false, outputLimit = maxOutput }: RoutineRun,
): Promise<RoutineRunOutcome> {
  const missing = missingRequiredParams(routine, given);
  if (missing.length > 0) {
    const output = `missing required parameter(s): ${missing.join(", ")}`;
    const check = { kind: routine.check.kind, passed: false, reason: "the run never started" };
    return { ok: false, dryRun, steps: [], output, check };
  }
  const params = typedParams(routine, given);
  const steps: RoutineStepOutcome[] = [];
  // Each step is awaited before the next one starts, and the first failure ends the loop. Steps
  // that a dry run skips are `ok`, so they don't end it.
  for (const step of routine.steps) {
    steps.push(
      await runStep(step, substituteArgs(step.args, params), { registry, ctx, dryRun, outputLimit }),
    );
    if (!steps.at(-1)?.ok) break;
  }
  // What a skipped step would have called is left out, or the words "would call ..." could satisfy
  // an `output_contains` check.
  const output = steps
    .filter(({ skipped, output }) => !skipped && output)
    .map((step) => step.output)
    .join("\n");
  const check = evaluateRoutineCheck(routine, steps, output);
  // There is at most one, the last, because the loop stops at it. A run can also fail without one,
  // when the expected text isn't in the output.
  const failed = steps.find(({ ok }) => !ok);
  return {
    ok: !failed && check.passed,
    dryRun,
    steps,
    output,
    ...(failed && { failedStep: failed.id }),
    check,
  };
}

/**
 * `args` are filled in while `saved` still holds the placeholders. Comparing their `cwd` tells a
 * folder that is part of the routine from one that a parameter brought in.
 */
async function runStep(
  { id, tool: name, args: saved }: RoutineStep,
  args: UnknownRecord,
  { registry, ctx, dryRun, outputLimit }: Required<Omit<RoutineRun, "params">>,
): Promise<RoutineStepOutcome> {
  const failed = (error: string, output = "") => ({
    id,
    tool: name,
    ok: false,
    skipped: false,
    output,
    error,
  });
  const tool = registry.get(name);
  if (!tool) return failed(`unknown tool "${name}"`);
  // The step before may have ended by itself all the same.
  if (ctx.signal?.aborted) return failed("aborted");
  try {
    // Worked out inside the `try`, so that an error here fails the step like one thrown by the
    // tool.
    const place = await stepPlace(tool, args, ctx);
    if (dryRun && (effectOf(tool) !== "read" || isDelicate(registry, tool, args, place))) {
      return { id, tool: name, ok: true, skipped: true, output: `would call ${name} (${effectOf(tool)})` };
    }
    // The user saved it with this folder; what only a parameter says may be anybody's word.
    const named = [...(ctx.named ?? []), ...(args.cwd && args.cwd === saved?.cwd ? [place.cwd] : [])];
    // The step's own place and named folders replace those of the context; the rest, such as the
    // abort signal, reaches the tool as it is.
    const result: unknown = await tool.run(args, { ...ctx, place, named });
    const output = stepOutputText(result).slice(0, outputLimit);
    const error = stepErrorText(result);
    return error ? failed(error, output) : { id, tool: name, ok: true, skipped: false, output };
  } catch (error) {
    return failed(errorText(error));
  }
}

/** Where a step works: in its own folder, seen from the one in which the routine was called. */
function stepPlace(tool: ToolDefinition, args: UnknownRecord, { place, defaultCwd = "" }: ToolContext) {
  // Where the context has no place, its default folder serves as both root and current folder, and
  // an empty text if that is missing too.
  return surveyedPlace(tool, args, callPlace(args, place?.root ?? defaultCwd, place?.cwd ?? defaultCwd));
}

/** A read that may show a secret, or for which git would run programs of the repository. */
function isDelicate(
  registry: RoutineRegistry,
  { name, repositories }: ToolDefinition,
  args: UnknownRecord,
  place: Awaited<ReturnType<typeof stepPlace>>,
): boolean {
  const { sensitive, danger, escalated } = assessToolCall(registry, { name, args, place });
  // Escalation alone counts just for tools that declare `repositories`; other reads still run in a
  // dry run when they are merely escalated.
  return sensitive || danger || (escalated && repositories !== undefined);
}

function stepErrorText(result: unknown): string | null {
  if (!isRecord(result)) return null;
  const { error, aborted, exitCode, output, timedOut } = result;
  // The order matters: a stopped call can have `aborted: true` and `exitCode: null` together, and
  // would be reported as unfinished if the exit code were looked at first. The tool's output is
  // preferred to its `error`, which may be a bare `true`.
  if (tellsOfError(error)) {
    const told = textOf(output) || (typeof error === "string" && error) || "tool reported an error";
    return told.slice(0, maxErrorCharacters);
  }
  if (aborted === true) return "aborted";
  if (exitCode === null) return timedOut === true ? "timed out" : "the call did not run to its end";
  return typeof exitCode === "number" && exitCode !== 0 ? `exit ${exitCode}` : null;
}

function stepOutputText(result: unknown): string {
  if (typeof result !== "object" || result === null) return textOf(result);
  const { output, text, result: inner }: UnknownRecord = { ...result };
  // An `output` that is an empty text still counts as found, so a silent tool gives no output
  // rather than its whole result as JSON.
  const found = [output, text, inner].find((value) => typeof value === "string");
  return textOf(found ?? JSON.stringify(result));
}

/** Whether a run did what it is for. Steps that were only told of don't count. */
export function evaluateRoutineCheck(
  { check: { kind, value = "" } }: Pick<Routine, "check">,
  steps: readonly RoutineStepOutcome[],
  output: string,
): RoutineRunOutcome["check"] {
  const run = steps.filter(({ skipped }) => !skipped);
  // Also true when no step ran, as `every` holds for an empty list; hence the separate answer for
  // that case below.
  const isWhole = run.every(({ ok }) => ok);
  if (kind === "output_contains") {
    const isThere = output.toLowerCase().includes(value.toLowerCase());
    const reason = `output ${isThere ? "contains" : "does not contain"} ${JSON.stringify(value)}`;
    return { kind, passed: isWhole && isThere, reason };
  }
  if (run.length === 0) return { kind, passed: false, reason: "no step ran" };
  return { kind, passed: isWhole, reason: isWhole ? "every step succeeded" : "a step failed" };
}
