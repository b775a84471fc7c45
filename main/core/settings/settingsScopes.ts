/** Merges the user's settings with those of the project, the command line and the machine's policy. */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import type { SettingsScope } from "../../../common/settings/settings.ts";
import { canonicalJson } from "../../../common/text/canonicalJson.ts";
import { fileFingerprint } from "../files/fileFingerprint.ts";
import { readAutoApproveReads } from "./settingValues.ts";
import { sharingConsent } from "./sharing.ts";

export const settingsSizeCeiling = 8_388_608;

export interface ScopeLocations {
  userDataDir: string;
  /** The project's folder; null for none. Left out, it is looked for from `cwd` upwards. */
  projectDir?: string | null;
  cwd?: string;
  /** Null switches the policy off. */
  policyFile?: string | null;
  platform?: NodeJS.Platform;
}

export interface ScopeOptions extends ScopeLocations {
  flags?: UnknownRecord;
  /** The values of a scope file; empty when there is none that can be used. */
  readScope?: (path: string) => UnknownRecord;
  /** The user's own values, when the caller has read them already. */
  userValues?: UnknownRecord;
}

export interface ScopePaths {
  user: string;
  project: string | null;
  local: string | null;
  policy: string | null;
}

export interface ScopeRecord {
  name: SettingsScope;
  values: UnknownRecord;
  path: string | null;
  /** May set everything but credentials. */
  trusted: boolean;
}

export interface SettingsLayers {
  values: UnknownRecord;
  sourceByKey: Partial<Record<string, SettingsScope>>;
  paths: ScopePaths;
  /** In the order in which they win, the last one over all. */
  sources: ScopeRecord[];
}

/** Never fails: a scope that can't be read is empty. */
export function loadSettingsLayers(options: ScopeOptions): SettingsLayers {
  const { flags = {}, readScope = readScopeFile, userValues } = options;
  const paths = settingsPaths(options);
  const read = (file: string | null) => (file ? readScope(file) : {});
  const sources: ScopeRecord[] = [
    scope("user", userValues ?? read(paths.user), paths.user),
    scope("project", read(paths.project), paths.project),
    scope("local", read(paths.local), paths.local),
    scope("flag", flags, null),
    scope("policy", read(paths.policy), paths.policy),
  ];
  return { ...merge(sources), paths, sources };
}

export function settingsPaths(locations: ScopeLocations): ScopePaths {
  const project = projectRoot(locations);
  return {
    user: path.join(locations.userDataDir, "settings.json"),
    project: project && path.join(project, ".mivo", "settings.json"),
    local: project && path.join(project, ".mivo", "settings.local.json"),
    policy: policyPath(locations),
  };
}

/** Reads a scope file again only when it has changed. */
export function cachedScopeReader(): (path: string) => UnknownRecord {
  const known = new Map<string, { fingerprint: string; values: UnknownRecord }>();
  return (file) => {
    const fingerprint = fingerprintOf(file);
    if (fingerprint === null) return {};
    const last = known.get(file);
    if (last?.fingerprint === fingerprint) return last.values;
    const values = readScopeFile(file);
    known.set(file, { fingerprint, values });
    return values;
  };
}

/** Null also for a path that can't be looked at, such as one in a folder of somebody else's. */
export function fingerprintOf(file: string): string | null {
  try {
    return fileFingerprint(file)?.fingerprint ?? null;
  } catch {
    return null;
  }
}

function readScopeFile(file: string): UnknownRecord {
  try {
    const stat = fileFingerprint(file)?.stat;
    if (!stat?.isFile() || stat.size > settingsSizeCeiling) return {};
    const values = parseSettingsText(readFileSync(file, "utf8"));
    return isRecord(values) ? values : {};
  } catch {
    return {};
  }
}

/** Throws like `JSON.parse`. Some editors begin a file with a byte order mark, which is none of its text. */
export function parseSettingsText(text: string): unknown {
  return JSON.parse(text.replace(/^\ufeff/, ""));
}

/** The nearest folder with settings of its own or a repository in it. */
function projectRoot({ projectDir, cwd }: ScopeLocations): string | null {
  if (projectDir !== undefined) return projectDir === null ? null : path.resolve(projectDir);
  if (!cwd) return null;
  for (let folder = path.resolve(cwd); ; folder = path.dirname(folder)) {
    const isRoot =
      existsSync(path.join(folder, ".mivo", "settings.json")) || existsSync(path.join(folder, ".git"));
    if (isRoot) return folder;
    if (path.dirname(folder) === folder) return null;
  }
}

function policyPath({ policyFile, platform = process.platform }: ScopeLocations): string | null {
  if (policyFile === null) return null;
  if (policyFile !== undefined) return (platform === "win32" ? path.win32 : path.posix).resolve(policyFile);
  if (platform === "win32") return "C:\\ProgramData\\Morvane\\Mivo\\policy.json";
  if (platform === "darwin") return "/Library/Application Support/Morvane Mivo/policy.json";
  return "/etc/morvane-mivo/policy.json";
}

/** All that a project may decide, and only as a text: its files come with a repository, and so from anybody. */
const projectKeys: readonly string[] = ["model"];
const credentialKey = /(?:apikey|token|secret)(?:enc)?$/i;

function scope(name: SettingsScope, all: UnknownRecord, file: string | null): ScopeRecord {
  const trusted = name !== "project" && name !== "local";
  const values = Object.fromEntries(
    Object.entries(all).filter(
      ([key, value]) =>
        (name === "user" || !credentialKey.test(key)) &&
        (trusted || (projectKeys.includes(key) && typeof value === "string")),
    ),
  );
  return { name, values: withNewerNames(values), path: file, trusted };
}

/**
 * Turns older names of settings into the present ones, so that a stronger scope wins whichever name it uses. Where the
 * older name allows sharing, the choice stays with the user.
 */
function withNewerNames({ autoApprove, ...values }: UnknownRecord): UnknownRecord {
  return {
    ...values,
    ...(autoApprove !== undefined && {
      autoApproveReads: readAutoApproveReads({ ...values, autoApprove }),
    }),
    ...(values.telemetryEnabled === false && sharingConsent(values)),
  };
}

function merge(sources: readonly ScopeRecord[]): Pick<SettingsLayers, "values" | "sourceByKey"> {
  const values = new Map<string, unknown>();
  const sourceByKey = new Map<string, SettingsScope>();
  const lists = new Map<string, unknown[]>();
  for (const { name, values: own } of sources) {
    for (const [key, value] of Object.entries(own)) {
      if (value === undefined) continue;
      if (Array.isArray(value)) {
        const joined = [...(lists.get(key) ?? []), ...value];
        lists.set(key, joined);
        values.set(key, uniqueValues(joined));
      } else values.set(key, value);
      sourceByKey.set(key, name);
    }
  }
  return { values: Object.fromEntries(values), sourceByKey: Object.fromEntries(sourceByKey) };
}

function uniqueValues(list: readonly unknown[]): unknown[] {
  const seen = new Set<string>();
  return list.filter((value) => {
    const key = canonicalJson(value);
    return !seen.has(key) && seen.add(key);
  });
}
