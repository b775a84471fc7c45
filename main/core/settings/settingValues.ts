/** One rule for each setting that isn't just a text or a yes or no. */
import { clamp, isRecord, trimmed, type UnknownRecord } from "../../../common/records.ts";
import {
  customInstructionsLimit,
  settingLimits,
  settingsStoreDefaults,
} from "../../../common/settings/settingDefaults.ts";
import { boolSetting, boolSettingOr } from "../../../common/settings/settingReaders.ts";
import type { AccountProfile, ToolShortcut, WindowBounds } from "../../../common/settings/settings.ts";
import { clipToBytes } from "../model/clipToBytes.ts";
import {
  defaultHarnessModels,
  frontierHarnesses,
  frontierHarnessIds,
  normalizeHarnessModels,
} from "./harnesses.ts";

const maxApps = 64;
const maxAppCharacters = 120;
const maxAppListCharacters = 4096;
const maxSources = 16;
const maxSourceCharacters = 64;

export function clampRoundBudget(value: unknown, fallback = settingsStoreDefaults.roundBudget): number {
  const { min, max } = settingLimits.roundBudget;
  // Text counts as a number too, so "12.9" gives 12. A value under the minimum isn't raised to it
  // but gives the fallback, while one over the maximum is lowered to it.
  const rounds = Math.floor(numberFrom(value));
  return Number.isFinite(rounds) && rounds >= min ? Math.min(max, rounds) : fallback;
}

/** Days to keep sessions; 0 keeps nothing. */
export function clampRetentionDays(
  value: unknown,
  fallback = settingsStoreDefaults.sessionRetentionDays,
): number {
  const { min, max } = settingLimits.sessionRetentionDays;
  // Unlike the round budget, a number outside the range goes to the nearest bound at either end.
  // The fallback is only for what is no finite number.
  const days = Math.trunc(numberFrom(value));
  return Number.isFinite(days) ? clamp(days, min, max) : fallback;
}

export function idleTimeoutMinutes(value: unknown): number {
  const minutes = numberFrom(value);
  // The minimum is compared before rounding, so a value just under it gives the default even where
  // rounding would have reached it.
  const isUsable = Number.isFinite(minutes) && minutes >= settingLimits.liveIdleTimeoutMins.min;
  return isUsable ? Math.round(minutes) : settingsStoreDefaults.liveIdleTimeoutMins;
}

export function clipCustomInstructions(value: unknown): string {
  // The cut can fall right after a space, hence the second trim.
  return clipToBytes(trimmed(value), customInstructionsLimit).trim();
}

/** The older key still counts when the newer one isn't on. */
export function readAutoApproveReads(record: UnknownRecord): boolean {
  return boolSetting(record, "autoApproveReads", false) || boolSetting(record, "autoApprove", false);
}

export function agentsMdInclusion(record: UnknownRecord): { project: boolean; global: boolean } {
  // Without a stored `ignoreAgentsMd` this is false, which leaves the global file out, while the
  // next line still lets the project's file in. So an empty record gives project true and global
  // false, and a stored `ignoreAgentsMd: false` gives true for both. The two `include` keys, where
  // stored, go before this.
  const notIgnored = !boolSetting(record, "ignoreAgentsMd", true);
  const whenAbsent = Object.hasOwn(record, "ignoreAgentsMd") ? notIgnored : true;
  return {
    project: boolSettingOr(record, "includeProjectAgentsMd", whenAbsent, false),
    global: boolSetting(record, "includeGlobalAgentsMd", notIgnored),
  };
}

export function normalizeFrontierModels(record: UnknownRecord): Record<string, string> {
  // The older keys come first because `Object.fromEntries` keeps the last value of a key: a model
  // in `frontierModelByHarness` then replaces the older one for the same harness.
  const legacy = frontierHarnessIds.map((id) => [id, record[frontierHarnesses[id].legacyModelKey]] as const);
  const stored = isRecord(record.frontierModelByHarness) ? Object.entries(record.frontierModelByHarness) : [];
  // Empty models must go before the lists become one object, or an empty newer entry would wipe
  // out an older one that is set.
  const chosen = [...legacy, ...stored].filter(([, model]) => typeof model === "string" && model !== "");
  // The defaults are copied so that a caller who changes the result doesn't change them for
  // everybody.
  return chosen.length > 0 ? normalizeHarnessModels(Object.fromEntries(chosen)) : { ...defaultHarnessModels };
}

