/** Files whose contents a command shows or copies though it doesn't name them: by a pattern, below a folder, or through /proc. */
import { existsSync, lstatSync, readdirSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { isNetworkPath, leadsThroughProc, pathInsideRoot, realPathOf } from "../../core/files/paths.ts";
import type { PathSensitivity } from "../paths/pathSensitivity.ts";
import { credentialPlaces } from "../paths/sensitivePathTables.ts";
import { harmlessEffect } from "./commandClassification.ts";
import { expandedWords, holdsOption } from "./commandFit.ts";
import type { Command } from "./commandKeys.ts";
import { placeFrom, unknownPlace } from "./commandPlaces.ts";
import type { ShellWord } from "./commandText.ts";
import { plainWords } from "./plainWords.ts";

/** More aren't looked through. */
const maxPatterns = 16;
const maxFiles = 1024;

const asks = (reason: string): PathSensitivity => ({ tier: "prompt", reason });
export const tooManyPaths = asks("This call names more file paths than can be checked before it runs.");
const unseenPath = asks("This path leads through /proc, where each program finds something else.");

/** Patterns and an unquoted `$PWD` reach a command as whatever the names there are. */
const oddName = asks("A name in this folder would reach the command as an option, or as several names.");

const linkedPath = asks(
  "This goes on behind the links in a folder, which may lead to any file. `grep -r` and `diff --no-dereference` don't.",
);

/** Whoever made a folder may have led its links anywhere. */
export function followsLinks([program = "", ...args]: readonly string[]): boolean {
  const isFollowed = /^(?:.*grep -(?:\w*[RS]|-de)|rg -(?:\w*L|-fol)|ag -(?:\w*f|-fol)|diff -(?:\w*r|-rec))/;
  return !args.includes("--no-dereference") && args.some((arg) => isFollowed.test(`${program} ${arg}`));
}

/** The files, with those that it names as the shell reads them, and why not all of them can be told. */
export function shownFiles(
  command: Command,
  cwd: string,
  /** The folder of the project, whose own files a search may show. */
  root = cwd,
): { files: string[]; untold?: PathSensitivity } {
  const { key } = command;
  const isShown = harmlessEffect(command).discloses.includes("contents");
  if (!isShown && key !== "cp" && key !== "ln") return { files: [] };
  const plain = plainWords(command);
  const words = expandedWords(command.words.filter((_, at) => !plain.has(at)));
  const values = words.map(({ value }) => value);
  // Also behind an option or a redirection.
  const named = values.map((word) => word.replace(/^(?:-\w*?f|-[^=]*=|\d*[<>]+)/, ""));
  const patterns = named.filter((_, at) => /[*?[{]/.test(words[at]?.bare ?? ""));
  const found = patterns.slice(0, maxPatterns).map((pattern) => filesLike(shellPlace(pattern, cwd)));
  const files = [...named.map((word) => shellPlace(word, cwd)), ...found.flatMap((some) => some ?? [])];
  /** Behind an option may stand its value, which is no place to search. */
  const isOperand = ({ value }: ShellWord, at: number) =>
    at > command.program &&
    !plain.has(at) &&
    !/^-./.test(value) &&
    !/^-(?!-?$)/.test(command.words[at - 1]?.value ?? "");
  const below = filesBelow(key, {
    words: named.slice(1),
    options: values,
    operands: command.words.filter(isOperand).map(({ value }) => value),
    cwd,
    root,
  });
  files.push(...(below ?? []));
  const run = command.words.slice(command.program).map(({ value }) => value);
  if (followsLinks(run)) return { files, untold: linkedPath };
  const mayBeOption = patterns.some((pattern) => /^[-*?[]/.test(pattern)) && holdsOption(cwd);
  const isSplit = /[\s*?[]/.test(cwd) && words.some(({ bare }) => /\$\{?PWD/.test(bare));
  if (mayBeOption || isSplit) return { files, untold: oddName };
  if (patterns.length > maxPatterns || found.includes(null) || !below) return { files, untold: tooManyPaths };
  return files.some(leadsThroughProc) ? { files, untold: unseenPath } : { files };
}

/** Options by which a command goes through all below a folder, hidden files too. */
const searchOption = /^-\w*[drRuNg.]|^--(?:d[ei]|rec|hid|unr|new|uni|no-i|unt|i?gl)/;

interface Search {
  words: readonly string[];
  options: readonly string[];
  operands: readonly string[];
  cwd: string;
  root: string;
}

/** What a search or a comparison may show of the folders that it goes through; null when there is too much in them. */
function filesBelow(key: string, { words, options, operands, cwd, root }: Search): string[] | null {
  const compares = /^(?:git )?diff$/.test(key);
  const hiddenToo = compares || options.some((word) => searchOption.test(word));
  if (!compares && !/^(?:rg|ag)$/.test(key) && !(/grep$/.test(key) && hiddenToo)) return [];
  const named = placesNamed(words, cwd);
  // Of a single place, git shows what it keeps itself.
  if (compares && named.length < 2) return [];
  const folders = compares || placesNamed(operands, cwd).length > 0 ? named : [...named, cwd];
  const project = real(root);
  const isOwn = (place: string) => key !== "diff" && pathInsideRoot(project, real(place));
  const inLinks = key === "diff" && !options.includes("--no-dereference");
  // Below a folder of projects, those of the others are near. All of a tree would take too long to look through.
  const patterns = hiddenToo ? ["{*}", "*/.env{*}"] : ["*"];
  const found = folders
    .filter((folder) => !isOwn(folder))
    .flatMap((folder) => patterns.map((pattern) => filesLike(`${folder}/${pattern}`)));
  if (found.includes(null)) return null;
  return [
    ...found
      .flatMap((files) => files ?? [])
      .filter((file) => existsSync(file) && !isOwn(file))
      .flatMap((file) => {
        const entry = lstatSync(file);
        if (entry.isSymbolicLink()) return inLinks ? [file] : [];
        // A folder of code may have the name that a file of secrets has.
        return entry.isDirectory() ? [`${file}/_`] : [file];
      }),
    ...credentialsBelow(folders, hiddenToo),
  ];
}

/** What is there of all that the words of a command name. Numbers and patterns stand among them too. */
function placesNamed(words: readonly string[], cwd: string): string[] {
  const places = words
    .map((word) => shellPlace(word, cwd))
    .flatMap((place) => [place, ...(filesLike(place) ?? [])]);
  return [...new Set(places)].filter((place) => !isNetworkPath(place) && existsSync(place));
}

/** The user's own credentials in some folders. */
function credentialsBelow(folders: readonly string[], hiddenToo: boolean): string[] {
  const home = real(homedir());
  const roots = folders.map(real);
  return ["/proc/self/environ", ...credentialPlaces.map((place) => path.join(home, place))].filter((file) => {
    // Also as the disk writes it, which may not tell capitals apart.
    const found = realPathOf(file);
    return (
      found !== null &&
      roots.some(
        (root) =>
          pathInsideRoot(root, found) && (hiddenToo || !/(?:^|[\\/])\./.test(path.relative(root, found))),
      )
    );
  });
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
