/** Connectors that came with a feed. They can be shown and recommended, but hold nothing that could be started. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { isRecord, textOf } from "../../../common/records.ts";
import { shortField } from "../../../common/text/text.ts";
import { weakerTrust } from "../../../common/tools/trust.ts";
import { provenanceOf, texts } from "./feedFields.ts";
import { feedName } from "./feedIndex.ts";

/**
 * The array passed in is kept as it is, not copied, and stays in force until the next call
 * replaces it.
 */
let delivered: readonly ConnectorCatalogEntry[] = [];

/** Replaces the whole list. */
export function setDeliveredConnectors(entries: readonly ConnectorCatalogEntry[]): void {
  delivered = entries;
}

/** Those that don't share an id with the program's own. */
export function deliveredCatalogEntries(own: readonly string[]): ConnectorCatalogEntry[] {
  // On a shared id the program's own connector wins. The comparison is exact, while ids out of
  // parseCatalogFeedEntry are in lower case.
  return delivered.filter(({ id }) => !own.includes(id));
}

const maxEntries = 200;

/**
 * An error concerns the document as a whole and comes with no entries; a single bad entry is
 * dropped without a word.
 */
export function parseCatalogFeedDocument(document: unknown): {
  entries: ConnectorCatalogEntry[];
  error: string;
} {
  if (!isRecord(document)) return { entries: [], error: "connectors document is not an object" };
  // Number() lets the text "1" pass as well as the number.
  if (Number(document.format) !== 1) {
    return { entries: [], error: `unsupported connectors format ${textOf(document.format)}` };
  }
  const found = new Map<string, ConnectorCatalogEntry>();
  // The cut comes before parsing, so invalid and repeated entries use up places among the 200 too.
  for (const value of Array.isArray(document.entries) ? document.entries.slice(0, maxEntries) : []) {
    const entry = parseCatalogFeedEntry(value);
    // The first of two entries with one id stays. Ids are lowercased by now, so "Shop" and "shop"
    // are the same one.
    if (entry && !found.has(entry.id)) found.set(entry.id, entry);
  }
  return { entries: [...found.values()], error: "" };
}

function parseCatalogFeedEntry(value: unknown): ConnectorCatalogEntry | null {
  if (!isRecord(value)) return null;
  const id = shortField(value.id, 64).toLowerCase();
  const summary = shortField(value.summary, 800);
  if (!feedName.test(id) || !summary) return null;
  const kind = shortField(value.kind, 24).toLowerCase();
  const { requires, install } = value;
  // Built field by field rather than spread from the value, so whatever else an entry carries,
  // such as a `run` command, never gets into the catalog.
  return {
    id,
    icon: shortField(value.icon, 40),
    title: shortField(value.title, 120) || id,
    kind: kind === "mcp" || kind === "cli" ? kind : "dependency",
    summary,
    unlocks: shortField(value.unlocks, 800),
    trust: weakerTrust(shortField(value.trust, 20), "publisher"),
    recommender: "publisher",
    provenance: provenanceOf(value.provenance),
    requires: isRecord(requires)
      ? { bins: texts(requires.bins, 8, 64), platforms: texts(requires.platforms, 8, 16) }
      : {},
    prerequisites: texts(value.prerequisites, 8, 80),
    install: isRecord(install)
      ? { command: shortField(install.command, 400), note: shortField(install.note, 600) }
      : {},
    offerWhen: texts(value.offerWhen, 24, 80),
    delivered: true,
  };
}
