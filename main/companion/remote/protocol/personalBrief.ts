/*
 * Reduces an unknown value to a brief with bounded texts and lists, so that a wrong field comes
 * out empty instead of failing the whole. The three lists share one filter, which trims and cuts
 * an entry's texts first and then drops it if its id or the text that the list needs is empty.
 */
import { isRecord, type UnknownRecord } from "../../../../common/records.ts";
import type { PersonalBrief } from "../../../../common/remote/remoteStatus.ts";

const maxItems = 50;

/** A brief within its limits, coming or going; null for anything else. */
export function normalizeBrief(value: unknown): PersonalBrief | null {
  if (!isRecord(value)) return null;
  const { markdown } = value;
  return {
    generatedAt: clamp(value.generatedAt),
    headline: clamp(value.headline, 200),
    salient: items(value.salient, ({ id, title, reason }) => ({ id, title, reason }), "title"),
    parked: items(value.parked, ({ id, action }) => ({ id, action }), "action"),
    quiet: items(value.quiet, ({ id, title }) => ({ id, title }), "title"),
    markdown: typeof markdown === "string" ? markdown.slice(0, 20_000) : "",
  };
}

function clamp(value: unknown, limit = 500): string {
  return typeof value === "string" ? value.trim().slice(0, limit) : "";
}

type ItemTexts = Record<"id" | "title" | "reason" | "action", string>;

/** Only items with an id and the text that they are about. */
function items<Item>(list: unknown, pick: (texts: ItemTexts) => Item, needed: "title" | "action"): Item[] {
  const kept: Item[] = [];
  for (const item of Array.isArray(list) ? (list as unknown[]) : []) {
    // Counts what was kept, not what was seen, so bad entries at the front don't use up places.
    if (kept.length === maxItems) break;
    if (!isRecord(item)) continue;
    const texts = textsOf(item);
    // Tested after trimming, so an id of nothing but spaces counts as missing.
    if (texts.id && texts[needed]) kept.push(pick(texts));
  }
  return kept;
}

function textsOf({ id, title, reason, action }: UnknownRecord): ItemTexts {
  return { id: clamp(id), title: clamp(title), reason: clamp(reason), action: clamp(action) };
}