/** Names of applications, each once in any case. */
export function normalizeActivityApps(value: unknown): string[] {
  const kept = new Map<string, string>();
  let length = 0;
  for (const item of listOrLines(value)) {
    if (typeof item !== "string") continue;
    // Control characters become spaces before runs of space are joined, so a tab or line break
    // inside a name still separates its words. The last trim is for a cut that ends on a space.
    const name = item
      .replace(/[\0-\x1f\x7f]/g, " ")
      .replace(/\s+/g, " ")
      .trim()
      .slice(0, maxAppCharacters)
      .trim();
    // Duplicates are skipped before the limits are tested, so a repeated name can't end the list
    // early. The spelling met first is the one kept.
    if (!name || kept.has(name.toLowerCase())) continue;
    // The first name that doesn't fit ends the list, even if a later, shorter one would fit.
    if (kept.size >= maxApps || length + name.length > maxAppListCharacters) break;
    kept.set(name.toLowerCase(), name);
    length += name.length;
  }
  return [...kept.values()];
}

export function normalizePersonalSources(value: unknown): string[] {
  // Names are cut before duplicates are dropped, so two that differ only after the 64th character
  // become one.
  const names = listOrLines(value)
    .filter((item) => typeof item === "string")
    .map((item) => item.trim().toLowerCase().slice(0, maxSourceCharacters));
  return [...new Set(names)].filter(Boolean).slice(0, maxSources);
}

export function normalizeAccount(value: unknown): AccountProfile | null {
  if (!isRecord(value)) return null;
  const name = trimmed(value.name);
  const email = trimmed(value.email);
  // A name or an email is enough; a workspace or picture alone makes no account.
  if (!name && !email) return null;
  const avatar = trimmed(value.avatar);
  // Only a picture embedded as base64 is kept. A web address in its place becomes an empty text,
  // and the rest of the account stays.
  const isImage = /^data:image\/[a-z0-9.+-]+;base64,/i.test(avatar);
  return { name, email, workspace: trimmed(value.workspace), avatar: isImage ? avatar : "" };
}

export function normalizeToolShortcuts(value: unknown): ToolShortcut[] {
  const kept = new Map<string, ToolShortcut>();
  for (const entry of Array.isArray(value) ? value : []) {
    if (!isRecord(entry)) continue;
    const tool = trimmed(entry.tool);
    const hotkey = trimmed(entry.hotkey);
    // The first shortcut of a tool wins. Two tools may have the same hotkey, as only the tool is
    // compared.
    if (tool && hotkey && !kept.has(tool)) kept.set(tool, { tool, hotkey });
  }
  return [...kept.values()];
}

/** Trimmed texts without empty ones; null when the value is no list. */
export function textList(value: unknown): string[] | null {
  // Null lets a caller tell a missing list from an empty one, and so use defaults only for the
  // former.
  return Array.isArray(value) ? value.map(trimmed).filter(Boolean) : null;
}

export function uniqueTexts(value: unknown): string[] {
  return [...new Set(textList(value) ?? [])];
}

export function isAwsProfileName(value: unknown): value is string {
  // Nothing is trimmed here, so a name with a space around it is refused, whereas
  // `normalizeSettings` trims before it tests the same form.
  return typeof value === "string" && /^[A-Za-z0-9._@-]{1,128}$/.test(value);
}

export function isAwsRegion(value: unknown): value is string {
  // The middle part may repeat: `us-east-1` and `us-gov-west-1` fit, but `us-east-1a` doesn't.
  return typeof value === "string" && /^[a-z]{2}(?:-[a-z]+)+-\d$/.test(value);
}

/** Only whole bounds count: a window of which a side is missing would open anywhere. */
export function normalizeWindowBounds(value: unknown): WindowBounds | null {
  if (!isRecord(value)) return null;
  const { x, y, width, height } = value;
  // Negative positions pass, as a screen to the left of the main one has them.
  const isWhole = [x, y, width, height].every((side) => typeof side === "number" && Number.isFinite(side));
  return isWhole ? ({ x, y, width, height } as WindowBounds) : null;
}

/** A number, also one written as text. */
function numberFrom(value: unknown): number {
  // `Number` turns null and blank text into 0, which for the retention days would mean keeping
  // nothing. Such values must become NaN, so that the callers use their fallback.
  const isNumeric = typeof value === "number" || (typeof value === "string" && value.trim() !== "");
  return isNumeric ? Number(value) : Number.NaN;
}

function listOrLines(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  // A text such as "A, B" gives "A" and " B"; trimming and dropping empty pieces is left to the
  // callers.
  return typeof value === "string" ? value.split(/[\r\n,]/) : [];
}
