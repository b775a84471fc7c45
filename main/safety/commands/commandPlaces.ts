/** The folders that the commands of a line run in. */
import path from "node:path";
import { fromHome, realPathOfNearest } from "../../core/files/paths.ts";
import { harmlessEffect } from "./commandClassification.ts";
import { type Command, readCommands } from "./commandKeys.ts";
import { isWrapperWord, readShellWords, type ShellWord } from "./commandText.ts";

/** Stands for a place that can't be told. No rule and no grant holds there. */
export const unknownPlace = "?";

export interface PlacedCommand extends Command {
  /** Where it may run: several when a `cd` before it may have failed or been skipped. */
  folders: readonly string[];
  /** An earlier part of the line may have made links, so nobody can tell yet where a path will lead. */
  behindLinks: boolean;
  /** It only looks, and other parts of the line may first make files that a pattern of its own then stands for. */
  besideNewFiles: boolean;
  /** It reads what the command before it prints. */
  isFed: boolean;
}

const maxFolders = 16;

export function placedSubcommands(line: string, cwd: string): PlacedCommand[] {
  const parts = readCommands(line);
  const changes = parts.map(folderChange);
  const count = changes.filter((change) => change !== null).length;
  // What a loop repeats also runs where its later parts lead.
  const isLost = count > maxFolders || (count > 0 && parts.some(({ text }) => /^do\b/.test(text)));
  let folders = [isLost ? unknownPlace : cwd];
  /** Where the line may go on when the commands that are joined by && end early. */
  const seen = new Set(folders);
  let behindLinks = false;
  const makers = parts.map((command) => harmlessEffect(command).effect === "write");
  const firstMaker = makers.indexOf(true);
  const isAtOnce = parts.some(
    ({ separator }, at) => separator === "&" || (separator === "|" && makers[at + 1]),
  );
  return parts.map((command, at) => {
    const { separator } = command;
    const isFed = parts[at - 1]?.separator === "|";
    const besideNewFiles = !makers[at] && firstMaker >= 0 && (isAtOnce || firstMaker < at);
    const placed = Object.assign(command, { folders, behindLinks, besideNewFiles, isFed });
    behindLinks ||= makesLinks(command);
    const change = changes[at] ?? null;
    if (change !== null && !isLost) {
      const next = folders.map((folder) => folderAt(change, folder));
      const isSure = separator === "&&" && !parts[at - 1]?.separator.startsWith("|");
      for (const folder of next) seen.add(folder);
      folders = isSure ? next : [...seen];
    }
    if (separator !== "&&" && separator !== "|") folders = [...seen];
    if (folders.length > maxFolders) folders = [unknownPlace];
    return placed;
  });
}

/** Copies of folders and whatever comes out of a repository may hold links. */
function makesLinks({ key, pieces }: Command): boolean {
  return (
    /^(?:ln|git (?:checkout|switch|merge|pull|worktree add))$/.test(key) ||
    (key === "cp" && pieces.some((word) => /^-(?:\w*[rRadP]|-)/.test(word)))
  );
}

const shellWords = new Set(["builtin", "if", "then", "else", "elif", "while", "until", "do"]);

/** Where a sub-command takes those behind it; null when it doesn't. */
function folderChange(command: Command): string | null {
  const words = placeWords(command).map(({ value }) => value);
  const program = words.findIndex((word) => !isWrapperWord(word) && !shellWords.has(word));
  const name = words[program] ?? "";
  if (name === "pushd" || name === "popd") return unknownPlace;
  if (name !== "cd" && name !== "chdir") return null;
  const [place = "~", ...more] = words.slice(program + 1).filter((word) => !/^-(?:-|[LP]+)$/.test(word));
  // "-" is the folder before, which may also be from before this line.
  return more.length > 0 || place.startsWith("-") ? unknownPlace : place;
}

function folderAt(place: string, from: string): string {
  const way = placeFrom(from, place);
  if (!path.isAbsolute(way)) return unknownPlace;
  const folder = path.resolve(way);
  // Behind a link, ".." leads back for some shells and on for others.
  return realPathOfNearest(folder) === realPathOfNearest(way) ? folder : unknownPlace;
}

/** Its value stands right behind it or is the next word. */
const folderOption = /^(?:-\w*?C=?|--(?:git-dir|work-tree|prefix|cwd|dir(?:e\w*)?)(?:=|$))(.*)$/s;

/** Whether the next word is a folder for the command to run in. */
export function asksForFolder(word: string): boolean {
  return folderOption.exec(word)?.[1] === "";
}

/** The folder that a command's own options lead to, each from the one before. */
export function startFolder(command: Command, cwd: string): string {
  const words = placeWords(command);
  return words.reduce((folder, { value }, at) => {
    const found = folderOption.exec(value);
    if (!found) return folder;
    const place = found[1] || (words[at + 1]?.value ?? "");
    return /^~[^/]|[$*?[{]/.test(place) ? unknownPlace : placeFrom(folder, place);
  }, cwd);
}

/** Windows' own shell escapes nothing by a backslash, which only separates folders there. */
export function placeWords({ text, words }: Command): readonly ShellWord[] {
  return process.platform === "win32" ? readShellWords(text.replaceAll("\\", "/")) : words;
}

/** No system knows longer ones. */
const maxPathCharacters = 4096;

/** A place as the system finds it. It isn't shortened, since links are followed before the ".." behind them. */
export function placeFrom(folder: string, place: string): string {
  const target = fromHome(place);
  if (path.isAbsolute(target)) return target;
  const isTold =
    place !== unknownPlace && path.isAbsolute(folder) && folder.length + target.length < maxPathCharacters;
  return isTold ? folder + path.sep + target : unknownPlace;
}
