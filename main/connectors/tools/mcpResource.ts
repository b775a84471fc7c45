/** Makes a reading tool of each resource that a server lists. */
import { errorText } from "../../../common/records.ts";
import { fenceThirdPartyText, fenceToolOutput, serverAuthor } from "../../../common/text/fences.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { requiresWithCredentials } from "../../../common/tools/toolRequirements.ts";
import { cancelledResult, failedResult } from "../../tools/files/toolResults.ts";
import { connectorToolPrefix } from "../../tools/registry/connectorToolPrefix.ts";
import type { McpCalls, McpResource } from "../clients/mcpClient.ts";
import { maxUriBytes } from "../clients/mcpRequests.ts";
import { connectorTier } from "../operations/operationClass.ts";
import { connectorCredential, connectorDestination } from "./callBounds.ts";
import { renderMcpResourceContents } from "./mcpContent.ts";
import { connectorTitle, type ToolOrigin, toolVersionOf } from "./mcpTool.ts";

/**
 * The limit covers the whole name: prefix, slug and any number at the end.
 */
const maxNameCharacters = 64;

/**
 * Unlike `ToolOrigin`, the client can't be null here, because `run` calls `client.readResource`
 * directly instead of going through a call runtime.
 */
export type ResourceOrigin = Omit<ToolOrigin, "client" | "callRuntime"> & { client: McpCalls };

/**
 * One `taken` set is shared by the whole list, so names are unique within a single call of this
 * function, not across calls. Resources with an oversized URI are dropped before positions are
 * counted, so a fallback number refers to the place in the filtered list.
 */
export function mcpResourcesToRegistryTools(
  resources: readonly McpResource[],
  origin: ResourceOrigin,
): ToolDefinition[] {
  const taken = new Set<string>();
  const prefix = connectorToolPrefix(origin.connector);
  return resources
    .filter(({ uri }) => Buffer.byteLength(uri) <= maxUriBytes)
    .map((resource, position) =>
      mcpResourceToRegistryTool(resource, resourceToolName(prefix, resource, position, taken), origin),
    );
}

/** A name that none of the connection's resources has yet. */
export function resourceToolName(
  prefix: string,
  { name, uri }: Pick<McpResource, "name" | "uri">,
  position: number,
  taken: Set<string>,
): string {
  // "My Notes" becomes `my_notes` and "my-notes!" becomes `my-notes`, since hyphens survive. The
  // URI stands in only for an empty name. A name such as "§" turns into a lone underscore, which
  // is then stripped to nothing.
  const slug = (name || uri)
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, "_")
    .replace(/^_+|_+$/g, "")
    .slice(0, 48);
  // An empty slug falls back to the position counted from one, so the fourth resource gets
  // `resource_4` after `_resource_`.
  const base = `${prefix}_resource_${slug || `resource_${position + 1}`}`;
  let chosen = base.slice(0, maxNameCharacters);
  // The base is shortened by the length of the ending before the two are joined, so the result
  // keeps within the limit: with `_2`, at most 62 characters of the base remain. Cutting after
  // joining could remove the number and leave the clash in place.
  for (let count = 2; taken.has(chosen); count++) {
    const ending = `_${count}`;
    chosen = base.slice(0, Math.max(1, maxNameCharacters - ending.length)) + ending;
  }
  // This changes the caller's set, which is how the next resource learns that the name is gone.
  taken.add(chosen);
  return chosen;
}

function mcpResourceToRegistryTool(
  { uri, name: listedName, description }: McpResource,
  name: string,
  { connector, client, version: serverVersion }: ResourceOrigin,
): ToolDefinition {
  const { id, trust, tierFloor, requires } = connector;
  const tier = connectorTier(connector);
  const version = toolVersionOf(connector, serverVersion);
  const fence = (head: string, text: string, empty: string) =>
    fenceToolOutput(head, {
      author: connectorToolPrefix(connector),
      fallbackAuthor: serverAuthor,
      text,
      empty,
    });
  // The tool takes no arguments because the URI is fixed in the closure. A tier floor on the
  // connector withdraws `readOnly`, although `effect` stays "read".
  return {
    name,
    effect: "read",
    description: fenceThirdPartyText(
      `[${connectorTitle(connector)}] Read resource ${cleanText(uri, "(unnamed URI)")}`,
      { author: id, fallbackAuthor: serverAuthor, text: description || listedName || uri },
    ),
    parameters: { type: "object", properties: {} },
    tier,
    stop: "cancel",
    surface: "desktop",
    effects: [],
    curatable: tier !== "danger",
    cost: "moderate",
    category: "Connector",
    ...(version && { version }),
    requires: requiresWithCredentials(requires, [connectorCredential(connector)]),
    capabilityDestinations: [connectorDestination(connector)],
    readOnly: !tierFloor,
    reachesNetwork: requires?.network === true,
    trust,
    mcp: { connectorId: id, resource: uri, trust, ...(version && { version }) },
    summarize: () => `read ${cleanText(listedName || uri)}`,
    async run(_, context) {
      const cancelled = cancelledResult(name, context);
      if (cancelled) return cancelled;
      try {
        // A failed read, or contents that can't be rendered, ends in the `catch` below and becomes
        // a failed result instead of a thrown error.
        const output = renderMcpResourceContents(await client.readResource(uri));
        return { tool: name, exitCode: 0, aborted: false, output };
      } catch (error) {
        return failedResult(name, errorText(error), { aborted: false });
      }
    },
    // The order matters: a result marked as both aborted and failed is shown as cancelled. Each
    // branch brings its own words for empty output.
    render({ aborted, error, output }) {
      if (aborted) return fence(`[cancelled by user] ${name}`, output, "(cancelled)");
      if (error) return fence(`[error] ${name} ⚠`, output, "(no reason given)");
      return fence(`[${name}]`, output, "(resource returned no contents)");
    },
  };
}
