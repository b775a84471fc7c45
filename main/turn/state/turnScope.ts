/** What all steps of one running turn share. */
import type { UnknownRecord } from "../../../common/records.ts";
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import type { EffortClass } from "../../../common/sessions/effortClass.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import type { ShellRunner } from "../../../common/tools/shellRun.ts";
import type { AvailabilityEnv } from "../../../common/tools/toolAssessment.ts";
import type { ModelBackedRun, ToolContext } from "../../../common/tools/toolDefinition.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { contextWindow } from "../../core/model/contextWindow.ts";
import type { RoundTiming } from "../../core/model/usage.ts";
import type { ToolRank } from "../../tools/registry/toolRanking.ts";
import type { CallIssue } from "./toolCallParsing.ts";
import type { TurnRequest, TurnRules } from "./turnRequest.ts";
import type { TurnStep } from "./turnSteps.ts";
import type { UsageMeter } from "./usageMeter.ts";

export interface TurnScope {
  readonly messages: ChatMessage[];
  readonly registry: ToolRegistry;
  readonly rules: TurnRules;
  readonly emit: (event: SessionEvent) => void;
  readonly exec: ShellRunner;
  readonly signal?: AbortSignal;
  readonly now: () => number;
  readonly usage: UsageMeter;
  /** The working folder, or empty. */
  readonly cwd: string;
  /** Of the model that the turn asks, in tokens. It may turn out to be smaller meanwhile. */
  window(): number;
  readonly toolCtx: ToolContext;
  /** Runs a tool's own turn of the model for one of its calls. */
  runModelBacked(request: UnknownRecord, callId: string): Promise<ModelBackedRun>;
  readonly availability: AvailabilityEnv;
  /** Every authorization of this turn begins with it. */
  readonly authorizationScope: string;
  readonly effortClass?: EffortClass;
  readonly outerCallId?: string;

  /** What the model last called that can't run; empty once it got over that. */
  issues: CallIssue[];
  /** What it answered before it was sent back to its plan. */
  heldAnswer: string;
  readonly steps: TurnStep[];
  /** Tools that can't run in this turn, whatever the model tries. */
  readonly excluded: Set<string>;
  ranTools: boolean;
  ranks: ReadonlyMap<string, ToolRank>;
  /** Of the current round. */
  timing: RoundTiming | null;
  /** Of rounds that ended in a nudge, until an event takes them along. */
  carriedRounds: RoundTiming[];
}

/** The timing fields of the next event. */
export function takeTiming(turn: TurnScope): Partial<RoundTiming> & { carriedRounds?: RoundTiming[] } {
  const { carriedRounds } = turn;
  turn.carriedRounds = [];
  return { ...turn.timing, ...(carriedRounds.length > 0 && { carriedRounds }) };
}

export function windowOfTurn({ client, modelOverride, inference }: TurnRequest): number {
  return client.windowOf?.({ model: modelOverride, request: inference }) ?? contextWindow();
}
