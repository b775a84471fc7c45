/** Small things that the window remembers from one start to the next. Without storage it only forgets them. */
import { parseJson } from "../../../../common/records.ts";

/**
 * Loads and saves the folded sidebar and the collapsed groups as strings under two keys. Both go
 * through readStored and writeStored, which turn absent or throwing storage into an empty string
 * or a skipped write, so callers need no error handling. Group lists are cleaned on loading and on
 * saving alike.
 */
const collapsedGroupsKey = "mivo.sessionGroups.collapsed";
const sidebarKey = "mivo:sidebar-collapsed";
const maxGroups = 200;

export type PageStorage = Pick<Storage, "getItem" | "setItem">;

export function loadSidebarCollapsed(storage?: PageStorage): boolean {
  return readStored(storage, sidebarKey) === "true";
}

export function saveSidebarCollapsed(storage: PageStorage | undefined, collapsed: boolean): void {
  writeStored(storage, sidebarKey, String(collapsed));
}

export function loadCollapsedGroups(storage?: PageStorage): string[] {
  const stored = parseJson(readStored(storage, collapsedGroupsKey));
  return Array.isArray(stored) ? cleanGroups(stored) : [];
}

/**
 * Gives a new array and leaves the given one alone. A newly collapsed key goes last, where the cut
 * in cleanGroups reaches it latest.
 */
export function toggleCollapsedGroup(keys: readonly string[], key: string): string[] {
  return keys.includes(key) ? keys.filter((known) => known !== key) : [...keys, key];
}

/** The list as it was saved. */
export function saveCollapsedGroups(storage: PageStorage | undefined, keys: readonly string[]): string[] {
  const kept = cleanGroups(keys);
  writeStored(storage, collapsedGroupsKey, JSON.stringify(kept));
  return kept;
}

/**
 * Stored data may hold anything, so non-strings, empty strings and repeats go first. Then the last
 * 200 stay: of 201 different keys the first is lost.
 */
function cleanGroups(keys: readonly unknown[]): string[] {
  const texts = keys.filter((key): key is string => typeof key === "string" && key !== "");
  return [...new Set(texts)].slice(-maxGroups);
}

export function readStored(storage: PageStorage | undefined, key: string): string {
  try {
    return storage?.getItem(key) ?? "";
  } catch {
    return "";
  }
}

export function writeStored(storage: PageStorage | undefined, key: string, value: string): void {
  try {
    storage?.setItem(key, value);
  } catch {
    // It holds until the window closes.
  }
}
