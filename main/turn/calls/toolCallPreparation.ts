/**
 * Decides what becomes of one tool call of the model: whether it exists and can run here, what the user's checks say, and
 * what the approval decider says. Calls are prepared one after the other, since each may wait for a person.
 */
import type { EffortClass } from "../../../common/sessions/effortClass.ts";
import type { SessionRows } from "../../../common/sessions/sessionRows.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { elideShort } from "../../../common/text/text.ts";
import {
  isDelegationTool,
  type ToolArguments,
  type ToolDefinition,
} from "../../../common/tools/toolDefinition.ts";
import { traceApprovalRequestedRow, traceToolDecisionRow } from "../../core/sessions/trace/traceRows.ts";
import { callPlace } from "../../tools/files/callFolder.ts";
import {
  type ApprovalVerdict,
  deniedResultText,
  normaliseVerdict,
  type RefusalText,
  reportedCallText,
  reportOutcomeText,
} from "../approval/approvalVerdict.ts";
import {
  type LifecycleReport,
  lifecycleDenialText,
  withLifecycleReports,
} from "../approval/lifecycleChecks.ts";
import { callCommand, surveyedPlace } from "../approval/toolCallAssessment.ts";
import { effortAllowsDelegation } from "../state/effortClasses.ts";
import type { UsableCall } from "../state/toolCallParsing.ts";
import type { DecideRequest } from "../state/turnRequest.ts";
import { type TurnScope, takeTiming } from "../state/turnScope.ts";
import type { TurnStep } from "../state/turnSteps.ts";
import type { BatchStamp } from "./batchStamp.ts";
import { type CallOutcome, checkCall, executeCall, shownCommand, type TurnCall } from "./toolCallRun.ts";

/**
 * A settled call already has its answer for the model. The other kind has been allowed but not
 * started; its tool runs only when execute is called.
 */
export type PreparedCall =
  | { kind: "settled"; outcome: CallOutcome }
  | { kind: "run"; concurrent: boolean; execute(stamp?: BatchStamp): Promise<CallOutcome> };

/**
 * The order matters: whether the tool exists, the effort class, whether it can run here, the
 * user's checks, then the decider. A person is thus not asked about a call that an earlier step
 * refuses, and a check can still force the approval.
 */
export async function prepareCall(
  turn: TurnScope,
  { name, args, wire }: UsableCall,
  position: number,
): Promise<PreparedCall> {
  // Counts the plan call even if it is refused further down.
  if (name === "update_plan") turn.usage.planCall();
  // Adds the place in the conversation to the provider's id, so an id that comes again in a later
  // round still differs. With 7 messages, id "a" at position 2 becomes "a#9", and inside the outer
  // call "b#3" it becomes "b#3/a#9".
  const ownId = `${wire.id}#${turn.messages.length + position}`;
  const callId = turn.outerCallId ? `${turn.outerCallId}/${ownId}` : ownId;
  const tool = turn.registry.get(name);
  if (!tool) return unknownTool(turn, name, callId, args);
  const call = turnCall(turn, tool, args, callId, wire.id);

  const { effortClass } = turn;
  if (effortClass && isDelegationTool(name) && !effortAllowsDelegation(effortClass)) {
    return deniedByEffort(turn, call, effortClass);
  }
  const availability = turn.registry.availability(name, turn.availability);
  if (!availability.available) return unavailable(turn, call, availability.reason);

  const before = await checkCall(turn, call, "before_tool_call");
  const { reports } = before;
  if (before.denied) return deniedByCheck(turn, call, before.denied, reports);

  const { verdict, asked, approvalMs } = await decideCall(turn, call, {
    forceApproval: before.forceApproval,
    props: rankingOf(turn, name),
  });
  const { source, reason } = verdict;
  // Left out when nobody was asked, so that a wait of 0 ms and no wait stay distinct in the
  // events.
  const waited = approvalMs === null ? {} : { approvalMs };
  // Shared by denied and reported calls: the reports of the checks before the call go into both
  // the event and what the model reads.
  const settle = (
    fields: Partial<SessionRows["tool_result"]>,
    output: string,
    { told, content }: RefusalText,
    outcome: TurnStep["outcome"],
  ) => {
    emitRefusal(turn, call, withLifecycleReports(reports, output), { ...fields, ...waited });
    const text = { told, content: withLifecycleReports(reports, content) };
    // Read after the decision, since the turn may have been stopped while a person was being
    // asked.
    return settled(call, text, outcome, turn.signal?.aborted === true);
  };
  if (verdict.verdict === "deny") {
    const output = reason ? `Denied: ${reason}` : "Denied by user.";
    const content = deniedResultText({ summary: call.summary, reason, source, command: call.command });
    return settle({ denied: true, ...(reason && { reason }) }, output, content, "denied");
  }
  if (verdict.verdict === "report") {
    const { aspect } = verdict;
    const content = reportedCallText({
      call: elideShort(call.command ?? call.summary, call.summary),
      aspect,
    });
    const fields = { reported: true as const, ...(aspect && { reportAspect: aspect }) };
    return settle(fields, reportOutcomeText(aspect), content, "reported");
  }
  // Taken while the call is prepared, not in execute, which may be called later.
  const event = { providerCallId: wire.id, ...takeTiming(turn), ...waited };
  return {
    kind: "run",
    concurrent: mayRunConcurrently({ tool, asked, source }),
    execute: (stamp) =>
      executeCall(turn, call, { source: source ?? "policy", event, before: reports, stamp }),
  };
}

