/**
 * The authority of work that nobody watches step by step. A contract is authorized once, checked at every use and
 * never widened.
 */
import { createHash } from "node:crypto";
import { homedir } from "node:os";
import path from "node:path";
import { isRecord, textOf } from "../../../common/records.ts";
import type {
  AuthorizedContract,
  CapabilityContract,
  CapabilityUse,
  ContractAuthorization,
  EffectiveCapabilityContract,
} from "../../../common/tools/capability.ts";
import { pathInsideRoot, realPathOf, realPathOfNearest } from "../../core/files/paths.ts";
import { assessPathSensitivity } from "../paths/sensitivePaths.ts";

/**
 * Part of the hashed text, so a new number gives every contract a new id, and normalizeContract
 * turns away stored contracts that carry the old one.
 */
export const contractVersion = 1;
/**
 * The ceiling for the depth in any contract, and the limit authorizeContract uses when its caller
 * gives none. The error text in normalizeContract spells the number out and has to follow a change
 * here.
 */
export const maxDelegationDepth = 8;
export const frontierOperations = [
  "delegate",
  "filesystem.read",
  "filesystem.write",
  "process.execute",
  "remote.read",
  "remote.write",
] as const;
export const modelCompleteOperation = "model.complete";
export const modelCredentialScope = "model:morvane";

/**
 * Both limits hold per list and per entry in contractList; an entry's length is measured before it
 * is trimmed.
 */
const maxValues = 128;
const maxCharacters = 512;
/**
 * The only keys that normalizeContract admits. revalidateContract picks the same keys out of a
 * stored contract, because id, authorization and parentId would otherwise count as unknown fields.
 */
const contractFields = [
  "version",
  "operations",
  "destinations",
  "credentials",
  "network",
  "delegationDepth",
] as const;

/**
 * The contract registry hands the code unchanged to its onDenied callback, so renaming one changes
 * what listeners receive.
 */
export type ContractErrorCode =
  | "invalid_contract"
  | "destination_out_of_scope"
  | "reauthorization_required"
  | "undeclared_operation"
  | "credential_out_of_scope"
  | "network_out_of_scope"
  | "delegation_depth_exceeded"
  | "delegation_depth_mismatch"
  | "destination_required"
  | "operation_required"
  | "credential_required"
  | "network_required"
  | "uncontractible_operation"
  | "declaration_required"
  | "authorization_required";

export class CapabilityContractError extends Error {
  override readonly name = "CapabilityContractError";
  readonly code: ContractErrorCode;
  /** What of the contract failed. */
  readonly capability: unknown;
  /** The denial has been told already. */
  capabilityTraced?: true;

  constructor(code: ContractErrorCode, message: string, capability?: unknown) {
    super(message);
    this.code = code;
    this.capability = capability;
  }
}

/** The requested contract with resolved destinations and sorted lists; throws for anything else. */
export function normalizeContract(
  value: unknown,
  { baseDestination }: { baseDestination?: string } = {},
): CapabilityContract {
  // Returns the error instead of throwing it, so that the `throw` at each check lets TypeScript
  // narrow the value for the lines below.
  const invalid = (message: string, capability?: unknown) =>
    new CapabilityContractError("invalid_contract", message, capability);
  if (!isRecord(value)) throw invalid("capability contract must be an object");
  // An unknown key is refused and not dropped: a misspelt limit would otherwise vanish without a
  // word.
  const unknownField = Object.keys(value).find((key) => !(contractFields as readonly string[]).includes(key));
  if (unknownField !== undefined)
    throw invalid(`capability contract contains unknown field: ${unknownField}`, unknownField);
  const { version, network, delegationDepth } = value;
  if (version !== contractVersion) throw invalid("capability contract version must be 1", "version");
  if (typeof network !== "boolean") throw invalid("capability contract network must be a boolean", "network");
  // isInteger also turns away strings, NaN and fractions, which is why the casts to number hold
  // here and in the result.
  if (
    !Number.isInteger(delegationDepth) ||
    (delegationDepth as number) < 0 ||
    (delegationDepth as number) > maxDelegationDepth
  ) {
    throw invalid(
      "capability contract delegationDepth must be an integer from 0 through 8",
      "delegationDepth",
    );
  }
  // Links are followed before admitDestination judges the folder, so a harmless-looking link is
  // judged by its target. Web addresses, connector names and relative text without a base are no
  // absolute paths and skip that judgement.
  const destinations = contractList(value.destinations, "destinations", 1).map((entry) => {
    const resolved = resolveDestination(entry, baseDestination);
    if (path.isAbsolute(resolved)) admitDestination(resolved);
    return resolved;
  });
  return {
    version: contractVersion,
    operations: contractList(value.operations, "operations", 1),
    destinations: uniqueSorted(destinations),
    credentials: contractList(value.credentials, "credentials"),
    network,
    delegationDepth: delegationDepth as number,
  };
}

