/** Authorizes work that is handed to a coding agent, which reads and writes under its own rules. */
import path from "node:path";
import { textOf } from "../../../common/records.ts";
import { quoteText } from "../../../common/text/text.ts";
import type {
  AuthorizedContract,
  CapabilityContract,
  CapabilityUse,
  EffectiveCapabilityContract,
} from "../../../common/tools/capability.ts";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import { pathInsideRoot } from "../../core/files/paths.ts";
import { argumentPathVerdict } from "../commands/argumentPaths.ts";
import {
  authorizeContract,
  CapabilityContractError,
  checkCapabilityUse,
  contractJson,
  frontierOperations,
  maxDelegationDepth,
  normalizeContract,
  resolveDestination,
} from "../contracts/capabilityContracts.ts";
import {
  type DelegationTargetId,
  getDelegationTarget,
  isDelegationTarget,
  targetCredential,
  targetForHarness,
} from "./delegationTargets.ts";

/**
 * Fields typed unknown are judged at run time, by `dispatchTarget` or by the contract functions,
 * so callers may pass them on as they came.
 */
export interface FrontierDispatch {
  requested: unknown;
  /**
   * Null and undefined count as no target. Any other value counts as named, and `agent` is then
   * not consulted.
   */
  target?: unknown;
  /** The harness, where no target is named. */
  agent?: unknown;
  /**
   * Must be absolute. Relative destinations in the contract are resolved against it.
   */
  cwd: string;
  authorization: unknown;
  /**
   * With a parent, no destination list or depth limit is passed from here; `authorizeContract`
   * gets the parent instead.
   */
  parent?: unknown;
  previous?: EffectiveCapabilityContract | null;
}

/**
 * Throws a CapabilityContractError at the first check that fails. Target and folder come first
 * because they need no contract, then the form of the remotes, then the authorization. What is
 * returned therefore covers the launch itself: process.execute, the target's credential, network
 * and a root around the working folder.
 */
export function authorizeFrontierDispatch(dispatch: FrontierDispatch): AuthorizedContract {
  const { cwd, parent } = dispatch;
  const target = dispatchTarget(dispatch);
  if (!path.isAbsolute(cwd)) {
    throw new CapabilityContractError(
      "destination_required",
      "delegation dispatch requires an absolute working destination",
    );
  }
  // Normalized ahead of the authorization, because the remotes found here go into the destinations
  // that it may grant.
  const requested = normalizeContract(dispatch.requested, { baseDestination: cwd });
  const remotes = requested.destinations.filter((destination) => !path.isAbsolute(destination));
  checkRemotes(requested, remotes);
  // Without a parent, the request's own remotes count as available once `checkRemotes` has passed
  // them, so the destination limit bites on folders: /etc is refused for a launch in /w.
  const authorized = authorizeContract(dispatch.requested, {
    authorization: dispatch.authorization,
    previous: dispatch.previous,
    parent,
    baseDestination: cwd,
    availableOperations: frontierOperations,
    networkAllowed: true,
    ...(!parent && { availableDestinations: [cwd, ...remotes], maxDelegationDepth }),
  });
  // From here on the effective contract is checked and not the request, since it is the one the
  // launch is held to.
  const { operations, credentials, network, destinations } = authorized.effective;
  if (!operations.includes("process.execute")) {
    throw new CapabilityContractError(
      "operation_required",
      `frontier dispatch must declare the process.execute operation; declared operations: ${JSON.stringify(operations)}`,
      "process.execute",
    );
  }
  const scope = targetCredential(target);
  if (!credentials.includes(scope)) {
    throw new CapabilityContractError(
      "credential_required",
      `frontier dispatch must declare the ${scope} credential scope; declared credentials: ${JSON.stringify(credentials)}`,
      scope,
    );
  }
  // The error's last argument is the value that was needed, here true because network is a yes or
  // no.
  if (!network) {
    throw new CapabilityContractError(
      "network_required",
      "frontier dispatch must declare network access for its model provider",
      true,
    );
  }
  const folder = resolveDestination(cwd);
  if (!destinations.some((root) => path.isAbsolute(root) && pathInsideRoot(root, folder))) {
    throw new CapabilityContractError(
      "destination_required",
      `delegation dispatch must declare its working destination ${folder}; declared destinations: ${JSON.stringify(destinations)}`,
      folder,
    );
  }
  return authorized;
}

