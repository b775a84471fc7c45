/** Whether a command does just what its key says, as far as its arguments tell. */
import { readdirSync } from "node:fs";
import type { Command } from "./commandKeys.ts";
import { type PlacedCommand, unknownPlace } from "./commandPlaces.ts";
import type { ShellWord } from "./commandText.ts";
import { beyondBuild, type CommandRow, commandRows, globalOptionRows } from "./knownCommands.ts";

export function isKnownForm(command: PlacedCommand): boolean {
  const { words, program, operation, read, key, folders } = command;
  const name = words[program]?.value ?? "";
  const before = operation < command.pieces.length ? words.slice(program + 1, operation) : [];
  const globals = globalOptionRows.get(name);
  if (before.length > 0 && !(globals && fits(globals, withoutColours(name, before)))) return false;
  const args = expandedWords(withoutRedirections(words.slice(read)));
  const row =
    commandRows.get(key) ?? commandRows.get(`${name} ${words[operation]?.value}`) ?? commandRows.get(name);
  // Git's manual is shown by a program of the repository's choice.
  const isFree = name !== "git" && row?.all?.([]);
  if (!isFree && args.some((word) => word.value === "--help" || mayHideOption(word, folders))) return false;
  // These forms are known word by word.
  return (
    / \((?:metadata|worktree)\)$| --(?:help|version)$/.test(key) || (row !== undefined && fits(row, args))
  );
}

/** Whether a build keeps to its folder, as far as its options tell. */
export function isOrdinaryBuild({ words, program }: Command): boolean {
  const beyond = beyondBuild.get(words[program]?.value ?? "");
  const args = withoutRedirections(words.slice(program + 1));
  // Behind "--", all is the script's own.
  const end = args.findIndex(({ value }) => value === "--");
  return !beyond || args.slice(0, end < 0 ? undefined : end).every(({ value }) => !beyond.test(value));
}

/** Settings for one call of git that only change how its answer looks. */
function withoutColours(name: string, words: readonly ShellWord[]): readonly ShellWord[] {
  const harmless =
    /^(?:core\.pager=(?:cat)?|(?:color\.[\w.]+|core\.(?:quotepath|abbrev)|log\.(?:date|decorate)|diff\.renames)=\w*)$/i;
  const isSetting = (at: number) =>
    name === "git" && words[at]?.value === "-c" && harmless.test(words[at + 1]?.value ?? "");
  return words.filter((_, at) => !isSetting(at) && !isSetting(at - 1));
}

function fits(row: CommandRow, args: readonly ShellWord[]): boolean {
  if (row.all) return row.all(args);
  const operands: ShellWord[] = [];
  const given = new Map<string, string>();
  for (let at = 0; at < args.length; at++) {
    const word = args[at] as ShellWord;
    const { value } = word;
    if (value === "--") {
      operands.push(...args.slice(at + 1));
      break;
    }
    if (!value.startsWith("-") || value === "-") {
      operands.push(...(row.isOrdered ? args.slice(at) : [word]));
      if (row.isOrdered) break;
      continue;
    }
    const found = readOption(row, value);
    if (!found) return false;
    const next = found.takesNext ? (args[++at]?.value ?? "") : "";
    // What looks like an option is one for some, whatever stands before it.
    if (/^-\D/.test(next)) return false;
    for (const name of found.names) given.set(name, found.value ?? next);
  }
  return !row.operands || row.operands(operands, given);
}

/** The options in a word, with the value of the last one when it stands there, too; null when any isn't known. */
function readOption({ options }: CommandRow, word: string) {
  const name = word.split("=", 1)[0] as string;
  const whole = options.get(name);
  if (whole !== undefined && name === word) return { names: [name], takesNext: /[:_]/.test(whole) };
  if (whole !== undefined && name.length > 2) {
    return { names: [name], value: word.slice(name.length + 1), takesNext: false };
  }
  if (word.startsWith("--")) return null;
  if (/^-\d+$/.test(word)) return { names: [], takesNext: false };
  const names: string[] = [];
  for (let at = 1; at < word.length; at++) {
    const letter = `-${word[at]}`;
    const kind = options.get(letter);
    if (kind === undefined) return null;
    names.push(letter);
    const value = word.slice(at + 1);
    if (value === "") return { names, takesNext: /[:_]/.test(kind) };
    if (kind === "_") return /^\d+$/.test(value) ? { names, value, takesNext: false } : null;
    if (kind) return { names, value: value.replace(/^=/, ""), takesNext: false };
  }
  return { names, takesNext: false };
}

/** Whether the shell may put an option where none can be read: by a variable or the name of a file. */
function mayHideOption({ value, bare, variables }: ShellWord, folders: readonly string[]): boolean {
  if (value.startsWith("-") && /^[^=]*[*?[]/.test(bare)) return true;
  if (/^[*?[]/.test(bare)) return folders.some(holdsOption);
  // Outside quotes a variable may become several words, inside them it is but a part of this one.
  const isSplit = bare.includes("$");
  const isSure = variables.every((name) => /^(?:HOME|[?#$])$/.test(name) || (name === "PWD" && !isSplit));
  return !isSure && (isSplit || /^(?:\$|-[^=]*\$)/.test(value));
}

/** Whether a file is named like an option. */
function holdsOption(folder: string): boolean {
  if (folder === unknownPlace) return true;
  try {
    return readdirSync(folder || "/").some((name) => name.startsWith("-"));
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "ENOENT";
  }
}

function withoutRedirections(words: readonly ShellWord[]): ShellWord[] {
  return words.filter(
    ({ bare }, at) => !/^\d*[<>]/.test(bare) && !/^\d*[<>]+[&|]?$/.test(words[at - 1]?.bare ?? ""),
  );
}

/** Words with more alternatives aren't looked through. */
const maxAlternatives = 12;
const alternativesIn = (text: string) => text.match(/,/g)?.length ?? 0;

/** What some shells make of words with braces. */
export function expandedWords(words: readonly ShellWord[]): ShellWord[] {
  return words.flatMap((word) => {
    const [group, alternatives] =
      /\{([^{}]*,[^{}]*)\}/.exec(word.bare === word.value ? word.value : "") ?? [];
    if (!group || !alternatives || alternativesIn(word.value) > maxAlternatives) return [word];
    const next = alternatives.split(",").map((text) => {
      const value = word.value.replace(group, () => text);
      return { ...word, value, bare: value };
    });
    return expandedWords(next);
  });
}

/** Whether there are braces that can't be taken out: among quotes and variables, as ranges, or too many. */
export function hasOddBraces({ bare, value }: ShellWord): boolean {
  if (!/\{.*(?:,|\.\.).*\}/s.test(bare)) return false;
  const isRange = /^[^{]*\{[^{},]*\.\.[^{},]*\}/.test(bare);
  // They are taken out before a variable is read, as in `$TO{,}KEN`.
  const splitsVariable = /\$\w*\{|\{.*\$/s.test(bare);
  return isRange
    ? bare.startsWith("{")
    : bare !== value || splitsVariable || alternativesIn(bare) > maxAlternatives;
}
