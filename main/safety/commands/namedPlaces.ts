/** The places that a command names by its options and operands. */
import { readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { isNetworkPath } from "../../core/files/paths.ts";
import { isOutsideRoot } from "../paths/sensitivePaths.ts";
import type { CommandReading } from "./commandKeys.ts";
import { asksForFolder, placeFrom, placeWords, startFolder, unknownPlace } from "./commandPlaces.ts";
import type { ShellWord } from "./commandText.ts";
import { plainWords } from "./plainWords.ts";

export interface GrantedPlaces {
  /** Where the command runs. */
  cwd: string;
  folders: readonly string[];
  /** Whether it runs what it finds, so that the folder for temporary files, which is everybody's, doesn't count. */
  runsFiles: boolean;
}

/** Whether one of them lies outside the folders of a grant, or may: a variable can stand for any place. */
export function namesPlaceOutside(
  subcommand: string,
  reading: CommandReading,
  { cwd, folders, runsFiles }: GrantedPlaces,
): boolean {
  const [root, ...others] = folders;
  const isOutside = (place: string, more: readonly string[] = []) =>
    !path.isAbsolute(place) || isOutsideRoot(place, { root, named: [...others, ...more] });
  const start = startFolder(subcommand, cwd);
  if (isOutside(start)) return true;

  const plain = plainWords(subcommand);
  const takesPlaces = operandsArePlaces(reading);
  return placeWords(subcommand).some((word, at, words) => {
    const before = words[at - 1]?.value ?? "";
    const isPlace = takesPlaces || /^[-{]/.test(word.value) || /^-(?!-$)/.test(before);
    if (plain.has(at) || !isPlace) return false;
    const places = placesIn(word);
    if (word.variables.length > 0 || places.length > mostPlaces) return true;
    const free = runsFiles && before !== "-o" ? ["/dev/null"] : ["/dev/null", tmpdir()];
    const mayBeLink = !runsFiles && /[*?[]/.test(word.bare);
    return [...new Set([cwd, asksForFolder(before) ? cwd : start])]
      .flatMap((base) => places.map((place) => placeFrom(base, place)))
      .flatMap((place) => (mayBeLink ? linksBeside(place) : [place]))
      .some((place) => isOutside(place, free));
  });
}

/** Most operands of git are names of its own; only the values of its options may be files from anywhere. */
export function operandsArePlaces({ words, program, key }: CommandReading): boolean {
  return words[program] !== "git" || key === "git worktree add";
}

/** A word that may name more isn't looked through. */
const mostPlaces = 64;

function placesIn({ value, bare }: ShellWord): string[] {
  // The home of somebody else, and quotes among braces.
  if (/^~[^/]/.test(bare) || (bare.includes("{") && bare !== value)) return [unknownPlace];
  const words = bare.includes("{") ? withoutBraces([value]) : [value];
  return [...new Set([value, ...words, ...words.flatMap(optionValues)])];
}

/** What a shell makes of words with braces, as far as they are looked through. */
export function withoutBraces(words: string[]): string[] {
  const next = words.flatMap((word) => {
    const [group, alternatives] = /\{([^{}]*,[^{}]*)\}/.exec(word) ?? [];
    return group && alternatives
      ? alternatives.split(",").map((text) => word.replace(group, () => text))
      : [word];
  });
  return next.length === words.length || next.length > mostPlaces ? next : withoutBraces(next);
}

/** A value may stand right behind its option, and that behind others: `--prefix=/q`, `-C/q`, `-kC/q`. */
function optionValues(word: string): string[] {
  if (!word.startsWith("-")) return [];
  const [letters = ""] = /^-\w*/.exec(word) ?? [];
  const attached = Array.from(letters.slice(1, mostPlaces + 2), (_, at) => word.slice(at + 2));
  return word.includes("=") ? [...attached, word.slice(word.indexOf("=") + 1)] : attached;
}

/** What a pattern may stand for and lie elsewhere. Only in its last part it is looked up. */
function linksBeside(pattern: string): string[] {
  const folder = pattern.slice(0, pattern.search(/[^/]*[*?[]/));
  if (pattern.slice(folder.length).includes("/") || isNetworkPath(folder)) return [unknownPlace];
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return [folder, ...entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => folder + name)];
  } catch {
    return [folder];
  }
}
