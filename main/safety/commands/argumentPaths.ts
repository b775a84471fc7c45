/** Finds the paths in a tool call's arguments and in the words of a command. */
import path from "node:path";
import { isRecord, trimmed } from "../../../common/records.ts";
import type { PathSensitivity } from "../paths/pathSensitivity.ts";
import {
  assessPathSensitivity,
  expandedPath,
  foreignPlaceVerdict,
  isOutsideRoot,
  type PathCheckOptions,
  strongerVerdict,
} from "../paths/sensitivePaths.ts";
import type { Command } from "./commandKeys.ts";
import { placedSubcommands, startFolder, unknownPlace } from "./commandPlaces.ts";
import { commandText } from "./commandText.ts";
import { isGit } from "./folderSettings.ts";
import { plainWords } from "./plainWords.ts";
import { shownFiles, tooManyPaths } from "./shownFiles.ts";

export interface ArgumentSensitivity extends PathSensitivity {
  /** There were more paths than are looked at. */
  exhausted?: true;
}

export interface PathWalk {
  seen: Set<string>;
  exhausted: boolean;
}

const maxPaths = 4096;
const maxCharacters = 4096;
const maxDepth = 6;
const pathKey =
  /(?:^|[._-])(?:paths?|files?|filepath|file_path|filename|file_name|name|dir|directory|folder|location|uri|url|src|source|input|dest|destination|target|attachment|template|include|document|workbook|presentation|notebook|database|db|keyfile|config)$/i;

/** Visits every text that may be a path; true when the visitor or the number of paths ended the walk. */
export function walkArgumentPaths(
  value: unknown,
  keyIsPath: boolean,
  state: PathWalk,
  depth: number,
  visit: (path: string) => boolean,
): boolean {
  if (depth > maxDepth) return false;
  if (Array.isArray(value)) {
    return value.some((item) => walkArgumentPaths(item, keyIsPath, state, depth + 1, visit));
  }
  if (isRecord(value)) {
    return Object.entries(value).some(([key, item]) =>
      walkArgumentPaths(item, pathKey.test(key), state, depth + 1, visit),
    );
  }
  const text = trimmed(value);
  const isTaken =
    text !== "" &&
    text.length <= maxCharacters &&
    !/[\n\r\0]/.test(text) &&
    !(/^[a-z][a-z0-9+.-]*:\/\//i.test(text) && !/^file:/i.test(text)) &&
    !state.seen.has(text) &&
    (keyIsPath || /[\\/]|^~|\.[A-Za-z0-9]{1,8}$/.test(text));
  if (!isTaken) return false;
  if (state.seen.size >= maxPaths) {
    state.exhausted = true;
    return true;
  }
  state.seen.add(text);
  return visit(text);
}

/** The strongest concern about any path in the arguments. */
export function argumentPathVerdict(args: unknown, options: PathCheckOptions): ArgumentSensitivity | null {
  const state: PathWalk = { seen: new Set(), exhausted: false };
  const root = options.root ?? options.cwd;
  const found: PathSensitivity[] = [];
  const isDangerous = walkArgumentPaths(args, false, state, 0, (path) => {
    const foreign = foreignPlaceVerdict(path, { ...options, root });
    const verdict = strongerVerdict(assessPathSensitivity(path, options), foreign);
    if (verdict) found.push(verdict);
    return verdict?.tier === "danger";
  });
  if (state.exhausted) return { ...(found[0] ?? tooManyPaths), exhausted: true };
  return (isDangerous ? found.at(-1) : found[0]) ?? null;
}

/** The first path in the arguments that lies outside the folder, as it was written. */
export function firstOutsidePath(args: unknown, options: PathCheckOptions): string | null {
  let found: string | null = null;
  const root = options.root ?? options.cwd;
  walkArgumentPaths(args, false, { seen: new Set(), exhausted: false }, 0, (path) => {
    if (isOutsideRoot(expandedPath(path, options), { ...options, root })) found = path;
    return found !== null;
  });
  return found;
}

/** Words of a command line that may name a file. */
export function shellPathCandidates(command: unknown): string[] {
  const text = typeof command === "string" ? command : "";
  return text
    .split(/[\s;|&<>()]+/)
    .map(withoutQuotes)
    .filter(Boolean)
    .flatMap((word) => {
      if (word.startsWith("-")) {
        const value = word.includes("=") ? withoutQuotes(word.slice(word.indexOf("=") + 1)) : "";
        return value ? [value] : [];
      }
      // A copy from elsewhere, as in host:/path.
      const head = word.split("/", 1)[0] ?? "";
      const remote = word.includes("://") || !head.includes(":") ? "" : word.slice(head.lastIndexOf(":") + 1);
      return remote ? [word, remote] : [word];
    });
}

export function commandPathVerdict(command: unknown, options: PathCheckOptions): PathSensitivity | null {
  const named = placedSubcommands(commandText(command), options.cwd ?? "").flatMap((command) => {
    const words = fileWords(command);
    // Git goes into the folder that its options name, and the shell puts in files from here.
    const folders = isGit(command)
      ? command.folders.flatMap((folder) => [folder, startFolder(command, folder)])
      : command.folders;
    return [...new Set(folders)].map((folder) => {
      const cwd = folder === unknownPlace ? "" : folder;
      const { files, untold } = shownFiles(command, cwd, options.root || cwd);
      return { cwd, words: [...words, ...files], untold };
    });
  });
  let held: PathSensitivity | null = null;
  const seen = new Set<string>();
  for (const { cwd, words } of named) {
    for (const word of words.filter((word) => !seen.has(`${cwd}\n${word}`))) {
      seen.add(`${cwd}\n${word}`);
      if (seen.size > maxPaths) return held ?? tooManyPaths;
      // A shell follows a link before the ".." behind it, so the path may not be shortened.
      const climbs = cwd && word.includes("..") && !word.startsWith("~") && !path.isAbsolute(word);
      const verdict = assessPathSensitivity(climbs ? cwd + path.sep + word : word, { ...options, cwd });
      if (verdict?.tier === "danger") return verdict;
      held ??= verdict;
    }
  }
  return held ?? named.find(({ untold }) => untold)?.untold ?? null;
}

/** All that may name a file, as it is written and as the shell reads it. */
function fileWords(command: Command): string[] {
  const plain = plainWords(command);
  return command.words
    .filter((_, at) => !plain.has(at))
    .flatMap(({ text, value }) => [value, ...shellPathCandidates(value), ...shellPathCandidates(text)]);
}

function withoutQuotes(word: string): string {
  return word.replace(/^["'`]+|["'`]+$/g, "");
}
