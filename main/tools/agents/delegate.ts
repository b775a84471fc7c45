/*
 * Builds a tool that hands one task to a coding agent and stays pending until the runner settles.
 * Authorization comes first and throws when the contract can't be met, so the runner gets the
 * effective contract, not the one the call asked for. The result of the runner is then widened
 * with the target, the traces and perhaps an explanation, and render turns these into a heading
 * over the fenced output. Target, model and effort are fixed when the tool is created; a call
 * can't change them.
 */
import { textOf } from "../../../common/records.ts";
import { delegatedAgentAuthor, fenceToolOutput } from "../../../common/text/fences.ts";
import type { FrontierConfig, FrontierRunner } from "../../../common/tools/services.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { type DelegationTargetId, delegationTargets } from "../../safety/agents/delegationTargets.ts";
import { contractSummary } from "../../safety/agents/frontierDispatch.ts";
import { authorizeDelegation, delegationPart } from "./delegation.ts";
import { explainModelRejection } from "./modelRejection.ts";

export interface DelegateOptions extends Pick<FrontierConfig, "model" | "effort" | "requires"> {
  target: DelegationTargetId;
  runner: FrontierRunner;
}

/** Has a coding agent do a larger task, and waits for it. */
export function createDelegateTool({
  target,
  runner,
  model,
  effort,
  requires,
}: DelegateOptions): ToolDefinition<{ target: string; explanation: string }> {
  const { label } = delegationTargets[target];
  return {
    ...delegationPart(target, "The self-contained task to hand to the frontier agent.", requires),
    name: "delegate",
    description: `Hand a larger coding task to ${label} running on this machine. Use it for real, multi-file code changes that exceed a single command; Mivo maps its approved contract into native permission settings. Prefer run_command for small, direct actions.`,
    stop: "interrupt",
    summarize: ({ task, contract }) =>
      `delegate to ${label}: ${textOf(task)} (${contractSummary(contract)})`.trim(),
    async run(args, context) {
      const { cwd, requested, effective, launchUse } = authorizeDelegation(
        target,
        args,
        context,
        "frontier-inline",
      );
      // These two objects go to the session's hooks and into the result, so both tell the same
      // story. The contract's id ties the exercise to it.
      const trace = { mode: "inline", requested, effective };
      const exercise = { contractId: effective.id, use: launchUse };
      context.traceCapabilityContract?.(trace);
      context.traceCapabilityExercised?.(exercise);
      const result = await runner(target, textOf(args.task), {
        cwd,
        signal: context.signal,
        model,
        effort,
        capabilityContract: effective,
      });
      // A cancelled run doesn't count as failed, whatever its exit code: aborted with code 1 gives
      // false. Without a cancel, anything but 0 fails, a missing code too.
      const hasFailed = !result.aborted && result.exitCode !== 0;
      const explanation =
        hasFailed && explainModelRejection({ agentLabel: label, model, output: result.output });
      // The fields after the spread win over fields of the same name from the runner.
      return {
        ...result,
        ...(explanation && { explanation }),
        target,
        agent: target,
        capabilityTraceEmitted: Boolean(context.traceCapabilityContract && context.traceCapabilityExercised),
        capabilityContract: trace,
        capabilityExercises: [exercise],
      };
    },
    render({ aborted, exitCode, explanation, output }) {
      const state = aborted ? "cancelled by user" : `exit ${exitCode}`;
      const head = [`[delegate:${target} ${state}]`, explanation].filter(Boolean).join("\n");
      return fenceToolOutput(head, { author: target, fallbackAuthor: delegatedAgentAuthor, text: output });
    },
  };
}