export function turnCall(
  turn: TurnScope,
  tool: ToolDefinition,
  args: ToolArguments,
  callId: string,
  providerCallId?: string,
): TurnCall {
  const { name } = tool;
  return {
    tool,
    name,
    args,
    callId,
    providerCallId,
    command: callCommand(args),
    place: callPlace(args, turn.cwd),
    summary: tool.summarize?.(args) ?? name,
  };
}

/** Only a tool that says so may run beside others. */
export function declaresNoEffects(tool: ToolDefinition | undefined): boolean {
  // A tool that declares no effects field at all counts as having effects; only an explicit empty
  // list passes.
  return Array.isArray(tool?.effects) && tool.effects.length === 0;
}

/** What a person has allowed runs alone, so that they can follow it. */
function mayRunConcurrently({
  tool,
  asked,
  source,
}: {
  tool: ToolDefinition;
  asked: boolean;
  source?: string;
}): boolean {
  // The source is looked at besides asked because a decider may name "human" as the source without
  // having reported a question.
  return declaresNoEffects(tool) && !asked && source !== "human";
}

export interface DecidedVerdict {
  verdict: ApprovalVerdict;
  /** A person was asked. */
  asked: boolean;
  /**
   * Null when nobody was asked; 0 is a real wait.
   */
  approvalMs: number | null;
}

/** Asks the decider, measures how long a person took, and writes down what was decided. */
export async function decideCall(
  turn: TurnScope,
  { tool, name, args, callId, command, place, summary }: TurnCall,
  { forceApproval, props }: Pick<DecideRequest, "forceApproval" | "props">,
): Promise<DecidedVerdict> {
  const { now, emit, usage } = turn;
  let askedAt: number | null = null;
  // The place is surveyed first, and the decider sees the unredacted summary. Only the rows that
  // are emitted have it redacted.
  const answer = await turn.rules.decide({
    name,
    args,
    command,
    place: await surveyedPlace(tool, args, place),
    summary,
    forceApproval,
    ...(props && { props }),
    traceApprovalRequested(extra = {}) {
      // Only the first question sets the time. Asked at 1000 and again at 3000, with the answer at
      // 4500, the wait is 3500 ms.
      askedAt ??= now();
      const told = { callId, tool: name, summary: redactSecrets(summary).clean, ...extra };
      emit(traceApprovalRequestedRow(told));
    },
  });
  const approvalMs = askedAt === null ? null : Math.max(0, now() - askedAt);
  if (approvalMs !== null) {
    usage.approvalWait(approvalMs);
  }
  const verdict = normaliseVerdict(answer);
  // A decider that names no source is taken as a person if one was asked, else as policy. The
  // source is therefore set in each verdict returned here.
  const source = verdict.source ?? (approvalMs === null ? "policy" : "human");
  emit(traceToolDecisionRow({ callId, tool: name, ...verdict, source }));
  return { verdict: { ...verdict, source }, asked: approvalMs !== null, approvalMs };
}

/**
 * Undefined for a tool without a rank, and decideCall then leaves the props out of the request.
 */