/**
 * The type has no target, so `dispatchTarget` goes by the harness in `agent`.
 */
export function authorizeAgentDispatch(dispatch: Omit<FrontierDispatch, "target">): AuthorizedContract {
  return authorizeFrontierDispatch(dispatch);
}

/** The authorized contract together with its first use, the launch itself. */
export function prepareFrontierLaunch(dispatch: Omit<FrontierDispatch, "previous">): {
  target: DelegationTargetId;
  capabilityContract: AuthorizedContract;
  launchUse: CapabilityUse;
} {
  // `authorizeFrontierDispatch` works out the target too but returns just the contract. Both read
  // the same dispatch and so agree.
  const target = dispatchTarget(dispatch);
  const capabilityContract = authorizeFrontierDispatch(dispatch);
  // Starting the agent is itself a use of the contract. It names the working folder alone, even
  // where the contract also lists remote origins.
  const launchUse = checkCapabilityUse(capabilityContract.effective, {
    operation: "process.execute",
    destinations: [dispatch.cwd],
    credentials: [targetCredential(target)],
    network: true,
  });
  return { target, capabilityContract, launchUse };
}

/**
 * A named target wins, and a wrong one is refused even if the harness would lead to a known one:
 * target "cursor" with agent "claude" throws.
 */
function dispatchTarget({ target, agent }: Pick<FrontierDispatch, "target" | "agent">): DelegationTargetId {
  // Builds the error and leaves the throw to the caller, so that TypeScript sees the path end
  // there and narrows `found` below.
  const refused = (message: string) =>
    new CapabilityContractError("credential_required", message, target ?? agent);
  if (target !== undefined && target !== null) {
    if (isDelegationTarget(target)) return target;
    throw refused(`delegation target "${textOf(target)}" is not in the target roster`);
  }
  const found = targetForHarness(agent);
  if (!found) throw refused("delegation requires a target identity");
  return found;
}

/**
 * The form of the remotes is checked even when no remote operation is declared, so a malformed
 * origin can't stay in a contract unused.
 */
function checkRemotes({ operations }: CapabilityContract, remotes: readonly string[]): void {
  const reads = operations.includes("remote.read");
  const writes = operations.includes("remote.write");
  if ((reads || writes) && remotes.length === 0) {
    throw new CapabilityContractError(
      "destination_required",
      "frontier remote operations require at least one explicit http(s) destination",
    );
  }
  const odd = remotes.find((remote) => !isPlainOrigin(remote));
  if (odd !== undefined) {
    throw new CapabilityContractError(
      "invalid_contract",
      `frontier remote destination "${odd}" must be an explicit http(s) origin without credentials, path, query, or fragment`,
      odd,
    );
  }
  // True when exactly one of the two is declared, and the error then carries the missing one:
  // remote.read alone gives remote.write. Both or neither pass.
  if (reads !== writes) {
    throw new CapabilityContractError(
      "operation_required",
      "frontier network policy cannot distinguish read from mutation; remote access must declare both remote.read and remote.write",
      reads ? "remote.write" : "remote.read",
    );
  }
}

