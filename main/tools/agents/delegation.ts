/** What the tools have in common that hand work to a coding agent. */
import type {
  AuthorizedContract,
  CapabilityProvision,
  CapabilityUse,
} from "../../../common/tools/capability.ts";
import type { FrontierConfig } from "../../../common/tools/services.ts";
import type { ToolArguments, ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { frontierHarnesses } from "../../core/settings/harnesses.ts";
import {
  type DelegationTargetId,
  delegationTargets,
  isDelegationTarget,
  targetForHarness,
} from "../../safety/agents/delegationTargets.ts";
import {
  contractSchema,
  frontierTargetVerdict,
  prepareFrontierLaunch,
} from "../../safety/agents/frontierDispatch.ts";
import { frontierProvision } from "../../safety/contracts/provisionPresets.ts";
import { matchProvision, requirementFromContract } from "../../safety/contracts/provisions.ts";
import { callFolder } from "../files/callFolder.ts";

/**
 * A known `target` wins over `agent`. An unknown or missing one falls back to the lookup by
 * `agent`, and so does a call without any config.
 */
export function frontierTarget({ target, agent }: FrontierConfig = {}): DelegationTargetId | null {
  return isDelegationTarget(target) ? target : targetForHarness(agent);
}

/** The authority of a delegation tool, and what its arguments mean. */
export function delegationPart(
  target: DelegationTargetId,
  taskDescription: string,
  { bins }: FrontierConfig["requires"] = {},
) {
  const { label, harness, credential } = delegationTargets[target];
  // The exact types are kept so that a tool can spread this part and still read
  // `parameters.properties` to add its own. Name, description, summary and run are left to that
  // tool. For `bins`, an empty list stays empty; the harness's own program stands in when none is
  // given.
  return {
    effect: "danger",
    tier: "prompt",
    parameters: {
      type: "object",
      properties: {
        task: { type: "string", description: taskDescription },
        cwd: {
          type: "string",
          description: "Working directory for the agent. Defaults to the turn's working directory.",
        },
        contract: contractSchema(target),
      },
      required: ["task", "contract"],
    },
    requires: { bins: bins ?? [frontierHarnesses[harness].bin], network: true, credentials: [credential] },
    classify: (args, context) => frontierTargetVerdict(label, args, context),
    surface: "desktop",
    effects: ["worktree"],
    cost: "heavy",
    category: "Delegation",
  } as const satisfies Partial<ToolDefinition>;
}

/**
 * Adds the folder and the use to the contract pair, so that a tool can launch and trace from one
 * value.
 */
export interface AuthorizedDelegation extends AuthorizedContract {
  cwd: string;
  launchUse: CapabilityUse;
}

/** Compares the call's contract with what the turn may do and the agent's program can keep; throws what is wrong. */
export function authorizeDelegation(
  target: DelegationTargetId,
  args: ToolArguments,
  context: ToolContext,
  mode: "frontier-inline" | "frontier-detached",
): AuthorizedDelegation {
  const cwd = callFolder(args, context);
  // The folder must be known before this step, since the launch is prepared for it. The turn's own
  // contract goes in as the parent of the requested one.
  const { capabilityContract, launchUse } = prepareFrontierLaunch({
    requested: args.contract,
    target,
    cwd,
    parent: context.capabilityContract,
    authorization: context.authorization,
  });
  // Built from the effective contract: what was merely requested plays no part in the match with
  // the backend.
  const requirement = requirementFromContract(capabilityContract.effective, { surface: mode });
  // An inline run needs a backend only for the length of the call, a detached one needs a job that
  // outlasts it. So "frontier-detached" asks for the provision of "durable-job".
  const persistence: CapabilityProvision["persistence"] =
    mode === "frontier-inline" ? "ephemeral" : "durable-job";
  const provision = frontierProvision(target, persistence);
  const decision = matchProvision(requirement, provision);
  const fallback = "none: the selected frontier backend cannot provide the authorized contract";
  const outcome = decision.allowed ? { selected: provision.backend } : { selected: null, fallback };
  // Traced before the check below throws, so that a refused route leaves a record too, with
  // `selected` null and the fallback text.
  context.traceCapabilityRoute?.({ mode, requirement, provision, decision, ...outcome });
  // The error names each unmet point: with "a" and "b" unmet, the message ends in ": a, b". The
  // inline tool lets it through to its caller, the background tool turns it into a failed result.
  if (!decision.allowed) {
    throw new Error(`frontier backend cannot provide this capability contract: ${decision.unmet.join(", ")}`);
  }
  return { cwd, launchUse, ...capabilityContract };
}
