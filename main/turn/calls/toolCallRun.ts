/** Runs a tool call that may run, with its live output, its checks afterwards and its events. */
import type { UnknownRecord } from "../../../common/records.ts";
import type { SessionRows } from "../../../common/sessions/sessionRows.ts";
import { tildePath } from "../../../common/sessions/workingFolder.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { redactValue } from "../../../common/text/redactValue.ts";
import type { CallPlace } from "../../../common/tools/toolAssessment.ts";
import {
  isDelegationTool,
  resultSucceeded,
  type ToolArguments,
  type ToolContext,
  type ToolDefinition,
  type ToolResult,
  tellsOfError,
} from "../../../common/tools/toolDefinition.ts";
import { firstOutsidePath } from "../../safety/commands/argumentPaths.ts";
import { effectOf, tierOf } from "../../tools/registry/toolLevels.ts";
import { clipMiddle } from "../../tools/shell/outputBounds.ts";
import {
  type CheckedCall,
  type LifecycleReport,
  type LifecycleRunResult,
  runLifecycleChecks,
  withLifecycleReports,
} from "../approval/lifecycleChecks.ts";
import { assessToolCall } from "../approval/toolCallAssessment.ts";
import type { TurnScope } from "../state/turnScope.ts";
import type { TurnStep } from "../state/turnSteps.ts";
import type { BatchStamp } from "./batchStamp.ts";
import { createOutputStreamer, createStatusThrottle } from "./callProgress.ts";
import { createPeerCaller } from "./peerCalls.ts";
import { emitCapabilityTraces, runUntilStopped } from "./toolRun.ts";

/** Connectors may answer with tens of megabytes, which the session and its windows would hold for good. */
const maxShownCharacters = 262_144;

/** One call of the model, as all its steps know it. */
export interface TurnCall {
  tool: ToolDefinition;
  name: string;
  args: ToolArguments;
  /** In events. */
  callId: string;
  /** In the conversation. */
  providerCallId?: string;
  /** The command line, for shell tools. */
  command: string | null;
  place: CallPlace;
  summary: string;
}

export interface CallOutcome extends Pick<ToolResult, "shownLines"> {
  /** What the model reads. */
  content: string;
  /** The part of it that the tool found. */
  output?: string;
  step: TurnStep;
  /** The turn must end. */
  stopped: boolean;
  /** Mivo's own words before it, which the model may follow. */
  told?: string;
}

/** What a finished run left behind. */
export interface FinishedRun {
  result: ToolResult;
  checks: LifecycleRunResult;
  durationMs: number;
}

function checkedCall({ callId, name, args, command, place, summary }: TurnCall): CheckedCall {
  return { id: callId, name, args, command, cwd: place.cwd || null, summary };
}

export function checkCall(
  turn: TurnScope,
  call: TurnCall,
  event: "before_tool_call" | "after_tool_call",
  result?: ToolResult,
): Promise<LifecycleRunResult> {
  const { rules, exec, signal } = turn;
  const { lifecycleChecks: checks = [] } = rules;
  const cwd = call.place.cwd || turn.cwd;
  return runLifecycleChecks({ checks, event, call: checkedCall(call), result, exec, cwd, signal });
}

/** The part of a call's event that doesn't depend on how it came about. */
export function callEvent(turn: TurnScope, { tool, name, callId, args, command, place, summary }: TurnCall) {
  const { home = "" } = turn.toolCtx;
  // Tools that ask a service elsewhere have arguments that only look like paths.
  const readsFiles = effectOf(tool) === "read" && tool.requires?.network !== true;
  const leaves = readsFiles && firstOutsidePath(args, { ...place, home }) !== null;
  return {
    type: "tool_call" as const,
    tool: name,
    callId,
    args: redactValue(args),
    command: command && redactSecrets(command).clean,
    shell: tool.shell === true,
    cwd: place.cwd || null,
    cwdLabel: tildePath(place.cwd, home),
    summary: redactSecrets(summary).clean,
    ...(leaves && { outsideRoot: true as const }),
  };
}

