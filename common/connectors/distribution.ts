/** The local catalog of tools that can be installed, and what was installed from it. */
import type { ConnectorCatalogEntry } from "./connectorEntry.ts";
import type { ConfinementOverride, ConnectorConnectionState } from "./connectorState.ts";

export interface PackageKey {
  /** The catalog that it is from. */
  sourceId: string;
  kind: string;
  name: string;
}

/** Why something couldn't be done with catalogs and what they offer. */
export type DistributionCode =
  | "invalid-package-key"
  | "invalid-source"
  | "invalid-schema"
  | "auth-required"
  | "forbidden"
  | "unreachable"
  | "http-error"
  | "duplicate-source"
  | "source-not-found"
  | "source-store-corrupt"
  | "cache-busy"
  | "stale-snapshot"
  | "installation-store-corrupt"
  | "invalid-proposal"
  | "invalid-installation"
  | "installation-not-found"
  | "unsupported-artifact"
  | "artifact-unreachable"
  | "integrity-failed"
  | "unsafe-archive"
  | "invalid-manifest"
  | "unsupported-runtime"
  | "unsupported-platform"
  | "setup-required"
  | "unsupported-intent"
  | "sync-failed"
  | "package-not-found"
  | "already-installed"
  | "approval-required"
  | "proposal-expired"
  | "proposal-stale"
  | "runtime-start-failed"
  | "rollback-failed"
  | "artifact-cleanup-failed"
  | "invalid-confinement-override"
  | "confinement-override-not-applicable";

export interface CatalogSource {
  id: string;
  label: string;
  type: string;
  /** Where a registry lists its servers. */
  url?: string;
}

/** An input that a package asks for. Secret ones carry no values. */
export interface InputDeclaration {
  name?: string;
  type?: string;
  description?: string;
  format?: string;
  valueHint?: string;
  placeholder?: string;
  isRequired?: boolean;
  isSecret?: boolean;
  isRepeated?: boolean;
  choices?: string[];
  value?: string;
  default?: string;
  variables?: Record<string, InputDeclaration>;
}

export interface PackageTransport {
  type: "stdio" | "streamable-http" | "sse";
  /** For all but "stdio". */
  url?: string;
  headers?: InputDeclaration[];
  /** Only of remote servers. */
  variables?: Record<string, InputDeclaration>;
}

export interface PackageDescriptor {
  registryType: string;
  /** For a bundle, where it is downloaded. */
  identifier: string;
  transport: PackageTransport;
  registryBaseUrl?: string;
  version?: string;
  /** 64 lower-case hex digits. */
  fileSha256?: string;
  runtimeHint?: string;
  runtimeArguments?: InputDeclaration[];
  packageArguments?: InputDeclaration[];
  environmentVariables?: InputDeclaration[];
  /** Nothing can install it. */
  unsupported?: "unsafe-artifact-identifier";
}

export interface CatalogRelease {
  kind: string;
  name: string;
  title: string;
  description: string;
  version: string;
  packages: PackageDescriptor[];
  remotes: PackageTransport[];
  websiteUrl?: string;
  repository?: Record<string, unknown>;
  lifecycle?: Record<string, string | boolean>;
  /** The whole entry of the program's own catalog. */
  details?: Record<string, unknown>;
}

export interface CatalogPackage extends Omit<CatalogRelease, "kind" | "name"> {
  key: PackageKey;
  keyId: string;
  source: Pick<CatalogSource, "id" | "label" | "type">;
}

export interface CatalogSourceState extends CatalogSource {
  /** "stale": its packages are of an earlier time. */
  status: "fresh" | "stale" | "unavailable";
  syncedAt: string | null;
  error?: { code: string };
  /** Some of what it lists can't be read. */
  warning?: { code: "invalid-records"; count: number };
}

export interface CatalogSnapshot {
  schemaVersion: 1;
  /** Grows with each publishing; 0 before the first. */
  generation: number;
  publishedAt: string | null;
  sources: CatalogSourceState[];
  packages: CatalogPackage[];
}

interface ReviewedPackage {
  key: PackageKey;
  keyId: string;
  title: string;
  source: Pick<CatalogSource, "id" | "label" | "type">;
  /** Of the release in the catalog. */
  version: string;
}

