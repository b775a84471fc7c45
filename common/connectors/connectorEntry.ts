/** A connector as the catalog describes it: what it is, how it is reached, and what is known of its tools. */
import type { ConfinementPolicy } from "../tools/confinement.ts";
import type { ToolRequirements, ToolTier, TrustLevel } from "../tools/toolAssessment.ts";

export interface ConnectorCatalogEntry {
  /** Lower case with hyphens. */
  id: string;
  title: string;
  kind: "mcp" | "cli" | "dependency";
  summary: string;
  /** Only for rehearsing a demonstration. */
  demoOnly?: boolean;
  version?: string;
  /** Key of its picture. */
  icon?: string;
  /** Source of the names of its tools, when it isn't the id. */
  prefix?: string;
  /** What connecting it adds. */
  unlocks?: string;
  trust?: TrustLevel;
  /** Trust of whoever recommends it. */
  recommender?: string;
  provenance?: { author?: string; registries?: readonly string[]; license?: string; url?: string };
  requires?: Partial<ToolRequirements>;
  /** What the user must have, in words. */
  prerequisites?: readonly string[];
  install?: { command?: string; unavailable?: string; note?: string };
  packages?: readonly ConnectorPackage[];
  run?: ConnectorRun;
  auth?: ConnectorAuth;
  mcpContract?: McpContract;
  /** Tools that were reviewed and only read. */
  mcpReadManifest?: Readonly<Record<string, McpReadClaim>>;
  /** Arguments that the program fills itself and the model never sees, by tool. */
  mcpInputBindings?: Readonly<Record<string, Readonly<Record<string, string>>>>;
  /** The only tools of the server that become tools here; absent: all. */
  mcpAllowedTools?: readonly string[];
  /** The reviewed bounds of each tool; "*" stands for those without an entry. */
  mcpCapabilityManifest?: Readonly<Record<string, ReviewedCapability>>;
  mcpCapabilityBindings?: Readonly<Record<string, CapabilityBindings>>;
  mcpRuntime?: { execution?: "persistent" | "per-call"; state?: string };
  /** Phrases that tell that a prompt is about its subject. */
  offerWhen?: readonly string[];
  routeGaps?: readonly ConnectorGap[];
  /** Whether it may be started and used. */
  routable?: boolean;
  /** "internal": only for accounts of the makers. */
  audience?: string;
  config?: readonly ConnectorConfigField[];
  /** The least care that its tools need. */
  tierFloor?: ToolTier;
  manifest?: { version?: string };
  /** How it came here when it was installed. */
  distribution?: { keyId?: string; format?: string; version?: string; [field: string]: unknown };
  /** It is a command-line program that the catalog knows itself. */
  bundled?: boolean;
  /** It came with a feed. */
  delivered?: boolean;
}

export interface ConnectorPackage {
  registryType: "mcpb";
  /** Where it is downloaded. */
  identifier: string;
  version: string;
  /** 64 lower-case hex digits. */
  fileSha256: string;
  transport: { type: "stdio" };
}

export interface ConnectorRun {
  transport?: "stdio" | "streamable-http";
  url?: string;
  headers?: Readonly<Record<string, string>>;
  command?: string;
  args?: readonly string[];
  cwd?: string;
  /** Over the environment that the process gets otherwise. */
  env?: Readonly<Record<string, string>>;
  /** Below that environment. */
  envDefaults?: Readonly<Record<string, string>>;
  /** False: only what the system needs of the program's own environment. */
  inheritEnv?: boolean;
  confinement?: ConfinementPolicy;
}

export interface ConnectorAuth {
  type: "oauth" | "morvane-identity";
  resourceMetadataUrl?: string;
  scopes?: readonly string[];
  clientRegistration?: "dynamic" | "shipped" | "manual";
  client?: { clientId: string };
  clientSetup?: { url?: string; note?: string };
  redirectPolicy?: "https-or-custom-scheme" | "https-only";
}

/** What a server is known to report and to list. */
export interface McpContract {
  server?: string;
  packageVersion?: string;
  /** Versions that the same package may report. */
  reportedPackageVersions?: readonly string[];
  protocolVersion?: string;
  tools?: readonly string[];
  readOnlyTools?: readonly string[];
}

export interface McpReadClaim {
  readOnly: boolean;
  openWorld: boolean;
}

export interface ReviewedCapability {
  filesystemRoots?: readonly string[];
  /** Null: any host. */
  networkDomains?: readonly string[] | null;
  process?: boolean;
}

/** Dotted paths to the arguments that name files, hosts or processes. */
export interface CapabilityBindings {
  filesystem?: readonly string[];
  domains?: readonly string[];
  process?: readonly string[];
}

/** Something that people expect of a connector and that it can't do. */
export interface ConnectorGap {
  /** Ends a sentence that begins with "it cannot". */
  capability: string;
  when: readonly string[];
  /** Operations any of which would do it after all. */
  servedBy: readonly string[];
}

export interface ConnectorConfigField {
  /** The environment variable that gets the value. */
  key: string;
  /** What the whole value must match. */
  pattern?: string;
  [field: string]: unknown;
}
