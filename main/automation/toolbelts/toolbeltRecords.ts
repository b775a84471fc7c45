/** The stored toolbelts, and what is refused. */
import { isRecord, textOf, type UnknownRecord } from "../../../common/records.ts";
import type { Toolbelt } from "../../../common/tools/toolbelts.ts";
import { cleanRoutineText } from "../routines/plan/routineText.ts";

export type ToolbeltErrorCode =
  | "invalid-toolbelt-id"
  | "invalid-tool-name"
  | "invalid-toolbelt-name"
  | "toolbelt-not-found"
  | "too-many-toolbelts"
  | "toolbelt-full"
  | "toolbelt-id-exhausted"
  | "default-toolbelt-permanent"
  | "invalid-reorder";

/**
 * Callers tell the cases apart by `code`; the message is only for reading.
 */
export class ToolbeltError extends Error {
  override readonly name = "ToolbeltError";
  readonly code: ToolbeltErrorCode;

  constructor(code: ToolbeltErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export interface ToolbeltsFile {
  readonly askOnInstall: boolean;
  readonly toolbelts: readonly Toolbelt[];
  /** Every tool that was ever there, oldest first. */
  readonly seenTools: readonly string[];
}

export const defaultToolbeltId = "tb_default";
export const maxToolbelts = 100;
export const maxToolsOnBelt = 200;
export const maxSeenTools = 20_000;
/**
 * Limits how many raw entries are looked at, before broken ones and duplicates drop out. The limit
 * of `maxToolbelts` comes after that.
 */
const maxStoredEntries = 400;
const defaultTools = ["run_command", "read_file", "list_dir", "grep", "glob"];

/**
 * With its prefix an id has at most 35 characters, the length to which the store cuts the ids it
 * makes.
 */
export function isToolbeltId(id: unknown): id is string {
  return typeof id === "string" && /^tb_[a-z0-9]{1,32}$/.test(id);
}

/**
 * Allows up to 120 characters. Dots, colons and hyphens may not come first, so `-b` is refused
 * while `a-b` is fine.
 */
export function isToolName(name: unknown): name is string {
  return typeof name === "string" && /^[A-Za-z0-9_][A-Za-z0-9_.:-]{0,119}$/.test(name);
}

/** The valid names of a list, each once. */
export function toolNamesOf(value: unknown): string[] {
  return Array.isArray(value) ? [...new Set(value.filter(isToolName))] : [];
}

/**
 * Both callers take an empty result as a missing name: one drops the entry, the other throws.
 */
export function toolbeltName(value: unknown): string {
  return cleanRoutineText(value, 60);
}

/**
 * Never refuses a stored value: what can't be used is dropped or replaced, and the result always
 * holds the default toolbelt.
 */
export function normalizeToolbelts(value: unknown, now: number): ToolbeltsFile {
  const { toolbelts, askOnInstall, seenTools }: UnknownRecord = isRecord(value) ? value : {};
  const known = new Map<string, Toolbelt>();
  for (const entry of Array.isArray(toolbelts) ? toolbelts.slice(0, maxStoredEntries) : []) {
    const toolbelt = normalizeToolbelt(entry, now);
    if (toolbelt && !known.has(toolbelt.id)) known.set(toolbelt.id, toolbelt);
  }
  // A stored default toolbelt is kept with the user's name and tools. These values serve only if
  // there is none.
  const own = known.get(defaultToolbeltId) ?? {
    id: defaultToolbeltId,
    name: "Everyday",
    tools: defaultTools,
    createdAt: now,
    updatedAt: now,
  };
  // A newly made default goes to the front, while a stored one keeps its place.
  const all = known.has(own.id) ? [...known.values()] : [own, ...known.values()];
  // The default is counted apart, so it survives the cut even when it is stored last. With 150
  // others, the first 99 of them stay.
  const others = all.filter(({ id }) => id !== own.id).slice(0, maxToolbelts - 1);
  // Asking is off only if the stored value reads as "false" in any case of letters. Of too many
  // seen tools the newest are kept, as they are at the end.
  return {
    askOnInstall: textOf(askOnInstall).toLowerCase() !== "false",
    toolbelts: all.filter((toolbelt) => toolbelt === own || others.includes(toolbelt)),
    seenTools: toolNamesOf(seenTools).slice(-maxSeenTools),
  };
}

function normalizeToolbelt(value: unknown, now: number): Toolbelt | null {
  if (!isRecord(value) || !isToolbeltId(value.id)) return null;
  const name = toolbeltName(value.name);
  if (!name) return null;
  const createdAt = time(value.createdAt, now);
  const tools = toolNamesOf(value.tools).slice(0, maxToolsOnBelt);
  // A missing time of change falls back to the time of creation, which itself falls back to now.
  return { id: value.id, name, tools, createdAt, updatedAt: time(value.updatedAt, createdAt) };
}

function time(value: unknown, fallback: number): number {
  return typeof value === "number" && Number.isFinite(value) ? value : fallback;
}
