/** Puts together what the steps of a turn share. */
import { randomUUID } from "node:crypto";
import { isRecord, textOf } from "../../../common/records.ts";
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import { createPlanBoard, type PlanBoard } from "../../../common/sessions/planBoard.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import type { CapabilityUse, EffectiveCapabilityContract } from "../../../common/tools/capability.ts";
import type { AvailabilityEnv } from "../../../common/tools/toolAssessment.ts";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { resolveWorkingFolder } from "../../core/files/workingFolder.ts";
import { findOnPath } from "../../core/process/searchPath.ts";
import {
  traceCapabilityContractRow,
  traceCapabilityDeniedRow,
  traceCapabilityExercisedRow,
  traceCapabilityRouteRow,
  traceModelRequestRow,
  traceModelResponseRow,
} from "../../core/sessions/trace/traceRows.ts";
import {
  CapabilityContractError,
  checkCapabilityUse,
  modelCompleteOperation,
  modelCredentialScope,
} from "../../safety/contracts/capabilityContracts.ts";
import { contractRegistry } from "../../safety/contracts/contractRegistry.ts";
import { buildToolRegistry } from "../../tools/registry/toolAssembly.ts";
import { createToolRegistry } from "../../tools/registry/toolRegistry.ts";
import { execCommand } from "../../tools/shell/shellRunner.ts";
import { replyText } from "../state/toolCallParsing.ts";
import type { TurnRequest, TurnRunner } from "../state/turnRequest.ts";
import { type TurnScope, windowOfTurn } from "../state/turnScope.ts";
import { createUsageMeter } from "../state/usageMeter.ts";
import { runModelBacked } from "./modelBackedRun.ts";
import { modelRetryEvent } from "./modelRetryEvent.ts";

/**
 * `given` and `turn.registry` can differ: the latter is empty when the request turns tools off,
 * and wrapped when a capability contract applies.
 */
export interface TurnSetup {
  turn: TurnScope;
  plan: PlanBoard;
  /** The tools as they were given, whatever of them this turn may use. */
  given: ToolRegistry;
  /** Throws when a contract doesn't allow the model. */
  checkModelUse(): void;
  /** One answer without tools; null when there is no client. */
  complete: NonNullable<ToolContext["complete"]> | null;
}

/**
 * Builds in dependency order: the registry first, then the tool context whose callbacks read it,
 * then the turn scope that holds both. The events themselves go out through the request's
 * `onEvent`, which defaults to doing nothing.
 */
export function setUpTurn(request: TurnRequest, runNested: TurnRunner): TurnSetup {
  const { messages, rules, context = {}, signal, capabilities = {} } = request;
  const { onEvent: emit = () => {}, now = Date.now, usage = createUsageMeter() } = request;
  const { exec = execCommand } = request;
  const given = request.registry ?? buildToolRegistry({ exec });
  // Without a decider no call could be judged, so the turn fails here and not at the first tool
  // call.
  if (typeof rules?.decide !== "function") throw new Error("runTurn: an approval decider is required");
  const { capabilityContract, capabilityJobId: jobId } = rules;
  // Only an explicit `false` empties the registry; an absent `toolsEnabled` keeps the tools.
  const unnarrowed = request.toolsEnabled === false ? createToolRegistry([]) : given;
  const home = textOf(context.home);
  // A hint wins over the folder worked out from the window title and home. When neither gives a
  // path, `cwd` is the empty string, not null.
  const cwd = request.cwdHint ?? resolveWorkingFolder({ windowTitle: context.windowTitle, home }).path ?? "";

  // With a contract, uses and refusals are reported through the two callbacks and become trace
  // rows. Without one, the registry is passed on as the same object.
  const registry = capabilityContract
    ? contractRegistry(unnarrowed, capabilityContract, {
        onExercised: (use, contractId) => emit(traceCapabilityExercisedRow({ jobId, contractId, use })),
        onDenied: (use, contractId, code, reason) =>
          emit(traceCapabilityDeniedRow({ jobId, contractId, use, code, reason })),
      })
    : unnarrowed;
  // Does nothing without a contract, so callers can call it unconditionally.
  const checkModelUse = () => {
    if (capabilityContract) exerciseModel(capabilityContract, jobId, emit);
  };
  const complete = createCompleter(request, emit, checkModelUse);
  const plan = createPlanBoard({ onChange: (snapshot) => emit({ type: "plan", ...snapshot }) });
  // The answers are kept for this turn only; a later turn gets a new cache.
  const hasBin = oncePerProgram(request.hasBin ?? ((program) => findOnPath(program, { home }) !== null));
  // `||` and not `??`, so that an empty platform text also falls back to the real platform.
  const platform = textOf(context.platform) || process.platform;

  // The capabilities are spread first, so a field named below replaces one of the same name, even
  // when its value here is undefined.
  const toolCtx: ToolContext = {
    ...capabilities,
    signal,
    defaultCwd: cwd,
    named: rules.named,
    plan,
    beforeFileMutation: rules.beforeFileMutation,
    home,
    exec,
    complete: complete ?? (async () => ""),
    // Asks the turn's registry and not `given`, so a tool finds no peers through it in a turn
    // whose tools are switched off.
    peersCovering: (kind) => registry.covering(kind),
    commandSandboxEnabled: rules.commandSandboxEnabled,
    commandSandboxExcludedCommands: [...(rules.commandSandboxExcludedCommands ?? [])],
    platform,
    hasBin,
    workspaceDir: request.workspaceDir,
    workOrigin: request.workOrigin,
    capabilityContract,
    // The job id comes after the spread, because an undefined one in the trace would otherwise
    // overwrite the turn's. In the two callbacks below the spread comes last, so the trace's own
    // fields win.
    traceCapabilityContract: (trace) =>
      emit(traceCapabilityContractRow({ ...trace, jobId: trace.jobId ?? jobId })),
    traceCapabilityRoute: (trace) => emit(traceCapabilityRouteRow({ jobId, ...trace })),
    traceCapabilityExercised: (trace) => emit(traceCapabilityExercisedRow({ jobId, ...trace })),
    capturePngDataUrl: request.capturePngDataUrl,
  };
  // `messages` is the request's own array, so what is pushed to it is seen by the caller. The
  // lists, set and map further down are new for each turn.
  const turn: TurnScope = {
    messages,
    registry,
    rules,
    emit,
    exec,
    signal,
    now,
    usage,
    cwd,
    // Worked out whenever it is asked, not fixed at setup.
    window: () => windowOfTurn(request),
    toolCtx,
    // The closure names `turn` while `turn` is still being built, which works because it runs only
    // later. The nested run is given `unnarrowed`: the tools before the contract wraps them, but
    // after `toolsEnabled` has been applied.
    runModelBacked: (nested, callId) =>
      runModelBacked(nested, { outer: request, turn, callId, unnarrowed, runTurn: runNested }),
    availability: availabilityOf(platform, hasBin, toolCtx),
    authorizationScope: jobId || `turn:${randomUUID()}`,
    effortClass: request.effortClass,
    outerCallId: request.outerCallId,
    issues: [],
    heldAnswer: "",
    steps: [],
    excluded: new Set(),
    ranTools: false,
    ranks: new Map(),
    timing: null,
    carriedRounds: [],
  };
  return { turn, plan, given, checkModelUse, complete };
}

