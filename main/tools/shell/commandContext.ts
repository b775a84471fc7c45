/** What tools that run commands for the agent take from the turn, and what they use of a contract. */
import type { CapabilityUse } from "../../../common/tools/capability.ts";
import type { ShellRunOptions } from "../../../common/tools/shellRun.ts";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import { noWorkingFolderText } from "../../core/files/workingFolder.ts";
import { contractEnv } from "../../core/process/contractEnv.ts";
import { CapabilityContractError } from "../../safety/contracts/capabilityContracts.ts";

const operation = "process.execute";

/** What running something in a folder uses; throws without a folder, naming what was given for one. */
export function commandUse(folder: string, given?: unknown): CapabilityUse {
  if (!folder) throw new CapabilityContractError("destination_required", noWorkingFolderText(given), "cwd");
  return { operation, destinations: [folder], credentials: [], network: true, delegates: false };
}

/** The folder that a contract was checked for; empty without one. */
export function contractDestination({ capabilityUse: use }: Pick<ToolContext, "capabilityUse">): string {
  return (use?.operation === operation && use.destinations?.[0]) || "";
}

/** Under a contract a command sees only the secrets that the contract names. */
export function commandOptions(context: ToolContext): ShellRunOptions {
  const { signal, onToolOutput, workspaceDir, capabilityContract } = context;
  return {
    signal,
    onOutput: onToolOutput,
    workspaceDir,
    baseEnv: capabilityContract && contractEnv(capabilityContract, process.env),
  };
}
