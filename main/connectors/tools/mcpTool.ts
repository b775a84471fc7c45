/** Makes tools for the agent of what a connected MCP server offers. */
import type { ConnectorCatalogEntry, McpReadClaim } from "../../../common/connectors/connectorEntry.ts";
import { errorText, isRecord, parseJson, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { fenceThirdPartyText, fenceToolOutput, serverAuthor } from "../../../common/text/fences.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { AssessmentContext, ClassifyResult } from "../../../common/tools/toolAssessment.ts";
import type {
  ActivityKind,
  ActivityProvision,
  ToolArguments,
  ToolContext,
  ToolDefinition,
  ToolResult,
  ToolSideEffect,
} from "../../../common/tools/toolDefinition.ts";
import { requiresWithCredentials } from "../../../common/tools/toolRequirements.ts";
import { trustRank } from "../../../common/tools/trust.ts";
import { argumentPathVerdict } from "../../safety/commands/argumentPaths.ts";
import { toolRemedy } from "../../safety/pack/safetyPack.ts";
import { cancelledResult, failedResult } from "../../tools/files/toolResults.ts";
import { connectorToolPrefix } from "../../tools/registry/connectorToolPrefix.ts";
import { effectFromFlags, maxTier } from "../../tools/registry/toolLevels.ts";
import { type ConnectorCallOutcome, defaultCallRuntime, type McpCallRuntime } from "../calls/callRuntime.ts";
import type { McpCalls, McpTool } from "../clients/mcpClient.ts";
import { extractErrorText, looksLikeErrorBody } from "../operations/errorBodies.ts";
import {
  classifyConnectorVerb,
  connectorReachesNetwork,
  connectorTier,
  type OperationClass,
} from "../operations/operationClass.ts";
import { operationToolName } from "../operations/operationToolName.ts";
import { fillBoundInputs, stripBoundInputs } from "./boundInputs.ts";
import { callBoundsOf, connectorCredential, connectorDestination, ownMember } from "./callBounds.ts";
import { renderMcpContent } from "./mcpContent.ts";

export interface ToolOrigin {
  connector: ConnectorCatalogEntry;
  /** Null for a connector that is started for each call. */
  client: McpCalls | null;
  /** What the server says of itself. */
  version?: unknown;
  /**
   * `defaultCallRuntime` is used when this is left out.
   */
  callRuntime?: McpCallRuntime;
}

/** The makers' own connectors, whose claims about their tools were reviewed. */
const reviewedAuthor = "olvan-ai";
/**
 * The order is a ranking, because `firstText` takes the first name that has text. With `{ type:
 * "row", action: "delete" }` the action is "delete"; `type` comes last and decides only when the
 * others are blank.
 */
const actionFields = ["action", "operation", "op", "method", "command", "mode", "verb", "type"];
/**
 * Also ranked: a range or path is shown in preference to the document or sheet that holds it.
 * These are used for the summary only and don't decide what a call may touch.
 */
const targetFields = [
  ...[
    "range",
    "range_address",
    "address",
    "localPath",
    "path",
    "file",
    "filepath",
    "channel_id",
    "issue_key",
  ],
  ...["parentFolderId", "workbook", "document", "presentation", "sheet", "slide", "cell"],
];
/**
 * These are looked up in the tool's JSON answer, not in its arguments, to label the rendered
 * result.
 */
const answeredTargetFields = ["address", "rangeAddress", "range", "filePath", "path"];

export function mcpToolsToRegistryTools(tools: readonly McpTool[], origin: ToolOrigin): ToolDefinition[] {
  return tools.map((tool) => mcpToolToRegistryTool(tool, origin));
}

/**
 * Works in two stages. Claims, tier, effect and version are settled once, when the tool is made.
 * What depends on the arguments, namely the classification, the capability bounds and the bound
 * inputs, is worked out again for each call by the closures below.
 */
export function mcpToolToRegistryTool(tool: McpTool, origin: ToolOrigin): ToolDefinition {
  const { connector, client, callRuntime = defaultCallRuntime } = origin;
  const { id, trust, tierFloor, requires } = connector;
  const prefix = connectorToolPrefix(connector);
  const name = operationToolName(prefix, tool.name);
  const title = connectorTitle(connector);
  const claims = claimsOf(connector, tool);
  const { operation } = claims;
  // Both must agree: the classified operation has to be read-only, and the server or a review has
  // to claim it.
  const readOnly = operation.readOnly && claims.readsOnly;
  // Either reason is enough. Unless the tool is known to keep to a closed world, it counts as
  // reaching the network, even if the connector itself doesn't ask for it.
  const reachesNetwork = connectorReachesNetwork(connector, operation.effects) || !claims.isClosedWorld;
  const effect = effectFromFlags({ destructive: operation.destructive, readOnly, egress: reachesNetwork });
  // The stricter of the two wins, so a tool's claims can raise the connector's tier but never
  // lower it.
  const tier = maxTier(connectorTier(connector), operation.tier);
  const inputBindings = ownMember(connector.mcpInputBindings, tool.name);
  const version = toolVersionOf(connector, origin.version);
  // `capabilityUse` and `run` share this function, so what is announced before a call and what is
  // enforced during it come from the same rule.
  const boundsOf = callBoundsOf(connector, tool.name, name, operation);
  // A tier floor on the connector overrides a read-only claim, here and in `classify`.
  const declaredReadOnly = readOnly && !tierFloor;
  const provides = connectorProvides(id, tool.name);

  return {
    name,
    effect,
    description: fenceThirdPartyText(`[${title}]`, {
      author: id,
      fallbackAuthor: "the connector",
      text: tool.description || tool.name,
    }),
    parameters: stripBoundInputs(tool.inputSchema, inputBindings),
    tier,
    stop: "cancel",
    surface: "desktop",
    effects: operation.effects,
    curatable:
      tier !== "danger" && effect !== "danger" && operation.effects.length === 0 && !claims.isMutating,
    cost: "moderate",
    category: "Connector",
    ...(version && { version }),
    requires: requiresWithCredentials(requires, [connectorCredential(connector)]),
    capabilityDestinations: [connectorDestination(connector)],
    capabilityUse: (args, { defaultCwd }) => boundsOf(args, defaultCwd).use,
    readOnly: declaredReadOnly,
    reachesNetwork,
    trust,
    ...(provides && { provides }),
    mcp: { connectorId: id, tool: tool.name, trust, verb: operation.verb, ...(version && { version }) },
    summarize: (args) => summaryOf(name, firstText(args, actionFields), firstText(args, targetFields)),
    classify: (args, context) =>
      classifyCall(args, context, {
        operation,
        readOnly: declaredReadOnly,
        label: `${prefix}:${tool.name}`,
        name,
        effect: networkOrFiles(connector),
      }),
    // Cancellation is checked first, then the bound inputs are filled, then the bounds are worked
    // out, and only then is the call made. An earlier stop therefore never reaches the server.
    async run(args, context) {
      const cancelled = cancelledResult(name, context);
      if (cancelled) return cancelled;
      const filled = fillBoundInputs(args, inputBindings, context);
      // A missing bound input, such as a screen that wasn't captured, ends here with a message for
      // the model and without a call.
      if ("error" in filled) {
        return { tool: name, exitCode: 1, aborted: false, isError: true, output: filled.error };
      }
      context.onToolStatus?.({ text: `Waiting for ${connector.title || id}…` });
      const { requirement, provision, use } = boundsOf(args, context.defaultCwd);
      try {
        // `client` may be null here; the runtime receives it together with the connector's id, the
        // requirement and the provision. It can answer with a denial, which is an ordinary outcome
        // and not an exception.
        const outcome = await callRuntime.call({
          connectorId: id,
          client,
          name: tool.name,
          args: filled.args,
          requirement,
          provision,
          signal: context.signal,
          options: { onProgress: (progress) => context.onToolStatus?.(progressStatus(progress)) },
        });
        return outcome.kind === "denied"
          ? deniedResult(name, id, use, outcome)
          : answeredResult(name, outcome.result);
      } catch (error) {
        // Exceptions become a failed result, so the agent gets the message as the tool's output.
        return failedResult(name, errorText(error), { aborted: false });
      }
    },
    render: (result) => renderResult(name, prefix, result),
  };
}

export function connectorTitle({ title, id }: Pick<ConnectorCatalogEntry, "title" | "id">): string {
  return cleanText(title || id, "MCP");
}

/**
 * The first version that isn't blank wins, beginning with what the running server reports and
 * ending with the distribution's. If none is known, the result is an empty string, and both tool
 * makers then leave `version` out. The text is cut at 120 characters.
 */
export function toolVersionOf(
  { version, manifest, mcpContract, distribution }: ConnectorCatalogEntry,
  serverVersion?: unknown,
): string {
  const known = [
    serverVersion,
    version,
    manifest?.version,
    mcpContract?.packageVersion,
    distribution?.version,
  ];
  return trimmed(known.find((candidate) => trimmed(candidate) !== "")).slice(0, 120);
}

/** A reviewed claim that a tool only reads. It counts for the makers' own connectors alone. */
export function trustedReadEntry(
  { mcpReadManifest, provenance, trust }: ConnectorCatalogEntry,
  tool: string,
): McpReadClaim | undefined {
  const entry = ownMember(mcpReadManifest, tool);
  // `openWorld` must be explicitly false; leaving it out isn't enough. The author and the trust
  // rank are both required, so neither a claim copied into another author's entry nor a lowered
  // trust level is believed.
  const isTrusted =
    entry?.readOnly === true &&
    entry.openWorld === false &&
    provenance?.author === reviewedAuthor &&
    trustRank(trust) >= trustRank("verified");
  return isTrusted ? entry : undefined;
}

interface ToolClaims {
  /**
   * The server itself says that the tool changes something. This also keeps the tool from being
   * curatable.
   */
  isMutating: boolean;
  readsOnly: boolean;
  /**
   * Separate from `readsOnly`: a tool may only read and still do so over the network.
   */
  isClosedWorld: boolean;
  operation: OperationClass;
}

/**
 * Joins the server's hints with the reviewed manifest. With `readOnlyHint: true` and nothing else,
 * `readsOnly` is true but `isClosedWorld` is false, so the tool counts as reading and yet as
 * reaching the network.
 */
function claimsOf(connector: ConnectorCatalogEntry, tool: McpTool): ToolClaims {
  const { readOnlyHint, destructiveHint, openWorldHint } = tool.annotations ?? {};
  // Only explicit hints count. A missing `readOnlyHint` doesn't make the tool mutating; it merely
  // gives no support for reading.
  const isMutating = readOnlyHint === false || destructiveHint === true;
  // A review is dropped as soon as the server contradicts it, because the tool may no longer do
  // what was reviewed.
  const trusted = isMutating ? undefined : trustedReadEntry(connector, tool.name);
  // An open-world hint cancels the reading claim even when `readOnlyHint` is true.
  const readsOnly = (readOnlyHint === true || Boolean(trusted)) && !isMutating && openWorldHint !== true;
  return {
    isMutating,
    readsOnly,
    isClosedWorld: openWorldHint === false || (Boolean(trusted) && openWorldHint !== true),
    operation: classifyConnectorVerb({
      ...tool,
      verb: readsOnly ? "read" : undefined,
      effect: networkOrFiles(connector),
    }),
  };
}

function networkOrFiles({ requires }: ConnectorCatalogEntry): ToolSideEffect {
  return requires?.network === true ? "remote" : "filesystem";
}

/**
 * What is known of a tool before a call, fixed when it is made. `label` names it in the reason for
 * a destructive action, `name` in the warning about a sensitive path.
 */
interface CallTraits {
  operation: OperationClass;
  readOnly: boolean;
  label: string;
  name: string;
  effect: ToolSideEffect;
}

/** Many servers have one tool for everything, whose `action` says how careful to be. */
function classifyCall(
  args: ToolArguments,
  context: AssessmentContext,
  { operation, readOnly, label, name, effect }: CallTraits,
): ClassifyResult {
  const action = firstText(args, actionFields);
  // The action is classified as though it were a tool's name, so "delete-row" is judged
  // destructive even when the tool is just called "table".
  const acted = action ? classifyConnectorVerb({ name: action, effect }) : null;
  const isKnown = acted !== null && acted.verb !== "unknown";
  // A recognised action replaces the tool's own tier. An unrecognised one does so only if the
  // operation isn't read-only; otherwise the operation's tier stands. `readOnly` can only be
  // withdrawn here: the action "read" doesn't make a tool read-only if it wasn't declared so.
  const judged = {
    tier: acted && (isKnown || !operation.readOnly) ? acted.tier : operation.tier,
    danger: acted?.destructive === true,
    readOnly: readOnly && (!isKnown || acted.readOnly),
    reason: acted?.destructive ? `${label} ${action} is destructive` : null,
  };
  const verdict = argumentPathVerdict(args, { ...context, cwd: context.cwd ?? "" });
  if (!verdict) return judged;
  // The path's verdict can only tighten the judgement: the higher tier wins and danger from either
  // side counts. Its reason replaces that of a destructive action, but the `danger` flag from that
  // action is kept.
  return {
    tier: maxTier(judged.tier, verdict.tier),
    danger: judged.danger || verdict.tier === "danger",
    sensitive: true,
    readOnly: judged.readOnly && verdict.tier !== "danger" && !verdict.exhausted,
    reason: `${verdict.reason} Running ${name} on it would send its contents to the model.`,
  };
}

function progressStatus({
  progress,
  total,
  message,
}: {
  progress: number;
  total?: number;
  message?: string;
}): Parameters<NonNullable<ToolContext["onToolStatus"]>>[0] {
  // The test is for undefined and not for falsiness, so a total of 0 is still reported. Progress 3
  // with total 10 reads "3 of 10", and without a total just "3". The server's own message takes
  // precedence over this text.
  const amount = total === undefined ? `${progress}` : `${progress} of ${total}`;
  return {
    text: trimmed(message) || `Processed ${amount}`,
    progress,
    ...(total !== undefined && { total }),
  };
}

/**
 * Turns a refusal into a result that never held an answer from the server. Setting `error` sends
 * `renderResult` into its error branch, and the same reason is kept in structured form in
 * `capabilityDenials`.
 */
function deniedResult(
  tool: string,
  connectorId: string,
  use: ReturnType<ReturnType<typeof callBoundsOf>>["use"],
  { denial: { decision, capability, backend } }: Extract<ConnectorCallOutcome, { kind: "denied" }>,
): ToolResult {
  // The unmet needs come first and then the explanation, as in "filesystem-root:/etc/passwd:
  // reviewed connector bounds for relay".
  const reason = `${decision.unmet.join(", ")}: ${decision.reason}`;
  return {
    tool,
    exitCode: 1,
    aborted: false,
    error: true,
    isError: true,
    output: `blocked before connector call: ${reason}`,
    capabilityDenials: [
      {
        connectorId,
        tool,
        use: { connectorId, ...use, capability, backend },
        capability,
        code: decision.code,
        reason,
        backend,
      } as NonNullable<ToolResult["capabilityDenials"]>[number],
    ],
  };
}

function answeredResult(tool: string, result: unknown): ToolResult {
  const flag = isRecord(result) ? result.isError : undefined;
  // Anything but undefined, null or false counts as a failure, even 0 or an empty string. An
  // answer that isn't a record has no flag and counts as a success.
  const isError = flag !== undefined && flag !== null && flag !== false;
  return { tool, exitCode: isError ? 1 : 0, aborted: false, isError, output: renderMcpContent(result) };
}

/**
 * Builds the label from the answer, then picks the first matching state: cancelled, failed before
 * or during the call, reported as a failure by the tool, or plain output. The branches overlap, so
 * their order decides.
 */
function renderResult(name: string, prefix: string, result: ToolResult): string {
  const { output, aborted, error, isError } = result;
  const parsed = parseJson(output);
  // Output that isn't a JSON object gives an empty body. The label is then the bare name, and the
  // checks on `ok` and `success` find nothing.
  const body: UnknownRecord = isRecord(parsed) ? parsed : {};
  const label = summaryOf(
    cleanText(name),
    cleanText(trimmed(body.action)),
    cleanText(firstText(body, answeredTargetFields)),
  );
  const fence = (head: string, text: string, empty?: string) =>
    fenceToolOutput(head, { author: prefix, fallbackAuthor: serverAuthor, text, empty });
  if (aborted) return fence(`[cancelled by user] ${label}`, output, "(cancelled)");
  if (error) {
    // If no message can be extracted, the raw output is shown. The next branch doesn't do this,
    // and leaves an empty text to the fence's own wording.
    const text = withRemedy(name, extractErrorText(output) || output);
    return fence(`[error] ${label} ⚠`, text, "(no reason given)");
  }
  if (isError || looksLikeErrorBody(body)) {
    const text = withRemedy(name, extractErrorText(output));
    // With `{"data":…,"errors":[…]}` and no flag, the call partly succeeded, so the data is kept
    // below the message. An explicit failure shows the message alone.
    const isFailure = isError || body.ok === false || body.success === false;
    return fence(
      `[${label}] ⚠`,
      // Errors may stand beside what was asked for.
      isFailure ? text : `${text}\n\n${output}`,
      "the tool reported a failure and gave no reason",
    );
  }
  return fence(`[${label}]`, output);
}

/**
 * The remedy is looked up by tool name and error text; when there is none, the text stays
 * unchanged, without trailing blank lines.
 */
function withRemedy(name: string, text: string): string {
  const remedy = cleanText(toolRemedy(name, text));
  return remedy ? `${text}\n\n${remedy}` : text;
}

/**
 * Empty parts disappear along with their separators: "relay_table · read A1:B2", "relay_table
 * A1:B2" or simply "relay_table".
 */
function summaryOf(name: string, action: string, target: string): string {
  return `${name}${action && ` · ${action}`}${target && ` ${target}`}`;
}

/**
 * The order of `names` decides, not that of the fields. Blank values are passed over, and the
 * result is an empty string if nothing is found.
 */
function firstText(fields: UnknownRecord, names: readonly string[]): string {
  return names.map((name) => trimmed(fields[name])).find(Boolean) ?? "";
}

/** Tools that can tell what the user did on some day. */
function connectorProvides(
  connectorId: string,
  tool: string,
): Partial<Record<ActivityKind, ActivityProvision>> | undefined {
  // Both must match exactly, so the same tool name on another connector provides nothing.
  if (connectorId !== "slack" || tool !== "slack_search_public") return undefined;
  return {
    "chat.activity": {
      describes: "messages this user posted in public Slack channels",
      // The service leaves out the day that it is given.
      argsFor: ({ sinceDate }) => ({
        query: `from:me after:${previousDay(sinceDate)}`,
        sort: "timestamp",
        sort_dir: "asc",
      }),
    },
  };
}

/**
 * Counts back in UTC, where a day is always 86,400,000 milliseconds, so a clock change can't shift
 * the date: "2024-03-01" gives "2024-02-29". Text of another form, or an impossible date such as
 * "2024-13-01", is returned unchanged.
 */
function previousDay(date: string): string {
  const day = /^\d{4}-\d{2}-\d{2}$/.test(date) ? new Date(`${date}T00:00:00Z`) : null;
  if (!day || Number.isNaN(day.getTime())) return date;
  return new Date(day.getTime() - 86_400_000).toISOString().slice(0, 10);
}
