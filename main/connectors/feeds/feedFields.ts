/** What the documents of several feeds have in common. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import { shortField } from "../../../common/text/text.ts";

/** Publishes the entries of all documents; of two with one id, that of the newer document. */
export function gather<Entry extends { id: string }>(
  installed: readonly { document: unknown }[],
  parse: (document: unknown) => { entries: Entry[]; error: string },
  publish: (entries: Entry[]) => void,
): string {
  // The first entry with an id stays, so the caller must pass the newest document first, as
  // DeliveryFeeds does by sorting on revision.
  const found = new Map<string, Entry>();
  let firstError = "";
  for (const { document } of installed) {
    const { entries, error } = parse(document);
    firstError ||= error;
    for (const entry of entries) if (!found.has(entry.id)) found.set(entry.id, entry);
  }
  // Publishes an empty list too, which is how the entries of withdrawn documents disappear.
  publish([...found.values()]);
  // An error counts only if no document gave an entry: one good document beside a broken one
  // yields "".
  return found.size === 0 ? firstError : "";
}

/**
 * Anything but a record gives empty fields, and a page that isn't https becomes "".
 */
export function provenanceOf(value: unknown): Required<NonNullable<ConnectorCatalogEntry["provenance"]>> {
  const { author, registries, license, url }: UnknownRecord = isRecord(value) ? value : {};
  const page = shortField(url, 400);
  return {
    author: shortField(author, 80),
    registries: texts(registries, 24, 80),
    license: shortField(license, 40),
    url: URL.canParse(page) && new URL(page).protocol === "https:" ? page : "",
  };
}

/**
 * Blank entries go before the cut, so they take up none of the `most` places.
 */
export function texts(value: unknown, most: number, longest: number): string[] {
  if (!Array.isArray(value)) return [];
  return value
    .map((entry) => shortField(entry, longest))
    .filter(Boolean)
    .slice(0, most);
}
