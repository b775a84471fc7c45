/** Why a background job ended at the limits of its contract, in words for the user. */
import {
  CapabilityContractError,
  type ContractErrorCode,
} from "../../safety/contracts/capabilityContracts.ts";

/**
 * These phrases are written to follow the word "to" in the sentences below, so a new one must
 * start with a bare verb, as "read files" does in "It planned to read files".
 */
const operationPhrases: Record<string, string> = {
  "process.execute": "run a command",
  "filesystem.read": "read files",
  "filesystem.write": "write files",
  "remote.read": "read from the network",
  "remote.write": "send data over the network",
  delegate: "hand work to another agent",
  dispatch_agent: "hand work to another agent",
  "model.complete": "talk to the model",
};

export function operationPhrase(operation: unknown): string {
  // A missing, empty or non-string operation still gets a verb phrase, which keeps the sentence
  // around it grammatical.
  if (typeof operation !== "string" || !operation) return "do what it planned";
  // The own-property check keeps names such as "constructor" from finding something inherited from
  // Object.prototype. An operation that isn't in the table is shown by its own name:
  // "browser.open" becomes "use browser.open".
  return Object.hasOwn(operationPhrases, operation)
    ? (operationPhrases[operation] as string)
    : `use ${operation}`;
}

/**
 * "cwd" names a setting and not a place the user would know, so it is replaced by "a location",
 * just as a missing capability is.
 */
const foreign = (capability: unknown) =>
  `It tried to work in ${named(capability, "a location", "cwd")} outside the folder it declared when it started. A background job is fixed to the place it began.`;
/**
 * The fallback is an adjective because it stands before "account access": without a capability the
 * sentence reads "the requested account access".
 */
const credential = (capability: unknown) =>
  `It needed the ${named(capability, "requested")} account access, which was not part of the plan it declared at launch.`;
const network = () => "It needed network access that its launch plan did not declare.";
const depth = () =>
  "It tried to hand work to another agent, beyond the one level of delegation a background job is given.";

/**
 * The Record type makes the compiler demand a sentence for every ContractErrorCode, so a new code
 * can't be added without one. Each entry is a function because some sentences include the
 * capability from the error; the others ignore the argument.
 */
const reasons: Record<ContractErrorCode, (capability: unknown) => string> = {
  undeclared_operation: (capability) =>
    `It planned to ${operationPhrase(capability)}, which is not authority a background job holds unless it also asks for the tool that uses it.`,
  operation_required: (capability) =>
    `Its plan left out the authority to ${operationPhrase(capability)} that the tools it chose need.`,
  uncontractible_operation: (capability) =>
    `It wanted ${named(capability, "a tool")}, which cannot state in advance what it will touch, so it is only available in the foreground.`,
  destination_out_of_scope: foreign,
  destination_required: foreign,
  credential_out_of_scope: credential,
  credential_required: credential,
  network_out_of_scope: network,
  network_required: network,
  delegation_depth_exceeded: depth,
  delegation_depth_mismatch: depth,
  declaration_required: () => "Mivo could not work out what authority it would need before launching it.",
  reauthorization_required: () =>
    "What it needed changed after it was authorized, and a background job cannot ask for more once it is running.",
  invalid_contract: () =>
    "The plan Mivo prepared for it was not well formed, so nothing was authorized. This is a fault in Mivo, not something you asked for.",
  authorization_required: () =>
    "It reached the launcher without a record of who authorized it, so nothing was run. This is a fault in Mivo, not something you asked for.",
};

/** Null for any other error. */
export function contractStopReason(error: unknown): string | null {
  if (!(error instanceof CapabilityContractError)) return null;
  const { code, capability, capabilityTraced } = error;
  // A traced capability is what tells a job that was already at work from one that was refused at
  // launch.
  const when = capabilityTraced ? "partway through" : "before it started";
  // The types say that every code has an entry, but the lookup is still checked at run time: an
  // unknown code gets the general sentence, where a direct call would throw while the error is
  // being explained.
  const why = Object.hasOwn(reasons, code)
    ? reasons[code](capability)
    : "It needed authority that a background job does not hold.";
  return `This background job was stopped ${when}. ${why} Send it again with Send instead of Run in background to do it here, approving each step.`;
}

/**
 * Gives back the value only if it is a non-empty string other than `except`; anything else gives
 * the fallback, so "undefined" or "[object Object]" can't end up in a sentence.
 */
function named(value: unknown, fallback: string, except?: string): string {
  return typeof value === "string" && value && value !== except ? value : fallback;
}
