/** Tools, connectors and the catalogs that they come from. */

import type { ConnectorRow } from "../../connectors/connectorRow.ts";
import type { UnknownRecord } from "../../records.ts";
import type { ToolRow } from "../../tools/toolRow.ts";
import type { TriedTool } from "../pageRecords.ts";
import { event, eventOnceLoaded, request } from "./pageOperation.ts";

export const toolRequests = {
  // Tools, connectors and catalogs
  listTools: request<[], ToolRow[]>(),
  /** How often the program proposed each by itself. */
  toolPredictions: request<[], Record<string, number>>(),
  tryTool: request<[entry: UnknownRecord], TriedTool>(),
  listConnectors: request<[], ConnectorRow[]>(),
  runtimeComposition: request<[]>(),
  refreshConnectors: request<[], ConnectorRow[]>(),
  connectConnector: request<[id: string], ConnectorRow[]>(),
  disconnectConnector: request<[id: string], ConnectorRow[]>(),
  setConnectorClient: request<[id: string, clientId: string, clientSecret?: string], ConnectorRow[]>(),
  setConnectorConfig: request<[id: string, values: UnknownRecord], ConnectorRow[]>(),
  catalogList: request<[query?: UnknownRecord]>(),
  catalogSync: request<[]>(),
  catalogAdd: request<[source: { label: string; url: string }]>(),
  catalogRemove: request<[sourceId: string]>(),
  catalogPlanInstall: request<[ref: unknown]>(),
  catalogInstall: request<[plan: unknown]>(),
  catalogPlanRemove: request<[ref: unknown]>(),
  catalogUninstall: request<[plan: unknown]>(),
  catalogGrantConfinementOverride: request<[keyId: string]>(),
  catalogRevokeConfinementOverride: request<[keyId: string]>(),

  // Toolbelts
  listToolbelts: request<[]>("mivo:toolbelts-list"),
  createToolbelt: request<[input: UnknownRecord]>("mivo:toolbelt-create"),
  renameToolbelt: request<[input: UnknownRecord]>("mivo:toolbelt-rename"),
  deleteToolbelt: request<[input: unknown]>("mivo:toolbelt-delete"),
  addToolbeltTool: request<[input: UnknownRecord]>("mivo:toolbelt-add-tool"),
  removeToolbeltTool: request<[input: UnknownRecord]>("mivo:toolbelt-remove-tool"),
  reorderToolbeltTools: request<[input: UnknownRecord]>("mivo:toolbelt-reorder"),
  setToolbeltAskOnInstall: request<[input: unknown]>("mivo:toolbelt-set-ask-on-install"),
  resolveToolbeltInstallPrompt: request<[input: unknown]>("mivo:toolbelt-resolve-install-prompt"),
};

export const toolEvents = {
  showTools: eventOnceLoaded("chat"),
  connectorsChanged: event<ConnectorRow[]>(),
  toolbeltsChanged: event<unknown>(),
  toolbeltInstallPrompt: event<{ tools: unknown[] }>(),
};
