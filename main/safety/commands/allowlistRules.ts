/** The user's standing rules: command keys, exact lines in a folder, effects in a folder tree, and tools. */
import path from "node:path";
import { textOf, trimmed } from "../../../common/records.ts";
import {
  type CommandEffect,
  commandEffectLadder,
  contentPrinter,
  dangerOf,
  type EffectRecord,
  isSafeKey,
} from "./commandClassification.ts";
import type { Doubt } from "./commandDoubts.ts";
import { type Command, readCommands } from "./commandKeys.ts";
import type { PlacedCommand } from "./commandPlaces.ts";
import { isAssignment, unbalancedQuotes } from "./commandText.ts";
import { isKeyProgram, takesSubOperation } from "./commandVocabulary.ts";

export interface EffectGrant {
  effect: "build" | "write";
  folder: string;
}

/** An absolute folder without separators at its end, or empty. Relative folders never make rules. */
export function ruleFolder(value: unknown): string {
  const folder = textOf(value).trim();
  if (!/^(?:\/|[A-Za-z]:[\\/]|\\\\)/.test(folder)) return "";
  // "C:" alone wouldn't be the root of the drive.
  return folder.replace(/(?<!^[A-Za-z]:)[\\/]+$/, "") || folder.slice(0, 1);
}

/** A token as a canonical rule writes it; null when it can't be written. */
export function quoteRuleToken(token: string): string | null {
  if (/^[A-Za-z0-9@._:=+,%/^-]+$/.test(token)) return token;
  return /['"\0-\x1f\x7f]/.test(token) ? null : `'${token}'`;
}

/** The rule for exactly this line in exactly this folder, or empty when there can be none. */
export function folderRule(line: string, folder: unknown): string {
  const commands = readCommands(line);
  const [command] = commands;
  // Nothing may stand behind it, not even a mark.
  const isWhole = command?.text === line.trim() && !unbalancedQuotes(line);
  return command && isWhole && dangerOf(line.trim(), commands) === null
    ? harmlessFolderRule(command, folder)
    : "";
}

/** The same for a part of a line that is known not to be destructive. */
export function harmlessFolderRule({ words, key }: Command, folder: unknown): string {
  const place = ruleFolder(folder);
  // In quotes, `A=./x` is a program and no variable.
  const program = words.find(({ bare }) => !isAssignment(bare));
  if (!place || contentPrinter(key) || isAssignment(program?.value ?? "")) return "";
  const written = words.map(({ value, safe }) => (safe ? quoteRuleToken(value) : null));
  return written.length === 0 || written.includes(null) ? "" : `${written.join(" ")} (in ${place})`;
}

const folderRuleForm = /^(.*\S)\s+\(in (\S.*)\)$/s;

/** Only a rule written exactly as this program writes it counts. */
export function parseFolderRule(rule: string): { command: string; folder: string } | null {
  const [, command = "", folder = ""] = folderRuleForm.exec(rule.trim()) ?? [];
  return command && folderRule(command, folder) === rule.trim() ? { command, folder } : null;
}

export function isFolderRule(rule: string): boolean {
  return parseFolderRule(rule) !== null;
}

export function effectFolderRule(effect: CommandEffect, folder: unknown): string {
  const place = ruleFolder(folder);
  return place && (effect === "build" || effect === "write") ? `${effect} commands (in ${place})` : "";
}

export function parseEffectFolderRule(rule: string): EffectGrant | null {
  const [, name, folder = ""] = /^(build|write) commands \(in (.+)\)$/s.exec(rule.trim()) ?? [];
  const effect = name as EffectGrant["effect"];
  return name && effectFolderRule(effect, folder) === rule.trim() ? { effect, folder } : null;
}

/** Whether a folder is another or lies below it, with "." and ".." taken out of both. */
export function folderWithin(folder: string, grantFolder: string): boolean {
  const { relative, isAbsolute, sep } = /^(?:[A-Za-z]:|\\\\)/.test(grantFolder) ? path.win32 : path.posix;
  const way = relative(grantFolder, folder);
  return !isAbsolute(way) && way.split(sep)[0] !== "..";
}

/** The most that the user allowed in a folder. */
export function grantedEffect(rules: readonly string[], folder: unknown): CommandEffect {
  const grants = grantsIn(effectGrants(rules), folder);
  return commandEffectLadder.findLast((effect) => grants.some((grant) => grant.effect === effect)) ?? "read";
}

export function effectGrants(rules: readonly string[]): EffectGrant[] {
  return rules.map(parseEffectFolderRule).filter((grant) => grant !== null);
}

/** The grants that hold in a folder. */
export function grantsIn(grants: readonly EffectGrant[], folder: unknown): EffectGrant[] {
  const place = ruleFolder(folder);
  return place ? grants.filter((grant) => folderWithin(place, grant.folder)) : [];
}

export function validRuleKey(value: unknown): boolean {
  const rule = textOf(value).trim();
  if (isFolderRule(rule)) return true;
  if (folderRuleForm.test(rule)) return false;
  const [program, operation, further] = rule.split(/\s+/);
  if (!program) return false;
  if (["git log (metadata)", "git diff (metadata)", "git diff (worktree)"].includes(rule)) return true;
  if (!isKeyProgram(program)) return contentPrinter(program) === "";
  if (!operation || contentPrinter(`${program} ${operation}`)) return false;
  return !takesSubOperation(program, operation) || further !== undefined;
}

/** The valid rules of a list, or of a text with one on each line, each once. */
export function cleanAllowlistRules(value: unknown): string[] {
  const items: unknown[] = Array.isArray(value) ? value : textOf(value).split(/\r?\n/);
  const rules = items.map(trimmed);
  return [...new Set(rules)].filter((rule) => rule && !rule.startsWith("#") && validRuleKey(rule));
}

/** What "Always allow" would add for the parts of a harmless line; empty when it can't be offered. */
export function rulesFor(
  judged: readonly { command: PlacedCommand; doubt: Doubt | null; effect: EffectRecord }[],
): string[] {
  if (judged.some(({ command, doubt }) => contentPrinter(command.key) || doubt?.isRulable === false))
    return [];
  // What a build or a change does, the folder decides.
  const isSameAnywhere = judged.every(
    ({ command, doubt, effect }) => command.key && command.covers && !doubt && effect.effect === "read",
  );
  const rules = judged.flatMap(({ command }) =>
    isSameAnywhere
      ? [command.key].filter(validRuleKey)
      : command.folders.map((folder) => harmlessFolderRule(command, folder)),
  );
  return rules.includes("") ? [] : [...new Set(rules)];
}

/** Rules that would still let the harmless parts of a line run on their own. */
export function standingRulesOnLine(
  line: string,
  { allowlist, cwd }: { allowlist: readonly string[]; cwd: string },
): string[] {
  const commands = readCommands(line);
  const others = commands.filter(({ key }) => !contentPrinter(key));
  if (others.length === commands.length) return [];
  const rules = new Set(allowlist.map((rule) => rule.trim()));
  const stands = (rule: string) => isSafeKey(rule) || (rules.has(rule) && validRuleKey(rule));
  const named = others.flatMap((command) => [
    command.covers ? command.key : "",
    folderRule(command.text, cwd),
  ]);
  return [...new Set(named)].filter(stands);
}

/** What the rules need to know of a tool. */
export interface CuratableTool {
  effect?: unknown;
  curatable?: unknown;
  effects?: unknown;
}

const toolsWithoutRules = ["run_command", "run_js", "write_file", "edit_file", "multi_edit"];

/** The rule that lets a tool run unasked, or empty for one that may change something. */
export function toolRuleKey(name: unknown, tool: CuratableTool | null | undefined): string {
  const text = textOf(name).trim();
  const isHarmless =
    tool?.effect !== "danger" &&
    tool?.curatable === true &&
    Array.isArray(tool.effects) &&
    tool.effects.length === 0;
  return text && isHarmless && !toolsWithoutRules.includes(text) ? `tool:${text}` : "";
}

export function toolRuleAllowed(
  name: unknown,
  allowlist: readonly unknown[],
  tool: CuratableTool | null | undefined,
): boolean {
  const key = toolRuleKey(name, tool);
  return key !== "" && allowlist.some((rule) => textOf(rule).trim() === key);
}
