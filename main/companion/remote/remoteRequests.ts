/*
 * Carries out a task from another device as a turn in a session here. `runRemoteRequest` opens or
 * resumes the session, notes it in `running` while it works, and sends its rows both to storage
 * and to the device that asked. Tool calls pass through `decider`, which settles what the rules
 * settle and asks the other device about the rest. The result goes back as the return value and a
 * failure as a throw; both ways the entry in `running` is removed.
 */
import { isRecord, textOf, type UnknownRecord } from "../../../common/records.ts";
import type { IncomingTask } from "../../../common/remote/remoteStatus.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { withoutModelTrace } from "../../../common/sessions/sessionEvent.ts";
import { traceClaimRow } from "../../core/sessions/trace/traceRows.ts";
import { toolRuleKey } from "../../safety/commands/allowlistRules.ts";
import { alwaysAllowRules } from "../../safety/commands/commandGate.ts";
import { decideToolCall } from "../../turn/approval/toolCallDecision.ts";
import { runAppTurn } from "../../turn/runners/appTurn.ts";
import { recordedTurn } from "../../turn/runners/recordedTurn.ts";
import { askSignature } from "../../turn/runners/turnRecall.ts";
import { contextSlice, programPart } from "../../turn/runners/turnRequestParts.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import { attempt } from "../../turn/state/attempt.ts";
import type { ApprovalDecider } from "../../turn/state/turnRequest.ts";
import { askedDetails, liveDecider } from "../voice/live/liveApproval.ts";
import { liveSystemPrompt } from "../voice/live/liveDigest.ts";
import { toolOutcomeSentence } from "../voice/speech/toolOutcome.ts";
import type { RemoteRun } from "./sessions/executor.ts";

/** Stands with every row that was written for another device. */
export type RemoteTag = {
  role: "executor";
  /** Its name. */
  peer: string;
  /**
   * `resumableThread` compares this with the sender of a new request to see whose session it is.
   */
  from: string | undefined;
};

export interface RemoteRequestsOptions {
  services: TurnServices;
  /**
   * Gets just the rules that were newly agreed to, not the whole list.
   */
  saveAllowlist(rules: string[]): void;
  remoteTag(from: string | undefined): RemoteTag;
  /** A task began, or ended. */
  onChange(): void;
}

