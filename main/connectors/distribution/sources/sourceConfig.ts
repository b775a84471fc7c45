/** The catalogs that the user adds, and where their servers are listed. */
import { randomUUID } from "node:crypto";
import { isRecord, trimmed } from "../../../../common/records.ts";
import { secureUrlWithoutUser } from "../../../core/http/secureUrl.ts";
import { DistributionError } from "../keys/distributionError.ts";
import { normalizeSourceId } from "../keys/packageKey.ts";

export interface ConfiguredSource {
  id: string;
  label: string;
  type: "generic-registry";
  url: string;
}

/** Throws for what can't be a catalog. `createId`: one without an id gets one. */
export function normalizeSourceConfig(value: unknown, { createId = false } = {}): ConfiguredSource {
  const refuse = (message: string) => new DistributionError("invalid-source", message);
  if (!isRecord(value)) throw refuse("Catalog source is invalid");
  const { type } = value;
  if (type && type !== "generic-registry") throw refuse("Only Generic Registry sources are supported");
  const url = normalizeRegistryUrl(trimmed(value.url) || trimmed(value.baseUrl));
  const id = normalizeSourceId(value.id || (createId ? `registry-${randomUUID()}` : ""));
  const label = trimmed(value.label) || new URL(url).hostname;
  if (label.length > 80) throw refuse("Catalog source name is too long");
  return { id, label, type: "generic-registry", url };
}

/** The address of a registry's list of servers, from any address that people give for the registry. */
export function normalizeRegistryUrl(text: string): string {
  if (!URL.canParse(text)) throw new DistributionError("invalid-source", "Generic Registry URL is invalid");
  const url = secureUrlWithoutUser(text);
  if (!url) {
    const message = "Generic Registry URL must use HTTPS (or loopback HTTP) without embedded credentials";
    throw new DistributionError("invalid-source", message);
  }
  url.search = "";
  url.hash = "";
  const path = url.pathname.replace(/\/$/, "");
  if (path.endsWith("/v0.1/servers")) url.pathname = path;
  else url.pathname = path.endsWith("/v0.1") ? `${path}/servers` : `${path}/v0.1/servers`;
  return url.href;
}
