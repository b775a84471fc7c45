/**
 * Lets a tool call another tool of the turn. Each such call is decided like one of the model's, and never with less care
 * than the calling tool itself needs.
 */
import { errorText, isRecord, textOf } from "../../../common/records.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import type {
  AssessmentContext,
  AvailabilityEnv,
  CallPlace,
  ToolTier,
} from "../../../common/tools/toolAssessment.ts";
import {
  isDelegationTool,
  type PeerAnswer,
  type ToolArguments,
  type ToolContext,
  tellsOfError,
} from "../../../common/tools/toolDefinition.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { callPlace } from "../../tools/files/callFolder.ts";
import { maxTier, tierRank } from "../../tools/registry/toolLevels.ts";
import { assessToolCall, callCommand, surveyedPlace } from "../approval/toolCallAssessment.ts";
import type { ApprovalDecider } from "../state/turnRequest.ts";
import type { RunTool } from "./toolRun.ts";

/**
 * The model's own call has depth 0, so its tool may call a second one at depth 1, and that one a
 * third at depth 2. The third gets the reason "depth" for each call that it tries.
 */
const peerDepthLimit = 2;
const maxDetailCharacters = 400;

export interface PeerCallerOptions {
  /** The tool that calls. */
  caller: string;
  /** The care that the calling call needs; only asked when it calls others. */
  callerTier(): ToolTier;
  registry: ToolRegistry;
  availEnv?: AvailabilityEnv;
  decide: ApprovalDecider;
  runTool: RunTool;
  baseCtx: ToolContext;
  /** Where the calling call works. */
  place: CallPlace;
  /** 0 for a tool that the model called. */
  depth: number;
  /**
   * Like the consent, this only goes into the assessment of the called tool's own tier; the
   * decider is handed neither.
   */
  allowlist?: string[];
  consent?: AssessmentContext["consent"];
  onEvent?: (event: SessionEvent) => void;
  /** Told how long the user took to decide. */
  onWaited?: (ms: number) => void;
  now?: () => number;
  /**
   * First part of the authorization id. Without it, a call from a to b at depth 1 has the id
   * "peer:a->b:1".
   */
  authorizationScope?: string;
}

export type CallPeer = (name: string, args?: ToolArguments) => Promise<PeerAnswer>;

/**
 * Refusals come back as answers with reached set to false, so a calling tool can go on without the
 * other one. Only the assessment and the decision are guarded that way: what surveyedPlace,
 * summarize or runTool throws goes through to the calling tool.
 */
export function createPeerCaller(options: PeerCallerOptions): CallPeer {
  const { caller, callerTier, registry, decide, runTool, baseCtx, depth, onEvent } = options;
  const { availEnv, allowlist, consent, authorizationScope = "peer", now = Date.now } = options;
  const peerDepth = depth + 1;
  const emit = (event: SessionEvent) => onEvent?.(event);
  const via = caller;

  return async function callPeer(name, args = {}) {
    // Every refusal goes through here, so that the event and the answer give the same reason and
    // detail.
    const unreached = (reason: string, detail: string): PeerAnswer => {
      emit({ type: "peer_call_unreached", tool: name, via, peerDepth, reason, detail });
      return { reached: false, tool: name, reason, detail };
    };
    if (depth >= peerDepthLimit) return unreached("depth", `peer calls stop at depth ${peerDepthLimit}`);
    // Arguments of tools are only known at run time, so the type alone doesn't ensure that the
    // name is a string.
    if (typeof name !== "string" || !name.trim()) return unreached("unknown", "no tool named");
    if (isDelegationTool(name)) {
      return unreached("forbidden", `${name} may not be called from inside a tool`);
    }
    const tool = registry.get(name);
    if (typeof tool?.run !== "function") {
      return unreached("unknown", `no tool named ${name} is available in this turn`);
    }
    if (tool.modelBacked) {
      return unreached("forbidden", `${name} is model-backed and may not be called from inside a tool`);
    }
    const { available, reason: missing } = registry.availability(name, availEnv);
    if (!available) return unreached("unavailable", missing || `${name} cannot run here`);

    // What the tool says relatively is meant from where it works.
    const from = options.place;
    const place = await surveyedPlace(tool, args, callPlace(args, from.root, from.cwd));
    const summary = tool.summarize?.(args) ?? name;
    // Events get this redacted form, while the decider gets the summary as it is.
    const shownSummary = redactSecrets(summary).clean;
    let answer: unknown;
    let tier: ToolTier;
    let askedAt: number | null = null;
    try {
      const own = assessToolCall(registry, { name, args, place, allowlist, consent }).tier;
      // The stricter of both tiers holds. If the caller ranks 2 and the called tool 1, the call is
      // decided at 2 and approval is forced; with 1 and 2 nothing is forced, since the tool's own
      // tier already asks for that care.
      tier = maxTier(callerTier(), own);
      answer = await decide({
        name,
        args,
        command: callCommand(args),
        place,
        summary,
        forceApproval: tierRank(tier) > tierRank(own),
        traceApprovalRequested(extra = {}) {
          // Keeps the first time, so that a decider that asks twice is measured from its first
          // question.
          askedAt ??= now();
          emit({ type: "approval_requested", tool: name, via, summary: shownSummary, ...extra });
        },
      });
      // Skipped when nobody was asked or when the decision threw. The lower bound of 0 covers a
      // clock that was set back.
      if (askedAt !== null) options.onWaited?.(Math.max(0, now() - askedAt));
    } catch (error) {
      const message = errorText(error);
      // A decision that fails counts as a refusal, so the tool doesn't run.
      return unreached("failed", `approval could not be decided: ${message}`);
    }
    // The decider may answer with a bare verdict or with a record that holds one. Whatever isn't
    // exactly "run" ends below without a run, a missing answer too.
    const verdict = isRecord(answer) ? answer.verdict : answer;
    if (verdict === "report") return unreached("reported", "the user asked for this call to be reworked");
    if (verdict !== "run") {
      const reason = isRecord(answer) ? textOf(answer.reason) : "";
      return unreached("denied", reason ? `denied: ${reason}` : "denied by the approval gate");
    }

    emit({ type: "peer_call", tool: name, via, peerDepth, summary: shownSummary, cwd: place.cwd || null });
    const result = await runTool(tool, name, args, {
      ...baseCtx,
      defaultCwd: from.cwd,
      place,
      peerDepth,
      peerCaller: caller,
      callPeer: createPeerCaller({
        ...options,
        caller: name,
        // Hands on the joined tier, not the called tool's own one. A strict tool that calls a mild
        // one, which calls a third, thus still has its own strictness applied to the third.
        callerTier: () => tier,
        place,
        depth: peerDepth,
      }),
      authorization: {
        id: `${authorizationScope}:${caller}->${name}:${peerDepth}`,
        source: "peer",
      },
    });
    // Comes before the exit code, since a cancelled run may also have a code other than 0 and
    // would then be told as "failed".
    if (result.aborted) return unreached("aborted", "cancelled before it finished");
    // A result without a numeric exit code passes unless it tells of an error.
    if (tellsOfError(result.error) || (typeof result.exitCode === "number" && result.exitCode !== 0)) {
      return unreached(
        "failed",
        textOf(result.output).slice(0, maxDetailCharacters) || "the tool reported an error",
      );
    }
    emit({ type: "peer_call_result", tool: name, via, peerDepth, exitCode: result.exitCode ?? null });
    return { reached: true, tool: name, result, output: registry.render(name, result) };
  };
}
