/** The one gate for tools that users make of shell commands: what passes can be registered. */
import { errorText, isRecord } from "../../common/records.ts";
import type { UserToolDefinition, UserToolParser } from "../../common/tools/services.ts";

export const userToolNamePattern = /^[a-z][a-z0-9_-]{1,39}$/;

const maxDomainCharacters = 253;
const label = "[a-z0-9](?:[a-z0-9-]*[a-z0-9])?";
const domainPattern = new RegExp(`^(?:\\*\\.)?${label}(?:\\.${label})*(?::\\d{1,5})?$`, "i");

export const parseUserTools: UserToolParser = (value, { reserved }) => {
  const { entries, errors } = entriesOf(value);
  const tools = new Map<string, UserToolDefinition>();
  for (const entry of entries) {
    const refusal = refusalOf(entry, reserved, tools);
    if (refusal !== null) {
      errors.push(refusal);
      continue;
    }
    const { name, description, command, tier, manifest, enabled } = entry as Record<string, unknown> &
      Pick<UserToolDefinition, "name" | "command">;
    if (tier === "safe") errors.push(`${name}: unverified tools cannot be 'safe' — capped to 'prompt'`);
    tools.set(name, {
      name,
      description: typeof description === "string" ? description : "",
      command,
      tier: tier === "danger" ? "danger" : "prompt",
      manifest: normalizeUserToolManifest(manifest),
      enabled: enabled !== false,
    });
  }
  return { tools: [...tools.values()], errors };
};

export function normalizeUserToolManifest(value: unknown): UserToolDefinition["manifest"] {
  const { filesystem, network, domains } = isRecord(value) ? value : {};
  return {
    filesystem: filesystem === true,
    network: network === true,
    domains: (Array.isArray(domains) ? domains : []).filter(
      (domain): domain is string =>
        typeof domain === "string" && domain.length <= maxDomainCharacters && domainPattern.test(domain),
    ),
  };
}

function entriesOf(value: unknown): { entries: readonly unknown[]; errors: string[] } {
  let given = value;
  if (typeof value === "string") {
    if (value.trim() === "") return { entries: [], errors: [] };
    try {
      given = JSON.parse(value);
    } catch (error) {
      return { entries: [], errors: [`invalid JSON: ${errorText(error)}`] };
    }
  }
  if (given === null || given === undefined) return { entries: [], errors: [] };
  if (Array.isArray(given)) return { entries: given, errors: [] };
  if (isRecord(given)) return { entries: [given], errors: [] };
  return { entries: [], errors: [`expected an array of tools, got ${typeNameOf(given)}`] };
}

/** Why an entry is no tool, or null. */
function refusalOf(
  entry: unknown,
  reserved: readonly string[],
  accepted: ReadonlyMap<string, unknown>,
): string | null {
  if (!isRecord(entry)) return `tool entry must be an object, got ${typeNameOf(entry)}`;
  const { name, command } = entry;
  if (typeof name !== "string" || !userToolNamePattern.test(name)) {
    return `invalid tool name ${JSON.stringify(name)}: must match ${userToolNamePattern}`;
  }
  const isReserved = reserved.some(
    (taken) => name === taken || (taken.endsWith("_") && name.startsWith(taken)),
  );
  if (isReserved) return `${name}: name is reserved by a built-in tool`;
  if (accepted.has(name)) return `${name}: duplicate tool name — first definition kept`;
  if (typeof command !== "string" || command.trim() === "") {
    return `${name}: command is required and must be a non-empty string`;
  }
  return null;
}

function typeNameOf(value: unknown): string {
  if (value === null) return "null";
  return Array.isArray(value) ? "array" : typeof value;
}
