/** Runs a turn and keeps how it went: in its session, in memory and in telemetry. */

import { errorText } from "../../../common/records.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { effortMetadata } from "../loop/effortTurn.ts";
import { attempt } from "../state/attempt.ts";
import { stoppedText } from "../state/turnEnds.ts";
import { describeTurnError } from "../state/turnErrorText.ts";
import type { TurnRequest, TurnResult } from "../state/turnRequest.ts";
import { createUsageMeter, type UsageMeter } from "../state/usageMeter.ts";
import { createToolCallRecorder, lastSuccessfulCwd, type ToolCallRecorder } from "./toolCallRecorder.ts";
import type { MemorySignature, TurnEpisode, TurnMemory } from "./turnMemory.ts";
import { remembered } from "./turnRecall.ts";
import type { TurnServices } from "./turnServices.ts";

interface KindOfTurn {
  /** Telemetry hears which tools it ran. */
  countsTools?: true;
  /** Telemetry hears of its failures, under this name. */
  failurePlace?: string;
  /** Its end is news, until a window has shown it. */
  marksUnread?: true;
  describeError?: (error: unknown) => string;
}

/** All in which turns differ here, by what began them. */
const kindsOfTurns = {
  chat: { countsTools: true, failurePlace: "main:chat", marksUnread: true },
  background: { countsTools: true, failurePlace: "main:background", marksUnread: true },
  hook: { countsTools: true, failurePlace: "main:hook", marksUnread: true },
  remote: { countsTools: true },
  live: { describeError: errorText },
  watch: {},
} satisfies Record<string, KindOfTurn>;

export interface TurnToRecord {
  /** Nothing is remembered of a session that isn't kept. */
  sessionId: string;
  signal: AbortSignal;
  /** Gets the rows of the turn, and the one that tells why there is no answer. */
  append(row: SessionEvent): void;
  /** Prepares the turn and runs it with what is given here. */
  run(recorded: Required<Pick<TurnRequest, "usage" | "onEvent">>): Promise<TurnResult>;
  /** What memory finds the turn by. Asked at the end, as some of it only shows by then. Without it nothing is remembered. */
  episode?(): RememberedAs;
}

export interface RememberedAs extends Pick<TurnEpisode, "context" | "origin" | "unattended"> {
  signature: MemorySignature | null;
  /** Where the turn worked when no command tells it. */
  folder?: string;
}

export interface TurnEnd {
  outcome: TurnEpisode["outcome"];
  /** The answer, or why there is none; empty when a stop left it without one. */
  text: string;
  /** Null when the turn threw the error. */
  result: TurnResult | null;
  error?: unknown;
  /** The calls of its tools with their results. */
  toolRows: SessionEvent[];
}

/** Never throws for a turn that failed. */
export async function recordedTurn(
  services: TurnServices,
  kind: keyof typeof kindsOfTurns,
  { sessionId, signal, append, run, episode }: TurnToRecord,
): Promise<TurnEnd> {
  const {
    countsTools,
    failurePlace,
    marksUnread,
    describeError = describeTurnError,
  }: KindOfTurn = kindsOfTurns[kind];
  const recorder = createToolCallRecorder();
  const recordInvocation = countsTools ? services.toolInvocationRecorder?.() : undefined;
  const usage = createUsageMeter();
  const startedAt = Date.now();
  const toolRows: SessionEvent[] = [];
  const onEvent = (event: SessionEvent) => {
    recorder.onEvent(event);
    recordInvocation?.(event);
    if (event.type === "tool_call" || event.type === "tool_result") toolRows.push(event);
    append(event);
  };
  let end: TurnEnd;
  try {
    const result = await run({ usage, onEvent });
    end = { outcome: outcomeOf(result, signal), text: result.text, result, toolRows };
  } catch (error) {
    end = { outcome: "stopped", text: "", result: null, error, toolRows };
    if (signal.aborted) {
      append({ type: "assistant_done", text: stoppedText, stopped: true });
    } else {
      end.outcome = "error";
      end.text = describeError(error);
      if (failurePlace) services.recordTurnException(error, failurePlace);
      append({ type: "error", text: end.text });
    }
  }

  const { outcome, result } = end;
  const turnMs = Date.now() - startedAt;
  if (marksUnread && outcome !== "stopped") {
    attempt(services.log, "session not marked as unread", () => services.sessions.markUnread(sessionId));
  }
  if (!episode) return end;
  const effort = result && effortMetadata(result, turnMs);
  const went = { sessionId, outcome, recorder, usage, turnMs, ...(effort && { effort }) };
  rememberTurn(services, { ...episode(), ...went });
  return end;
}

function outcomeOf(result: TurnResult, signal: AbortSignal): TurnEpisode["outcome"] {
  if (result.stopped || result.truncated || signal.aborted) return "stopped";
  // Work that ended in the middle isn't done, whatever was said last.
  return result.incomplete ? "error" : "completed";
}

interface FinishedTurn extends RememberedAs, Pick<TurnEpisode, "outcome" | "effort"> {
  sessionId: string;
  recorder: ToolCallRecorder;
  usage: UsageMeter;
  turnMs: number;
}

function rememberTurn(
  services: TurnServices,
  { sessionId, signature, recorder, usage, turnMs, folder = "", ...episode }: FinishedTurn,
): void {
  if (!signature || services.sessions.isEphemeral(sessionId)) return;
  const tools = recorder.tools();
  const observations = recorder.observations();
  const worked = lastSuccessfulCwd(observations) ?? folder;
  const record = (memory: TurnMemory) => {
    const skill = services.routineSkill?.(tools);
    memory.record({
      ...episode,
      sessionId,
      signature,
      tools: [...tools],
      cwd: (tools.has("run_command") && worked !== services.home && worked) || null,
      observations,
      usage: { ...usage.snapshot(), turnMs },
      ...(skill && { skill }),
    });
  };
  remembered(services, record, undefined);
}
