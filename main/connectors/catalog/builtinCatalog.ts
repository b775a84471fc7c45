/** The connectors that the program comes with. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { hostedConnectors } from "./hostedConnectors.ts";
import { localConnectors, retiredConnectors } from "./localConnectors.ts";

/**
 * The order matters beyond this list: listCatalogConnectors sorts by usability and leaves entries
 * of equal rank as they stand here. The address of the console goes into the last entry alone.
 */
export function builtinConnectorCatalog(consoleUrl: string): ConnectorCatalogEntry[] {
  return [...localConnectors, ...hostedConnectors, ...retiredConnectors, morvaneCloud(consoleUrl)];
}

/** What the signed-in user may see of it; rehearsals of a demonstration see the retired ones as well. */
export function catalogForAudience(
  catalog: readonly ConnectorCatalogEntry[],
  { audience, isDemo = false }: { audience: string; isDemo?: boolean },
): ConnectorCatalogEntry[] {
  const shown = isDemo ? catalog : publicConnectorCatalog(catalog);
  // The two filters are independent. A rehearsal brings back the retired entries but not the
  // internal ones, and the internal audience doesn't see retired ones unless it is a rehearsal. An
  // entry that names no audience is open to everybody.
  return shown.filter((entry) => audience === "internal" || entry.audience !== "internal");
}

function publicConnectorCatalog(catalog: readonly ConnectorCatalogEntry[]): ConnectorCatalogEntry[] {
  // A missing flag counts as not retired, so ordinary entries needn't carry it.
  return catalog.filter(({ demoOnly }) => !demoOnly);
}

/**
 * Built at each call because its address depends on the console's. Trailing slashes are cut off
 * first, so an address given with or without one leads to the same path and not to a double slash.
 * It carries no OAuth details, since its sign-in is the one the user already has.
 */
function morvaneCloud(consoleUrl: string): ConnectorCatalogEntry {
  return {
    id: "morvane-cloud",
    kind: "mcp",
    prefix: "morvane",
    title: "Morvane Cloud workspace (read-only)",
    summary: "Reads your Morvane workspace: who you are, your credit, API keys, usage, billing and invoices.",
    unlocks: "Questions about your own usage, credit and invoices.",
    trust: "verified",
    recommender: "builtin",
    provenance: { author: "olvan-ai", registries: ["Morvane Console BFF"] },
    requires: { network: true },
    prerequisites: ["Signed in to Morvane Cloud in Mivo"],
    install: {
      command: "",
      note: "There is nothing to install or connect: it uses the sign-in that Mivo already has, and rests when you sign out.",
    },
    run: { transport: "streamable-http", url: `${consoleUrl.replace(/\/+$/, "")}/api/agent/mcp` },
    auth: { type: "morvane-identity" },
    mcpAllowedTools: [
      "get_workspace_context",
      "get_credit_balance",
      "list_api_keys",
      "get_usage",
      "get_billing_summary",
      "list_invoices",
    ],
    offerWhen: [
      ...["morvane usage", "morvane credit", "morvane balance", "morvane invoice", "morvane workspace"],
      "morvane api key",
    ],
    routable: true,
  };
}