/**
 * Reduces the turn's abilities to yes or no, so that judging whether a tool is available needs no
 * access to the abilities themselves.
 */
function availabilityOf(
  platform: string,
  hasBin: (program: string) => boolean,
  { spawn, capture, probes, clipboard, images }: ToolContext,
): AvailabilityEnv {
  return {
    platform,
    hasBin,
    // A variable that is set but empty counts as missing.
    hasEnv: (name) => Boolean(process.env[name]),
    capabilities: {
      spawn: Boolean(spawn),
      capture: Boolean(capture),
      probes: Boolean(probes),
      clipboard: Boolean(clipboard),
      images: Boolean(images),
    },
  };
}

/**
 * `??` searches again only for undefined, so a remembered `false` is an answer too: a program not
 * found at first stays not found, even if it is installed during the turn.
 */
function oncePerProgram(hasBin: (program: string) => boolean): (program: string) => boolean {
  const known = new Map<string, boolean>();
  return (program) => {
    const found = known.get(program) ?? hasBin(program);
    known.set(program, found);
    return found;
  };
}

/**
 * Ends in one of two ways: an exercised row and a normal return, or a denied row and the error
 * thrown on.
 */
function exerciseModel(
  contract: EffectiveCapabilityContract,
  jobId: string | undefined,
  emit: (event: SessionEvent) => void,
): void {
  const use: CapabilityUse = {
    operation: modelCompleteOperation,
    credentials: [modelCredentialScope],
    network: true,
  };
  const contractId = contract.id;
  try {
    checkCapabilityUse(contract, use);
  } catch (error) {
    // Anything can be thrown, so the fields are read only from a record; otherwise the reason is
    // empty and the code is left undefined.
    const { code, message } = isRecord(error) ? error : {};
    const reason = textOf(message);
    emit(traceCapabilityDeniedRow({ jobId, contractId, use, code: textOf(code) || undefined, reason }));
    // The mark travels with the rethrown error and records that its denied row has already been
    // emitted.
    if (error instanceof CapabilityContractError) error.capabilityTraced = true;
    throw error;
  }
  // Stands outside the `try`, so that an error from emitting this row isn't reported as a denial.
  emit(traceCapabilityExercisedRow({ jobId, contractId, use }));
}

function createCompleter(
  { client, signal, traceModel = () => true, modelOverride }: TurnRequest,
  emit: (event: SessionEvent) => void,
  checkModelUse: () => void,
): TurnSetup["complete"] {
  // Null tells the caller that there is no client, while the tool context replaces it with a
  // function that answers with empty text.
  if (typeof client?.chat !== "function") return null;
  return async ({ system, user }) => {
    // Checked on every call and before anything is sent; a refusal rejects the promise.
    checkModelUse();
    const messages: ChatMessage[] = [
      ...(system ? [{ role: "system" as const, content: system }] : []),
      { role: "user", content: user ?? "" },
    ];
    // Asked once per call, so that the request and the response are either both traced or both
    // not.
    const isTraced = traceModel();
    const stream = "completer";
    const reply = await client.chat(messages, [], {
      signal,
      ...(modelOverride && { model: modelOverride }),
      onRetry: (notice) => emit(modelRetryEvent(notice)),
      ...(isTraced && {
        // The client's fields are spread last and win over the defaults before them.
        onRequest: (sent) => emit(traceModelRequestRow({ stream, round: 0, fromIndex: 0, ...sent })),
      }),
    });
    // Not reached when the chat fails, so a traced request can be left without a response row.
    if (isTraced) emit(traceModelResponseRow({ stream, round: 0, message: reply }));
    return replyText(reply) ?? "";
  };
}
