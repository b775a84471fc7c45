/** What a tool call uses of a contract, and a registry that only knows what the contract declares. */
import path from "node:path";
import { isRecord } from "../../../common/records.ts";
import type { CapabilityUse, EffectiveCapabilityContract } from "../../../common/tools/capability.ts";
import {
  isDelegationTool,
  type ToolArguments,
  type ToolContext,
  type ToolDefinition,
} from "../../../common/tools/toolDefinition.ts";
import {
  absentToolAssessment,
  absentToolAvailability,
  type ToolRegistry,
} from "../../../common/tools/toolRegistry.ts";
import { normalizeRequires } from "../../../common/tools/toolRequirements.ts";
import { fromHome, pathInsideRoot, realPathOfNearest } from "../../core/files/paths.ts";
import { CapabilityContractError, checkCapabilityUse, revalidateContract } from "./capabilityContracts.ts";

export interface ContractCallbacks {
  onExercised?(use: CapabilityUse, contractId: string): void;
  onDenied?(use: CapabilityUse, contractId: string, code: string, reason: string): void;
}

export interface ContractedRegistry extends ToolRegistry {
  readonly capabilityContract: EffectiveCapabilityContract;
}

const pathArguments = ["cwd", "path", "file", "directory", "destination", "output", "truth_source", "scope"];
const effectsOnFolder = ["filesystem", "worktree", "packages", "processes"];

export function deriveCapabilityUse(
  name: string,
  tool: ToolDefinition | null | undefined,
  args: ToolArguments,
  context: ToolContext,
): CapabilityUse {
  if (tool?.capabilityUse) return tool.capabilityUse(args, context);
  if (tool?.contractible === false) {
    throw new CapabilityContractError(
      "uncontractible_operation",
      `operation "${name}" cannot run in a contracted job`,
      name,
    );
  }
  const effects: readonly string[] = tool?.effects ?? [];
  const folder = context.defaultCwd?.trim() ?? "";
  const declared = (tool?.capabilityDestinations ?? []).filter((entry) => entry.trim());
  let destinations =
    declared.length > 0
      ? declared.map((entry) => resolved(entry, folder))
      : argumentDestinations(tool, args, folder);
  if (destinations.length === 0 && folder && effects.some((effect) => effectsOnFolder.includes(effect))) {
    destinations = [folder];
  }
  const requires = normalizeRequires(tool?.requires);
  return {
    operation: name,
    destinations,
    credentials: requires.credentials,
    network:
      requires.network ||
      tool?.reachesNetwork === true ||
      effects.includes("network") ||
      effects.includes("remote"),
    delegates: isDelegationTool(name),
  };
}

/**
 * The places that a built-in tool's arguments name. A call's own `cwd` is where its relative paths stand. Always paths,
 * as the tools take them, also when one looks like an address.
 */
function argumentDestinations(
  tool: ToolDefinition | null | undefined,
  args: ToolArguments,
  folder: string,
): string[] {
  if (tool?.mcp || tool?.openapi || tool?.connector) return [];
  const text = (value: unknown) => (typeof value === "string" && value.trim() !== "" ? value : "");
  const cwd = text(args.cwd).trim();
  const base = cwd ? place(cwd, folder) : folder;
  if (!text(args.path) && hasOptionalPath(tool)) args = { ...args, path: "." };
  const paths = Array.isArray(args.paths) ? args.paths : [];
  const named = [...pathArguments.slice(1).map((key) => args[key]), ...paths].map(text).filter(Boolean);
  return [...new Set([...(cwd ? [base] : []), ...named.map((value) => place(value, base))])].sort();
}

/** Such a tool works in its folder when no path is given. */
function hasOptionalPath(tool: ToolDefinition | null | undefined): boolean {
  const { properties, required } = tool?.parameters ?? {};
  return (
    isRecord(properties) && "path" in properties && !(Array.isArray(required) && required.includes("path"))
  );
}

/** What a job has saved for itself to read, such as output that was too long, is no place of anybody else. */
function withoutOwnFiles(use: CapabilityUse, tool: ToolDefinition, workspaceDir = ""): CapabilityUse {
  if (tool.effect !== "read" || !workspaceDir) return use;
  const destinations = use.destinations?.filter((entry) => {
    const real = realPathOfNearest(entry);
    return !real || !pathInsideRoot(realPathOfNearest(workspaceDir) ?? workspaceDir, real);
  });
  return { ...use, destinations };
}

/**
 * The file that a tool would open. An absolute path stays as it is, since a ".." after a link leads elsewhere than it
 * seems to; and a name that ends in a blank would be taken for another one later, so it counts as what it stands for.
 */
function place(given: string, from: string): string {
  const value = fromHome(given);
  const placed = from && !path.isAbsolute(value) ? path.resolve(from, value) : value;
  return placed === placed.trim() ? placed : (realPathOfNearest(placed) ?? placed);
}

function resolved(value: string, base: string): string {
  return path.isAbsolute(value) || !base || URL.canParse(value) ? value : path.resolve(base, value);
}

/** The registry of contracted work: nothing else exists, and every run is checked first. */
export function contractRegistry(
  registry: ToolRegistry,
  contract: unknown,
  { onExercised, onDenied }: ContractCallbacks = {},
): ContractedRegistry {
  const effective = revalidateContract(contract);
  const { id } = effective;
  const isDeclared = (name: string) => effective.operations.includes(name);
  const undeclared = (name: string) => `operation "${name}" is not declared by contract ${id}`;
  const checked = new Map<string, ToolDefinition>();

  function withCheck(name: string, tool: ToolDefinition): ToolDefinition {
    return {
      ...tool,
      run(args, context) {
        let use: CapabilityUse = { operation: name };
        try {
          use = withoutOwnFiles(deriveCapabilityUse(name, tool, args, context), tool, context.workspaceDir);
          use = checkCapabilityUse(effective, { ...use, baseDestination: context.defaultCwd });
        } catch (error) {
          const { code = "capability_denied", message } = error as CapabilityContractError;
          onDenied?.(use, id, code, message);
          if (error instanceof CapabilityContractError) error.capabilityTraced = true;
          throw error;
        }
        onExercised?.(use, id);
        if (typeof tool.run !== "function") throw new Error(`tool ${name} has no runner`);
        return tool.run(args, { ...context, capabilityContract: effective, capabilityUse: use });
      },
    };
  }

  return {
    capabilityContract: effective,
    names: () => new Set([...registry.names()].filter(isDeclared)),
    has: (name) => isDeclared(name) && registry.has(name),
    get(name) {
      const tool = isDeclared(name) ? registry.get(name) : undefined;
      if (!tool) return undefined;
      const known = checked.get(name) ?? withCheck(name, tool);
      checked.set(name, known);
      return known;
    },
    wire: (options) => registry.wire(options).filter((spec) => isDeclared(spec.function.name)),
    describe: (name) => (isDeclared(name) ? registry.describe(name) : null),
    availability: (name, env) =>
      isDeclared(name) ? registry.availability(name, env) : absentToolAvailability(undeclared(name)),
    assess: (name, args, context) =>
      isDeclared(name) ? registry.assess(name, args, context) : absentToolAssessment(name, undeclared(name)),
    render: (name, result) => registry.render(name, result),
    stopSemantics: (name) => registry.stopSemantics(name),
    covering: (kind) => registry.covering(kind).filter(({ tool }) => isDeclared(tool)),
  };
}
