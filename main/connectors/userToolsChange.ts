import { isRecord, type UnknownRecord } from "../../common/records.ts";
import type { UserToolParser } from "../../common/tools/services.ts";

/**
 * The user's own tools after a `UserToolsChange` of a page, and what is wrong with any of them. Entries that are no
 * tools stay as they are: the user wrote them, and may want to mend them.
 */
export function changeUserTools(
  own: readonly unknown[],
  { added, removed, enabled }: UnknownRecord,
  parse: (value: unknown) => ReturnType<UserToolParser>,
): { tools: unknown[]; errors: string[] } {
  const nameOf = (entry: unknown) => (isRecord(entry) && typeof entry.name === "string" ? entry.name : null);
  const isRemoved = (entry: unknown) => Array.isArray(removed) && removed.includes(nameOf(entry));
  const switches = new Map(Object.entries(isRecord(enabled) ? enabled : {}));
  const kept = own
    .filter((entry) => !isRemoved(entry))
    .map((entry) => {
      const isOn = switches.get(nameOf(entry) ?? "");
      return isRecord(entry) && typeof isOn === "boolean" ? { ...entry, enabled: isOn } : entry;
    });
  const names = kept.map(nameOf);
  const fresh = parse((Array.isArray(added) ? added : []).filter((entry) => !names.includes(nameOf(entry))));
  return { tools: [...kept, ...fresh.tools], errors: [...parse(kept).errors, ...fresh.errors] };
}
