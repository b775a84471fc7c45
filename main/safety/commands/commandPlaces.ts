/** The places that commands run in, and those that they name by their options and operands. */
import { homedir, tmpdir } from "node:os";
import path from "node:path";
import { fromHome } from "../../core/files/paths.ts";
import { isOutsideRoot } from "../sensitivePaths.ts";
import type { CommandReading } from "./commandKeys.ts";
import { isWrapperWord, readShellWords, splitShellWords } from "./commandText.ts";

const mostFolders = 16;

/**
 * The folders that each sub-command may run in: first the one to which every `cd` before it leads, then those where it
 * would stand if some of them failed. Empty for one that can't be told.
 */
export function foldersAlong(subcommands: readonly string[], cwd: string): string[][] {
  let folders = [cwd];
  return subcommands.map((subcommand) => {
    const here = folders;
    const change = folderChange(subcommand);
    if (change !== null) {
      const next = here.map((folder) => folderAt(change, folder));
      folders = [...new Set([...next, ...here])];
      if (folders.length > mostFolders) folders = ["", ...folders.slice(0, mostFolders)];
    }
    return here;
  });
}

const shellWords = new Set(["builtin", "if", "then", "else", "elif", "while", "until", "do"]);

/** Where a sub-command takes those behind it; null when it doesn't. */
function folderChange(subcommand: string): string | null {
  const words = splitShellWords(subcommand);
  const program = words.findIndex((word) => !isWrapperWord(word) && !shellWords.has(word));
  if (!["cd", "chdir", "pushd"].includes(words[program] ?? "")) return null;
  return words.slice(program + 1).findLast((word) => !/^-./.test(word)) ?? "~";
}

function folderAt(place: string, from: string): string {
  // The one before, which may also be from before this line.
  if (place === "-") return "";
  const target = fromHome(place);
  if (path.isAbsolute(target)) return path.resolve(target);
  return from && path.resolve(from, target);
}

const folderOption = /^(?:-C|--(?:git-dir|work-tree))$/;

/** Whether one of them lies outside some folders, or may: a variable can stand for any place. */
export function namesPlaceOutside(
  subcommand: string,
  { words: pieces, program, key }: Pick<CommandReading, "words" | "program" | "key">,
  { cwd, folders }: { cwd: string; folders: readonly string[] },
): boolean {
  const words = readShellWords(subcommand) ?? [];
  // Most operands of git are names and messages.
  const takesPlaces = pieces[program] !== "git" || key === "git worktree add";
  const [root, ...named] = [...folders, tmpdir(), "/dev/null"];
  return words.some(({ value, variables }, at) => {
    if (
      !takesPlaces &&
      !folderOption.test(words[at - 1]?.value ?? "") &&
      !/^--(?:git-dir|work-tree)=/.test(value)
    ) {
      return false;
    }
    if (variables.length > 0) return true;
    // An option's value may stand right behind it.
    const place = value.replace(/^(?:--?[\w-]*=|-[A-Za-z](?=[/~.]))/, "");
    return isOutsideRoot(place, { root, named, cwd, home: homedir() });
  });
}
