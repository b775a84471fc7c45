/** Compares what a piece of work needs with what the place where it would run can guarantee. */

import { isOneOf, isRecord } from "../../../common/records.ts";
import type {
  CapabilityProvision,
  CapabilityRequirement,
  ProvisionDecision,
  WorkEffect,
} from "../../../common/tools/capability.ts";
import type { ConfinementEnforcement, ConfinementPolicy } from "../../../common/tools/confinement.ts";
import { pathInsideRoot } from "../../core/files/paths.ts";
import { revalidateContract } from "./capabilityContracts.ts";

/**
 * Stamped on provisions and requirements alike. A stored provision with another number is refused
 * on reading, and an enforced match reports it as unmet.
 */
export const provisionVersion = 1;

/**
 * The order here is also the order of the effects in a requirement, whatever order the contract's
 * operations have.
 */
const workEffects: readonly WorkEffect[] = ["read", "write", "network", "process", "model"];
/**
 * These have no rank: a requirement for one is not met by the other.
 */
const approvalKinds = ["interactive", "unattended"] as const;
/** Each later entry also gives what the earlier ones do. */
const cancellationLadder = ["abortable", "terminable"] as const;
/**
 * Ordered from weakest to strongest, because matching compares positions. Moving an entry changes
 * which provisions are accepted.
 */
const persistenceLadder = ["ephemeral", "session", "durable-job"] as const;
const confinementKinds = ["contract-roots", "none"] as const;
const networkKinds = ["allowed", "denied", "unchanged", "outbound-no-loopback"] as const;

/**
 * An operation without an entry, such as "grep", adds no effect to the requirement.
 */
const effectOfOperation: Record<string, WorkEffect> = {
  "filesystem.read": "read",
  "filesystem.write": "write",
  "process.execute": "process",
  "remote.read": "network",
  "remote.write": "network",
  "model.complete": "model",
};

const unique = <T>(values: readonly T[]): T[] => [...new Set(values)];
/**
 * The filesystem guarantee follows from confinement alone, which keeps the two fields from
 * contradicting each other.
 */
const filesystemOf = (confinement: CapabilityProvision["confinement"]) =>
  confinement === "contract-roots" ? "write-roots" : "none";

/**
 * Builds a provision from named fields only, so anything extra on the argument is dropped. Callers
 * can't pass the version or the filesystem guarantee; both are set here. Optional fields that are
 * undefined are left out altogether, while false flags, empty lists and a null domain list stay.
 */
export function makeProvision({
  backend,
  approvals,
  cancellation,
  confinement,
  network,
  persistence,
  effects,
  filesystemRoots,
  networkDomains,
  process,
  reviewedManifest,
  reason,
}: Omit<CapabilityProvision, "version" | "filesystem">): CapabilityProvision {
  return {
    version: provisionVersion,
    backend,
    approvals,
    cancellation,
    confinement,
    filesystem: filesystemOf(confinement),
    network,
    persistence,
    effects: unique(effects),
    ...(filesystemRoots && { filesystemRoots: unique(filesystemRoots) }),
    ...(networkDomains !== undefined && { networkDomains: networkDomains && unique(networkDomains) }),
    ...(process !== undefined && { process }),
    ...(reviewedManifest !== undefined && { reviewedManifest }),
    reason,
  };
}

/** A stored provision; throws when it isn't one. */
export function validateProvision(value: unknown): CapabilityProvision {
  if (!isRecord(value)) throw new Error("capability provision must be an object");
  const optional = (field: unknown, test: (field: unknown) => boolean) => field === undefined || test(field);
  const isFlag = (field: unknown) => typeof field === "boolean";
  const { confinement } = value;
  // A stored value without a known filesystem word takes the one its confinement implies. A known
  // word is kept, so that the last check below can refuse it when it disagrees with the
  // confinement.
  const filesystem = isOneOf(value.filesystem, ["write-roots", "none"])
    ? value.filesystem
    : filesystemOf(confinement as CapabilityProvision["confinement"]);
  // All of these must hold; there is no partial repair. Optional fields may be missing, but must
  // have the right form when present, and null is allowed only for the domain list.
  const isValid =
    value.version === provisionVersion &&
    isText(value.backend) &&
    isOneOf(value.approvals, approvalKinds) &&
    isOneOf(value.cancellation, cancellationLadder) &&
    isOneOf(confinement, confinementKinds) &&
    isOneOf(value.persistence, persistenceLadder) &&
    isOneOf(value.network, networkKinds) &&
    Array.isArray(value.effects) &&
    value.effects.every((effect) => isOneOf(effect, workEffects)) &&
    typeof value.reason === "string" &&
    optional(value.filesystemRoots, isTextList) &&
    optional(value.networkDomains, (domains) => domains === null || isTextList(domains)) &&
    optional(value.process, isFlag) &&
    optional(value.reviewedManifest, isFlag) &&
    filesystem === filesystemOf(confinement as CapabilityProvision["confinement"]);
  if (!isValid) throw new Error("invalid versioned capability provision");
  const provision = value as unknown as CapabilityProvision;
  // Rebuilding removes unknown fields and duplicates and trims the backend's name, so the result
  // is a fresh object rather than the stored one.
  return makeProvision({ ...provision, backend: provision.backend.trim() });
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

/**
 * An empty list passes; a single blank or non-text entry makes the whole list fail.
 */
function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isText);
}

