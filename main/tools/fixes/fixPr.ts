/*
 * Takes a pull request from diagnosis to a pushed answer. Mechanical repairs run first, what is
 * left goes to a coding agent if one is configured, and then come the push, the new review request
 * and a short summary. A single list of steps is handed from stage to stage, and it becomes both
 * the output and the material for the summary. Nothing is changed or delegated unless the pull
 * request's own branch is checked out, and a review is requested again only after a successful
 * push.
 */
import { textOf, trimmed } from "../../../common/records.ts";
import { cleanText, indentText } from "../../../common/text/text.ts";
import type { FrontierConfig } from "../../../common/tools/services.ts";
import type {
  ToolArguments,
  ToolContext,
  ToolDefinition,
  ToolResult,
} from "../../../common/tools/toolDefinition.ts";
import { requiresWithCredentials } from "../../../common/tools/toolRequirements.ts";
import { targetCredential } from "../../safety/agents/delegationTargets.ts";
import {
  contractSchema,
  contractSummary,
  frontierTargetVerdict,
} from "../../safety/agents/frontierDispatch.ts";
import { gitBranch } from "../git/gitHelpers.ts";
import { pullArgument, repositoryArgument } from "../git/gitParameters.ts";
import { answerRefusals, namedPull, pullRepository, pullToolTraits, Refusal } from "../pulls/pullCalls.ts";
import { parseReviewerLogins, requestReviewers } from "../pulls/requestReview.ts";
import { clipToolText, completeOnce, runToolCommandOk, stepsReport } from "../shell/toolCommand.ts";
import { delegateFix, type FixAgent, fixAgent, fixDelegationPrompt, workItems } from "./fixDelegation.ts";
import { classifyCheckName, mendChecks } from "./fixers.ts";
import { checkedOutHead, diagnosePr } from "./pullDiagnosis.ts";

const name = "fix_pr";

/** Finds out what keeps a pull request from being merged, and mends what it can. */
export function createFixPrTool({ frontier }: { frontier?: FrontierConfig } = {}): ToolDefinition {
  // Settled once, when the tool is created. It decides together whether the call takes a contract,
  // how it is classified and which credential it requires, so these can't disagree.
  const agent = fixAgent(frontier);
  return {
    name,
    effect: "danger",
    description:
      "Diagnose a pull request and fix what's wrong: run the formatter if formatting/lint checks fail, upgrade packages on a dependency-audit failure, and hand failing tests, requested changes, or merge conflicts to a frontier coding agent. Summarizes the actions taken. Mutates the branch; requires `gh`.",
    parameters: {
      type: "object",
      properties: {
        cwd: repositoryArgument,
        pr: pullArgument,
        push: {
          type: "boolean",
          description: "Push mechanical fixes when done so CI re-runs (default true).",
        },
        reviewer: {
          type: "string",
          description:
            "After a pushed response, re-request this GitHub reviewer (comma-separated logins allowed).",
        },
        ...(agent && { contract: contractSchema(agent.target) }),
      },
      required: [],
    },
    tier: "prompt",
    // Without an agent nothing leaves for anybody's provider.
    classify: agent ? (args, context) => frontierTargetVerdict(agent.label, args, context) : undefined,
    stop: "interrupt",
    ...pullToolTraits,
    requires: requiresWithCredentials(pullToolTraits.requires, agent ? [targetCredential(agent.target)] : []),
    effects: ["worktree", "remote"],
    cost: "heavy",
    // `pr` "7" without a contract gives "fix PR 7", and no `pr` gives "fix current PR".
    summarize: ({ pr, contract }) =>
      `fix ${pr ? `PR ${textOf(pr)}` : "current PR"}${contract ? ` (${contractSummary(contract)})` : ""}`,
    run: (args, context) => answerRefusals(name, context, () => fixPull(args, context, agent)),
    render: ({ output }) => output,
  };
}