export interface AuthorizeOptions {
  /**
   * Typed as unknown but needed at run time: without an id in it, authorizeContract throws
   * authorization_required.
   */
  authorization?: unknown;
  /**
   * A full effective contract, which is validated again before the child is measured against it.
   */
  parent?: unknown;
  /**
   * The contract that this one replaces, if there is one.
   */
  previous?: EffectiveCapabilityContract | null;
  /** Left out, these limit nothing. */
  availableOperations?: readonly string[];
  /**
   * Resolved without a base, so a relative entry stays plain text and covers no absolute folder.
   */
  availableDestinations?: readonly string[];
  availableCredentials?: readonly string[];
  networkAllowed?: boolean;
  maxDelegationDepth?: number;
  baseDestination?: string;
}

/**
 * Normalizes first, since the id and all later comparisons rely on resolved, sorted lists. The
 * limits of the caller and then those of the parent can only refuse; neither trims the request
 * down to what would fit.
 */
export function authorizeContract(value: unknown, options: AuthorizeOptions): AuthorizedContract {
  const requested = normalizeContract(value, options);
  const authorization = normalizeAuthorization(options.authorization);
  const id = contractHashId(requested);
  const { previous } = options;
  // The same authorization may be used again for an identical contract, as the ids match. If "a"
  // authorized one folder and a second folder is added, the id changes and "a" no longer suffices.
  if (previous && previous.id !== id && previous.authorization.id === authorization.id) {
    throw new CapabilityContractError(
      "reauthorization_required",
      "changing a capability contract requires a new authorization decision",
    );
  }
  checkAuthority(requested, options);
  const { network, delegationDepth } = requested;
  // Only an explicit false forbids; undefined sets no limit.
  if (network && options.networkAllowed === false) {
    throw new CapabilityContractError(
      "network_out_of_scope",
      "network access is outside the available authority",
      true,
    );
  }
  // `??` keeps a limit of 0, which then allows no delegation at all. A limit above 8 adds nothing,
  // because normalizeContract has already refused such depths.
  const most = options.maxDelegationDepth ?? maxDelegationDepth;
  if (delegationDepth > most) {
    throw new CapabilityContractError(
      "delegation_depth_exceeded",
      `delegation depth ${delegationDepth} exceeds the available depth ${most}`,
      delegationDepth,
    );
  }
  const parent = options.parent ? revalidateContract(options.parent) : null;
  if (parent) checkAgainstParent(requested, parent);
  // Both results share their lists, so freezing the effective contract freezes the lists of the
  // requested one too.
  return { requested, effective: freezeContract(requested, { id, authorization, parentId: parent?.id }) };
}

/** A stored contract, only when it still says what was authorized. */
export function revalidateContract(value: unknown): EffectiveCapabilityContract {
  if (!isRecord(value)) {
    throw new CapabilityContractError("invalid_contract", "effective capability contract must be an object");
  }
  // A missing field is left out here and then fails in normalizeContract; inherited properties
  // don't count as present.
  const fields = contractFields
    .filter((field) => Object.hasOwn(value, field))
    .map((field) => [field, value[field]]);
  // Folders are resolved afresh. If one has meanwhile been replaced by a link to another place,
  // its path changes, the id no longer matches and the contract is refused.
  const contract = normalizeContract(Object.fromEntries(fields));
  const authorization = normalizeAuthorization(value.authorization);
  const id = contractHashId(contract);
  if (id !== value.id) {
    throw new CapabilityContractError(
      "invalid_contract",
      "effective capability contract id does not match its authority",
    );
  }
  // An empty or non-string parentId is treated as none and doesn't make the contract invalid.
  const parentId = typeof value.parentId === "string" && value.parentId ? value.parentId : undefined;
  return freezeContract(contract, { id, authorization, parentId });
}

