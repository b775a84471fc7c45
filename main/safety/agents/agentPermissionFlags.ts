/** Puts a contract into the words of each coding-agent program, since they read and write by rules of their own. */
import path from "node:path";
import type { EffectiveCapabilityContract } from "../../../common/tools/capability.ts";
import { pathInsideRoot } from "../../core/files/paths.ts";
import { isOnPath } from "../../core/process/searchPath.ts";
import {
  type FrontierHarness,
  type FrontierHarnessId,
  frontierHarnesses,
  frontierHarnessIds,
} from "../../core/settings/harnesses.ts";

/**
 * Without a contract, the functions below add no permission arguments, and the program goes by its
 * own settings.
 */
type Contract = EffectiveCapabilityContract | null | undefined;

export interface AgentRunOptions {
  model?: string;
  /**
   * Passed on by the codex entry alone.
   */
  effort?: string;
  capabilityContract?: Contract;
  cwd?: string;
}

export interface FrontierAgentSpec extends FrontierHarness {
  /** All arguments of one run. */
  args(prompt: string, options?: AgentRunOptions): string[];
}

export interface ClaudePermissions {
  tools: string[];
  allow: string[];
  settings: Record<string, unknown> | null;
  additionalDirectories: string[];
}

/**
 * Destinations hold folders and web addresses in one list. Absolute paths are the folders;
 * contractRemoteHosts reads the rest.
 */
const rootsOf = ({ destinations }: EffectiveCapabilityContract) =>
  destinations.filter((destination) => path.isAbsolute(destination));

export function contractRemoteHosts(contract: EffectiveCapabilityContract): string[] {
  const hosts = contract.destinations
    .filter((destination) => !path.isAbsolute(destination) && URL.canParse(destination))
    .map((destination) => new URL(destination).hostname)
    .filter(Boolean);
  // Two addresses on one host count once, and the order of the contract doesn't change the
  // arguments.
  return [...new Set(hosts)].sort();
}

/**
 * The roots that the working folder doesn't cover: with cwd /p, the roots /p/in and /other give
 * /other alone. Without an absolute cwd there is nothing to compare with, and the list is empty.
 */
export function contractExtraDirs(contract: EffectiveCapabilityContract, cwd = ""): string[] {
  return path.isAbsolute(cwd) ? rootsOf(contract).filter((root) => !pathInsideRoot(cwd, root)) : [];
}

/** A folder as permission rules write it: with a double slash in front. */
export function ruleRoot(root: string): string {
  // So "/work" becomes "//work", and "C:\work" becomes "//C:/work".
  const slashed = root.replaceAll("\\", "/");
  return slashed.startsWith("/") ? `/${slashed}` : `//${slashed}`;
}

/**
 * Each declared operation adds its tools and, apart from running programs, the rules that tie them
 * to the contract's folders or hosts. Bash gets no rule of its own: it is let through by
 * autoAllowBashIfSandboxed, and the sandbox sets its bounds.
 */
export function claudePermissions(contract: Contract, cwd = ""): ClaudePermissions {
  if (!contract) return { tools: [], allow: [], settings: null, additionalDirectories: [] };
  const declares = (operation: string) => contract.operations.includes(operation);
  const [reads, writes, runs, fetches] = [
    declares("filesystem.read"),
    declares("filesystem.write"),
    declares("process.execute"),
    declares("remote.read"),
  ];
  // Two spellings of the same folders are needed: plain paths for the sandbox and ruleRoot's form
  // for the permission rules.
  const roots = rootsOf(contract);
  const rules = roots.map(ruleRoot);
  const hosts = contractRemoteHosts(contract);
  // A folder takes two patterns, one for itself and one for all below it. One root with
  // filesystem.write thus gives six rules, two for each of three tools.
  const allow = [
    ...(reads
      ? rules.flatMap((root) => [`Read(${root})`, `Read(${root}/**)`, `Glob(${root}/**)`, `Grep(${root}/**)`])
      : []),
    ...(writes
      ? rules.flatMap((root) =>
          ["Edit", "Write", "NotebookEdit"].flatMap((tool) => [`${tool}(${root})`, `${tool}(${root}/**)`]),
        )
      : []),
    ...(fetches ? hosts.map((host) => `WebFetch(domain:${host})`) : []),
  ];
  // The same limits are stated twice, as rules for the agent's file tools and as a sandbox for the
  // commands it runs; a change to one needs the other. A root is in denyWrite or in allowWrite,
  // depending on filesystem.write, and never in both.
  return {
    tools: [
      ...(reads ? ["Read", "Glob", "Grep"] : []),
      ...(writes ? ["Edit", "Write", "NotebookEdit"] : []),
      ...(runs ? ["Bash"] : []),
      ...(fetches ? ["WebFetch"] : []),
    ],
    allow,
    settings: {
      permissions: { allow, deny: ["Agent"] },
      sandbox: {
        enabled: true,
        failIfUnavailable: true,
        autoAllowBashIfSandboxed: runs,
        excludedCommands: [],
        allowUnsandboxedCommands: false,
        filesystem: {
          denyRead: ["~/"],
          allowRead: reads ? roots : [],
          denyWrite: writes ? [] : roots,
          allowWrite: writes ? roots : [],
        },
        network: { allowedDomains: hosts, deniedDomains: [], strictAllowlist: true },
      },
    },
    additionalDirectories: contractExtraDirs(contract, cwd),
  };
}

