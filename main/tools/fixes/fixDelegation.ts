/** Hands to a coding agent what no program can mend. */
import { fenceThirdPartyText } from "../../../common/text/fences.ts";
import { cleanText, indentText } from "../../../common/text/text.ts";
import type { FrontierConfig, FrontierRunner } from "../../../common/tools/services.ts";
import type { ToolContext, ToolResult } from "../../../common/tools/toolDefinition.ts";
import {
  type DelegationTargetId,
  getDelegationTarget,
  isDelegationTarget,
  targetForHarness,
} from "../../safety/agents/delegationTargets.ts";
import { prepareFrontierLaunch } from "../../safety/agents/frontierDispatch.ts";
import type { PrDiagnosis } from "./pullDiagnosis.ts";

export interface WorkItem {
  /** One line. */
  instruction: string;
  /** What reviewers wrote. */
  body?: string;
}

export interface FixAgent {
  target: DelegationTargetId;
  label: string;
  runner: FrontierRunner;
}

/** Null when there is none to delegate to. */
export function fixAgent({ target, agent, runner }: FrontierConfig = {}): FixAgent | null {
  const id = isDelegationTarget(target) ? target : targetForHarness(agent);
  return id && runner ? { target: id, label: getDelegationTarget(id)?.label ?? id, runner } : null;
}

export function fixDelegationPrompt(diagnosis: PrDiagnosis, items: readonly WorkItem[]): string {
  const { number, head, base, url } = diagnosis;
  return [
    `You are fixing pull request #${number} (branch \`${head}\` → \`${base}\`): ${url}`,
    "Work in this repository, make the necessary code changes, and commit them. Do the following:",
    ...items.map(({ instruction, body = "" }, at) =>
      fenceThirdPartyText(`${at + 1}. ${cleanText(instruction)}`, {
        author: "the PR reviewers",
        separator: "\n",
        text: body.trim() && indentText(body, "   "),
      }),
    ),
    "When done, ensure the project's tests and build pass.",
  ].join("\n");
}

/** What is told of the contract with the result; the run itself is null when it was stopped. */
export async function delegateFix(
  { target, runner }: FixAgent,
  task: string,
  contract: unknown,
  context: ToolContext,
  root: string,
): Promise<{ exitCode: number | null; aborted: boolean; traces: Partial<ToolResult> }> {
  const launch = prepareFrontierLaunch({
    requested: contract,
    target,
    cwd: root,
    parent: context.capabilityContract,
    authorization: context.authorization,
  });
  const { effective } = launch.capabilityContract;
  const used = { contractId: effective.id, use: launch.launchUse };
  const trace = { ...launch.capabilityContract, mode: "inline" };
  const { traceCapabilityContract: tellContract, traceCapabilityExercised: tellUse } = context;
  tellContract?.(trace);
  tellUse?.(used);
  const { exitCode, aborted } = await runner(target, task, {
    cwd: root,
    signal: context.signal,
    capabilityContract: effective,
  });
  const capabilityTraceEmitted = Boolean(tellContract && tellUse);
  return {
    exitCode,
    aborted,
    traces: { capabilityContracts: [trace], capabilityExercises: [used], capabilityTraceEmitted },
  };
}