async function fixPull(
  args: ToolArguments,
  context: ToolContext,
  agent: FixAgent | null,
): Promise<ToolResult> {
  // The order matters: the repository is needed to name the pull request, and both are needed to
  // diagnose it.
  const root = await pullRepository(context, args, {
    noClient: "the `gh` CLI is not installed or not authenticated",
  });
  const pull = await namedPull(context, args, root, "detached HEAD and no PR given");
  const diagnosis = await diagnosePr(context, root, pull);
  const { number, unreadChecks } = diagnosis;
  // Shared and added to in place by `mendChecks`, `push` and `askAgain`. Replacing the array would
  // cut them off from the report.
  const steps = [`diagnosed PR #${number}: ${diagnosis.headline}`];
  if (unreadChecks) steps.push(`the checks could not be read: ${unreadChecks}`);
  // Stays empty unless an agent is started. `end` reads the variable when it is called, so it
  // reports whatever stands here by then.
  let traces: Partial<ToolResult> = {
    capabilityContracts: [],
    capabilityExercises: [],
    capabilityTraceEmitted: false,
  };
  // Every way out goes through here, so the steps taken so far are reported even when the call
  // stops early. The final text follows after an empty line, and both are left out if it is empty.
  const end = (exitCode: number, finalText: string): ToolResult => ({
    tool: name,
    exitCode,
    steps,
    ...traces,
    ...(context.signal?.aborted && { aborted: true }),
    output: [stepsReport(steps, ""), ...(finalText ? ["", indentText(finalText)] : [])].join("\n"),
  });

  // Elsewhere, whatever is changed would be changed on a branch that nobody meant.
  const branch = await checkedOutHead(context, root, diagnosis);
  // An empty `branch` means that the pull request's head isn't checked out here, and then no
  // repair is started.
  let changed = branch !== "" && (await mendChecks(diagnosis.failing, context, root, steps));
  // `mendChecks` also returns false when stopped, so the signal has to be asked before anything is
  // delegated.
  if (context.signal?.aborted) return end(1, "stopped");
  // With the branch here, only checks that need judgement are left. Without it nothing was
  // repaired, so all failing ones are: `lint` and `unit` give one item in the first case and two
  // in the second.
  const items = workItems(diagnosis, (check) => !branch || classifyCheckName(check) === "judgement");
  if (items.length > 0 && branch && agent) {
    // Asked for only once there is something to delegate, so a purely mechanical fix needs no
    // contract. Ending here also skips the push and the review request.
    if (!args.contract) {
      return end(
        1,
        "frontier delegation needs an explicit capability contract approved with this fix request",
      );
    }
    steps.push(`delegating ${items.length} item(s) to ${agent.label}…`);
    const task = fixDelegationPrompt(diagnosis, items);
    const run = await delegateFix(agent, task, args.contract, context, root);
    // Taken over before the check for a stop, so that a stopped run still reports the contract it
    // ran under.
    traces = run.traces;
    if (run.aborted) return end(1, "stopped during delegation");
    steps.push(`${agent.label} finished (exit ${run.exitCode})`);
    // Holds whatever the exit code, since the agent commits by itself and may have done so before
    // failing.
    changed = true;
  } else if (items.length > 0) {
    steps.push(
      branch
        ? `needs a frontier agent (delegation is off): ${items.length} item(s) require code judgement`
        : `nothing was changed, since the branch \`${cleanText(diagnosis.head)}\` is not checked out here with all of the PR's commits: ${items.length} item(s) are left`,
      ...items.map(({ instruction }) => `  ↳ ${cleanText(instruction)}`),
    );
  }

  // Leaving `push` out means yes; only an explicit false prevents it.
  const pushed = changed && args.push !== false && (await push(branch, context, root, steps));
  // Starts as true so that a call without a reviewer, or without a push, isn't counted as a
  // refused request.
  let isAsked = true;
  if (trimmed(args.reviewer)) {
    if (pushed) isAsked = await askAgain(args.reviewer, pull, context, root, steps);
    else steps.push("review was not re-requested because no pushed response was produced");
  }
  // The answer is fixed here, so no model is asked to summarize.
  if (diagnosis.headline === "healthy") {
    const healthy = "nothing to fix — CI is green, no changes requested, no conflicts.";
    return end(0, [healthy, ...steps].join("\n"));
  }
  const summary = await completeOnce(context, {
    system:
      "Summarize in two or three sentences what was done to fix a pull request, for the author. No preamble.",
    user: steps.join("\n"),
  });
  return end(isAsked ? 0 : 1, summary);
}

async function push(branch: string, context: ToolContext, root: string, steps: string[]): Promise<boolean> {
  // A repair or the agent may have switched branches meanwhile, and a plain `git push` goes by
  // whatever is checked out.
  if ((await gitBranch(context, root)) !== branch) {
    steps.push("not pushed, since another branch is checked out now");
    return false;
  }
  const { ok, out } = await runToolCommandOk(context, "git push", root);
  steps.push(ok ? "pushed" : `push failed:\n${indentText(clipToolText(out, 400))}`);
  return ok;
}

/** Has the reviewers look again; false when GitHub refuses. */
async function askAgain(
  reviewer: unknown,
  pull: string,
  context: ToolContext,
  root: string,
  steps: string[],
): Promise<boolean> {
  const logins = parseReviewerLogins(reviewer);
  try {
    await requestReviewers(context, root, pull, logins);
  } catch (error) {
    // Only a refusal becomes a step in the report. Any other error is passed on, so that it isn't
    // mistaken for GitHub's answer.
    if (!(error instanceof Refusal)) throw error;
    steps.push(`review re-request failed:\n${indentText(clipToolText(`error: ${error.message}`, 600))}`);
    return false;
  }
  steps.push(`re-requested review from ${logins.map((login) => `@${login}`).join(", ")}`);
  return true;
}
