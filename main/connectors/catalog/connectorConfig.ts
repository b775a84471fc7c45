/** The values that users give to connectors, on their way into a launch. */
import type {
  ConnectorCatalogEntry,
  ConnectorConfigField,
} from "../../../common/connectors/connectorEntry.ts";
import { connectorConfigValues } from "../../core/settings/connectorConfig.ts";

/** What the user may set; what the connector fixes itself is not among it. */
export function connectorConfigFields({ config = [], run }: ConnectorCatalogEntry): ConnectorConfigField[] {
  return config
    .filter(({ key }) => key && !Object.hasOwn(run?.env ?? {}, key))
    .map((field) => ({ ...field }));
}

export function applyConnectorConfig(
  connectors: readonly ConnectorCatalogEntry[],
  saved: Readonly<Record<string, unknown>>,
): ConnectorCatalogEntry[] {
  return connectors.map((connector) => {
    const { id, run } = connector;
    const values = connectorConfigValues(connector, Object.hasOwn(saved, id) ? saved[id] : null);
    if (!run || Object.keys(values).length === 0) return connector;
    return { ...connector, run: { ...run, env: { ...values, ...run.env } } };
  });
}
