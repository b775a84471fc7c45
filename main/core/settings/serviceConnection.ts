/** Decides with which address, key and model the program talks to the model service, and says where each is from. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import { isRecord, parseJson, trimmed, type UnknownRecord } from "../../../common/records.ts";
import { defaultModel } from "../../../common/settings/modelLevels.ts";
import type { Settings } from "../../../common/settings/settings.ts";
import { secureUrl } from "../http/secureUrl.ts";
import type { SettingsPatch } from "./settingsStore.ts";

export interface ConnectionInfo {
  baseUrl: string;
  apiKey: string;
  managementToken: string;
  model: string;
  apiKeySource: "settings" | "environment" | "file" | "none";
  baseUrlSource: "settings" | "environment" | "file" | "default";
  /** The credentials file that was used, or empty. */
  credentialsPath: string;
}

interface CredentialsText {
  apiKey: string;
  managementToken: string;
  baseUrl: string;
}

export interface CredentialsFileValues extends CredentialsText {
  path: string;
}

export interface ConnectionOptions {
  saved?: Partial<Settings>;
  env?: NodeJS.ProcessEnv;
  home?: string;
  readFile?: (path: string) => string | null;
}

const credentialsPlaces = [
  ".morvane/credentials",
  ".config/morvane/credentials",
  ".morvane/credentials.json",
  ".morvane/config.json",
  ".morvane.env",
];

/** All that the environment can say of the connection. */
export const connectionVariables = [
  "MORVANE_API_KEY",
  "MORVANE_MANAGEMENT_TOKEN",
  "MORVANE_BASE_URL",
  "MORVANE_MODEL",
  "MORVANE_CREDENTIALS_FILE",
  "MORVANE_REMOTE_RELAY_URL",
  "MORVANE_MIVO_RELAY_URL",
] as const;

export function resolveConnection(options: ConnectionOptions = {}): ConnectionInfo {
  const { saved = {}, env = process.env } = options;
  const file = findCredentialsFile(options);
  // Another key in place of the user's own might go to an address that is meant for that one.
  const isLocked = saved.lockedSecrets?.includes("apiKey");
  const apiKey = isLocked
    ? null
    : firstOf({ settings: saved.apiKey, environment: env.MORVANE_API_KEY, file: file?.apiKey });
  const baseUrl = firstOf({
    settings: saved.baseUrl,
    environment: env.MORVANE_BASE_URL,
    file: file?.baseUrl,
  });
  return {
    apiKey: apiKey?.value ?? "",
    apiKeySource: apiKey?.source ?? "none",
    managementToken:
      trimmed(saved.managementToken) ||
      trimmed(env.MORVANE_MANAGEMENT_TOKEN) ||
      (file?.managementToken ?? ""),
    baseUrl: baseUrl?.value ?? makerEndpoints.modelService,
    baseUrlSource: baseUrl?.source ?? "default",
    model: trimmed(saved.model) || trimmed(env.MORVANE_MODEL) || defaultModel,
    credentialsPath: file?.path ?? "",
  };
}

/** The first file that holds any of the values; one named in the environment is the only one looked at. */
export function findCredentialsFile({
  env = process.env,
  home = "",
  readFile = readText,
}: ConnectionOptions): CredentialsFileValues | null {
  const named = trimmed(env.MORVANE_CREDENTIALS_FILE);
  // Without a home folder these places would lie in the current one, which may be anybody's project.
  const usual = home ? credentialsPlaces.map((place) => join(home, place)) : [];
  for (const path of named ? [named] : usual) {
    const text = readFile(path);
    if (text === null) continue;
    const values = parseCredentialsText(text);
    if (values.apiKey || values.managementToken || values.baseUrl) return { ...values, path };
  }
  return null;
}

/** Reads JSON, or lines such as `export NAME="value"`. */
export function parseCredentialsText(text: string): CredentialsText {
  const json = text.trim().startsWith("{") ? parseRecord(text.trim()) : null;
  const values = json ?? parseLines(text);
  const first = (...names: string[]) =>
    names.map((name) => (Object.hasOwn(values, name) ? trimmed(values[name]) : "")).find(Boolean) ?? "";
  if (json) {
    return {
      apiKey: first("apiKey", "api_key", "MORVANE_API_KEY", "key", "token"),
      managementToken: first("managementToken", "management_token", "MORVANE_MANAGEMENT_TOKEN"),
      baseUrl: first("baseUrl", "base_url", "MORVANE_BASE_URL", "url"),
    };
  }
  return {
    apiKey: first("morvane_api_key", "api_key", "apikey", "key", "token"),
    managementToken: first("morvane_management_token", "management_token"),
    baseUrl: first("morvane_base_url", "base_url", "baseurl", "url"),
  };
}

export function resolveRelayUrl({ saved = {}, env = process.env }: ConnectionOptions = {}): string {
  const chosen =
    trimmed(saved.remoteRelayUrl) ||
    trimmed(env.MORVANE_REMOTE_RELAY_URL) ||
    trimmed(env.MORVANE_MIVO_RELAY_URL);
  return isRelayUrlAllowed(chosen) ? chosen : makerEndpoints.relay;
}

/** The user's sign-in goes along to the relay, so that only a secure address will do. */
export function isRelayUrlAllowed(text: string): boolean {
  return secureUrl(text) !== null;
}

/** What to save when the console no longer takes the refresh token. */
export const clearedManagementCredentials: SettingsPatch = {
  managementToken: "",
  managementRefreshToken: "",
  workspaceId: null,
  workspaceName: null,
  account: null,
};

/** What to save when the user signs out. The last two keys are of older versions. */
export const signedOutCredentials: SettingsPatch = {
  apiKey: "",
  ...clearedManagementCredentials,
  profile: null,
  apiKeySource: null,
};

function firstOf<Source extends string>(
  values: Record<Source, unknown>,
): { value: string; source: Source } | null {
  for (const source of Object.keys(values) as Source[]) {
    const value = trimmed(values[source]);
    if (value) return { value, source };
  }
  return null;
}

function parseRecord(text: string): UnknownRecord | null {
  const value = parseJson(text);
  return isRecord(value) ? value : null;
}

function parseLines(text: string): UnknownRecord {
  const values = new Map<string, string>();
  for (const line of text.split(/\r?\n/).map((line) => line.trim())) {
    const found = line.startsWith("#") ? null : /^(?:export\s+)?([\w.-]+)\s*[:=]\s*(.*)$/.exec(line);
    if (!found) continue;
    const [, name = "", value = ""] = found;
    values.set(name.toLowerCase(), value.trim().replace(/^(["'])(.*)\1$/, "$2"));
  }
  return Object.fromEntries(values);
}

function readText(path: string): string | null {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return null;
  }
}
