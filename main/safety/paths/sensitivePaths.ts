/** Tells credentials and places outside the turn's folder from files that may be read without asking. */
import path from "node:path";
import { fileURLToPath } from "node:url";
import { tildePath } from "../../../common/sessions/workingFolder.ts";
import {
  fromHome,
  isHiddenInHome,
  pathInsideRoot,
  realPathOf,
  realPathOfNearest,
} from "../../core/files/paths.ts";
import type { PathSensitivity } from "./pathSensitivity.ts";
import {
  probeKeyFile,
  probeRepositoryFile,
  probeSecretsFile,
  type ReadProbe,
  readProbeFile,
} from "./secretProbes.ts";
import {
  dangerFolders,
  dangerNamePatterns,
  dangerNames,
  dangerParts,
  listedFolders,
  listedParts,
  promptFolders,
  promptNames,
} from "./sensitivePathTables.ts";

export interface PathCheckOptions {
  /** Where a relative path stands. */
  cwd?: string;
  /** The turn's folder; default `cwd`. */
  root?: string;
  home?: string;
  /** Places that the user named, which are never outside. */
  named?: readonly string[];
  /** Ask about absolute paths also when no folder is chosen. */
  confinePlaceless?: boolean;
  realpath?: (path: string) => string | null;
  probeFile?: ReadProbe;
}

/** What a tool that reads or lists answers to the question how careful to be. */
export type PathVerdict =
  "safe" | { tier: "prompt" | "danger"; danger: boolean; sensitive: true; reason: string };

export function strongerVerdict<T extends PathSensitivity>(a: T | null, b: T | null): T | null {
  if (!a || !b) return a ?? b;
  return a.tier === "prompt" && b.tier === "danger" ? b : a;
}

/** By its name alone, without touching the disk. */
export function classifySensitivePath(value: unknown): PathSensitivity | null {
  if (typeof value !== "string" || value.trim() === "") return null;
  const { text, segments, names } = normalized(value);
  const inside = (tier: PathSensitivity["tier"], what: string) => ({
    tier,
    reason: `This path is inside ${what}.`,
  });
  const holds = (tier: PathSensitivity["tier"], what: string) => ({
    tier,
    reason: `This file holds ${what}.`,
  });

  for (const segment of segments) {
    const what = entry(dangerFolders, segment);
    if (what) return inside("danger", what);
  }
  const part = dangerParts.find(([part]) => text.includes(part));
  if (part) return inside("danger", part[1]);
  for (const name of names) {
    const what = entry(dangerNames, name) ?? dangerNamePatterns.find(([pattern]) => pattern.test(name))?.[1];
    if (what) return holds("danger", what);
  }
  for (const segment of segments) {
    const what = entry(promptFolders, segment);
    if (what) return inside("prompt", what);
  }
  if (`${text}/`.includes(".config/gh/"))
    return { tier: "prompt", reason: "This path holds a GitHub CLI token." };
  for (const name of names) {
    const what = entry(promptNames, name);
    if (what) return holds("prompt", what);
  }
  if (isEnvFile(segments.at(-1) ?? ""))
    return { tier: "prompt", reason: "Environment files usually hold secrets." };
  if (text.endsWith(".git/config")) {
    return { ...holds("danger", "the password of a remote repository"), probe: "repository" };
  }
  for (const name of names) {
    if (/\.(?:pem|crt|cer|key|asc)$/.test(name)) {
      return { tier: "prompt", reason: "This file may hold private key material.", probe: "keyfile" };
    }
    if (/(?:^|[._-])secrets?\.(?:json|yaml|yml|env|ini|toml)$/.test(name)) {
      return { ...holds("danger", "a secrets file"), probe: "secretsfile" };
    }
  }
  return null;
}

export function isSensitivePath(value: unknown): boolean {
  return classifySensitivePath(value) !== null;
}

/** The forms under which a path is checked: as written, made absolute, and with its links followed. */
export function pathCandidates(
  value: string,
  { cwd, realpath = realPathOf }: PathCheckOptions = {},
): string[] {
  const absolute = absolutePath(value, { cwd });
  const real = path.isAbsolute(absolute) ? realpath(absolute) : null;
  return [...new Set([value, absolute, ...(real ? [real] : [])])];
}

