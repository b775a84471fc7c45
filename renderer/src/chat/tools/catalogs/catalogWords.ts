/** What the pages say of catalogs and of what was installed from them. */
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import {
  type CatalogMutationResult,
  type CatalogSourceState,
  type CatalogView,
  healthOfConnection,
  type InstallationHealth,
  type ListedPackage,
} from "../../../../../common/connectors/distribution.ts";

/**
 * Derived from the view's own list, so it follows along when the shape of an installation changes
 * there.
 */
export type ListedInstallation = CatalogView["installations"][number];

/**
 * Keyed by error code and typed with plain strings, so the type checker does not notice a code
 * that has no text here; such a code gets the general sentence in catalogResultText.
 */
const refusals: Readonly<Record<string, string>> = {
  "invalid-source":
    "Use an HTTPS Generic Registry URL without embedded credentials (loopback HTTP is allowed).",
  "duplicate-source": "That registry is already in your catalogs.",
  "source-store-corrupt": "Catalog settings could not be read. They were left unchanged.",
  "source-not-found": "That registry is no longer configured.",
  "unsupported-artifact": "This tool does not offer a supported digest-pinned MCPB package.",
  "artifact-unreachable": "The MCPB bundle could not be downloaded. Nothing was changed.",
  "integrity-failed": "The MCPB bundle did not match its pinned digest. Nothing was run.",
  "unsafe-archive": "The MCPB bundle failed archive safety checks. Nothing was run.",
  "invalid-manifest": "The bundle has an invalid MCPB manifest. Nothing was run.",
  "unsupported-runtime": "This release installs bundled Node.js MCPB servers only.",
  "unsupported-platform": "This MCPB bundle does not support this device.",
  "setup-required": "This MCPB needs configuration that Mivo cannot securely collect yet.",
  "proposal-stale": "The package changed after review. Review the current release again.",
  "already-installed":
    "Remove the installed release before installing another. Updates are not supported yet.",
  "runtime-start-failed": "The MCPB server did not pass its MCP health check. Nothing was installed.",
  "artifact-cleanup-failed":
    "The tool was disconnected and removed, but some local MCPB files could not be cleaned up.",
  "installation-store-corrupt": "Tool installation state could not be read. Nothing was changed.",
  "proposal-expired": "That review has expired. Review the release again before installing.",
  "approval-required": "That change needs an explicit review before it can be applied.",
  "package-not-found": "That package is no longer in the local catalog snapshot. Sync and review again.",
  "installation-not-found": "That tool is not installed.",
  "rollback-failed":
    "The install failed and Mivo could not restore the previous state. Restart Mivo and check the tool.",
  "confinement-override-not-applicable":
    "This installed connector did not declare required filesystem confinement.",
  "invalid-confinement-override": "The confinement override record was invalid.",
};

/** How a change went; `done` is said when it went well. */
export function catalogResultText(result: CatalogMutationResult, done: string): string {
  if (!result.ok) {
    const { code } = result.error;
    // The own-property test keeps a code that matches an inherited name, such as "toString", from
    // returning a function in place of a sentence.
    return Object.hasOwn(refusals, code) ? (refusals[code] as string) : "Catalogs could not be updated.";
  }
  // A change can succeed although some sources failed to refresh, so failures are counted here and
  // added to the good news instead of replacing it.
  const { length } = result.failures;
  // The count is appended after a space, so done should be a full sentence with its own full stop.
  // With "Added." and 2 failures the result is "Added. 2 sources could not refresh."; with 1 it
  // says "1 source".
  return length === 0 ? done : `${done} ${length} source${length === 1 ? "" : "s"} could not refresh.`;
}

export interface RowState {
  badge: string;
  isWarning?: boolean;
  text: string;
  /**
   * Left out when there is nothing the user can do, and the row then has no button.
   */
  action?: "install" | "remove";
}

export type InstalledConnection = ConnectorListEntry["connection"];

