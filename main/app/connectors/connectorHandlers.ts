/** Lets the pages list connectors, sign in to them and set them up. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { ConnectorListEntry } from "../../../common/connectors/connectorListEntry.ts";
import { trimmed } from "../../../common/records.ts";
import { connectorConfigFields } from "../../connectors/catalog/connectorConfig.ts";
import type { ConnectionManager } from "../../connectors/manager/managerOptions.ts";
import type { ConnectorOAuth } from "../../connectors/signin/connectorOAuth.ts";
import { connectorConfigValues } from "../../core/settings/connectorConfig.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";
import type { SettingsChanges } from "../settings/settingsChanges.ts";

export interface ConnectorHandlersOptions {
  catalog(): readonly ConnectorCatalogEntry[];
  manager: ConnectionManager;
  oauth: ConnectorOAuth;
  changes: SettingsChanges;
  list(): ConnectorListEntry[];
  /** Finds the tools of programs that the user has installed meanwhile. */
  rebuildTools(): void;
}

export function registerConnectorHandlers(
  pages: PageHandlers,
  { catalog, manager, oauth, changes, list, rebuildTools }: ConnectorHandlersOptions,
): void {
  // Pages may send anything as an id, so this checks the type first and then asks the sign-in
  // whether it has a state for that id. A connector without one is refused here, before a handler
  // has changed anything.
  function requireSignIn(id: unknown): void {
    if (typeof id !== "string" || !oauth.state(id)) {
      throw new Error("Connector does not support browser sign-in.");
    }
  }

  pages.handle("listConnectors", list);
  // The tools are rebuilt only once the refresh has settled, and the list is read last, so the
  // answer shows the outcome of both.
  pages.handle("refreshConnectors", async () => {
    await manager.refresh();
    rebuildTools();
    return list();
  });
  pages.handle("connectConnector", async (_, id) => {
    requireSignIn(id);
    // A sign-in that fails skips the refresh, and a failure of either still ends in a normal
    // answer with the list.
    try {
      await oauth.connect(id);
      await manager.refresh(id);
    } catch {
      // What went wrong stands in the connector's row.
    }
    return list();
  });
  pages.handle("disconnectConnector", async (_, id) => {
    requireSignIn(id);
    // The running connection is ended first, while its sign-in still exists. If that fails, the
    // sign-in is kept and the page gets the error.
    await manager.disconnect(id);
    await oauth.disconnect(id);
    return list();
  });
  pages.handle("setConnectorClient", (_, ...client) => handleSetConnectorClient(...client));
  pages.handle("setConnectorConfig", (_, id, values) => configureConnector(id, values));

  async function handleSetConnectorClient(
    id: string,
    clientId: string,
    clientSecret?: string,
  ): Promise<ConnectorListEntry[]> {
    requireSignIn(id);
    // The checks come before the disconnect, so refused input leaves a working connection as it
    // was. A client ID of blanks alone counts as missing.
    if (!trimmed(clientId)) throw new Error("A client ID is required.");
    // The secret may be left out, but null is refused like a number would be.
    if (clientSecret !== undefined && typeof clientSecret !== "string") {
      throw new Error("Client secret must be text.");
    }
    await manager.disconnect(id);
    await oauth.setClient(id, clientId, clientSecret);
    return list();
  }

  async function configureConnector(id: unknown, values: unknown): Promise<ConnectorListEntry[]> {
    if (typeof id !== "string" || !id) throw new Error("A connector id is required.");
    // The catalog is asked for anew on each call, because the entries on offer can change while
    // the program runs.
    const connector = catalog().find((entry) => entry.id === id);
    if (!connector) throw new Error(`Unknown connector: ${id}`);
    if (connectorConfigFields(connector).length === 0) throw new Error(`${id} takes no configuration.`);
    // The change names this connector alone. It is awaited so that the list below is built from
    // the settings after the change.
    await changes.change({ connectorConfig: { [id]: connectorConfigValues(connector, values) } });
    return list();
  }
}