const probes = { keyfile: probeKeyFile, secretsfile: probeSecretsFile, repository: probeRepositoryFile };

export function assessPathSensitivity(
  value: unknown,
  options: PathCheckOptions = {},
): PathSensitivity | null {
  if (typeof value !== "string" || value.trim() === "") return null;
  const { probeFile = readProbeFile } = options;
  const written = classifySensitivePath(value);
  // The tables are cheap; the disk is touched only when they don't settle it.
  if (written?.tier === "danger" && !written.probe) return written;
  const candidates = pathCandidates(expandedPath(value, options), options);
  const resolved = candidates.at(-1) ?? value;
  let strongest: PathSensitivity | null = null;
  const probed = new Map<string, PathSensitivity | null>();
  const probe = (kind: NonNullable<PathSensitivity["probe"]>) => {
    if (!probed.has(kind)) probed.set(kind, probes[kind](resolved, probeFile));
    return probed.get(kind) ?? null;
  };
  for (const candidate of candidates) {
    const found = classifySensitivePath(candidate);
    const verdict = found?.probe ? probe(found.probe) : found;
    strongest = strongerVerdict(strongest, verdict);
    if (strongest?.tier === "danger") return strongest;
  }
  return strongest;
}

/** Whether a path lies outside a folder and outside all places that the user named. */
export function isOutsideRoot(
  value: string,
  { root = "", named = [], home, cwd, realpath = realPathOf }: PathCheckOptions,
): boolean {
  if (value.trim() === "" || !path.isAbsolute(root)) return false;
  const absolute = absolutePath(expandedPath(value, { home }), {
    cwd: cwd && path.isAbsolute(cwd) ? cwd : root,
  });
  return !isInsideAny(absolute, [root, ...named], realpath);
}

export function outsideFolderVerdict(value: string, options: PathCheckOptions): PathSensitivity | null {
  const { root = "", home = "", named = [], confinePlaceless = false, realpath = realPathOf } = options;
  if (path.isAbsolute(root)) {
    if (!isOutsideRoot(value, options)) return null;
    return {
      tier: "prompt",
      reason: `This is outside ${tildePath(root, home)}, the folder this chat is working in.`,
    };
  }
  const absolute = absolutePath(expandedPath(value, options), options);
  const isPlaceless = confinePlaceless && path.isAbsolute(absolute);
  if (!isPlaceless || isInsideAny(absolute, named, realpath)) return null;
  return { tier: "prompt", reason: "No folder is chosen for this chat, so there is nothing this is inside." };
}

/** Whether to ask before what stands there is read, as it isn't what the chat is about. */
export function foreignPlaceVerdict(value: string, options: PathCheckOptions): PathSensitivity | null {
  return outsideFolderVerdict(value, options) ?? hiddenPlaceVerdict(value, options);
}

/** A user who has all of their home folder looked at doesn't mean what is hidden there, unless they name it. */
function hiddenPlaceVerdict(value: string, options: PathCheckOptions): PathSensitivity | null {
  const { root = "", cwd = root, home, named = [], confinePlaceless, realpath = realPathOf } = options;
  if (!home || !(path.isAbsolute(root) || confinePlaceless)) return null;
  const real = (place: string) => realPathOfNearest(place, realpath) ?? place;
  const target = absolutePath(expandedPath(value, options), { cwd });
  const holdsHome = (folder: string) => path.isAbsolute(folder) && pathInsideRoot(real(folder), real(home));
  const isMeant = isInsideAny(
    target,
    [root, ...named].filter((folder) => !holdsHome(folder)),
    realpath,
  );
  if (isMeant || !path.isAbsolute(target) || !isHiddenInHome(real(target), real(home))) return null;
  return { tier: "prompt", reason: "This is hidden in the home folder, where programs keep their keys." };
}

