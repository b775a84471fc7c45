/** The domains that a connector was reviewed for, in the one form in which a broker can hold it to them. */
import { isIP } from "node:net";
import { domainToASCII } from "node:url";
import { isRecord, textOf } from "../../../common/records.ts";

/**
 * The code tells callers the kind of fault without their reading the message: nothing declared,
 * something malformed, or no limit at all.
 */
export class McpNetworkBrokerPolicyError extends Error {
  override readonly name = "McpNetworkBrokerPolicyError";
  readonly code: "missing-domain-policy" | "invalid-domain" | "unbounded-domain-policy";

  constructor(code: McpNetworkBrokerPolicyError["code"], message: string) {
    super(message);
    this.code = code;
  }
}

export interface ReviewedNetworkPolicy {
  source: "reviewed-manifest";
  /** Each once, in order. "*." stands for the names below a domain. */
  domains: string[];
}

/** Throws for a manifest that bounds nothing. */
export function reviewedNetworkPolicy(manifest: unknown): ReviewedNetworkPolicy {
  if (!isRecord(manifest)) {
    throw new McpNetworkBrokerPolicyError("missing-domain-policy", "reviewed MCP network policy is missing");
  }
  // Domains of all entries are put together after normalizing, so different spellings of one
  // domain count once. A single bad entry throws and rejects the whole manifest.
  const domains = new Set(Object.values(manifest).flatMap(domainsOf));
  // A manifest whose entries name no domains gets the same code as a missing one.
  if (domains.size === 0) {
    const message = "reviewed MCP network policy declares no domains";
    throw new McpNetworkBrokerPolicyError("missing-domain-policy", message);
  }
  return { source: "reviewed-manifest", domains: [...domains].sort() };
}

function domainsOf(entry: unknown): string[] {
  if (!isRecord(entry)) {
    throw new McpNetworkBrokerPolicyError("invalid-domain", "reviewed MCP capability entry is not an object");
  }
  // A missing field adds nothing and is allowed, but one that is present must be a list, even if
  // its value is undefined.
  if (!Object.hasOwn(entry, "networkDomains")) return [];
  const { networkDomains } = entry;
  // Checked before the test for a list, to give null its own code: it stands for any host.
  if (networkDomains === null) {
    const message = "an any-host MCP grant cannot be enforced by a domain broker";
    throw new McpNetworkBrokerPolicyError("unbounded-domain-policy", message);
  }
  if (!Array.isArray(networkDomains)) {
    const message = "reviewed MCP networkDomains must be an array or null";
    throw new McpNetworkBrokerPolicyError("invalid-domain", message);
  }
  return networkDomains.map(normalizeReviewedDomain);
}

/** Throws for whatever isn't a plain domain, with or without "*." before it. */
export function normalizeReviewedDomain(value: unknown): string {
  // What isn't text becomes "", whose only label is empty and fails below.
  const text = typeof value === "string" ? value.trim() : "";
  const wildcard = text.startsWith("*.") ? "*." : "";
  // The wildcard is taken off first, since a star anywhere else is refused.
  const written = text.slice(wildcard.length);
  // Ports, paths, user names, escapes and spaces are refused before the conversion, which might
  // otherwise cut or reinterpret them. An empty host then fails like any other bad one.
  const host = /[\0- \x7f/:@\\%#[\]*]/.test(written) || isIP(written) ? "" : domainToASCII(written);
  // Drops one final dot: "a.com." passes, while "a.com.." keeps an empty label and fails.
  const domain = host.toLowerCase().replace(/\.$/, "");
  const isDomain =
    domain.length <= 253 &&
    domain.split(".").every((label) => /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/.test(label)) &&
    !isIP(domain);
  if (!isDomain) {
    const message = `invalid reviewed network domain: ${textOf(value)}`;
    throw new McpNetworkBrokerPolicyError("invalid-domain", message);
  }
  return wildcard + domain;
}
