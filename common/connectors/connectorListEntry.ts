/** A connector as the pages list it. */
import type { TrustLevel } from "../tools/toolAssessment.ts";
import type { ConnectorAuth, ConnectorCatalogEntry, ConnectorConfigField } from "./connectorEntry.ts";
import type { ConnectorAuthState, ConnectorConnectionState, ConnectorReadiness } from "./connectorState.ts";

/** An entry of the catalog with what this machine makes of it. */
export interface ListedConnector extends ConnectorCatalogEntry {
  /** The lower of two levels: that of the connector and that of whoever recommends it. */
  effectiveTrust: TrustLevel;
  available: boolean;
  availabilityReason: string | null;
  /** Whether this kind of machine can have it at all. */
  runnableHere: boolean;
}

export interface ConnectorListEntry extends Omit<ListedConnector, "auth" | "config">, ConnectorReadiness {
  /** Only with a sign-in through the browser. */
  auth?: ConnectorAuthState & Pick<ConnectorAuth, "clientRegistration" | "clientSetup">;
  /** Only when the user can set something. */
  config?: { fields: ConnectorConfigField[]; values: Readonly<Record<string, string>> };
  /** Only once it was started. */
  connection?: Pick<
    ConnectorConnectionState,
    "status" | "toolCount" | "error" | "confinement" | "confinementOverride" | "errorDetail" | "recovery"
  >;
}