/** What a confined launch really got. */
export function provisionFromEnforcement(
  enforcement: ConfinementEnforcement | null | undefined,
): CapabilityProvision {
  // These equal the defaults that unmetItems assumes, so a requirement silent on them never fails
  // because of them.
  const asked = { approvals: "interactive", cancellation: "abortable", persistence: "ephemeral" } as const;
  if (!enforcement) {
    return makeProvision({
      ...asked,
      backend: "none",
      confinement: "none",
      network: "unchanged",
      effects: [],
      reason: "no confinement backend reported an enforcement result for this launch",
    });
  }
  // The report is read defensively despite its type: a scope that isn't a record counts as empty,
  // and then nothing is claimed as confined.
  const scope = (isRecord(enforcement.scope) ? enforcement.scope : {}) as Partial<
    ConfinementEnforcement["scope"]
  >;
  // Drops blank and non-text entries instead of refusing the list. Anything but an array, null
  // included, becomes undefined, so a launch report can't claim to cover every domain.
  const listOf = (value: unknown) => (Array.isArray(value) ? value.filter(isText) : undefined);
  // Both conditions are needed. A scope of "write-roots" with the level "unavailable" still gives
  // the confinement "none".
  const isHeld = enforcement.level === "partial" && scope.filesystem === "write-roots";
  return makeProvision({
    ...asked,
    backend: isText(enforcement.backend) ? enforcement.backend : "none",
    confinement: isHeld ? "contract-roots" : "none",
    network: networkKinds.find((kind) => kind === scope.network) ?? "unchanged",
    effects: [],
    filesystemRoots: listOf(scope.writableRoots),
    networkDomains: listOf(scope.networkDomains),
    process: typeof scope.process === "boolean" ? scope.process : undefined,
    reason: typeof enforcement.reason === "string" ? enforcement.reason : "",
  });
}

/**
 * A missing provision is refused before enforcement is looked at, so even a best-effort
 * requirement needs a backend. Otherwise the work is allowed exactly when no item is unmet.
 */
export function matchProvision(
  requirement: CapabilityRequirement,
  provision: CapabilityProvision | null | undefined,
): ProvisionDecision {
  if (!provision) {
    return {
      allowed: false,
      code: "capability-mismatch",
      unmet: ["backend"],
      reason: "no execution backend reported a capability provision",
    };
  }
  // Unless enforcement is "required", no check runs at all, not even the one for the version.
  const unmet = requirement.enforcement === "required" ? unmetItems(requirement, provision) : [];
  if (unmet.length === 0) return { allowed: true, unmet: [] };
  // Missing confinement decides the code even among other gaps: "confinement" with "effect:write"
  // gives "confinement-unavailable", while "approvals" alone gives "capability-mismatch".
  const lacksConfinement = unmet.includes("confinement") || unmet.includes("filesystem");
  return {
    allowed: false,
    code: lacksConfinement ? "confinement-unavailable" : "capability-mismatch",
    unmet,
    reason: provision.reason || "the selected backend cannot provide the required capability",
  };
}

/**
 * Names each unmet item, in the order of the checks below. Fields missing from the requirement
 * fall back to the weakest rank or to an empty list, except approvals: those default to
 * "interactive", so an unattended backend fails a requirement that doesn't mention them.
 */
function unmetItems(requirement: CapabilityRequirement, provision: CapabilityProvision): string[] {
  const {
    approvals = "interactive",
    cancellation = "abortable",
    persistence = "ephemeral",
    effects = [],
    filesystemRoots = [],
    networkDomains = [],
  } = requirement;
  // Compares positions in a ladder: "session" is 1 and "durable-job" is 2, so a session is below a
  // durable job. A value that isn't in the ladder has position -1 and ranks under all of it.
  const below = <T>(ladder: readonly T[], given: T, wanted: T) =>
    ladder.indexOf(given) < ladder.indexOf(wanted);
  const roots = provision.filesystemRoots ?? [];
  // Undefined and null mean opposite things: without a list no domain is covered, with null every
  // domain is. Using ?? here would merge the two.
  const domains = provision.networkDomains === undefined ? [] : provision.networkDomains;
  const checks: [item: string, isUnmet: boolean][] = [
    ["version", provision.version !== provisionVersion],
    ["approvals", provision.approvals !== approvals],
    ["cancellation", below(cancellationLadder, provision.cancellation, cancellation)],
    [
      "confinement",
      requirement.confinement === "contract-roots" && provision.confinement !== "contract-roots",
    ],
    [
      "network",
      requirement.network === true && !["allowed", "outbound-no-loopback"].includes(provision.network),
    ],
    ["persistence", below(persistenceLadder, provision.persistence, persistence)],
    ...effects.map((effect): [string, boolean] => [`effect:${effect}`, !provision.effects.includes(effect)]),
    ["filesystem", requirement.filesystem === "write-roots" && provision.filesystem !== "write-roots"],
    ...filesystemRoots.map((root): [string, boolean] => [
      `filesystem-root:${root}`,
      !roots.some((given) => rootContains(given, root)),
    ]),
    ...networkDomains.map((domain): [string, boolean] => [
      `network-domain:${domain}`,
      domains !== null && !domains.some((pattern) => domainMatches(pattern, domain)),
    ]),
    ["process", requirement.process === "required" && provision.process !== true],
    ["reviewed-manifest", requirement.reviewedManifest === "required" && provision.reviewedManifest !== true],
  ];
  return checks.filter(([, isUnmet]) => isUnmet).map(([item]) => item);
}