/** What the user is told before a bundle is installed, and what the installation is then held to. */
export interface BundleTerms {
  artifact: { identifier: string; digest: string; version: string };
  publisher: { name: string; trust: "unverified"; reason: string };
  signer: { status: "not-verified"; trusted: false; reason: string };
  policy: { allowed: true; tierFloor: "prompt"; reason: string };
  permissions: string[];
  target: { surface: "desktop"; runtime: "stdio" };
}

export interface InstallPlan extends ReviewedPackage, BundleTerms {
  id: string;
  kind: "install";
  createdAt: string;
  format: "mcpb";
  rollback: { kind: "remove" };
}

export interface RemovePlan extends ReviewedPackage {
  id: string;
  kind: "remove";
  createdAt: string;
  /** Of the installed bundle. */
  digest: string;
  rollback: { kind: "restore"; version: string; digest: string };
}

/** A plan for the user to review; it holds for a day. */
export type InstallProposal = InstallPlan | RemovePlan;

export interface BundleManifestSummary {
  manifestVersion?: string;
  name: string;
  displayName: string;
  version: string;
  author: string;
  /** "node" or "binary". */
  runtime: string;
}

/** What the catalog of the program knows of a connector's tools, kept with its installation. */
export type CapabilityData = Pick<
  ConnectorCatalogEntry,
  "mcpCapabilityManifest" | "mcpCapabilityBindings" | "mcpRuntime"
>;

/** The record of one installed bundle, by which its files are checked at each start. */
export interface InstallationRecord extends ReviewedPackage, BundleTerms, CapabilityData {
  schemaVersion: 1;
  format: "mcpb";
  /** Of the downloaded archive. */
  digest: string;
  /** Over the unpacked files. */
  contentDigest: string;
  contentFiles: string[];
  path: string;
  manifest: BundleManifestSummary;
  installedAt: string;
  enabled: true;
  /** It may run without the confinement that it needs. */
  confinementOverride?: ConfinementOverride;
}

/** "damaged": its files changed, and it isn't started; "error": it didn't come up. */
export type InstallationHealth =
  { state: "ok" } | { state: "damaged" | "error"; code: string; reason?: string };

/** How an installation is doing whose files are as they should be. */
export function healthOfConnection(
  connection: Pick<ConnectorConnectionState, "status" | "error"> | null | undefined,
): InstallationHealth {
  if (connection?.status !== "error") return { state: "ok" };
  return { state: "error", code: "runtime-start-failed", reason: connection.error ?? "" };
}

export type PublicInstallation = Omit<InstallationRecord, "path" | "contentDigest" | "contentFiles">;

/** What pages are told of a package: a registry may list thousands. */
export interface ListedPackage
  extends Pick<CatalogPackage, "key" | "keyId" | "source" | "title" | "description" | "version"> {
  /** A server on the web, a program, or neither that is known. */
  form: "remote" | "packaged" | "metadata";
  availability:
    | { state: "available"; action: "install"; format: "mcpb" }
    | { state: "discoverable"; reason: "unsupported-artifact" };
}

export interface CatalogView extends Omit<CatalogSnapshot, "packages"> {
  packages: ListedPackage[];
  installations: (PublicInstallation & { health: InstallationHealth })[];
  /** Of state files that couldn't be read. */
  errors?: { code: string }[];
}

export const emptyCatalogView: CatalogView = {
  schemaVersion: 1,
  generation: 0,
  publishedAt: null,
  sources: [],
  packages: [],
  installations: [],
};

export interface SyncFailure {
  code: string;
  sourceId: string | null;
}

export type AppliedChange =
  | { kind: "add-catalog"; source: CatalogSource }
  | { kind: "remove-catalog"; sourceId: string }
  | { kind: "install"; installation: PublicInstallation }
  | { kind: "remove"; keyId: string }
  | {
      kind: "grant-confinement-override" | "revoke-confinement-override";
      keyId: string;
      installation: PublicInstallation;
    };

/** The answer to a page that asked for a change, with everything that is there afterwards. */
export type CatalogMutationResult = { failures: SyncFailure[]; snapshot: CatalogView } & (
  | { ok: true; applied: AppliedChange | { kind: "plan"; plan: InstallProposal } | null }
  | { ok: false; error: { code: string; message: string } }
);
