/** Whether a stored plan or installation is whole: one that isn't could start what nobody reviewed. */
import type { InstallationRecord, InstallProposal } from "../../../../common/connectors/distribution.ts";
import { isRecord, type UnknownRecord } from "../../../../common/records.ts";
import { packageKeyId } from "../keys/packageKey.ts";

/**
 * A plan must also say how it is undone. Installing is undone by removing; removing is undone by
 * restoring exactly the version and digest that the plan takes away.
 */
export function isInstallProposal(value: unknown): value is InstallProposal {
  if (!isRecord(value) || !isText(value.id) || !isTime(value.createdAt) || !isReviewed(value)) return false;
  const { kind, rollback, version, digest } = value;
  if (!isRecord(rollback)) return false;
  // Only an install has to carry the full terms, as a removal brings nothing new in.
  if (kind === "install") return value.format === "mcpb" && hasTerms(value) && rollback.kind === "remove";
  return (
    kind === "remove" &&
    isDigest(digest) &&
    rollback.kind === "restore" &&
    rollback.version === version &&
    rollback.digest === digest
  );
}

export function isInstallationRecord(value: unknown): value is InstallationRecord {
  if (!isRecord(value) || !isReviewed(value) || !hasTerms(value)) return false;
  // The parts must also agree with each other: the artifact has the digest of the record and the
  // version of its manifest. An override may be missing, but one that is there must say who
  // granted it and when, so null is refused.
  const { artifact, manifest, digest, contentFiles, confinementOverride: override } = value;
  return (
    value.schemaVersion === 1 &&
    value.format === "mcpb" &&
    value.enabled === true &&
    isDigest(digest) &&
    isDigest(value.contentDigest) &&
    isTextList(contentFiles) &&
    isText(value.path) &&
    isTime(value.installedAt) &&
    isRecord(manifest) &&
    [manifest.name, manifest.displayName, manifest.version, manifest.author].every(isText) &&
    isRecord(artifact) &&
    artifact.digest === digest &&
    artifact.version === manifest.version &&
    (override === undefined ||
      (isRecord(override) && isText(override.grantedBy) && isTime(override.grantedAt)))
  );
}

/** What a plan and an installation both say of their package. */
function isReviewed({ key, keyId, title, source, version }: UnknownRecord): boolean {
  // Besides being filled in, the fields must belong together: the source is the one in the key,
  // and keyId is worked out from the key again and has to come out the same.
  return (
    isRecord(key) &&
    [key.sourceId, key.kind, key.name, title, version].every(isText) &&
    isRecord(source) &&
    [source.id, source.label, source.type].every(isText) &&
    source.id === key.sourceId &&
    keyId === keyIdOf(key)
  );
}

function keyIdOf(key: UnknownRecord): string | null {
  try {
    return packageKeyId(key);
  } catch {
    return null;
  }
}

function hasTerms({ artifact, publisher, signer, policy, permissions, target }: UnknownRecord): boolean {
  // Several fields allow just one value. A record that claims a verified publisher or a trusted
  // signer is refused, as is one whose policy doesn't allow the package or sets another floor than
  // "prompt".
  return (
    isRecord(artifact) &&
    isText(artifact.identifier) &&
    isDigest(artifact.digest) &&
    isText(artifact.version) &&
    isRecord(publisher) &&
    isText(publisher.name) &&
    publisher.trust === "unverified" &&
    isText(publisher.reason) &&
    isRecord(signer) &&
    signer.status === "not-verified" &&
    signer.trusted === false &&
    isText(signer.reason) &&
    isRecord(policy) &&
    policy.allowed === true &&
    policy.tierFloor === "prompt" &&
    isText(policy.reason) &&
    isTextList(permissions) &&
    isRecord(target) &&
    target.surface === "desktop" &&
    target.runtime === "stdio"
  );
}

/**
 * Only the empty string is refused; a string of spaces passes.
 */
const isText = (value: unknown) => typeof value === "string" && value !== "";
/**
 * Takes whatever Date.parse understands, which is more than ISO dates.
 */
const isTime = (value: unknown) => typeof value === "string" && !Number.isNaN(Date.parse(value));
/**
 * 64 hex digits in lower case; the same digest in capitals fails.
 */
const isDigest = (value: unknown) => typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
/**
 * An empty list fails, so an installation names at least one content file and one permission.
 */
const isTextList = (value: unknown) => Array.isArray(value) && value.length > 0 && value.every(isText);
