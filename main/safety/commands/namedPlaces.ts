/** The places that a command names by its options and operands. */
import { tmpdir } from "node:os";
import path from "node:path";
import { leadsThroughProc, realPathOfNearest } from "../../core/files/paths.ts";
import { isOutsideRoot } from "../paths/sensitivePaths.ts";
import { expandedWords, hasOddBraces } from "./commandFit.ts";
import type { Command } from "./commandKeys.ts";
import { asksForFolder, placeFrom, placeWords, startFolder, unknownPlace } from "./commandPlaces.ts";
import type { ShellWord } from "./commandText.ts";
import { plainWords } from "./plainWords.ts";
import { filesLike } from "./shownFiles.ts";

export interface GrantedPlaces {
  /** Where the command runs. */
  cwd: string;
  folders: readonly string[];
  /** Whether it runs what it finds, so that the folder for temporary files, which is everybody's, doesn't count. */
  runsFiles: boolean;
}

/** Whether one of them lies outside the folders of a grant, or may: a variable can stand for any place. */
export function namesPlaceOutside(command: Command, { cwd, folders, runsFiles }: GrantedPlaces): boolean {
  const [root, ...others] = folders;
  const isOutside = (place: string, more: readonly string[] = []) =>
    !path.isAbsolute(place) ||
    // What a repository keeps for itself decides what git runs, and a link may lead there.
    (!runsFiles && /[\\/]\.git(?:[\\/]|$)/im.test(`${place}\n${realPathOfNearest(place)}`)) ||
    leadsThroughProc(place) ||
    isOutsideRoot(place, { root, named: [...others, ...more] });
  const start = startFolder(command, cwd);
  if (isOutside(start)) return true;

  const plain = plainWords(command);
  const takesPlaces = operandsArePlaces(command);
  return placeWords(command).some((word, at, words) => {
    const before = words[at - 1]?.value ?? "";
    const isPlace = takesPlaces || /^[-{]/.test(word.value) || /^-(?!-$)/.test(before);
    if (plain.has(at) || !isPlace) return false;
    const places = placesIn(word);
    if (word.variables.length > 0 || places.length > maxPlaces) return true;
    const free = runsFiles && before !== "-o" ? ["/dev/null"] : ["/dev/null", tmpdir()];
    const mayBeLink = !runsFiles && /[*?[]/.test(word.bare);
    return [...new Set([cwd, asksForFolder(before) ? cwd : start])]
      .flatMap((base) => places.map((place) => placeFrom(base, place)))
      .flatMap((place) => (mayBeLink ? (filesLike(place) ?? [unknownPlace]) : [place]))
      .some((place) => isOutside(place, free));
  });
}

/** Most operands of git and bazel are names of their own; only the values of their options may be files from anywhere. */
export function operandsArePlaces({ pieces, program, key }: Command): boolean {
  return !/^(?:git|bazel)$/.test(pieces[program] ?? "") || key === "git worktree add";
}

/** A word that may name more isn't looked through. */
const maxPlaces = 64;

function placesIn(word: ShellWord): string[] {
  // The home of somebody else, and quotes among braces.
  if (/^~[^/]/.test(word.bare) || hasOddBraces(word)) return [unknownPlace];
  const words = expandedWords([word]).map(({ value }) => value);
  return [...new Set([word.value, ...words, ...words.flatMap(optionValues)])];
}

/** A value may stand right behind its option, and that behind others: `--prefix=/q`, `-C/q`, `-kC/q`. */
function optionValues(word: string): string[] {
  if (!word.startsWith("-")) return [];
  const [letters = ""] = /^-\w*/.exec(word) ?? [];
  const attached = Array.from(letters.slice(1, maxPlaces + 2), (_, at) => word.slice(at + 2));
  return word.includes("=") ? [...attached, word.slice(word.indexOf("=") + 1)] : attached;
}
