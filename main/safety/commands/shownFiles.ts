/** Files whose contents a command shows or copies though it doesn't name them: by a pattern, below a folder, or through /proc. */
import { existsSync, readdirSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { isNetworkPath, leadsThroughProc, pathInsideRoot, realPathOf } from "../../core/files/paths.ts";
import type { PathSensitivity } from "../paths/pathSensitivity.ts";
import { dangerFolders, dangerNames, dangerParts } from "../paths/sensitivePathTables.ts";
import { harmlessEffect } from "./commandClassification.ts";
import { expandedWords } from "./commandFit.ts";
import type { Command } from "./commandKeys.ts";
import { placeFrom, unknownPlace } from "./commandPlaces.ts";
import { plainWords } from "./plainWords.ts";

/** More aren't looked through. */
const maxPatterns = 16;
const maxFiles = 1024;

const asks = (reason: string): PathSensitivity => ({ tier: "prompt", reason });
export const tooManyPaths = asks("This call names more file paths than can be checked before it runs.");
const unseenPath = asks("This path leads through /proc, where each program finds something else.");

const linkedPath = asks(
  "This goes on behind the links in a folder, which may lead to any file. `grep -r` and `diff --no-dereference` don't.",
);

/** Whoever made a folder may have led its links anywhere. */
export function followsLinks([program = "", ...args]: readonly string[]): boolean {
  const isFollowed = /^(?:.*grep -(?:\w*[RS]|-de)|rg -(?:\w*L|-fol)|ag -(?:\w*f|-fol)|diff -(?:\w*r|-rec))/;
  return !args.includes("--no-dereference") && args.some((arg) => isFollowed.test(`${program} ${arg}`));
}

/** The files, with those that it names as the shell reads them, and why not all of them can be told. */
export function shownFiles(command: Command, cwd: string): { files: string[]; untold?: PathSensitivity } {
  const { key } = command;
  const isShown = harmlessEffect(command).discloses.includes("contents");
  if (!isShown && key !== "cp" && key !== "ln") return { files: [] };
  const plain = plainWords(command);
  const words = expandedWords(command.words.filter((_, at) => !plain.has(at)));
  const values = words.map(({ value }) => value);
  // Also behind an option or a redirection.
  const named = values.map((word) => word.replace(/^(?:-\w*?f|-[^=]*=|\d*[<>]+)/, ""));
  const patterns = named.filter((_, at) => /[*?[{]/.test(words[at]?.bare ?? ""));
  // Of two folders, it compares what is in them.
  if (key === "diff" && !values.includes("--no-dereference")) {
    patterns.push(...named.slice(1).map((folder) => `${folder}/{*}`));
  }
  const found = patterns.slice(0, maxPatterns).map((pattern) => filesLike(shellPlace(pattern, cwd)));
  const isSearch =
    /grep$|^(?:rg|ag|(?:git )?diff)$/.test(key) && values.some((word) => searchesAll.test(word));
  const files = [...named.map((word) => shellPlace(word, cwd)), ...found.flatMap((some) => some ?? [])];
  if (isSearch) files.push(...credentialsBelow(values, cwd));
  const run = command.words.slice(command.program).map(({ value }) => value);
  if (followsLinks(run)) return { files, untold: linkedPath };
  if (patterns.length > maxPatterns || found.includes(null)) return { files, untold: tooManyPaths };
  return files.some(leadsThroughProc) ? { files, untold: unseenPath } : { files };
}

/** Words by which a command goes through all below a folder, hidden files too. */
const searchesAll = /^-\w*[drRuNg.]|^--(?:d[ei]|rec|hid|unr|new|uni|no-i|unt|i?gl)|^[~/$]/;

/** The user's own, in the folders that the words name, or else in the one where the command runs. */
function credentialsBelow(words: readonly string[], cwd: string): string[] {
  const isThere = (place: string) => !isNetworkPath(place) && existsSync(place);
  // Numbers and patterns stand among the words too.
  const named = words
    .slice(1)
    .map((word) => shellPlace(word, cwd))
    .flatMap((place) => [place, ...(filesLike(place) ?? [])]);
  const folders = (named.some(isThere) ? named.filter(isThere) : [cwd]).map(real);
  const home = real(homedir());
  const files = Object.keys(dangerNames).map((name) => `.${name}`);
  return [...Object.keys(dangerFolders), ...dangerParts.map(([part]) => part), ...files]
    .map((part) => path.join(home, part))
    .filter((file) => folders.some((folder) => pathInsideRoot(folder, file)) && existsSync(file));
}

const real = (folder: string) => realPathOf(folder) ?? folder;

/** A place as the shell reads it, which puts in the home folder and its own. */
function shellPlace(word: string, cwd: string): string {
  return placeFrom(
    cwd,
    word.replace(/\$\{?(HOME|PWD)\b\}?/g, (_, name) => (name === "PWD" ? cwd : homedir())),
  );
}

/** What a pattern may stand for; null when that is too much, or can't be told. */
export function filesLike(pattern: string): string[] | null {
  if (pattern === unknownPlace) return null;
  // The shell of Windows hands patterns on.
  if (process.platform === "win32") return [];
  const [root = "", ...parts] = pattern.split("/");
  let found = [root];
  for (const part of parts) {
    found = found.flatMap((folder) => entriesLike(part, folder));
    if (found.length > maxFiles) return null;
  }
  return found;
}

/** The entries of a folder that begin and end as a pattern does. */
function entriesLike(pattern: string, folder: string): string[] {
  const start = pattern.split(/[*?[{]/, 1)[0] ?? "";
  if (start === pattern) return [`${folder}/${pattern}`];
  const end = pattern.split(/[*?\]}]/).at(-1) ?? "";
  const mayBeHidden = /^[.{]/.test(pattern);
  try {
    return readdirSync(folder || "/")
      .filter(
        (name) => name.startsWith(start) && name.endsWith(end) && (mayBeHidden || !name.startsWith(".")),
      )
      .map((name) => `${folder}/${name}`);
  } catch {
    return [];
  }
}
