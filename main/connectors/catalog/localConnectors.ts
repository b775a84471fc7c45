/** Connectors that run on the user's machine. None of them can be had yet, and each tells why. */
import type {
  ConnectorCatalogEntry,
  McpContract,
  McpReadClaim,
} from "../../../common/connectors/connectorEntry.ts";

/**
 * Each name here becomes the front part of tool names in both lists below. Adding one yields three
 * read names and three change names at once, and through `officeReads` three more keys in the read
 * manifest of `suite-relay`, so it may only be added when the server has all six tools.
 */
const officeApplications = ["excel", "powerpoint", "word"];
/**
 * Eleven names: the ping, three applications times three reads, and the chart list. `flatMap`
 * keeps the list flat, so `excel` gives `excel_list_open`, `excel_read_document` and
 * `excel_read_table` as entries of their own. The list does double duty: the contract gives it as
 * `readOnlyTools`, and the catalog entry turns each name into a read claim. A tool that alters a
 * document therefore must not stand here.
 */
const officeReads = [
  "office_ping",
  ...officeApplications.flatMap((name) => [
    `${name}_list_open`,
    `${name}_read_document`,
    `${name}_read_table`,
  ]),
  "excel_list_charts",
];
/**
 * Eighteen names: nine from the three applications and nine for Excel alone. They are joined with
 * the reads in the contract's `tools`, which makes 29, but they stay out of `readOnlyTools` and so
 * get no read claim. `excel_undo` belongs here as well, since undoing alters the workbook.
 */
const officeChanges = [
  ...officeApplications.flatMap((name) => [
    `${name}_write_table`,
    `${name}_format_table`,
    `${name}_edit_table`,
  ]),
  "excel_add_sheet",
  "excel_set_formula",
  "excel_sort_range",
  "excel_filter_range",
  "excel_set_number_format",
  "excel_add_chart",
  "excel_add_pivot",
  "excel_add_conditional_format",
  "excel_undo",
];

/** What the server for open Office documents is known to report. */
export const liveOfficeContract = {
  server: "suite-relay",
  packageVersion: "0.3.0",
  reportedPackageVersions: ["0.1.0", "0.3.0"],
  protocolVersion: "2025-06-18",
  tools: [...officeReads, ...officeChanges],
  readOnlyTools: officeReads,
} as const satisfies McpContract;

/**
 * One object serves as the claim for every Office read and for `ocr_read`. It isn't copied for
 * each key, so changing a field on it would change the claim of all these tools together.
 */
const readsHere: McpReadClaim = { readOnly: true, openWorld: false };

/**
 * Spread at the top of an entry, so a key that the entry sets itself wins over the one from here.
 * `as const` keeps `kind`, `trust` and the others as literal types; as plain strings they would no
 * longer fit a catalog entry that allows only certain words. The author and license are shared, so
 * an entry that takes this base needs no `provenance` of its own.
 */
const own = {
  kind: "mcp",
  trust: "verified",
  recommender: "builtin",
  provenance: { author: "olvan-ai", registries: [], license: "MIT" },
  routable: false,
} as const;

/**
 * Unlike `own`, this base has no `provenance`, because the author and registry differ from one
 * publisher to the next. The catalog entries that use it name theirs themselves.
 */
const published = { kind: "mcp", trust: "publisher", recommender: "builtin", routable: false } as const;

/**
 * An entry pairs an empty `command` with an `unavailable` text; when a connector can be installed,
 * both have to change together. The read manifest of `suite-relay` is computed from its contract,
 * so a tool added to the contract's reads is claimed without a second edit, while that of
 * `desk-relay` is written by hand. The spread arrays in `offerWhen` only group the phrases: the
 * result is one flat list, in lower case, with spelling variants such as `pivottable` and `pivot
 * table` listed separately.
 */