function rankingOf({ ranks }: TurnScope, name: string): DecideRequest["props"] {
  const ranked = ranks.get(name);
  if (!ranked) return undefined;
  const { rank, candidateCount, propensity } = ranked;
  return { chosenRank: rank, candidateCount, propensity };
}

/**
 * Refusals for an unknown tool, the effort class or availability keep the default and let the turn
 * go on. Those by a check or the decider pass on whether the turn was aborted.
 */
function settled(
  { name, summary }: Pick<TurnCall, "name" | "summary">,
  text: RefusalText,
  outcome: TurnStep["outcome"],
  stopped = false,
): PreparedCall {
  return { kind: "settled", outcome: { ...text, step: { tool: name, summary, outcome }, stopped } };
}

/** The result event of a call that never ran. */
function emitRefusal(
  turn: TurnScope,
  call: TurnCall,
  output: string,
  fields: Partial<SessionRows["tool_result"]>,
  command = shownCommand(call),
): void {
  // The given fields come after the common ones and could replace them. Two callers pass the
  // redacted summary as the command, so that the event shows it even where a command line exists.
  const { name, callId } = call;
  turn.emit({
    type: "tool_result",
    tool: name,
    callId,
    command,
    exitCode: null,
    output,
    ...fields,
    ...takeTiming(turn),
  });
}

function unknownTool(turn: TurnScope, name: string, callId: string, args: ToolArguments): PreparedCall {
  const reason = "unavailable — no tool by that name is available in this turn";
  // While issues are noted, readReply doesn't grant another try for a faulty reply; a reply
  // without issues empties the list again.
  turn.issues.push({ tool: name, reason: "unknown_tool" });
  turn.emit({
    type: "tool_result",
    tool: name,
    callId,
    command: redactSecrets(callCommand(args) ?? name).clean,
    exitCode: null,
    output: `${name}: ${reason}`,
    unavailable: true,
  });
  // The name was written by the model, so it goes into the content, and the told part holds only
  // fixed words.
  const text = { told: `[unavailable] ${reason}`, content: name };
  return settled({ name, summary: name }, text, "unavailable");
}

function deniedByEffort(turn: TurnScope, call: TurnCall, effort: EffortClass): PreparedCall {
  const { name, callId } = call;
  const reason = `the ${effort} effort class does not delegate; finish within this turn's budget or escalate`;
  // The effort class refuses the tool whatever its arguments are, so the tool itself is excluded.
  // A denial by a check or the decider concerns one call and excludes nothing.
  turn.excluded.add(name);
  turn.emit(traceToolDecisionRow({ callId, tool: name, verdict: "deny", source: "effort-class", reason }));
  const summary = redactSecrets(call.summary).clean;
  emitRefusal(turn, call, `Denied: ${reason}`, { denied: true, reason }, summary);
  return settled(call, { told: `[denied by effort class] ${reason}`, content: "" }, "denied");
}

function unavailable(turn: TurnScope, call: TurnCall, reason: string | null): PreparedCall {
  const { name, callId } = call;
  turn.excluded.add(name);
  turn.emit(traceToolDecisionRow({ callId, tool: name, verdict: "deny", source: "unavailable" }));
  const summary = redactSecrets(call.summary).clean;
  const lasts = "this will not change during this turn";
  const text = `unavailable — ${reason} · ${summary} · ${lasts}`;
  emitRefusal(turn, call, text, { unavailable: true }, summary);
  // Leaves out the summary, which may hold text from the arguments; the model gets it as content
  // instead.
  const told = `[unavailable] unavailable — ${reason} · ${lasts}`;
  return settled(call, { told, content: call.summary }, "unavailable");
}

function deniedByCheck(
  turn: TurnScope,
  call: TurnCall,
  denied: LifecycleReport,
  reports: readonly LifecycleReport[],
): PreparedCall {
  const { name, callId } = call;
  const reason = lifecycleDenialText(denied);
  turn.emit(traceToolDecisionRow({ callId, tool: name, verdict: "deny", source: "lifecycle-check", reason }));
  // Holds the reports of all checks before the call, not just the one that denied it. The same
  // text goes to the event and the model, while the told part stays a fixed phrase.
  const output = withLifecycleReports(reports, `Denied: ${reason}`);
  emitRefusal(turn, call, output, { denied: true, reason });
  const text = { told: "[denied by lifecycle check]", content: output };
  return settled(call, text, "denied", turn.signal?.aborted === true);
}