/**
 * The order of arguments matters: the given root must contain the wanted one. "/work" covers
 * "/work/sub", but not the other way round.
 */
export function rootContains(given: string, wanted: string): boolean {
  return pathInsideRoot(given, wanted);
}

/** Whether a domain pattern covers a domain; `*.` covers the names below a domain but not itself. */
export function domainMatches(given: string, wanted: string): boolean {
  // Both sides are cut down to their hosts first, so a match says nothing about scheme, port or
  // path.
  const [pattern, domain] = [hostOf(given), hostOf(wanted)];
  // Without this, two values with no host would be equal and so match.
  if (!pattern || !domain) return false;
  // Only the star is removed from the pattern, so the dot stays: "*.a.com" looks for the ending
  // ".a.com", which "x.y.a.com" has and "evila.com" and "a.com" lack.
  return (
    pattern === "*" || pattern === domain || (pattern.startsWith("*.") && domain.endsWith(pattern.slice(1)))
  );
}

function hostOf(value: string): string {
  const text = value.trim().toLowerCase().replace(/\.$/, "");
  const address = text.includes("://") ? text : `https://${text}`;
  if (!URL.canParse(address)) return text.split(":", 1)[0] ?? "";
  // The brackets around an IPv6 address go. A closing dot is removed again because the first pass
  // misses one that a port or path follows.
  return new URL(address).hostname.replace(/^\[|\]$/g, "").replace(/\.$/, "");
}

export type WorkSurface = "background" | "watch" | "frontier-detached" | "frontier-inline" | "live";

/**
 * Combines two sources: the contract's operations decide effects, filesystem and confinement, and
 * the surface decides approvals, cancellation and persistence. The result is always enforced, so
 * matchProvision runs its checks on it.
 */
export function requirementFromContract(
  contract: unknown,
  { surface = "background" }: { surface?: WorkSurface } = {},
): CapabilityRequirement {
  // The contract arrives as unknown, so nothing is read from it before it has been validated
  // again.
  const { operations, network } = revalidateContract(contract);
  // Operations without an effect put undefined in this set, which the filter over workEffects then
  // ignores.
  const used = new Set(operations.map((operation) => effectOfOperation[operation]));
  const writes = operations.includes("filesystem.write");
  // Surfaces not listed here, namely background, watch and detached work, need a durable job.
  const persistence = { live: "session", "frontier-inline": "ephemeral" } as const;
  // Running a process needs confinement even when no files are to be written: "process.execute"
  // alone gives "contract-roots" with the filesystem "none".
  return {
    version: provisionVersion,
    effects: workEffects.filter((effect) => used.has(effect)),
    filesystem: writes ? "write-roots" : "none",
    approvals: surface === "background" || surface === "watch" ? "unattended" : "interactive",
    cancellation: surface === "frontier-detached" ? "terminable" : "abortable",
    confinement: writes || operations.includes("process.execute") ? "contract-roots" : "none",
    persistence: persistence[surface as keyof typeof persistence] ?? "durable-job",
    network,
    enforcement: "required",
  };
}

/**
 * Only the presence of a filesystem policy counts here; its writable roots aren't carried over or
 * compared.
 */
export function requirementFromPolicy({ filesystem, enforcement }: ConfinementPolicy): CapabilityRequirement {
  return {
    version: provisionVersion,
    filesystem: filesystem ? "write-roots" : "none",
    enforcement: enforcement === "required" ? "required" : "best-effort",
  };
}

/**
 * Judges a launch by what the confinement reported, not by what was asked of it. Since the
 * reported provision meets every default, only the filesystem item can block: the policy must have
 * a filesystem part, be "required", and not have been held to write roots.
 */
export function checkLaunchConfinement({
  policy,
  enforcement,
}: {
  policy: ConfinementPolicy;
  enforcement: ConfinementEnforcement | null | undefined;
}): ProvisionDecision {
  return matchProvision(requirementFromPolicy(policy), provisionFromEnforcement(enforcement));
}

/**
 * The reason ends the sentence, so it must read on after "and" and bring its own full stop.
 */
export function launchBlockedText({ reason }: { reason: string }): string {
  return `blocked before launch: this connector requires filesystem confinement and ${reason}`;
}
