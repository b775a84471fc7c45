/*
 * Joins what is known about connectors from several sources into the rows that the pages show.
 * Everything comes in as arguments and nothing is kept between calls, so a row is as fresh as the
 * states passed in. The builder starts from the command-line and catalog connectors, adds
 * installed bundles in the same shape, and then lays readiness, sign-in, saved values and the
 * connection over each one. Those finished rows are in turn the input for the error context, which
 * combines one of them with the installation and the last attempt.
 */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type { ConnectorListEntry, ListedConnector } from "../../../common/connectors/connectorListEntry.ts";
import type { ConnectorConnectionState } from "../../../common/connectors/connectorState.ts";
import type { RuntimeComposition } from "../../../common/connectors/runtimeComposition.ts";
import type { ConnectorErrorContext } from "../../../common/tools/services.ts";
import { connectorConfigFields } from "../../connectors/catalog/connectorConfig.ts";
import { listCatalogConnectors } from "../../connectors/catalog/listCatalogConnectors.ts";
import { listCliConnectorCatalog } from "../../connectors/connectorTools.ts";
import { connectorReadiness } from "../../connectors/manager/readiness.ts";
import type { ConnectorOAuth } from "../../connectors/signin/connectorOAuth.ts";

export interface ConnectorListOptions {
  catalog: readonly ConnectorCatalogEntry[];
  /** Those that came as bundles. */
  installed: readonly ConnectorCatalogEntry[];
  connections: readonly ConnectorConnectionState[];
  oauth: Pick<ConnectorOAuth, "state">;
  /** The saved values, by connector. */
  config: Readonly<Record<string, Readonly<Record<string, string>>>>;
  hasBin(program: string): boolean;
  /** Whether it needs the account of the makers and nobody is signed in there. */
  lacksAccount(connectorId: string): boolean;
}

/** Every connector that the user may have, and how it is doing. */
export function buildConnectorList({
  catalog,
  installed,
  connections,
  oauth,
  config,
  hasBin,
  lacksAccount,
}: ConnectorListOptions): ConnectorListEntry[] {
  // Command-line connectors come before those of the catalog, and both get their availability with
  // the help of the same search for programs.
  const known = [listCliConnectorCatalog(), catalog].flatMap((entries) =>
    listCatalogConnectors(entries, { hasBin }),
  );
  // An id that is already known wins over a bundle with the same id, so a bundle can't replace or
  // double a row.
  const others = installed.filter(({ id }) => !known.some((row) => row.id === id));
  return [...known, ...others.map(listedBundle)].map((listed) => {
    // The catalog's own forms of auth and config are taken off here, because the row uses the same
    // names for other shapes. They are put back below only where they apply, so a connector
    // without sign-in has no auth key at all.
    const { auth: _, config: __, ...shown } = listed;
    const { id } = listed;
    // A missing account outweighs what the catalog says: even a connector listed as available
    // becomes unavailable, with this reason.
    const found = lacksAccount(id)
      ? { available: false, availabilityReason: "Sign in to Morvane Cloud to use it" }
      : { available: listed.available, availabilityReason: listed.availabilityReason };
    // A connector that was never tried has null here. Its readiness is then worked out without an
    // attempt, and its row gets no connection.
    const attempt = connections.find(({ connectorId }) => connectorId === id) ?? null;
    const fields = connectorConfigFields(listed);
    // Later spreads win, so readiness can replace fields that came from the catalog, such as the
    // reason for being unavailable. Without saved values a connector that takes settings still
    // gets its fields, with an empty set of values.
    return {
      ...shown,
      ...connectorReadiness({ ...found, attempt }),
      ...signInOf(listed, oauth),
      ...(fields.length > 0 && { config: { fields, values: config[id] ?? {} } }),
      ...(attempt && { connection: shownConnection(attempt) }),
    };
  });
}

/** Nobody recommends it: the user has chosen it. */
function listedBundle(connector: ConnectorCatalogEntry): ListedConnector {
  // The bundle's own fields come first, so that those below replace them: whatever trust it
  // claims, it is shown as unverified. Only its title is kept, unless that is empty.
  return {
    ...connector,
    title: connector.title || "Installed MCP connector",
    unlocks: "Installed MCP tools",
    effectiveTrust: "unverified",
    recommender: "installed",
    provenance: { author: "Installed catalog bundle", registries: [] },
    prerequisites: [],
    install: { command: "", note: "Installed from a digest-pinned catalog bundle." },
    available: true,
    availabilityReason: null,
    runnableHere: true,
  };
}

/**
 * Gives nothing to spread for a connector without a sign-in state. Otherwise the live state is
 * joined with the two hints from the catalog entry, each left out when the entry lacks it.
 */
function signInOf({ id, auth }: ListedConnector, oauth: Pick<ConnectorOAuth, "state">) {
  const state = oauth.state(id);
  if (!state) return {};
  const { clientRegistration, clientSetup } = auth ?? {};
  return {
    auth: {
      ...state,
      redirectBlocked: state.redirectBlocked ?? null,
      ...(clientRegistration && { clientRegistration }),
      ...(clientSetup && { clientSetup }),
    },
  };
}

/**
 * Picks the fields by name, so that others of the state, such as the names of the tools, don't
 * reach the row. Optional ones are left out rather than sent as undefined.
 */
function shownConnection({
  status,
  toolCount,
  error,
  confinement,
  confinementOverride,
  errorDetail,
  recovery,
}: ConnectorConnectionState): ConnectorListEntry["connection"] {
  return {
    status,
    toolCount,
    error,
    ...(confinement && { confinement }),
    ...(confinementOverride && { confinementOverride }),
    ...(errorDetail && { errorDetail }),
    ...(recovery && { recovery }),
  };
}

/** What is known of a connector that fails. */
export function connectorErrorContext(
  connectorId: string,
  rows: readonly ConnectorListEntry[],
  connections: readonly ConnectorConnectionState[],
  { components, findings }: RuntimeComposition,
): ConnectorErrorContext {
  // Each of the three lookups can miss on its own, and its part is then null. A connector that was
  // never started, for example, still has its row but no attempt.
  const row = rows.find(({ id }) => id === connectorId);
  const attempt = connections.find((connection) => connection.connectorId === connectorId);
  const component = components.find(({ id }) => id === connectorId);
  return {
    connector: row
      ? {
          id: row.id,
          title: row.title,
          summary: row.summary,
          kind: row.kind,
          effectiveTrust: row.effectiveTrust,
          install: row.install ?? null,
          availabilityReason: row.availabilityReason,
        }
      : null,
    installation: component
      ? { ...component, findings: findings.filter((finding) => finding.connectorId === connectorId) }
      : null,
    attempt: attempt
      ? {
          status: attempt.status,
          toolCount: attempt.toolCount,
          toolNames: attempt.toolNames,
          error: attempt.error,
          errorDetail: attempt.errorDetail ?? null,
          recovery: attempt.recovery ?? null,
        }
      : null,
  };
}
