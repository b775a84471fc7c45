/** What the user is shown before something is installed or removed. */
import { randomUUID } from "node:crypto";
import type {
  CatalogPackage,
  InstallationRecord,
  InstallPlan,
  RemovePlan,
} from "../../../common/connectors/distribution.ts";
import { confinementDisclosure } from "../../safety/confinement/confinementBackends.ts";
import type { InstallableDescriptor } from "./bundles/mcpbArtifactAdapter.ts";

/**
 * Puts the release the user picked into a plan to be approved. Publisher, signer and policy are
 * fixed texts: nothing in the catalog's metadata or the descriptor can change them, so no package
 * can present itself as better vetted than another.
 */
export function buildInstallPlan(
  offered: CatalogPackage,
  descriptor: InstallableDescriptor,
  createdAt: string,
): InstallPlan {
  return {
    id: randomUUID(),
    kind: "install",
    createdAt,
    ...packageOf(offered),
    format: "mcpb",
    artifact: artifactOf(descriptor, offered.version),
    publisher: {
      name: "Unknown",
      trust: "unverified",
      reason: "Generic Registry metadata does not provide a verified MCPB publisher identity",
    },
    signer: {
      status: "not-verified",
      trusted: false,
      reason: "Signature verification is not supported in this release",
    },
    policy: {
      allowed: true,
      tierFloor: "prompt",
      reason: "Catalog metadata cannot lower runtime-discovered MCP risk",
    },
    permissions: installPermissions(),
    target: { surface: "desktop", runtime: "stdio" },
    rollback: { kind: "remove" },
  };
}

/**
 * A function, so that the confinement disclosure is asked for anew with each plan.
 */
const installPermissions = () => [
  "Runs bundled JavaScript or a bundled native executable as a local process under your Mivo user account",
  "Reads and writes are constrained by the platform-specific confinement described below",
  confinementDisclosure(),
  "Can make network connections",
  "Every discovered tool requires approval by default",
];

/**
 * Digest and version of the installed release go into the plan, because applyRemove compares them
 * with the record and refuses when another release has taken its place.
 */
export function buildRemovePlan(installation: InstallationRecord, createdAt: string): RemovePlan {
  const { version, digest } = installation;
  return {
    id: randomUUID(),
    kind: "remove",
    createdAt,
    ...packageOf(installation),
    digest,
    rollback: { kind: "restore", version, digest },
  };
}

/** Whether the catalog still offers what the user has reviewed. */
export function isStillOffered(
  plan: InstallPlan,
  offered: CatalogPackage,
  descriptor: InstallableDescriptor,
): boolean {
  // Both lists must keep the same order, since they are compared as JSON text. The title counts
  // too: a package that was merely retitled makes the plan stale.
  const { keyId, source, title, version } = offered;
  return (
    JSON.stringify([plan.keyId, plan.source, plan.title, plan.version, plan.artifact]) ===
    JSON.stringify([keyId, source, title, version, artifactOf(descriptor, version)])
  );
}

/**
 * Picks five fields by name, so that a record's path and other local data don't end up in a plan.
 */
const packageOf = ({ key, keyId, title, source, version }: CatalogPackage | InstallationRecord) => ({
  key,
  keyId,
  title,
  source,
  version,
});
/**
 * A bundle that states no version takes that of its release: without one, in release 1.2.0, it
 * becomes 1.2.0, both in the plan and when isStillOffered compares.
 */
const artifactOf = ({ identifier, fileSha256, version }: InstallableDescriptor, releaseVersion: string) => ({
  identifier,
  digest: fileSha256,
  version: version ?? releaseVersion,
});
