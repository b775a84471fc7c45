/** Tools, connectors and the catalogs that they come from. */

import type { ConnectorListEntry } from "../../connectors/connectorListEntry.ts";
import type {
  CatalogMutationResult,
  CatalogView,
  InstallProposal,
  PackageKey,
} from "../../connectors/distribution.ts";
import type { RuntimeComposition } from "../../connectors/runtimeComposition.ts";
import type { UnknownRecord } from "../../records.ts";
import type { ToolbeltReply, ToolbeltSnapshot } from "../../tools/toolbelts.ts";
import type { ToolRow } from "../../tools/toolRow.ts";
import type { TriedTool } from "../pageRecords.ts";
import { event, eventOnceLoaded, request } from "./pageOperation.ts";

/**
 * Lists the typed calls for tools, connectors, catalogs and toolbelts, then the events that tell
 * pages of changes. Calls that change a connector answer with the full connector list, the same
 * type that `connectorsChanged` carries, so a page replaces its list and doesn't merge. Installing
 * from a catalog takes two steps: `catalogPlanInstall` takes a package key, and `catalogInstall`
 * takes an `InstallProposal`. Removal has the same two steps, with `catalogPlanRemove` before
 * `catalogUninstall`. Changes to toolbelts answer with a `ToolbeltReply`, while listing them gives
 * a plain `ToolbeltSnapshot`.
 */
export const toolRequests = {
  // Tools, connectors and catalogs
  listTools: request<[], ToolRow[]>(),
  /** How often the program proposed each by itself. */
  toolPredictions: request<[], Record<string, number>>(),
  tryTool: request<[entry: UnknownRecord], TriedTool>(),
  listConnectors: request<[], ConnectorListEntry[]>(),
  runtimeComposition: request<[], RuntimeComposition>(),
  refreshConnectors: request<[], ConnectorListEntry[]>(),
  connectConnector: request<[id: string], ConnectorListEntry[]>(),
  disconnectConnector: request<[id: string], ConnectorListEntry[]>(),
  setConnectorClient: request<[id: string, clientId: string, clientSecret?: string], ConnectorListEntry[]>(),
  setConnectorConfig: request<[id: string, values: UnknownRecord], ConnectorListEntry[]>(),
  catalogList: request<[query?: string], CatalogView>(),
  catalogSync: request<[], CatalogMutationResult>(),
  catalogAdd: request<[source: { label?: string; url: string }], CatalogMutationResult>(),
  catalogRemove: request<[sourceId: string], CatalogMutationResult>(),
  catalogPlanInstall: request<[ref: PackageKey], CatalogMutationResult>(),
  catalogInstall: request<[plan: InstallProposal], CatalogMutationResult>(),
  catalogPlanRemove: request<[ref: PackageKey], CatalogMutationResult>(),
  catalogUninstall: request<[plan: InstallProposal], CatalogMutationResult>(),
  catalogGrantConfinementOverride: request<[keyId: string], CatalogMutationResult>(),
  catalogRevokeConfinementOverride: request<[keyId: string], CatalogMutationResult>(),

  // Toolbelts
  listToolbelts: request<[], ToolbeltSnapshot>("mivo:toolbelts-list"),
  createToolbelt: request<[input: { name: string; tools?: readonly string[] }], ToolbeltReply>(
    "mivo:toolbelt-create",
  ),
  renameToolbelt: request<[input: { id: string; name: string }], ToolbeltReply>("mivo:toolbelt-rename"),
  deleteToolbelt: request<[id: string], ToolbeltReply>("mivo:toolbelt-delete"),
  addToolbeltTool: request<[input: { id: string; tool: string }], ToolbeltReply>("mivo:toolbelt-add-tool"),
  removeToolbeltTool: request<[input: { id: string; tool: string }], ToolbeltReply>(
    "mivo:toolbelt-remove-tool",
  ),
  reorderToolbeltTools: request<[input: { id: string; tools: readonly string[] }], ToolbeltReply>(
    "mivo:toolbelt-reorder",
  ),
  setToolbeltAskOnInstall: request<[asks: boolean], ToolbeltReply>("mivo:toolbelt-set-ask-on-install"),
  resolveToolbeltInstallPrompt: request<[tools?: readonly string[]], ToolbeltReply>(
    "mivo:toolbelt-resolve-install-prompt",
  ),
};

/**
 * The two `Changed` events carry the complete state and not a difference, so a missed one is made
 * up for by the next, or by `listConnectors` and `listToolbelts`. `toolbeltInstallPrompt` brings
 * the names of tools and has its counterpart in `resolveToolbeltInstallPrompt`, which may be
 * called with a list of tools or with none. `showTools` has no payload type, as it only asks for a
 * view.
 */
export const toolEvents = {
  showTools: eventOnceLoaded("chat"),
  connectorsChanged: event<ConnectorListEntry[]>(),
  toolbeltsChanged: event<ToolbeltSnapshot>(),
  toolbeltInstallPrompt: event<{ tools: string[] }>(),
};