/** Connections come and go, while the catalogs are only told anew when they change. */
function healthNow({ health }: ListedInstallation, connection: InstalledConnection): InstallationHealth {
  // Damage concerns the installed files, which no connection can disprove, so it is kept as
  // recorded. Any other recorded health is ignored and worked out again from the current
  // connection, because the record may be older than it.
  return health.state === "damaged" ? health : healthOfConnection(connection);
}

/** How it stands with a package that a catalog lists. */
export function packageState(
  { availability }: ListedPackage,
  installation?: ListedInstallation,
  connection?: InstalledConnection,
): RowState {
  // Stays undefined when the package is not installed. The three health checks below then all
  // fail, and the availability decides.
  const health = installation && healthNow(installation, connection);
  // Damage is told before connection errors, and the text asks for a reinstall, which begins with
  // the removal offered here.
  if (health?.state === "damaged") {
    const text = `Installed files failed verification (${health.code}). Remove and reinstall this tool.`;
    return { badge: "needs repair", isWarning: true, text, action: "remove" };
  }
  if (health?.state === "error") {
    const text = `Installed but not connected (${health.code}). ${health.reason}`;
    return { badge: "connection error", isWarning: true, text, action: "remove" };
  }
  // Only a health that is neither damaged nor in error gets this far. The words "and connected"
  // need a status of exactly "connected", so a tool whose connection is still on its way is just
  // called installed.
  if (health) {
    const text = `Pinned MCPB installed${connection?.status === "connected" ? " and connected" : ""}.`;
    return { badge: "installed", text, action: "remove" };
  }
  // Reached only when nothing is installed, so Install is never offered beside an existing
  // installation of the same package.
  if (availability.state === "available") {
    const text = "Digest-pinned MCPB. Review required before Mivo downloads or runs it.";
    return { badge: "available", text, action: "install" };
  }
  // Still listed so that it can be found, but without an action.
  return { badge: "discoverable", text: "No supported digest-pinned MCPB package." };
}

/** How it stands with an installation that no catalog lists any more. */
export function orphanState(installation: ListedInstallation, connection?: InstalledConnection): RowState {
  const health = healthNow(installation, connection);
  // A healthy tool is marked as a warning here all the same, because the catalog it came from is
  // gone. Removal is the one action in both branches, as there is no listed package to install
  // from.
  if (health.state === "ok") {
    const state = connection?.status === "connected" ? "installed and connected" : "installed";
    const text = `Still ${state}, but its catalog is no longer available.`;
    return { badge: "source unavailable", isWarning: true, text, action: "remove" };
  }
  const text = `Installed but unavailable (${health.code}).`;
  return { badge: "connection error", isWarning: true, text, action: "remove" };
}

/** The version that a catalog lists, and the installed one where that is another. */
export function versionText({ version }: ListedPackage, installation?: ListedInstallation): string {
  // Compares for equality only and does not order the versions, so an older listed version counts
  // as another one just as a newer one does.
  const isOther = installation && installation.version !== version;
  // With 1.3.0 listed and 1.2.0 installed this gives "Version 1.3.0, installed 1.2.0"; with equal
  // versions, or nothing installed, the second part is dropped.
  return `Version ${version}${isOther ? `, installed ${installation.version}` : ""}`;
}

export function sourceBadge({ status }: CatalogSourceState): Pick<RowState, "badge" | "isWarning"> {
  if (status === "fresh") return { badge: "Synced" };
  // Any status other than fresh or stale reads as "Unavailable", and both of these carry the
  // warning tone.
  return { badge: status === "stale" ? "Stale" : "Unavailable", isWarning: true };
}

/** In what shape a package comes. */
export const formWords: Readonly<Record<ListedPackage["form"], string>> = {
  remote: "remote MCP",
  packaged: "packaged MCP",
  metadata: "metadata only",
};

const runtimeWords: Readonly<Record<string, string>> = {
  node: "bundled Node.js",
  binary: "bundled native executable",
};

/**
 * A runtime without an entry is returned as it came, so a new kind still shows something. That
 * text is not cleaned here; ToolRow does so when it joins the facts.
 */
export function bundleRuntimeWord(runtime: string): string {
  return Object.hasOwn(runtimeWords, runtime) ? (runtimeWords[runtime] as string) : runtime;
}