/** One use against the contract; answers it with its destinations resolved, or throws. */
export function checkCapabilityUse(
  contract: unknown,
  { baseDestination, ...use }: CapabilityUse & { baseDestination?: string },
): CapabilityUse & { destinations: string[]; credentials: string[]; network: boolean; delegates: boolean } {
  // Done for each use, so an altered contract fails here even if it was valid when the job began.
  const effective = revalidateContract(contract);
  // An empty operation can't match, because contractList admits no blank entries; the message then
  // shows "(missing)".
  const operation = textOf(use.operation).trim();
  if (!effective.operations.includes(operation)) {
    throw new CapabilityContractError(
      "undeclared_operation",
      `operation "${operation || "(missing)"}" was not declared by contract ${effective.id}`,
      operation,
    );
  }
  // No minimum here: a use that names no destination passes this check. Entries are sorted again,
  // since resolving them can change their order and make two equal.
  const destinations = uniqueSorted(
    contractList(use.destinations ?? [], "use destinations").map((entry) =>
      resolveDestination(entry, baseDestination),
    ),
  );
  checkDestinations(destinations, effective.destinations);
  const credentials = contractList(use.credentials ?? [], "use credentials");
  checkCredentials(credentials, effective.credentials);
  // Anything but true counts as no, and the result carries a plain boolean.
  const network = use.network === true;
  const delegates = use.delegates === true;
  if (network && !effective.network) {
    throw new CapabilityContractError(
      "network_out_of_scope",
      `network access was not declared by contract ${effective.id}`,
      true,
    );
  }
  // With a depth of 0 the work may run but hand nothing on; a depth of 1 allows one more boundary.
  if (delegates && effective.delegationDepth < 1) {
    throw new CapabilityContractError(
      "delegation_depth_exceeded",
      `contract ${effective.id} does not permit another delegation boundary`,
      0,
    );
  }
  // The checked values replace the given ones, so the caller goes on with the resolved paths that
  // were compared.
  return { ...use, operation, destinations, credentials, network, delegates };
}

/** A destination as it is compared: a folder with its links followed, or a web address in its usual form. */
export function resolveDestination(value: string, base?: string): string {
  // The order matters: on Windows "C:\work" also parses as a URL with the scheme "c:", so absolute
  // paths have to be caught first. "connector:slack/" parses as a URL too and loses its final
  // slash. Relative text is joined to the base only when that is absolute; otherwise it stays
  // text.
  const text = value.trim();
  if (path.isAbsolute(text)) return realDestination(text);
  if (URL.canParse(text)) return new URL(text).href.replace(/\/$/, "");
  if (base && path.isAbsolute(base)) return realDestination(path.resolve(base, text));
  return text.replace(/\/$/, "");
}

/**
 * A path that can't be resolved is refused, since comparing its raw text could miss where it
 * leads.
 */
function realDestination(value: string): string {
  const real = realPathOfNearest(value);
  if (real === null) {
    throw new CapabilityContractError(
      "invalid_contract",
      `filesystem destination "${value}" cannot be resolved`,
      value,
    );
  }
  return real;
}

/** Nothing may be handed out that holds credentials. */
function admitDestination(destination: string): void {
  // The reason's final full stop is cut because it stands in brackets within a longer sentence.
  const verdict = assessPathSensitivity(destination);
  if (verdict) {
    throw new CapabilityContractError(
      "destination_out_of_scope",
      `destination "${destination}" is credential material (${verdict.reason.replace(/\.$/, "")}); a delegated agent reads under its own rules, so it may not be given one as a root`,
      destination,
    );
  }
  // The destination has its links followed already, so the home directory needs the same treatment
  // to compare equal.
  const home = homedir();
  // Asks whether home lies in the destination, not the reverse. With the home "/home/u", both
  // "/home" and "/home/u" are refused, while "/home/u/app" passes.
  if (pathInsideRoot(destination, realPathOf(home) ?? home)) {
    throw new CapabilityContractError(
      "destination_out_of_scope",
      `destination "${destination}" contains the home directory, and with it every credential store in it; name the project folder the job actually needs`,
      destination,
    );
  }
}

/** Whether one resolved destination lies in another. */
export function destinationWithin(inner: string, outer: string): boolean {
  // Anything but two absolute paths is compared as text. The added slash keeps whole names apart:
  // "connector:slack" covers "connector:slack/general" but not "connector:slackbot".
  if (path.isAbsolute(inner) && path.isAbsolute(outer)) return pathInsideRoot(outer, inner);
  return inner === outer || inner.startsWith(`${outer}/`);
}

/**
 * Serves both the caller's limits and a parent's. Network and depth are left to the callers, which
 * word those denials differently.
 */
function checkAuthority(
  { operations, destinations, credentials }: CapabilityContract,
  { availableOperations, availableDestinations, availableCredentials }: AuthorizeOptions,
): void {
  // A missing list limits nothing, but an empty one allows nothing, so the first operation is then
  // foreign.
  const foreign =
    availableOperations && operations.find((operation) => !availableOperations.includes(operation));
  if (foreign !== undefined) {
    throw new CapabilityContractError(
      "undeclared_operation",
      `operation "${foreign}" is outside the available authority`,
      foreign,
    );
  }
  if (availableDestinations) {
    checkDestinations(
      destinations,
      availableDestinations.map((entry) => resolveDestination(entry)),
    );
  }
  if (availableCredentials) checkCredentials(credentials, availableCredentials);
}

/**
 * The child may hold at most what its parent holds, and one level less of depth.
 */
