/** The values that users may give to the fields of a connector. */
import { isRecord, trimmed } from "../../../common/records.ts";

/** What the settings need to know of a connector. */
export interface ConfigurableConnector {
  id: string;
  config?: readonly { key: string; pattern?: string }[];
  /** Values that the connector's launch fixes by itself. */
  run?: { env?: Record<string, unknown> };
}

export function sanitizeConnectorConfig(
  value: unknown,
  catalog: readonly ConfigurableConnector[],
): Record<string, Record<string, string>> {
  if (!isRecord(value)) return {};
  const accepted = catalog
    .filter(({ id }) => Object.hasOwn(value, id))
    .map((connector) => [connector.id, connectorConfigValues(connector, value[connector.id])] as const)
    .filter(([, values]) => Object.keys(values).length > 0);
  return Object.fromEntries(accepted);
}

export function connectorConfigValues(
  connector: ConfigurableConnector,
  values: unknown,
): Record<string, string> {
  if (!isRecord(values)) return {};
  const accepted = (connector.config ?? []).flatMap(({ key, pattern }) => {
    const raw =
      Object.hasOwn(values, key) && !Object.hasOwn(connector.run?.env ?? {}, key) ? values[key] : null;
    const text = trimmed(raw);
    const fits = text.length > 0 && text.length <= 200 && !/[\0-\x1f\x7f]/.test(text);
    return fits && matchesWhole(text, pattern) ? [[key, text] as const] : [];
  });
  return Object.fromEntries(accepted);
}

/** Catalogs come from outside: an invalid pattern lets nothing through. */
function matchesWhole(text: string, pattern: string | undefined): boolean {
  if (!pattern) return true;
  try {
    return new RegExp(`^(?:${pattern})$`).test(text);
  } catch {
    return false;
  }
}
