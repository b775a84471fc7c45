/** Connectors that their vendors host: nothing is installed, and the user signs in on the vendor's own page. */
import type { ConnectorAuth, ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { schemeCallbackUrl } from "../signin/schemeCallback.ts";

/**
 * This and the two texts below must stand above the list of connectors: entryOf reads them while
 * the module loads, and a constant can't be read before its line has run.
 */
const consentNote = "There is nothing to install. Connect opens the vendor's own consent page.";
/**
 * Shown for connectors with manual client registration, where Connect can't work until the user
 * has pasted a client of their own.
 */
const clientNote =
  "There is nothing to install. Paste the client ID and secret first; Connect then opens the vendor's own consent page.";
/**
 * Given as the reason why the connector is unavailable; listCatalogConnectors passes it on as
 * `availabilityReason` if the machine itself raises no objection.
 */
const unconfirmedHost =
  "The vendor's address for this connector has not been confirmed yet, so Mivo doesn't sign you in there.";

/**
 * A shorter form of a catalogue entry, from which entryOf fills in what hosted connectors have in
 * common. The picked fields reach the entry unchanged. A field added below must also be taken out
 * by name in entryOf, or it ends up in the entry too.
 */
interface HostedConnector
  extends Pick<
    ConnectorCatalogEntry,
    "id" | "title" | "icon" | "prefix" | "summary" | "unlocks" | "offerWhen" | "mcpAllowedTools" | "routeGaps"
  > {
  /**
   * Goes into the entry's provenance as the maker of the connector, together with the registry and
   * the documentation.
   */
  author: string;
  /**
   * Becomes the single item of the provenance's list of registries.
   */
  registry: string;
  /**
   * Becomes the address in the provenance; no call or sign-in is sent to it from here.
   */
  documentation: string;
  /**
   * Scheme and name without a slash at the end, because the path is appended to it directly.
   */
  host: string;
  /**
   * Must begin with a slash. It is used twice: for the address of the server and, unless
   * `metadataPath` is given, at the end of the metadata address.
   */
  path: string;
  /** Where the host tells who signs users in, when not at the usual place for the path. */
  metadataPath?: string;
  /** False: nobody could confirm the host, so nothing may be sent there. */
  isConfirmed?: false;
  /**
   * The type and the metadata address are left out because entryOf sets them itself. For an
   * unconfirmed host the scopes and setup notes here stay out of the entry.
   */
  signIn: Omit<ConnectorAuth, "type" | "resourceMetadataUrl">;
}

/**
 * Built once when the module loads, so whoever reads the list shares the same objects and should
 * copy an entry before changing it. `satisfies` checks each row against the short form before it
 * is turned into an entry, so a misspelt field is found at compile time.
 */
export const hostedConnectors: readonly ConnectorCatalogEntry[] = (
  [
    {
      id: "grafana-mcp",
      icon: "metrics",
      prefix: "grafana",
      title: "Grafana Cloud metrics (read-only)",
      summary: "Looks up the data sources of your Grafana Cloud stack and runs PromQL queries on them.",
      unlocks: "Metrics from your Grafana Cloud stack.",
      author: "Grafana Labs",
      registry: "Grafana Cloud MCP",
      documentation: "https://grafana.com/docs/grafana-cloud/",
      host: "https://mcp.grafana.com",
      path: "/mcp",
      isConfirmed: false,
      signIn: { scopes: ["grafana:read"] },
      mcpAllowedTools: [
        "list_datasources",
        "get_datasource_by_uid",
        "get_datasource_by_name",
        "query_prometheus",
        "list_prometheus_metric_names",
        "list_prometheus_metric_metadata",
        "list_prometheus_label_names",
        "list_prometheus_label_values",
      ],
      offerWhen: ["grafana", "prometheus", "promql"],
    },
    {
      id: "jira-mcp",
      icon: "board",
      prefix: "jira",
      title: "Jira work items",
      summary: "Opens the Jira work items that you name and moves them through their workflow.",
      unlocks: "Jira work items by their key.",
      author: "Atlassian",
      registry: "Atlassian Rovo MCP",
      documentation: "https://support.atlassian.com/atlassian-rovo-mcp-server/",
      host: "https://mcp.atlassian.com",
      path: "/v1/mcp/authv2",
      signIn: {
        scopes: ["read:me", "read:account", "offline_access", "read:jira-work", "write:jira-work"],
      },
      mcpAllowedTools: [
        "getAccessibleAtlassianResources",
        "getJiraIssue",
        "getTransitionsForJiraIssue",
        "transitionJiraIssue",
      ],
      offerWhen: ["jira", "jira ticket", "jira issue"],
      routeGaps: [
        {
          capability:
            "search for issues or list the ones assigned to you — it can only open an issue you name, and move it through its workflow",
          when: [
            ...["list", "search", "find", "look up", "which", "all my", "assigned to me", "my issues"],
            ...["my tickets", "open issues", "open tickets", "backlog", "sprint", "jql"],
          ],
          servedBy: [],
        },
      ],
    },
    {
      id: "notion",
      prefix: "notion",
      title: "Notion workspace",
      summary: "Searches your Notion workspace and reads its pages, databases and comments.",
      unlocks: "Answers from your Notion pages and databases.",
      author: "Notion",
      registry: "Notion hosted MCP",
      documentation: "https://developers.notion.com/docs/mcp",
      host: "https://mcp.notion.com",
      path: "/mcp",
      signIn: { scopes: ["default"], clientRegistration: "dynamic" },
      mcpAllowedTools: [
        "notion-search",
        "notion-fetch",
        "notion-query-data-sources",
        "notion-get-comments",
        "notion-get-users",
        "notion-get-teams",
      ],
      offerWhen: ["notion", "notion page", "notion database", "notion doc"],
    },
    {
      id: "slack",
      prefix: "slack",
      title: "Slack workspace (read-only)",
      summary: "Searches public Slack channels and reads channels, threads and profiles.",
      unlocks: "Answers from your Slack channels and threads.",
      author: "Slack",
      registry: "Slack hosted MCP",
      documentation: "https://docs.slack.dev/ai/mcp-server/",
      host: "https://mcp.slack.com",
      path: "/mcp",
      metadataPath: "/.well-known/oauth-protected-resource",
      signIn: {
        scopes: ["search:read.public", "channels:read", "channels:history", "users:read"],
        // "shipped" once the makers have a Slack app of their own, whose id then stands in `client`.
        clientRegistration: "manual",
        clientSetup: {
          url: "https://api.slack.com/apps",
          note: `Create a Slack app, add the redirect URL ${schemeCallbackUrl} to its OAuth & Permissions page, turn on Proof Key for Code Exchange (PKCE), then paste its client ID (and secret, if PKCE is off).`,
        },
        redirectPolicy: "https-or-custom-scheme",
      },
      mcpAllowedTools: [
        "slack_search_public",
        "slack_search_channels",
        "slack_read_channel",
        "slack_read_thread",
        "slack_read_user_profile",
        "slack_list_channel_members",
      ],
      offerWhen: ["slack", "slack channel", "slack thread", "slack message"],
    },
    {
      id: "gong",
      prefix: "gong",
      title: "Gong revenue intelligence",
      summary: "Asks Gong about accounts and deals and has it write briefs from recorded calls.",
      unlocks: "Answers from your recorded customer calls.",
      author: "Gong",
      registry: "Gong hosted MCP",
      documentation: "https://help.gong.io/",
      host: "https://mcp.gong.io",
      path: "/mcp",
      isConfirmed: false,
      signIn: {
        scopes: ["mcp:ai-ask:read", "mcp:ai-briefer:read", "mcp:ai-assistant:read"],
        clientRegistration: "manual",
        clientSetup: {
          url: "https://app.gong.io/company/api",
          note: "A Gong technical administrator creates the OAuth app and shares its client ID and secret.",
        },
      },
      mcpAllowedTools: ["ask_account", "ask_deal", "generate_brief"],
      offerWhen: ["gong", "sales call", "call recording", "deal review", "customer call"],
    },
    {
      id: "google-drive",
      prefix: "drive",
      title: "Google Drive (read-only)",
      summary: "Searches your Google Drive and reads its files and who may see them.",
      unlocks: "Answers from your Google documents, sheets and shared drives.",
      author: "Google",
      registry: "Google Drive MCP API",
      documentation: "https://developers.google.com/workspace/drive",
      host: "https://drivemcp.googleapis.com",
      path: "/mcp/v1",
      signIn: {
        scopes: ["https://www.googleapis.com/auth/drive.readonly"],
        clientRegistration: "manual",
        clientSetup: {
          url: "https://console.cloud.google.com/apis/credentials",
          note: "Enable the Google Drive MCP API in your project, then create an OAuth client and copy its ID and secret.",
        },
      },
      mcpAllowedTools: [
        "search_files",
        "read_file_content",
        "get_file_metadata",
        "list_recent_files",
        "get_file_permissions",
      ],
      offerWhen: ["google drive", "google doc", "google sheet", "drive folder", "shared drive"],
    },
  ] satisfies HostedConnector[]
).map(entryOf);

/**
 * Turns the short form into a full entry. Both kinds of host share the description, the trust and
 * the provenance; only a confirmed one also gets an address to run at and a way to sign in.
 */
function entryOf(hosted: HostedConnector): ConnectorCatalogEntry {
  // What is named here is kept out of `shown`, which is spread into the entry as it is. That is
  // how `host` and `isConfirmed` stay out of the catalogue.
  const { author, registry, documentation, host, path, metadataPath, isConfirmed, signIn, ...shown } = hosted;
  const entry: ConnectorCatalogEntry = {
    ...shown,
    kind: "mcp",
    trust: "publisher",
    recommender: "builtin",
    provenance: { author, registries: [registry], url: documentation },
    requires: { network: true },
  };
  // Compared with false and not merely tested for truth, because confirmed connectors leave the
  // field out and would otherwise be taken for unconfirmed ones.
  if (isConfirmed === false) {
    // Without `run` and `auth` the entry holds no address to call or sign in at, so the rule
    // doesn't rest on `routable` alone.
    return { ...entry, install: { command: "", unavailable: unconfirmedHost }, routable: false };
  }
  // The usual place puts the well-known part before the server's path: "/v1/mcp/authv2" leads to
  // "/.well-known/oauth-protected-resource/v1/mcp/authv2". Slack's entry names its own, which ends
  // without the "/mcp" of its server.
  const resourceMetadataUrl = host + (metadataPath ?? `/.well-known/oauth-protected-resource${path}`);
  // The spread of `signIn` carries scopes, registration and client setup into `auth`. The note
  // follows the registration: "manual" asks for a client ID first, while "dynamic" or none at all
  // promises just the consent page.
  return {
    ...entry,
    install: { command: "", note: signIn.clientRegistration === "manual" ? clientNote : consentNote },
    run: { transport: "streamable-http", url: host + path },
    auth: { type: "oauth", resourceMetadataUrl, ...signIn },
    routable: true,
  };
}
