/** Whether and how a connector may be started, and which of its tools are let in. */
import { homedir } from "node:os";
import type { ConnectorCatalogEntry, McpContract } from "../../../common/connectors/connectorEntry.ts";
import { isRecord } from "../../../common/records.ts";
import { isFile, lookUpEnv, pathRules, pathSeparator } from "../../core/process/searchPath.ts";
import type { McpHandshake, McpTool } from "../clients/mcpClient.ts";

/** Why a connector can't be run as it declares, or null. */
export function perCallRuntimeProblem(
  { mcpRuntime, run }: Pick<ConnectorCatalogEntry, "mcpRuntime" | "run">,
  isRemote: boolean,
): string | null {
  // Widened to string so that a value outside the declared type can still reach the check for
  // unknown ones.
  const execution: string = mcpRuntime?.execution ?? "persistent";
  // A connector that declares nothing counts as persistent and is never refused here, remote or
  // not.
  if (execution === "persistent") return null;
  if (execution !== "per-call") return "per-call-runtime-contract-invalid";
  // Asked before the state, so declaring "stateless" doesn't help a remote connector.
  if (isRemote) {
    return "per-call-state-handoff-unsupported: streamable HTTP connectors are not local stateless processes";
  }
  if (mcpRuntime?.state !== "stateless") {
    return "per-call-state-handoff-unsupported: connector state must be explicitly stateless";
  }
  // It only matters that there is a policy; whether it can be carried out is settled when the
  // launch is confined.
  return run?.confinement
    ? null
    : "per-call-confinement-required: the connector has no reviewed local confinement policy";
}

/**
 * True when each tool has an entry of its own or "*" covers them all. With no tools a manifest of
 * any content suffices.
 */
export function manifestCoversTools(
  { mcpCapabilityManifest: manifest }: Pick<ConnectorCatalogEntry, "mcpCapabilityManifest">,
  tools: readonly Pick<McpTool, "name">[],
): boolean {
  if (!isRecord(manifest)) return false;
  // Object.hasOwn keeps inherited names out, so a tool called "constructor" isn't covered by
  // chance.
  return tools.every(({ name }) => Object.hasOwn(manifest, name) || Object.hasOwn(manifest, "*"));
}

export interface ExecutableOptions {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  exists?: (path: string) => boolean;
  home?: string;
}

/** Where a connector's program lies. On Windows one that can be started comes before a shell script beside it. */
export function resolveExecutable(
  command: string,
  {
    platform = process.platform,
    env = process.env,
    exists = isFile,
    home = homedir(),
  }: ExecutableOptions = {},
): string | null {
  // Joined to a folder, an empty name would give the folder itself.
  if (!command) return null;
  // Taken from the platform asked for, not the one running, so Windows paths can be worked out
  // elsewhere.
  const { extname, isAbsolute, join } = pathRules(platform);
  // An absolute path is taken as it is or not at all: no endings are tried and no folders
  // searched.
  if (isAbsolute(command)) return exists(command) ? command : null;
  const known = lookUpEnv(env, "PATHEXT") || ".COM;.EXE;.BAT;.CMD";
  // Only a Windows command without an extension gets endings: "npx" is tried as npx.com, npx.exe
  // and so on, "x.js" only as itself.
  const endings =
    platform === "win32" && !extname(command) ? known.toLowerCase().split(";").filter(Boolean) : [];
  // The .NET tools come last, so anything in PATH goes before them.
  const folders = [...lookUpEnv(env, "PATH").split(pathSeparator(platform)), join(home, ".dotnet", "tools")];
  for (const folder of folders.filter(Boolean)) {
    // All endings are tried in one folder before the next folder is looked at, and the bare name
    // closes each round.
    const found = [...endings, ""].map((ending) => join(folder, command + ending)).find(exists);
    if (found) return found;
  }
  return null;
}

export interface ContractDrift {
  packageVersion: string;
  protocolVersion: string | null;
  reportedServer: string | null;
  reportedPackageVersion: string | null;
  reportedProtocolVersion: string | null;
  /** Names of tools, in order. */
  expected: string[];
  actual: string[];
}

/** How a server differs from the one that was reviewed; null when it doesn't, or none was. */
export function detectContractDrift(
  contract: McpContract | undefined,
  tools: readonly Pick<McpTool, "name">[],
  { serverInfo, protocolVersion }: Pick<McpHandshake, "serverInfo" | "protocolVersion">,
): ContractDrift | null {
  if (!Array.isArray(contract?.tools)) return null;
  const { server, packageVersion, protocolVersion: pinned } = contract;
  // Copied because sort works in place and the contract belongs to the caller.
  const expected = [...contract.tools].sort();
  const actual = tools.map(({ name }) => name).sort();
  const textOrNull = (value: unknown) => (typeof value === "string" ? value : null);
  const reportedServer = textOrNull(serverInfo?.name);
  const reportedPackageVersion = textOrNull(serverInfo?.version);
  // A list of reported versions replaces the package version rather than adding to it. If it is
  // empty, or neither is given, any version is accepted.
  const accepted = contract.reportedPackageVersions ?? (packageVersion ? [packageVersion] : []);
  // Server, version and protocol bind only where the contract names them, but the tools must agree
  // exactly, down to the number of equal names. The ".0" is added only to the accepted side: "0.3"
  // accepts "0.3.0", not the other way round.
  const matches =
    expected.join("\n") === actual.join("\n") &&
    (!server || reportedServer === server) &&
    (accepted.length === 0 ||
      accepted.some((version) => [version, `${version}.0`].includes(reportedPackageVersion ?? ""))) &&
    (!pinned || protocolVersion === pinned);
  if (matches) return null;
  return {
    packageVersion: packageVersion ?? "unknown",
    protocolVersion: pinned ?? null,
    reportedServer,
    reportedPackageVersion,
    reportedProtocolVersion: protocolVersion,
    expected,
    actual,
  };
}

/**
 * Without a list every tool is let in, with an empty list none. The order of the tools stays.
 */
export function admitAllowedTools(
  { mcpAllowedTools }: Pick<ConnectorCatalogEntry, "mcpAllowedTools">,
  tools: readonly McpTool[],
): McpTool[] {
  return tools.filter(({ name }) => !Array.isArray(mcpAllowedTools) || mcpAllowedTools.includes(name));
}
