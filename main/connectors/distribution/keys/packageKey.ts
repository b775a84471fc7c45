import type { PackageKey } from "../../../../common/connectors/distribution.ts";
import { isRecord, trimmed } from "../../../../common/records.ts";
import { DistributionError } from "./distributionError.ts";

const shortName = /^[a-z0-9][a-z0-9._-]{0,63}$/;

/** The one form of a package's name; throws for what can't be one. */
export function normalizePackageKey(parts: unknown): PackageKey {
  const { sourceId, kind, name } = isRecord(parts) ? parts : {};
  const key = {
    sourceId: trimmed(sourceId).toLowerCase(),
    kind: trimmed(kind).toLowerCase(),
    name: trimmed(name).normalize("NFKC"),
  };
  const wrong = !/^[A-Za-z0-9@][A-Za-z0-9@._/+:-]{0,199}$/.test(key.name)
    ? "name"
    : (["sourceId", "kind"] as const).find((part) => !shortName.test(key[part]));
  if (wrong) throw new DistributionError("invalid-package-key", `Invalid package ${wrong}`);
  return key;
}

/** What packages and installations are compared by. */
export function packageKeyId(parts: unknown): string {
  const { sourceId, kind, name } = normalizePackageKey(parts);
  return JSON.stringify([sourceId, kind, name]);
}

export function normalizeSourceId(id: unknown): string {
  return normalizePackageKey({ sourceId: id, kind: "source", name: "source" }).sourceId;
}

/** Whether a version names one release and no range of them. */
export function isExactVersion(version: string): boolean {
  return (
    version !== "" &&
    version.toLowerCase() !== "latest" &&
    !/[~^*<>=]/.test(version) &&
    !version.split(".").some((part) => part.toLowerCase() === "x")
  );
}
