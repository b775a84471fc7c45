/**
 * Before a background job runs, the model declares the least authority that it needs. The declaration is checked against
 * the tools it chose and becomes the job's contract, which never grows.
 */

import { parseJson } from "../../../common/records.ts";
import type { ChatMessage, FunctionSpec } from "../../../common/sessions/chatMessage.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { AuthorizedContract, ContractAuthorization } from "../../../common/tools/capability.ts";
import { isDelegationTool, type ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { normalizeRequires } from "../../../common/tools/toolRequirements.ts";
import type { ModelClient, SentRequest } from "../../core/model/modelClient.ts";
import {
  authorizeContract,
  CapabilityContractError,
  type ContractErrorCode,
  destinationWithin,
  frontierOperations,
  modelCompleteOperation,
  modelCredentialScope,
  normalizeContract,
  resolveDestination,
} from "../../safety/contracts/capabilityContracts.ts";

/**
 * Used in the specification, in the forced tool choice and in the search through the reply.
 * `plannerText` spells the name out, so it has to be changed there too.
 */
const toolName = "declare_job_capabilities";
/**
 * Limits each tool's description in the planner's prompt, not the prompt as a whole.
 */
const maxDescriptionCharacters = 140;
/**
 * Keeps the first of equal values, and with it the order.
 */
const unique = (values: readonly string[]) => [...new Set(values)];

export interface PlanJobOptions {
  client: Pick<ModelClient, "chat">;
  registry: ToolRegistry;
  prompt: string;
  /** The job's working folder. */
  destination: string;
  authorization: ContractAuthorization;
  signal?: AbortSignal;
  onRequest?: (request: SentRequest) => void;
  onResponse?: (reply: ChatMessage) => void;
  /**
   * Told of a missing or refused declaration just before the error is thrown, but not of a missing
   * client or destination, nor of a failed model call.
   */
  onDenied?: (denial: { requested: unknown; code: string; reason: string }) => void;
}

/**
 * Asks the model once, without a second try: whatever is wrong with the answer ends in an
 * exception. A contract comes back only if the declaration passed `authorizeBackgroundContract`.
 */
export async function planJobCapabilities(options: PlanJobOptions): Promise<AuthorizedContract> {
  const { client, registry, prompt, destination, authorization, signal, onRequest, onResponse } = options;
  if (typeof client?.chat !== "function") {
    const message = "background capability declaration requires a model client";
    throw new CapabilityContractError("declaration_required", message);
  }
  if (!registry || !destination) {
    const message = "background capability declaration requires a destination";
    throw new CapabilityContractError("destination_required", message);
  }
  const messages: ChatMessage[] = [
    { role: "system", content: plannerText(registry) },
    { role: "user", content: prompt },
  ];
  // The tool choice is forced, so the model is to answer with the declaration and not with prose.
  // An abort or a failed request rejects here and passes to the caller unchanged.
  const reply = await client.chat(messages, [declareJobCapabilitiesTool(registry, destination)], {
    toolChoice: { type: "function", function: { name: toolName } },
    signal,
    onRequest,
  });
  // Comes before the reply is examined, so that an unusable answer can be traced as well.
  onResponse?.(reply);
  const requested = declarationIn(reply);
  // Covers a reply in prose, a call of another tool and arguments that aren't a string.
  if (requested === undefined) {
    const reason = "background job did not return a valid capability declaration";
    options.onDenied?.({ requested: null, code: "declaration_required", reason });
    throw new CapabilityContractError("declaration_required", reason);
  }
  try {
    return authorizeBackgroundContract({ registry, destination, authorization, requested });
  } catch (error) {
    // An error without a code is reported as "capability_denied". The error itself is thrown on as
    // it was, so the caller sees its real type.
    const { code = "capability_denied", message } = error as CapabilityContractError;
    options.onDenied?.({ requested, code, reason: message });
    throw error;
  }
}

/**
 * Takes the first call with the right name and ignores others. The result is still unchecked: its
 * shape is tested in `authorizeBackgroundContract`.
 */
function declarationIn({ tool_calls: calls }: ChatMessage): unknown {
  const given: unknown = calls?.find((call) => call.function?.name === toolName)?.function.arguments;
  return typeof given === "string" ? parseJson(given) : undefined;
}

interface OfferedTool {
  name: string;
  description: string;
  tool: ToolDefinition;
}

/**
 * Joins the descriptions that the model gets to see with the definitions that hold the
 * requirements. A name that the registry can't look up is dropped.
 */
function offeredTools(registry: ToolRegistry): OfferedTool[] {
  return registry.wire().flatMap(({ function: { name, description } }) => {
    const tool = registry.get(name);
    return tool ? [{ name, description, tool }] : [];
  });
}

/**
 * A tool counts as contractible unless it says false; leaving the field out means yes.
 */
const contractibleTools = (registry: ToolRegistry) =>
  offeredTools(registry).filter(({ tool }) => tool.contractible !== false);

/**
 * Gives, for example, "post also requires remote.write". Without paired tools the result is an
 * empty string, by which both callers leave out their sentence about pairs.
 */
function pairedNotes(tools: readonly OfferedTool[]): string {
  return tools
    .flatMap(({ name, tool }) =>
      (tool.capabilityOperations ?? []).map((operation) => `${name} also requires ${operation}`),
    )
    .join("; ");
}

export function declareJobCapabilitiesTool(registry: ToolRegistry, folder: string): FunctionSpec {
  const tools = contractibleTools(registry);
  // The model's own operation, the tools and the frontier operations form the `enum` below, so a
  // tool that can't be contracted isn't even on offer.
  const operations = unique([
    modelCompleteOperation,
    ...tools.map(({ name }) => name),
    ...frontierOperations,
  ]);
  const notes = pairedNotes(tools);
  const paired = notes && ` Some tools carry a second operation and both must be listed: ${notes}.`;
  // These scopes and the credentials appear only in descriptions, not as an `enum`, so the
  // specification alone doesn't hold the model to them; `authorizeBackgroundContract` does.
  const destinations = unique([folder, ...tools.flatMap(({ tool }) => tool.capabilityDestinations ?? [])]);
  const credentials = unique([
    modelCredentialScope,
    ...tools.flatMap(({ tool }) => normalizeRequires(tool.requires).credentials),
  ]).sort();
  const texts = { type: "array", uniqueItems: true };
  return {
    type: "function",
    function: {
      name: toolName,
      description:
        "Declare the least authority this background job needs before it can launch. This declaration is validated and cannot be widened during execution.",
      parameters: {
        type: "object",
        additionalProperties: false,
        required: ["version", "operations", "destinations", "credentials", "network", "delegationDepth"],
        properties: {
          version: { type: "integer", enum: [1] },
          operations: {
            ...texts,
            items: { type: "string", enum: operations },
            minItems: 1,
            description: `Include model.complete, only needed tool names, and only the child frontier operations needed if delegating (process.execute is required).${paired}`,
          },
          destinations: {
            ...texts,
            items: { type: "string" },
            minItems: 1,
            description: `Include the working root ${folder}, the declared connector/domain scopes needed (${destinations.join(", ")}), and explicit remote locators needed by a frontier child.`,
          },
          credentials: {
            ...texts,
            items: { type: "string" },
            description: `Include model:morvane, only symbolic credential scopes required by selected operations (${credentials.join(", ")}), and any explicit scopes a frontier child needs.`,
          },
          network: {
            type: "boolean",
            description: "Must be true for the background model loop; also covers selected network tools.",
          },
          delegationDepth: {
            type: "integer",
            minimum: 0,
            maximum: 1,
            description: "Use 1 only when selecting a delegation operation, otherwise 0.",
          },
        },
      },
    },
  };
}

/**
 * Lists the same tools as `declareJobCapabilitiesTool`, by the same filter. If the two differed,
 * the model would read of operations that it can't declare.
 */
function plannerText(registry: ToolRegistry): string {
  const tools = contractibleTools(registry);
  const notes = pairedNotes(tools);
  return [
    "You are the capability planner for one background job. Call declare_job_capabilities exactly once and return no prose.",
    "Choose the smallest operation set that can complete the user's task. Every background job needs model.complete, model:morvane, network=true, and its working destination.",
    "If delegation is needed, include delegate or dispatch_agent, process.execute, only the other frontier operations the child needs, and delegationDepth=1. Otherwise use delegationDepth=0.",
    ...(notes
      ? [
          `Some tools need a second operation listed beside them: ${notes}. Never declare that second operation on its own — it does nothing without its tool.`,
        ]
      : []),
    "Available operations:",
    ...tools.map(
      ({ name, description }) => `${name}: ${cleanText(description).slice(0, maxDescriptionCharacters)}`,
    ),
  ].join("\n");
}

/** The contract of a declaration that holds all that its tools need, and nothing that nobody offered. */
export function authorizeBackgroundContract({
  registry,
  destination,
  authorization,
  requested,
}: {
  registry: ToolRegistry;
  destination: string;
  authorization: unknown;
  requested: unknown;
}): AuthorizedContract {
  // Only builds the error. The `throw` stays at each place of use, where the compiler can see that
  // the code after it isn't reached.
  const refuse = (code: ContractErrorCode, message: string, capability?: unknown) =>
    new CapabilityContractError(code, message, capability);
  const outside = (what: string, value: string) =>
    `required ${what} "${value}" is outside the available authority`;
  if (!registry) {
    throw refuse("invalid_contract", "background capability contract requires a tool registry");
  }
  if (!destination) {
    throw refuse("destination_required", "background capability contract requires a destination");
  }
  // The checks below compare with this normalized form, in which destinations are taken relative
  // to the job's folder.
  const declared = normalizeContract(requested, { baseDestination: destination });
  const tools = offeredTools(registry);
  // Operations that aren't tools, such as `remote.write` or `model.complete`, find no match and
  // drop out here; the final check deals with them.
  const chosen = declared.operations.flatMap(
    (operation) => tools.find(({ name }) => name === operation) ?? [],
  );
  // Looks among all offered tools, not just the contractible ones, so that such a tool is refused
  // by name and with its own code.
  const fixed = chosen.find(({ tool }) => tool.contractible === false);
  if (fixed) {
    const message = `operation "${fixed.name}" cannot run in a contracted background job`;
    throw refuse("uncontractible_operation", message, fixed.name);
  }
  const delegates = chosen.some(({ name }) => isDelegationTool(name));
  const paired = unique(chosen.flatMap(({ tool }) => tool.capabilityOperations ?? []));
  // What the chosen tools make necessary. For `post` that is `model.complete` and `remote.write`;
  // a declaration of `model.complete` and `post` alone is refused with "operation_required" for
  // `remote.write`.
  const operations = [modelCompleteOperation, ...paired, ...(delegates ? ["process.execute"] : [])];
  const missing = operations.find((operation) => !declared.operations.includes(operation));
  if (missing) throw refuse("operation_required", outside("operation", missing), missing);

  const credentials = unique([
    modelCredentialScope,
    ...chosen.flatMap(({ tool }) => normalizeRequires(tool.requires).credentials),
  ]);
  // Stops at the first credential that is needed but not declared; the error carries that one.
  const scope = credentials.find((credential) => !declared.credentials.includes(credential));
  if (scope) throw refuse("credential_required", outside("credential", scope), scope);

  const destinations = unique([
    destination,
    ...chosen.flatMap(({ tool }) => tool.capabilityDestinations ?? []),
  ]).map((entry) => resolveDestination(entry, destination));
  // A needed place doesn't have to be listed word for word: it is enough that one declared
  // destination contains it. The job's own folder is among the needed ones.
  const place = destinations.find(
    (entry) => !declared.destinations.some((outer) => destinationWithin(entry, outer)),
  );
  if (place) {
    const message = `destination "${place}" is outside the available authority`;
    throw refuse("destination_out_of_scope", message, place);
  }
  // Needed even for a job whose tools stay on the disk, since the model itself is reached over the
  // network.
  if (!declared.network) {
    const message = "background jobs must declare network access for the model loop";
    throw refuse("network_required", message, true);
  }
  // The depth must match exactly. Declaring 1 without a delegation tool is refused just like
  // declaring 0 with one.
  const depth = delegates ? 1 : 0;
  if (declared.delegationDepth !== depth) {
    const message = `background delegation depth must be ${depth} for the selected operations`;
    throw refuse("delegation_depth_mismatch", message, declared.delegationDepth);
  }
  // So far the checks found what was missing; this one finds what is too much. With `remote.write`
  // declared but not `post`, `paired` is empty, so the operation isn't available and is refused.
  // In the same way "/opt" beside the job's folder fails, since no chosen tool brings it. Frontier
  // operations become available only when a delegation tool was chosen.
  return authorizeContract(requested, {
    authorization,
    availableOperations: unique([
      modelCompleteOperation,
      ...tools.map(({ name }) => name),
      ...paired,
      ...(delegates ? frontierOperations : []),
    ]),
    availableDestinations: destinations,
    availableCredentials: credentials,
    networkAllowed: true,
    maxDelegationDepth: depth,
    baseDestination: destination,
  });
}