/** Runs what other devices ask for as turns of this one; their users are asked about what isn't allowed. */
export function createRemoteRequests({
  services,
  saveAllowlist,
  remoteTag,
  onChange,
}: RemoteRequestsOptions) {
  /** By the session here, each with the relay's id. */
  const running = new Map<string, { sid: string; from: string }>();

  async function runRemoteRequest(request: RemoteRun): Promise<UnknownRecord> {
    const { sid, from, prompt, live, signal } = request;
    const { stream, n } = request.request;
    // Both checks come before a session is opened, so a request that is turned down leaves none
    // behind.
    if (stream === true) throw new Error("Mivo executor does not support streaming inference requests");
    if (n !== undefined && n !== 1) throw new Error("Mivo executor supports exactly one inference choice");

    const remote = remoteTag(from);
    const { id, isNew } = openSession(request, remote);
    /** Stored, shown here and sent to the device that asked. */
    const append = (event: SessionEvent) => {
      // The tag is spread last and so takes the place of a `remote` that the event brought, as the
      // user prompt's does.
      const row = { ...event, remote } as SessionEvent;
      services.appendEvent(id, row);
      // What failed is told by the end of the request.
      if (withoutModelTrace(row) && row.type !== "error") request.onEvent(row);
    };
    // The other device learns the session's id before the first event of it arrives.
    request.onThread(id);
    running.set(id, { sid, from: remote.peer });
    onChange();
    try {
      // Goes to the other device alone, past `append`; a resumed session was announced when it
      // began.
      if (isNew) request.onEvent({ type: "session_started", ...frontOf(request), remote });
      append({ type: "user_prompt", text: prompt, remote: true });
      const { digest } = request.context;
      // The digest comes from the other device, so its share of the prompt is held to 4096
      // characters.
      const slice = live ? liveSystemPrompt(textOf(digest).slice(0, 4096)) : "";
      const context = services.baseContext();
      const origin = { surface: "remote", conversationId: live?.conversationId, sessionId: id };
      const { result, error, toolRows } = await recordedTurn(services, "remote", {
        sessionId: id,
        signal,
        append,
        run: (recorded) =>
          runAppTurn(services, {
            sessionId: id,
            ...programPart(services),
            ...recorded,
            messages: structuredClone(request.request.messages.slice(0, -1)),
            prompt,
            screenshotDataUrl: request.screenshotDataUrl ?? undefined,
            context,
            contextSlice: contextSlice(services, { folder: services.home, texts: [slice], prompt }),
            cwdHint: services.home,
            inference: request.request,
            workOrigin: origin,
            rules: { decide: decider(request, id) },
            signal,
          }),
        episode: () => ({ signature: askSignature(services, context, prompt), context, origin }),
      });
      // `recordedTurn` hands a failure back as a value. Thrown here, it reaches the caller after
      // the turn was recorded.
      if (!result) throw error;
      return live ? addSpokenOutcome({ ...result }, toolRows, append) : { ...result };
    } finally {
      running.delete(id);
      onChange();
    }
  }

  // A new session keeps this device's own context but takes the front window from the one that
  // asks. The `remote` and `live` of its meta are the names that `resumableThread` looks for in a
  // first row.
  function openSession(request: RemoteRun, remote: RemoteTag): { id: string; isNew: boolean } {
    const { live } = request;
    const thread = resumableThread(request);
    if (thread) return { id: thread, isNew: false };
    const context = { ...services.baseContext(), ...frontOf(request) };
    const meta = { remote, ...(live && { live: true, conversationId: live.conversationId }) };
    return { id: services.createSession({ context, meta }), isNew: true };
  }

  /** The session that a request goes on with: only one of the device that asks, in which nobody is at work. */
  function resumableThread({ thread, live, from }: RemoteRun): string | null {
    // A request without `from` never resumes: undefined would equal the missing `from` of another
    // unnamed device's session. Spoken conversations get a new session each time.
    if (!thread || live || !from || services.isWorking?.(thread)) return null;
    const { first } = services.sessions.firstRows(thread);
    const isOwn = first !== null && !first.live && isRecord(first.remote) && first.remote.from === from;
    return isOwn ? thread : null;
  }

  // Makes the function that judges each tool call of one task. It lives as long as the task does,
  // and with it the list of rules allowed along the way.
  function decider({ live, requestApproval }: RemoteRun, sessionId: string): ApprovalDecider {
    // Its own saved output is read unasked, as in a chat.
    const named = [services.sessions.workspaceDir(sessionId)];
    // A copy, so that rules added below don't change the settings' own list. They count for the
    // later calls of this task at once.
    const allowed = [...services.settings().allowlist];
    const ask: ApprovalDecider = async (asked) => {
      const { name, args, place, command, summary, forceApproval, traceApprovalRequested } = asked;
      // The other settings are read anew for each call, while the allowlist is the task's own.
      // Both switches for reading unasked are off here, whatever the user chose for work at this
      // device.
      const settings = {
        ...services.settings(),
        allowlist: allowed,
        allowContentReads: false,
        autoApproveReads: false,
      };
      const { verdict, assessment, toolMeta } = decideToolCall({
        call: { name, args, place, named },
        registry: services.registry(),
        settings,
        forceApproval,
        grounds: { surface: "remote" },
      });
      // Only what is left open goes to the other device; a clear run or deny is returned without a
      // question.
      if (verdict !== "ask") return verdict;

      const ruleKey = toolRuleKey(name, toolMeta);
      const ofTool = ruleKey ? [ruleKey] : [];
      // A command can yield several rules, another tool at most its one key. When none comes out,
      // `curatable` is false and "always" isn't offered.
      const rules = name === "run_command" ? alwaysAllowRules(command ?? "", place) : ofTool;
      const { tier, danger, reason } = assessment;
      traceApprovalRequested(askedDetails("remote", assessment));
      const answer = await requestApproval({
        ...(command && { command }),
        ...(place.cwd && { cwd: place.cwd }),
        tool: name,
        tier,
        danger,
        reason,
        summary,
        curatable: !danger && rules.length > 0,
      });
      // The answer comes from another device, so the conditions of `curatable` are checked again.
      // A dangerous call answered with run and always runs this once and leaves no rule.
      if (answer.verdict === "run" && answer.always && !danger && rules.length > 0) {
        // Added before saving, so the rest of the task doesn't depend on whether the rules could
        // be stored.
        allowed.push(...rules);
        attempt(services.log, "rules not saved", () => saveAllowlist(rules));
      }
      return answer.verdict;
    };
    return live ? liveDecider({ services, sessionId, ask }) : ask;
  }

  return {
    runRemoteRequest,
    // `from` is the other device's name here, since `running` was filled with `remote.peer` and
    // not with its id.
    incoming: (): IncomingTask[] => [...running].map(([sessionId, { from }]) => ({ sessionId, from })),
    /** The relay's id of a session here that works for another device. */
    relayIdOf: (id: string) => running.get(id)?.sid,
  };
}

/** What the tools did is told from the rows of the turn, as no model may claim it. */
function addSpokenOutcome(
  result: UnknownRecord,
  events: readonly SessionEvent[],
  append: (event: SessionEvent) => void,
): UnknownRecord {
  // Without an outcome to tell, the result stays as it is and no row is written. Otherwise the
  // same sentence goes into the row and into the result, so the two can't differ.
  const outcome = toolOutcomeSentence(events);
  if (!outcome) return result;
  append(traceClaimRow({ channel: "remote_live", basis: "tool_ledger", text: outcome, spokenText: outcome }));
  return { ...result, outcome };
}

/** The window that was in front at the other device. */
function frontOf({ context }: RemoteRun): { frontApp: string; windowTitle: string } {
  // The context comes from outside, so what isn't text becomes empty and long text is cut: a title
  // of 500 characters keeps its first 400.
  const text = (value: unknown, limit: number) => (typeof value === "string" ? value.slice(0, limit) : "");
  return { frontApp: text(context.frontApp, 200), windowTitle: text(context.windowTitle, 400) };
}
