/** Hands to a coding agent what no program can mend. */
import { textOf } from "../../../common/records.ts";
import { fenceThirdPartyText } from "../../../common/text/fences.ts";
import { cleanText, indentText } from "../../../common/text/text.ts";
import type { FrontierConfig, FrontierRunner } from "../../../common/tools/services.ts";
import type { ToolContext, ToolResult } from "../../../common/tools/toolDefinition.ts";
import { type DelegationTargetId, delegationTargets } from "../../safety/agents/delegationTargets.ts";
import { prepareFrontierLaunch } from "../../safety/agents/frontierDispatch.ts";
import { frontierTarget } from "../agents/delegation.ts";
import { clipToolText } from "../shell/toolCommand.ts";
import type { PrDiagnosis } from "./pullDiagnosis.ts";

/**
 * The two parts are kept apart because `fixDelegationPrompt` numbers the instruction as a task but
 * fences the body as other people's words.
 */
export interface WorkItem {
  /** One line. */
  instruction: string;
  /** What reviewers wrote. */
  body?: string;
}

/**
 * Exists only when both a target and a runner are configured, so its users needn't check for
 * either.
 */
export interface FixAgent {
  target: DelegationTargetId;
  label: string;
  runner: FrontierRunner;
}

/** Null when there is none to delegate to. */
export function fixAgent(frontier?: FrontierConfig): FixAgent | null {
  const target = frontierTarget(frontier);
  const runner = frontier?.runner;
  return target && runner ? { target, label: delegationTargets[target].label, runner } : null;
}

/** What is left for somebody who understands the code; `isLeft` tells it for each failing check. */
export function workItems(diagnosis: PrDiagnosis, isLeft: (check: string) => boolean): WorkItem[] {
  // The order is fixed: conflicts, then one item per check left over, then the review. A
  // conflicted pull request with one such check and requested changes gives three items, and one
  // with none of these gives an empty list.
  const { base, number, conflicted, failing, reviewDecision, reviewNotes } = diagnosis;
  const checks = failing.filter((check) => isLeft(textOf(check.name)));
  return [
    ...(conflicted
      ? [{ instruction: `Resolve the merge conflicts with the base branch \`${base}\` and re-commit.` }]
      : []),
    ...checks.map((check) => {
      const link = check.link ? ` (${textOf(check.link)})` : "";
      // The name comes from outside the program, so it is cleaned before it is quoted, and a check
      // without a usable name is called "unnamed".
      const what = `CI check "${cleanText(check.name, "unnamed")}" is failing${link}`;
      return { instruction: `${what} — investigate and fix it.` };
    }),
    ...(reviewDecision === "CHANGES_REQUESTED"
      ? [
          {
            instruction: `Reviewers requested changes. Address the review comments on PR #${number}.`,
            body: clipToolText(reviewNotes, 3000),
          },
        ]
      : []),
  ];
}

/**
 * Numbers the items from 1. A blank body becomes an empty text, while a real one is indented by
 * three spaces to sit under its number.
 */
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
  // Comes before anything is told or run, so if it throws, the agent is never started. The
  // contract arrives unchecked, as the call gave it, and goes in together with the parent contract
  // and the authorization.
  const launch = prepareFrontierLaunch({
    requested: contract,
    target,
    cwd: root,
    parent: context.capabilityContract,
    authorization: context.authorization,
  });
  // The runner and the use record get the effective contract, not the one that was requested.
  const { effective } = launch.capabilityContract;
  const used = { contractId: effective.id, use: launch.launchUse };
  const trace = { ...launch.capabilityContract, mode: "inline" };
  const { traceCapabilityContract: tellContract, traceCapabilityExercised: tellUse } = context;
  // Told before the run, so that the contract and its use are on record even if the runner throws.
  tellContract?.(trace);
  tellUse?.(used);
  const { exitCode, aborted } = await runner(target, task, {
    cwd: root,
    signal: context.signal,
    capabilityContract: effective,
  });
  // True only if both callbacks were there. With just one of them, half of the trace went untold,
  // so it counts as not emitted.
  const capabilityTraceEmitted = Boolean(tellContract && tellUse);
  // The very objects told above are returned as well, so both records agree. The runner's output
  // isn't passed on, only its exit code and whether it was stopped.
  return {
    exitCode,
    aborted,
    traces: { capabilityContracts: [trace], capabilityExercises: [used], capabilityTraceEmitted },
  };
}