export const localConnectors: readonly ConnectorCatalogEntry[] = [
  {
    ...own,
    id: "suite-relay",
    icon: "spreadsheet",
    title: "Office live automation (suite-relay)",
    summary:
      "Works in the Excel, Word or PowerPoint window that you have open: reads it, edits it and formats it while you watch.",
    unlocks: "Live edits in open workbooks, documents and presentations.",
    requires: { platforms: ["win32", "darwin"] },
    prerequisites: ["Windows or macOS", "Microsoft Excel, Word, or PowerPoint"],
    install: {
      command: "",
      unavailable:
        "No public build yet — suite-relay has no release and is on no package feed, so there is nothing to install. Mivo will show the command here when there is one.",
      note: "A first-party Olvan tool. macOS may ask for Automation permission the first time.",
    },
    mcpContract: liveOfficeContract,
    mcpReadManifest: Object.fromEntries(liveOfficeContract.readOnlyTools.map((name) => [name, readsHere])),
    offerWhen: [
      ...["excel", "spreadsheet", "workbook", "worksheet", "xlsx", "word document", ".docx"],
      ...["powerpoint", "slide deck", "pptx"],
    ],
  },
  {
    ...own,
    id: "desk-relay",
    icon: "desktop",
    title: "Native Windows capabilities (desk-relay)",
    summary:
      "Reads the text in screenshots and pictures with what Windows has for it. Nothing leaves the machine.",
    unlocks: "Text recognition in pictures, on this machine.",
    requires: { platforms: ["win32"], network: false },
    prerequisites: ["Windows", "An installed OCR language pack"],
    install: {
      command: "",
      unavailable:
        "No release exists yet. The first-party server must publish a self-contained, digest-pinned MCPB before Mivo can install it.",
      note: "A first-party Olvan tool.",
    },
    mcpReadManifest: { ocr_read: readsHere },
    mcpInputBindings: { ocr_read: { imageBase64: "capture.pngBase64" } },
    offerWhen: ["ocr", "read the text in this image", "extract text from", "scanned"],
  },
  {
    ...published,
    id: "excel-mcp",
    version: "2.0.0",
    icon: "table",
    title: "Excel file automation (ExcelMcp)",
    summary: "Automates Excel itself: Power Query, DAX, PivotTables, charts, tables and VBA.",
    unlocks: "Workbooks with queries, data models, PivotTables and macros.",
    provenance: { author: "sbroenne", registries: ["NuGet: Sbroenne.ExcelMcp.McpServer"] },
    requires: { platforms: ["win32"] },
    prerequisites: ["Windows", "Microsoft Excel 2016 or later"],
    install: {
      command: "",
      // A package without the digest of its file could be anything.
      unavailable:
        "The publisher's release has not been reviewed yet. Mivo installs it only once its file's digest is known.",
      note: "Mivo downloads the publisher's self-contained Windows MCPB release after you review and approve the install plan.",
    },
    offerWhen: ["power query", "dax", "pivottable", "pivot table", "vba macro"],
  },
  {
    ...published,
    id: "m365",
    icon: "cloud",
    title: "Microsoft 365 / SharePoint (Graph, read-only)",
    summary: "Reads your files, mail and calendar in Microsoft 365, after you sign in with a code.",
    unlocks: "Answers from your SharePoint, OneDrive, Outlook and calendar.",
    provenance: {
      author: "Softeria",
      registries: ["npm: @softeria/ms-365-mcp-server"],
      license: "MIT",
      url: "https://github.com/softeria/ms-365-mcp-server",
    },
    requires: { network: true },
    prerequisites: ["Microsoft 365 account"],
    install: {
      command: "",
      unavailable:
        "No self-contained MCPB release yet. Mivo will not ask you to install Node or a global npm package for this connector.",
      note: "It signs in with a code that you type on Microsoft's page.",
    },
    offerWhen: [
      ...["sharepoint", "onedrive", "outlook", "my calendar", "my email", "my mail"],
      ...["microsoft 365", "m365"],
    ],
  },
  {
    ...published,
    id: "amp-mcp",
    icon: "metrics",
    prefix: "amp",
    title: "Amazon Managed Prometheus (read-only)",
    summary:
      "Runs PromQL queries on your Amazon Managed Prometheus workspaces with this machine's AWS credentials.",
    unlocks: "Metrics from your AWS workspaces.",
    provenance: {
      author: "Amazon Web Services (awslabs)",
      registries: ["PyPI: awslabs.prometheus-mcp-server"],
      license: "Apache-2.0",
      url: "https://github.com/awslabs/mcp",
    },
    requires: { network: true },
    prerequisites: [
      "AWS credentials for an account with an Amazon Managed Prometheus workspace",
      "IAM: aps:ListWorkspaces, aps:DescribeWorkspace, aps:QueryMetrics, aps:GetLabels, aps:GetMetricMetadata",
    ],
    install: {
      command: "",
      unavailable:
        "AWS publishes this connector for Python package runners only. Mivo needs an upstream self-contained MCPB release before it can offer the connector.",
      note: "It will use the AWS credentials that this machine already has.",
    },
    mcpAllowedTools: [
      ...["GetAvailableWorkspaces", "ExecuteQuery", "ExecuteRangeQuery", "ListMetrics", "GetServerInfo"],
    ],
    offerWhen: [
      ...["amazon managed prometheus", "managed prometheus", "amazon prometheus", "amp workspace"],
      "prometheus workspace",
    ],
  },
];

/**
 * Builds on `published` and adds the demo mark and the need for a network. `requires` is replaced
 * as a whole when an entry sets its own, so such an entry would have to repeat `network: true`.
 * Both Slack entries share the prefix `slack`; they are told apart by `id`, and their allowed
 * tools don't overlap: one reads, the other only adds messages.
 */
const retired = {
  ...published,
  demoOnly: true,
  requires: { network: true },
} as const;

/** Of use only for rehearsing a demonstration; the hosted connectors took their place. */
export const retiredConnectors: readonly ConnectorCatalogEntry[] = [
  {
    ...retired,
    id: "slack-mcp",
    prefix: "slack",
    title: "Slack context",
    summary: "Read Slack channels and threads through a local server.",
    install: {
      command: "",
      unavailable:
        "Retired. Use Mivo's official hosted Slack connector, which needs no local Node runtime or environment token.",
    },
    mcpAllowedTools: [
      "conversations_search_messages",
      "conversations_history",
      "conversations_replies",
      "channels_list",
    ],
  },
  {
    ...retired,
    id: "slack-morvane-bot-mcp",
    prefix: "slack",
    title: "Morvane Mivo Slack bot",
    summary: "Posted to Slack under Mivo's own name.",
    install: {
      command: "",
      unavailable:
        "Retired. The official hosted Slack connector is currently read-only and cannot replace this branded-post demo route.",
    },
    mcpAllowedTools: ["conversations_add_message"],
  },
  {
    ...retired,
    id: "google-drive-mcp",
    prefix: "google_drive",
    title: "Google Drive files",
    summary: "Found and uploaded Google Drive files through a local server.",
    install: {
      command: "",
      unavailable:
        "Retired. Use Mivo's hosted Google Drive connector for reads; upload remains unavailable until the hosted connector supports a reviewed write scope.",
    },
    mcpAllowedTools: ["search", "listFolder", "uploadFile"],
  },
];