/** One host with a name: a pattern such as https://* would mean all of them. */
function isPlainOrigin(value: string): boolean {
  // The marks are looked for in the text itself, because a bare "?" or "#" at the end leaves
  // `search` and `hash` empty after parsing. `canParse` comes first, since the constructor throws
  // on anything else.
  if (!URL.canParse(value) || /[?#]/.test(value)) return false;
  const { protocol, username, password, pathname, hostname } = new URL(value);
  const isWeb = protocol === "http:" || protocol === "https:";
  return isWeb && !username && !password && pathname === "/" && !hostname.includes("*");
}

/** The schema of a delegation tool's `contract` argument. */
export function contractSchema(target: string): Record<string, unknown> {
  // A target outside the roster still gets a scope name for the description, though
  // `dispatchTarget` would refuse to launch it.
  const scope = getDelegationTarget(target)?.credential ?? `delegation:${target}`;
  // Shared by the three lists. Credentials add no minItems, so an empty list fits the schema and
  // is refused later, at the dispatch.
  const texts = { type: "array", uniqueItems: true };
  return {
    type: "object",
    additionalProperties: false,
    description:
      "The exact authority this delegation target needs. Changing any field requires a new approval.",
    required: ["version", "operations", "destinations", "credentials", "network", "delegationDepth"],
    properties: {
      version: { type: "integer", enum: [1], description: "Contract schema version (1)." },
      operations: {
        ...texts,
        minItems: 1,
        items: { type: "string", enum: [...frontierOperations] },
        description:
          "Operations the target needs; process.execute is required to launch, and native network access must declare both remote.read and remote.write.",
      },
      destinations: {
        ...texts,
        minItems: 1,
        items: { type: "string" },
        description:
          "Filesystem roots or explicit http(s) remote origins the target may use. Use '.' for its working directory.",
      },
      credentials: {
        ...texts,
        items: { type: "string" },
        description: `Symbolic credential scopes only (never secret values). Include ${scope}.`,
      },
      network: {
        type: "boolean",
        description:
          "Whether the target may use the network; today's frontier targets require true for their model provider.",
      },
      delegationDepth: {
        type: "integer",
        minimum: 0,
        maximum: maxDelegationDepth,
        description: "How many further delegation boundaries the target may create.",
      },
    },
  };
}

/** The task with its contract in front, for the agent to read. */
export function contractPreface(task: string, contract: EffectiveCapabilityContract): string {
  // The contract takes one line and an empty line follows, so a task of several lines stays apart
  // from it. The tests compare this wording exactly.
  return [
    "Capability contract (authorized by Mivo; do not exceed it):",
    contractJson(contract as CapabilityContract & { id: string }),
    "If the task needs any capability outside this contract, stop and report what additional authority is required. Do not widen the contract yourself.",
    "",
    task,
  ].join("\n");
}

/**
 * Says what was asked for, not whether it would be granted: an empty credential list reads "none"
 * here, while a dispatch with it is refused. No base folder is passed, so "." stays as written.
 */
export function contractSummary(requested: unknown): string {
  try {
    const { operations, destinations, credentials, network, delegationDepth } = normalizeContract(requested);
    const list = (entries: readonly string[]) =>
      entries.map((entry) => quoteText(entry)).join(", ") || "none";
    return `operations: ${list(operations)}; destinations: ${list(destinations)}; credentials: ${list(credentials)}; network: ${network ? "yes" : "no"}; delegation depth: ${delegationDepth}`;
  } catch {
    // Whatever was thrown, the card gets a text to show.
    return "capability contract missing or invalid";
  }
}

/**
 * Judges the arguments of a handover by the paths in them. The result is at least a prompt,
 * because the agent may open other files once it runs.
 */
export function frontierTargetVerdict(
  agentLabel: string,
  args: ToolArguments,
  { home, root }: { home?: string; root?: string } = {},
): { tier: "prompt" | "danger"; danger: boolean; sensitive: boolean; reason: string } {
  const warning = `${agentLabel} reads files under ITS OWN permission settings and sends them to ITS OWN provider; Mivo's approval prompts do not apply to anything it opens after launch.`;
  // Relative paths in the arguments are taken from the root, which also decides what counts as
  // outside.
  const verdict = argumentPathVerdict(args, { cwd: root, root, home });
  if (!verdict) return { tier: "prompt", danger: false, sensitive: false, reason: warning };
  const { tier, reason } = verdict;
  // Any concern makes it sensitive, even at the prompt tier: with root /h/p, the path /elsewhere/x
  // gives prompt, no danger, sensitive. The specific reason stands before the general warning.
  return { tier, danger: tier === "danger", sensitive: true, reason: `${reason} ${warning}` };
}