/** Runs the tool and the checks that follow it. */
export async function runCall(turn: TurnScope, call: TurnCall, source: string): Promise<FinishedRun> {
  const { registry, emit, now, usage, toolCtx, rules, availability, authorizationScope } = turn;
  const { tool, name, args, callId, place } = call;
  // Its own turns know by whom they were asked.
  const callContext: ToolContext = {
    ...toolCtx,
    runModelBacked: (request) => turn.runModelBacked(request, callId),
  };
  const progress = { tool: name, callId, emit, now };
  const output = createOutputStreamer(progress);
  const status = createStatusThrottle(progress);
  await rules.ready;
  const startedAt = now();
  let result: ToolResult;
  try {
    result = await runUntilStopped(tool, name, args, {
      ...callContext,
      place,
      onToolOutput: output.onOutput,
      onToolStatus: status.onStatus,
      authorization: { id: `${authorizationScope}:${callId}`, source },
      peerDepth: 0,
      callPeer: createPeerCaller({
        caller: name,
        callerTier: () => callerTier(turn, call),
        registry,
        availEnv: availability,
        decide: rules.decide,
        runTool: runUntilStopped,
        baseCtx: callContext,
        place,
        depth: 0,
        onEvent: emit,
        onWaited: usage.approvalWait,
        now,
        authorizationScope,
      }),
    });
  } finally {
    output.finish();
    status.finish();
  }
  emitCapabilityTraces(result, emit);
  const durationMs = Math.max(0, now() - startedAt);
  turn.ranTools = true;
  usage.toolRun(name, durationMs, args);
  return { result, checks: await checkCall(turn, call, "after_tool_call", result), durationMs };
}

function callerTier({ registry }: TurnScope, { tool, name, args, place }: TurnCall) {
  try {
    return assessToolCall(registry, { name, args, place }).tier;
  } catch {
    return tierOf(tool.tier);
  }
}

/** One call of a round from its first event to its result. */
export async function executeCall(
  turn: TurnScope,
  call: TurnCall,
  {
    source,
    event,
    before,
    stamp,
  }: {
    source: string;
    event: Partial<SessionRows["tool_call"]>;
    before: readonly LifecycleReport[];
    stamp?: BatchStamp;
  },
): Promise<CallOutcome> {
  const { emit, registry, signal } = turn;
  const { name, callId, summary } = call;
  emit({ ...callEvent(turn, call), ...event });
  const { result, checks, durationMs } = await runCall(turn, call, source);
  const { aborted, error } = result;
  emit({
    type: "tool_result",
    tool: name,
    callId,
    command: shownCommand(call),
    exitCode: result.exitCode,
    output: shownOutput({ result, checks }),
    ...(result.notice && { notice: result.notice }),
    aborted: aborted === true,
    error: tellsOfError(error),
    durationMs,
    ...(checks.reports.length > 0 && { lifecycleChecks: checks.reports.map(reportSummary) }),
    ...stamp?.stamp(),
    ...delegationOf(name, result),
  });
  const isDone = resultSucceeded(result) && !checks.denied;
  const rendered = renderSafely(registry, name, result);
  const told = call.tool.told?.(result) ?? "";
  const found = told ? rendered.slice(told.length).replace(/^\n+/, "") : rendered;
  return {
    ...(told && { told }),
    content: withLifecycleReports([...before, ...checks.reports], found),
    output: result.output,
    shownLines: result.shownLines,
    step: { tool: name, summary, outcome: isDone ? "ok" : "failed" },
    stopped: aborted === true || signal?.aborted === true,
  };
}

/** The command line, else what names the call. */
export function shownCommand({ command, summary }: TurnCall): string {
  return redactSecrets(command ?? summary).clean;
}

/** What the session and its windows are told of a run. */
export function shownOutput({ result, checks }: Pick<FinishedRun, "result" | "checks">): string {
  return withLifecycleReports(checks.reports, clipMiddle(result.output, maxShownCharacters));
}

/** A tool that can't put its own result into words must not end the turn. */
export function renderSafely(registry: TurnScope["registry"], name: string, result: ToolResult): string {
  try {
    return registry.render(name, result);
  } catch {
    return registry.render("", { ...result, tool: name });
  }
}

function reportSummary({ check, interpretation }: LifecycleReport): UnknownRecord {
  const { id, name, event } = check;
  return { id, name, event, disposition: interpretation.disposition, reason: interpretation.reason };
}

function delegationOf(
  name: string,
  { agent, jobId, label }: ToolResult,
): Pick<SessionRows["tool_result"], "delegation"> {
  if (!isDelegationTool(name)) return {};
  const mode = name === "dispatch_agent" ? "async" : "inline";
  return { delegation: { mode, agent: agent ?? null, jobId: jobId ?? null, label: label ?? null } };
}