function checkAgainstParent(child: CapabilityContract, parent: EffectiveCapabilityContract): void {
  const exceeded = (message: string) =>
    new CapabilityContractError("delegation_depth_exceeded", message, child.delegationDepth);
  if (parent.delegationDepth < 1)
    throw exceeded("the parent contract does not permit another delegation boundary");
  checkAuthority(child, {
    availableOperations: parent.operations,
    availableDestinations: parent.destinations,
    availableCredentials: parent.credentials,
  });
  if (child.network && !parent.network) {
    throw new CapabilityContractError(
      "network_out_of_scope",
      "the child requested network access that its parent does not hold",
      true,
    );
  }
  // Creating the child spends one level. A parent with depth 3 has 2 left: a child asking for 2
  // passes, one asking for 3 is refused.
  const left = parent.delegationDepth - 1;
  if (child.delegationDepth > left) {
    throw exceeded(
      `child delegation depth ${child.delegationDepth} exceeds the parent's remaining depth ${left}`,
    );
  }
}

/**
 * Each wanted destination needs one allowed place that contains it. An empty list passes, and only
 * the first foreign entry is reported.
 */
function checkDestinations(wanted: readonly string[], allowed: readonly string[]): void {
  const foreign = wanted.find(
    (destination) => !allowed.some((outer) => destinationWithin(destination, outer)),
  );
  if (foreign === undefined) return;
  throw new CapabilityContractError(
    "destination_out_of_scope",
    `destination "${foreign}" is outside the available authority`,
    foreign,
  );
}

/**
 * Scopes match as exact text; unlike destinations, a longer name isn't covered by a shorter one.
 */
function checkCredentials(wanted: readonly string[], allowed: readonly string[]): void {
  const foreign = wanted.find((scope) => !allowed.includes(scope));
  if (foreign === undefined) return;
  throw new CapabilityContractError(
    "credential_out_of_scope",
    `credential "${foreign}" is outside the available authority`,
    foreign,
  );
}

/**
 * The id is trimmed before it is tested, so blanks alone count as no decision. It is kept to 256
 * characters, the source to 64, and a missing source becomes "policy".
 */
function normalizeAuthorization(value: unknown): ContractAuthorization {
  const id = isRecord(value) && typeof value.id === "string" ? value.id.trim() : "";
  if (!isRecord(value) || !id) {
    throw new CapabilityContractError(
      "authorization_required",
      "a capability contract requires an authorization decision id before dispatch",
    );
  }
  const source = typeof value.source === "string" ? value.source.trim().slice(0, 64) : "";
  return { id: id.slice(0, 256), source: source || "policy" };
}

/** The contract's own text in one form. */
export function contractJson(contract: CapabilityContract & { id?: string }): string {
  // The keys are listed by hand because JSON keeps their order and the hash depends on it. An
  // undefined id is left out of the text altogether.
  const { version, id, operations, destinations, credentials, network, delegationDepth } = contract;
  return JSON.stringify({ version, id, operations, destinations, credentials, network, delegationDepth });
}

/**
 * Expects a normalized contract, as it doesn't sort the lists itself. Authorization and parentId
 * take no part, so equal authority has an equal id whoever granted it.
 */
export function contractHashId({
  version,
  operations,
  destinations,
  credentials,
  network,
  delegationDepth,
}: CapabilityContract): string {
  // Passed field by field without an id, so an effective contract, which carries one, hashes to
  // the same text as the request it came from.
  const text = contractJson({ version, operations, destinations, credentials, network, delegationDepth });
  return `cap_${createHash("sha256").update(text).digest("hex").slice(0, 24)}`;
}

function freezeContract(
  contract: CapabilityContract,
  { id, authorization, parentId }: { id: string; authorization: ContractAuthorization; parentId?: string },
): EffectiveCapabilityContract {
  // Object.freeze reaches one level only, so the lists and the authorization are frozen
  // separately.
  for (const list of [contract.operations, contract.destinations, contract.credentials]) Object.freeze(list);
  return Object.freeze({
    ...contract,
    id,
    authorization: Object.freeze(authorization),
    ...(parentId && { parentId }),
  });
}

/**
 * A blank or overlong entry fails the whole list instead of being skipped, so nobody gets a
 * contract that differs silently from the request.
 */
function contractList(value: unknown, name: string, least = 0): string[] {
  const invalid = (problem: string) =>
    new CapabilityContractError("invalid_contract", `capability contract ${name} ${problem}`, name);
  if (!Array.isArray(value) || value.length > maxValues)
    throw invalid(`must be an array of at most ${maxValues} strings`);
  const isValid = value.every(
    (entry) => typeof entry === "string" && entry.trim() !== "" && entry.length <= maxCharacters,
  );
  if (!isValid) throw invalid("contains an invalid value");
  if (value.length < least) throw invalid("must declare at least one value");
  return uniqueSorted(value.map((entry: string) => entry.trim()));
}

/** Sorted by code units, so that the same contract has the same id everywhere. */
function uniqueSorted(values: readonly string[]): string[] {
  return [...new Set(values)].sort();
}
