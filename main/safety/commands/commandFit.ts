/** Whether a command does just what its key says, as far as its arguments tell. */
import { readdirSync } from "node:fs";
import type { Command } from "./commandKeys.ts";
import { type PlacedCommand, unknownPlace } from "./commandPlaces.ts";
import type { ShellWord } from "./commandText.ts";
import { beyondBuild, commandRows, freeCommands, globalOptionRows } from "./knownCommands.ts";

export function isKnownForm(command: PlacedCommand): boolean {
  const { words, program, operation, read, key } = command;
  const name = words[program]?.value ?? "";
  const before = operation < command.pieces.length ? words.slice(program + 1, operation) : [];
  if (before.length > 0 && !globalOptionRows.get(name)?.(before)) return false;
  const args = expandedWords(withoutRedirections(words.slice(read)));
  const free = freeCommands.get(key) ?? freeCommands.get(name);
  if (free) return free(args);
  // Git's manual is shown by a program of the repository's choice.
  if (args.some((word) => word.value === "--help" || mayHideOption(word, command))) return false;
  // These forms are known word by word.
  if (/ \((?:metadata|worktree)\)$| --(?:help|version)$/.test(key)) return true;
  const row =
    commandRows.get(key) ?? commandRows.get(`${name} ${words[operation]?.value}`) ?? commandRows.get(name);
  return row?.(args) === true;
}

/** Whether a build keeps to its folder, as far as its options tell. */
export function isOrdinaryBuild({ words, program }: Command): boolean {
  const beyond = beyondBuild.get(words[program]?.value ?? "");
  const args = withoutRedirections(words.slice(program + 1));
  // Behind "--", all is the script's own.
  const end = args.findIndex(({ value }) => value === "--");
  return !beyond || args.slice(0, end < 0 ? undefined : end).every(({ value }) => !beyond.test(value));
}

/** Whether the shell may put an option where none can be read: by a variable or the name of a file. */
function mayHideOption(
  { value, bare, variables }: ShellWord,
  { folders, besideNewFiles }: PlacedCommand,
): boolean {
  if (value.startsWith("-") && /^[^=]*[*?[]/.test(bare)) return true;
  if (/^[*?[]/.test(bare)) return besideNewFiles || folders.some(holdsOption);
  // Outside quotes a variable may become several words, inside them it is but a part of this one.
  const isSplit = bare.includes("$");
  const isSure = variables.every((name) => /^(?:HOME|[?#$])$/.test(name) || (name === "PWD" && !isSplit));
  return !isSure && (isSplit || /^(?:\$|-[^=]*\$)/.test(value));
}

/** Whether a file is named like an option. */
export function holdsOption(folder: string): boolean {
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

/** Words with more aren't looked through: each group multiplies what the others make. */
const maxAlternatives = 13;
const maxGroups = 3;
/** Braces are taken out before a variable is read, as in `$TO{,}KEN`. */
const bracedVariable = /\$\w*\{|\{.*\$/s;

/** What some shells make of words with braces. */
export function expandedWords(words: readonly ShellWord[]): ShellWord[] {
  return words.flatMap((word) => {
    const { value, bare } = word;
    const [group, alternatives = ""] = /\{([^{}]*,[^{}]*)\}/.exec(value) ?? [];
    const isMany = value.split(",").length > maxAlternatives || value.split("{").length > maxGroups + 1;
    if (!group || isMany || bare !== value || bracedVariable.test(bare)) return [word];
    const next = alternatives.split(",").map((text) => value.replace(group, () => text));
    return expandedWords(next.map((text) => ({ ...word, value: text, bare: text })));
  });
}

/** Whether braces are left that can't be taken out: among quotes and variables, as ranges, or too many. */
export function hasOddBraces(word: ShellWord): boolean {
  // A range behind other letters makes neither an option nor another folder.
  return expandedWords([word]).some(({ bare }) =>
    /\{[^{}]*(?:,|\.\.)[^{}]*\}/.test(bare.replace(/(?<=^[^{]+)\{[^{},]*\.\.[^{},]*\}/g, "_")),
  );
}
