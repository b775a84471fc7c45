/*
 * Builds a tool that starts a coding agent as a background job and returns as soon as the
 * dispatcher has given a job id. A call passes the cancel check, then the check for a task, then
 * authorization, and only then reaches the dispatcher. Errors from the last two become failed
 * results instead of rejections, and a refused contract also carries a record of the denial. The
 * contract is traced before the dispatch, its use after it, because the use needs the job id.
 */
import { errorText, textOf, trimmed } from "../../../common/records.ts";
import { delegatedAgentAuthor, fenceToolOutput } from "../../../common/text/fences.ts";
import type { AgentDispatcher } from "../../../common/tools/services.ts";
import type {
  ToolArguments,
  ToolContext,
  ToolDefinition,
  ToolResult,
} from "../../../common/tools/toolDefinition.ts";
import { type DelegationTargetId, delegationTargets } from "../../safety/agents/delegationTargets.ts";
import { contractSummary } from "../../safety/agents/frontierDispatch.ts";
import { CapabilityContractError } from "../../safety/contracts/capabilityContracts.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "../files/toolResults.ts";
import { authorizeDelegation, delegationPart } from "./delegation.ts";

const name = "dispatch_agent";
/**
 * Stands in the traces of both started and refused jobs. Authorization gets its own word for the
 * same thing, "frontier-detached".
 */
const mode = "async";

export interface DispatchAgentOptions {
  target: DelegationTargetId;
  dispatch: AgentDispatcher;
}

/** Starts a coding agent on a task that goes on after the turn. */
export function createDispatchAgentTool({ target, dispatch }: DispatchAgentOptions): ToolDefinition {
  const part = delegationPart(target, "The self-contained task to hand to the background agent.");
  const { parameters } = part;
  const label = {
    type: "string",
    description:
      'Short human label for the job (e.g. "fix flaky auth test"). Defaults to a slice of the task.',
  };
  // `parameters` must follow the spread of the shared part, or the added `label` would be lost. It
  // isn't in `required`, so a call may leave it out.
  return {
    ...part,
    name,
    description: `Start ${delegationTargets[target].label} on a task in the background. Returns immediately with a job id — it does NOT wait for the work; use check_jobs to report progress and results. Once running the agent can be stopped but not undone. Prefer delegate when the user wants the result in this same turn, and run_command for small direct actions.`,
    parameters: { ...parameters, properties: { ...parameters.properties, label } },
    stop: "abandon",
    summarize({ label, task, contract }) {
      // White space is folded before the cut, so the 80 characters count the folded text: "fix\n
      // the test" becomes "fix the test". This fallback serves the summary alone; the dispatcher
      // gets the trimmed label, even an empty one, and answers with the label that the result
      // shows.
      const shown = trimmed(label) || textOf(task).trim().replace(/\s+/g, " ").slice(0, 80);
      return `dispatch agent: ${shown} (${contractSummary(contract)})`.trim();
    },
    async run(args, context) {
      const cancelled = cancelledResult(name, context);
      if (cancelled) return { ...cancelled, target, agent: target };
      const task = trimmed(args.task);
      if (!task) return failedResult(name, "task is required; nothing was dispatched");
      try {
        // The `await` matters: without it, a rejection would pass by the catch and leave `run` as
        // an error.
        return await dispatched(args, context, task);
      } catch (error) {
        return failedResult(name, `dispatch failed: ${errorText(error)}`, refusal(error, args, context));
      }
    },
    // The job line appears only when the result isn't one that `renderUnfinished` words itself.
    render: (result) =>
      renderUnfinished(result, name, delegatedAgentAuthor) ??
      fenceToolOutput(`[${name}:${target} job ${result.jobId}]`, {
        fallbackAuthor: delegatedAgentAuthor,
        text: result.output,
      }),
  };

  async function dispatched(args: ToolArguments, context: ToolContext, task: string): Promise<ToolResult> {
    const { cwd, requested, effective, launchUse } = authorizeDelegation(
      target,
      args,
      context,
      "frontier-detached",
    );
    // No job exists yet, so this trace lacks the `jobId` that the result's copy of the contract
    // has. If the dispatcher fails, this trace stays and no use is traced.
    context.traceCapabilityContract?.({ mode, requested, effective });
    const { jobId, label } = await dispatch({
      target,
      task,
      label: trimmed(args.label),
      cwd,
      capabilityContract: effective,
      from: context.workOrigin,
    });
    const exercise = { jobId, contractId: effective.id, use: launchUse };
    context.traceCapabilityExercised?.(exercise);
    const output = `Dispatched "${label}" as job ${jobId}. It runs in the background; call check_jobs to see progress and the result.`;
    return succeededResult(name, output, {
      target,
      agent: target,
      jobId,
      label,
      capabilityTraceEmitted: Boolean(context.traceCapabilityContract && context.traceCapabilityExercised),
      capabilityContract: { requested, effective, jobId, mode },
      capabilityExercises: [exercise],
    });
  }
}

/** What was asked for and not given, for the session's trace. */
function refusal(error: unknown, { contract }: ToolArguments, context: ToolContext): Partial<ToolResult> {
  // Other failures, such as one from the dispatcher, add nothing: they aren't denials by the
  // contract rules.
  if (!(error instanceof CapabilityContractError)) return {};
  // A null `effective` marks that nothing was granted. `contractId` is that of the turn's
  // contract, or null when the turn has none.
  return {
    capabilityContract: { requested: contract, effective: null, mode },
    capabilityDenials: [
      {
        contractId: context.capabilityContract?.id ?? null,
        use: { operation: name, requested: contract },
        code: error.code,
        reason: error.message,
      },
    ],
  };
}