export function readSensitivity(
  value: string,
  { what = "Reading this", ...options }: PathCheckOptions & { what?: string },
): PathVerdict {
  const root = options.root ?? options.cwd;
  const verdict = strongerVerdict(
    assessPathSensitivity(value, options),
    foreignPlaceVerdict(value, { ...options, root }),
  );
  if (!verdict) return "safe";
  const reason = `${verdict.reason} ${what} would send its contents to the model.`;
  return { tier: verdict.tier, danger: verdict.tier === "danger", sensitive: true, reason };
}

/** Names tell less than contents: only some folders matter. */
export function listSensitivity(
  value: string,
  { what = "Listing it", ...options }: PathCheckOptions & { what?: string },
): PathVerdict {
  if (value.trim() === "") return "safe";
  const root = options.root ?? options.cwd;
  const candidates = pathCandidates(expandedPath(value, options), options);
  const listed = candidates.map(listingSensitivity).find((verdict) => verdict !== null) ?? null;
  const verdict = strongerVerdict(listed, outsideFolderVerdict(value, { ...options, root }));
  if (!verdict) return "safe";
  const reason = `${verdict.reason} ${what} would tell the model what is in it.`;
  return { tier: verdict.tier, danger: false, sensitive: true, reason };
}

/** What of a tool's context the checks of its paths need. Where the turn has no folder, the call's own is none either. */
export function pathCheckOptions(context: PathCheckOptions): PathCheckOptions {
  const { cwd, root = "", home, named, confinePlaceless } = context;
  return { cwd, root, home, named, confinePlaceless };
}

/** "~/x" and "file:///x" as the paths that they stand for. */
export function expandedPath(value: string, { home }: Pick<PathCheckOptions, "home">): string {
  const text = value.trim();
  const whole = fromHome(text, home ?? "");
  if (whole !== text) return whole;
  return /^file:\//i.test(text) ? fileUrlPath(text) : value;
}

/** Also of an address with a host or with odd escapes, which others may still open. */
function fileUrlPath(url: string): string {
  try {
    return fileURLToPath(url);
  } catch {
    return url.replace(/^file:(?:\/\/[^/]*)?/i, "") || "/";
  }
}

function absolutePath(value: string, { cwd }: Pick<PathCheckOptions, "cwd">): string {
  return path.isAbsolute(value) || !cwd ? value : path.resolve(cwd, value);
}

function listingSensitivity(value: string): PathSensitivity | null {
  const { text, segments } = normalized(value);
  const what =
    segments.map((segment) => entry(listedFolders, segment)).find(Boolean) ??
    listedParts.find(([part]) => text.includes(part))?.[1];
  return what ? { tier: "prompt", reason: `This path is inside ${what}.` } : null;
}

/** With links followed, also above a file that isn't there yet. Only absolute folders count. */
function isInsideAny(
  target: string,
  folders: readonly string[],
  realpath: (path: string) => string | null,
): boolean {
  const real = (value: string) => realPathOfNearest(value, realpath) ?? value;
  const realTarget = real(target);
  return folders
    .map((folder) => folder.trim())
    .some((folder) => path.isAbsolute(folder) && pathInsideRoot(real(folder), realTarget));
}

function normalized(value: string): { text: string; segments: string[]; names: string[] } {
  const slashed = value.replace(/[\\/]+/g, "/").toLowerCase();
  // Windows opens the same file under the name of its data stream, as in ".env::$DATA".
  const text = slashed.replace(/:[^/:]*:\$\w+(?=\/|$)/g, "");
  const segments = text.split("/").filter(Boolean);
  const name = segments.at(-1) ?? "";
  const withoutDots = name.replace(/^\.+/, "");
  return { text, segments, names: withoutDots && withoutDots !== name ? [name, withoutDots] : [name] };
}

function isEnvFile(name: string): boolean {
  if (name !== ".env" && !name.startsWith(".env.") && !name.endsWith(".env")) return false;
  const sample = "(?:example|sample|template|dist|schema|defaults?)";
  return !new RegExp(String.raw`\.${sample}$|(?:^|[._-])${sample}\.env$`).test(name);
}

function entry(table: Record<string, string>, key: string): string | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined;
}