/**
 * Nobody is there to answer a question during such a run, so "dontAsk" refuses what no rule
 * allows. The strict and empty MCP configuration keeps out servers set up elsewhere, whose tools
 * the contract doesn't know. The Agent tool is shut off here as well as in the settings.
 */
export function claudeContractArgs(contract: Contract, cwd = ""): string[] {
  if (!contract) return [];
  const { tools, settings, additionalDirectories } = claudePermissions(contract, cwd);
  return [
    "--safe-mode",
    ...["--setting-sources", ""],
    ...["--permission-mode", "dontAsk"],
    ...["--tools", [...new Set(tools)].join(",")],
    ...["--disallowedTools", "Agent"],
    "--disable-slash-commands",
    "--no-chrome",
    "--strict-mcp-config",
    ...["--mcp-config", JSON.stringify({ mcpServers: {} })],
    ...["--settings", JSON.stringify(settings)],
    ...additionalDirectories.flatMap((folder) => ["--add-dir", folder]),
  ];
}

/** A table on one line. Both sides are written as JSON strings, which escape whatever a folder's name holds. */
function inlineTable(entries: readonly (readonly [key: string, value: string])[]): string {
  // The one control character that a JSON string may hold as it is and a configuration may not.
  const quoted = (text: string) => JSON.stringify(text).replaceAll("\x7f", "\\u007f");
  // Keys are quoted too, since a bare path with dots or slashes is no valid key: the pair /p and
  // read gives { "/p"="read" }.
  return `{ ${entries.map(([key, value]) => `${quoted(key)}=${quoted(value)}`).join(", ")} }`;
}

/**
 * A JSON list of strings reads the same in the configuration.
 */
const inlineList = (values: readonly string[]) =>
  `[${values.map((value) => JSON.stringify(value)).join(", ")}]`;

/**
 * Describes a permission profile in single "-c key=value" settings and makes it the default. The
 * name in default_permissions must be the one that the profile's keys carry, or the limits would
 * belong to a profile that isn't in use.
 */
export function codexContractArgs(contract: Contract, cwd = ""): string[] {
  if (!contract) return [];
  const declares = (operation: string) => contract.operations.includes(operation);
  // One level holds for all roots; a contract that declares both reading and writing gets "write".
  const access = declares("filesystem.write") ? "write" : "read";
  const hosts = contractRemoteHosts(contract);
  // Needs the grant, the operation and at least one host. With no host declared, the network stays
  // off instead of being on with an empty list.
  const mayFetch = contract.network && declares("remote.read") && hosts.length > 0;
  // With remote.write alone, commands reach the declared hosts, while web search stays off.
  const hasNetwork = mayFetch || (contract.network && declares("remote.write") && hosts.length > 0);
  const profile = "permissions.mivo_contract";
  // Values are written in the syntax of the configuration file, which is why plain strings bring
  // their own quotes.
  const configuration: [key: string, value: string][] = [
    ["approval_policy", "never"],
    ["default_permissions", JSON.stringify("mivo_contract")],
    [`${profile}.description`, JSON.stringify("Morvane Mivo delegated-job contract")],
    [
      `${profile}.filesystem`,
      inlineTable([[":minimal", "read"], ...rootsOf(contract).map((root) => [root, access] as const)]),
    ],
    [`${profile}.network.enabled`, String(hasNetwork)],
    ...(hasNetwork
      ? ([
          [`${profile}.network.mode`, JSON.stringify("limited")],
          [`${profile}.network.domains`, inlineTable(hosts.map((host) => [host, "allow"]))],
        ] satisfies [string, string][])
      : []),
    ["agents.enabled", "false"],
    [
      "tools.web_search",
      mayFetch ? `{ context_size = "medium", allowed_domains = ${inlineList(hosts)} }` : "false",
    ],
  ];
  // The user's own configuration is left out, as it could add to what the contract grants.
  return [
    "--ignore-user-config",
    "--strict-config",
    "--ephemeral",
    ...configuration.flatMap(([key, value]) => ["-c", `${key}=${value}`]),
    ...(cwd ? ["-C", cwd] : []),
  ];
}

/** Never to be taken for an option. */
const promptArgument = (prompt: string) => (prompt.startsWith("-") ? ` ${prompt}` : prompt);

/**
 * Optional parts are left out when unset, so a run without options has only the fixed words and
 * the prompt. The contract's arguments are separate list entries, never one line for a shell to
 * split.
 */
export const frontierAgents: Record<FrontierHarnessId, FrontierAgentSpec> = {
  claude: {
    ...frontierHarnesses.claude,
    args: (prompt, { model, capabilityContract, cwd } = {}) => [
      ...["-p", promptArgument(prompt), "--output-format", "text"],
      ...(model ? ["--model", model] : []),
      ...claudeContractArgs(capabilityContract, cwd),
    ],
  },
  codex: {
    ...frontierHarnesses.codex,
    // The prompt comes last here, behind all options, while claude takes it right after -p.
    args: (prompt, { model, effort, capabilityContract, cwd } = {}) => [
      "exec",
      ...(model ? ["-m", model] : []),
      ...(effort ? ["-c", `model_reasoning_effort=${effort}`] : []),
      ...codexContractArgs(capabilityContract, cwd),
      promptArgument(prompt),
    ],
  },
};

/**
 * Keeps the order of frontierHarnessIds. A caller can pass its own lookup instead of searching the
 * real path.
 */
export function installedFrontierAgents(
  onPath: (program: string) => boolean = (program) => isOnPath(program),
): FrontierHarnessId[] {
  return frontierHarnessIds.filter((id) => onPath(frontierHarnesses[id].bin));
}
