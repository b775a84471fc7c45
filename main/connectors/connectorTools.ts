/** The connectors that are no MCP servers: what users are shown of them, and their tools. */
import type { ConnectorCatalogEntry } from "../../common/connectors/connectorEntry.ts";
import { errorText } from "../../common/records.ts";
import { clipText } from "../../common/text/text.ts";
import type { ToolDefinition } from "../../common/tools/toolDefinition.ts";
import { beadsConnector } from "./cli/beads.ts";
import { type CliConnectorDefinition, cliConnectorTools } from "./cli/cliConnector.ts";
import { postgresConnector } from "./cli/postgres.ts";
import { copilotConnector, copilotConnectorTool } from "./remote/copilot.ts";
import { importOpenApiConnector, type OpenApiImport } from "./remote/openapi.ts";

/** As catalog entries; those that nobody is to be shown are left out. */
export function listCliConnectorCatalog(
  connectors: readonly Omit<CliConnectorDefinition, "operations">[] = [
    beadsConnector,
    postgresConnector,
    copilotConnector,
  ],
): ConnectorCatalogEntry[] {
  return connectors.flatMap(({ id, title, trust, requires, catalog }) =>
    catalog
      ? [
          {
            ...catalog,
            id,
            title: title || id,
            kind: "cli",
            trust,
            recommender: "builtin",
            requires,
            routable: false,
            bundled: true,
          },
        ]
      : [],
  );
}

export interface ConnectorToolsOptions {
  cliConnectors?: readonly CliConnectorDefinition[];
  nativeBuilders?: readonly (() => ToolDefinition[])[];
  openapiImports?: readonly OpenApiImport[];
  /** The model needn't read about tools of programs that the user never had; the list of connectors tells of them. */
  hasBin?(program: string): boolean;
  onLog?(line: string): void;
}

/** One connector that can't be built doesn't keep the others away. */
export function buildConnectorTools({
  cliConnectors = [beadsConnector, postgresConnector],
  nativeBuilders = [() => [copilotConnectorTool()]],
  openapiImports = [],
  hasBin = () => true,
  onLog,
}: ConnectorToolsOptions = {}): ToolDefinition[] {
  const attempt = (what: string, build: () => ToolDefinition[]) => {
    try {
      return build();
    } catch (error) {
      onLog?.(`[connectors] failed to ${what}: ${clipText(errorText(error), 200)}`);
      return [];
    }
  };
  const named = (connector: { id?: string } | undefined) => (connector?.id || "?").slice(0, 80);
  return [
    ...cliConnectors
      .filter(({ requires: { bins = [] } }) => bins.every(hasBin))
      .flatMap((connector) =>
        attempt(`build CLI connector ${named(connector)}`, () => cliConnectorTools(connector)),
      ),
    ...nativeBuilders.flatMap((build) => attempt("build native connector", build)),
    ...openapiImports.flatMap((source) =>
      attempt(`import OpenAPI connector ${named(source.connector)}`, () => importOpenApiConnector(source)),
    ),
  ];
}
