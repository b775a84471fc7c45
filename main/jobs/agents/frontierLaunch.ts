/** Starts the coding-agent programs, each in its own words and under the contract of its task. */
import type { EffectiveCapabilityContract } from "../../../common/tools/capability.ts";
import type { FrontierRunner } from "../../../common/tools/services.ts";
import { directStart } from "../../core/process/commandShim.ts";
import { contractEnv } from "../../core/process/contractEnv.ts";
import { findOnPath } from "../../core/process/searchPath.ts";
import { childProcessEnv } from "../../core/process/shellEnvironment.ts";
import { frontierAgents } from "../../safety/agents/agentPermissionFlags.ts";
import { getDelegationTarget } from "../../safety/agents/delegationTargets.ts";
import { contractPreface } from "../../safety/agents/frontierDispatch.ts";
import {
  checkCapabilityUse,
  contractJson,
  revalidateContract,
} from "../../safety/contracts/capabilityContracts.ts";
import { clipMiddle, toolOutputBudget } from "../../tools/shell/outputBounds.ts";
import { spawnCommand } from "../../tools/shell/shellRunner.ts";

export interface FrontierTask {
  target: string;
  task: string;
  /** Absolute. */
  cwd: string;
  contract: EffectiveCapabilityContract | undefined;
  env?: NodeJS.ProcessEnv;
  model?: string;
  effort?: string;
}

export interface FrontierLaunch {
  /** Of the agent, for people. */
  label: string;
  /** The agent's program itself. */
  program: string;
  /** What is started, with all arguments. */
  file: string;
  args: string[];
  /**
   * What the contract lets through of the environment, plus the contract itself as JSON for the
   * agent to read.
   */
  env: Record<string, string | undefined>;
  /** The task behind its contract. */
  prompt: string;
  effectiveContract: EffectiveCapabilityContract;
}

/** Throws when there is no such agent, and when the contract doesn't cover the start of it. */
export function buildFrontierLaunch({
  target,
  task,
  cwd,
  contract: given,
  env = process.env,
  model,
  effort,
}: FrontierTask): FrontierLaunch {
  const roster = getDelegationTarget(target);
  if (!roster) throw new Error(`unknown delegation target "${target}"`);
  // From here on only the revalidated contract is used: for the check, the prompt, the arguments
  // and the environment.
  const contract = revalidateContract(given);
  // All of it must be covered at once: running a program, in cwd, with the agent's credential and
  // over the network. A throw here means that nothing has been started.
  checkCapabilityUse(contract, {
    operation: "process.execute",
    destinations: [cwd],
    credentials: [roster.credential],
    network: true,
  });
  const spec = frontierAgents[roster.harness];
  const prompt = contractPreface(task, contract);
  // Wider than what the agent gets: it is used for the search, and contractEnv cuts it down below.
  const wholeEnv = childProcessEnv({ baseEnv: env });
  // Falls back to the bare name, so a missing program shows up when it is started and not here.
  const program = findOnPath(spec.bin, { env: wholeEnv }) ?? spec.bin;
  const { file, args } = directStart(program);
  return {
    label: roster.label,
    program,
    file,
    args: [...args, ...spec.args(prompt, { model, effort, capabilityContract: contract, cwd })],
    env: { ...contractEnv(contract, wholeEnv), MORVANE_MIVO_CAPABILITY_CONTRACT: contractJson(contract) },
    prompt,
    effectiveContract: contract,
  };
}

const tenMinutesMs = 600_000;
const maxOutput = 16 * 1_048_576;

/** Runs an agent once and waits for it. */
export const runFrontierCli: FrontierRunner = async (
  target,
  task,
  { cwd = process.cwd(), signal, model, effort, capabilityContract: contract, timeoutMs = tenMinutesMs },
) => {
  // Comes before spawnCommand, so an unknown target or an uncovered start rejects the call before
  // a process exists.
  const { label, file, args, env } = buildFrontierLaunch({ target, task, cwd, contract, model, effort });
  // The label only names the command; wrapInvocation swaps in the real file, arguments and
  // environment.
  const { exitCode, aborted, output } = await spawnCommand(
    { command: label, cwd },
    { signal, timeoutMs, maxBuffer: maxOutput, wrapInvocation: () => ({ file, args, env }) },
  );
  // An aborted run gives null as its exit code; one that ended without a code counts as failed
  // with 1. Empty output becomes "(no output)", or "(cancelled)" after an abort.
  return {
    exitCode: aborted ? null : (exitCode ?? 1),
    aborted,
    output: clipMiddle(output, toolOutputBudget) || (aborted ? "(cancelled)" : "(no output)"),
  };
};
