/** The catalogs that the user has added. */
import { isRecord } from "../../../../common/records.ts";
import { DistributionError } from "../keys/distributionError.ts";
import { normalizeSourceId } from "../keys/packageKey.ts";
import { type ConfiguredSource, normalizeSourceConfig } from "../sources/sourceConfig.ts";
import { StateFile } from "./stateFile.ts";

interface SourcesState {
  schemaVersion: 1;
  sources: ConfiguredSource[];
}

export class CatalogSourceStore {
  readonly #file: StateFile<SourcesState>;

  constructor(path: string) {
    const message = "Catalog source settings could not be read";
    const corrupt = { code: "source-store-corrupt", message } as const;
    this.#file = new StateFile({ path, empty: { schemaVersion: 1, sources: [] }, parse, corrupt });
  }

  list(): ConfiguredSource[] {
    return this.#file.read().sources;
  }

  recover(): string | null {
    return this.#file.recover();
  }

  add(source: unknown): ConfiguredSource {
    const sources = this.list();
    // The id may be missing here, and a new one is then made up.
    const added = normalizeSourceConfig(source, { createId: true });
    if (sources.some(({ id, url }) => id === added.id || url === added.url)) {
      throw new DistributionError("duplicate-source", "That catalog source is already configured");
    }
    this.#file.write({ schemaVersion: 1, sources: [...sources, added] });
    return added;
  }

  /** Returns the id in the form in which it was stored. */
  remove(id: unknown): string {
    const sources = this.list();
    // Put in the same form as the stored ids, or the comparison below could miss.
    const sourceId = normalizeSourceId(id);
    const left = sources.filter((source) => source.id !== sourceId);
    // Equal lengths mean that nothing was filtered out, so the file isn't written.
    if (left.length === sources.length) {
      throw new DistributionError("source-not-found", "Catalog source is not configured");
    }
    this.#file.write({ schemaVersion: 1, sources: left });
    return sourceId;
  }
}

function parse(value: unknown): SourcesState | null {
  if (!isRecord(value) || value.schemaVersion !== 1 || !Array.isArray(value.sources)) return null;
  // One bad source is enough to fail the whole state, because normalizeSourceConfig throws and
  // nothing is skipped.
  const sources = value.sources.map((source) => normalizeSourceConfig(source));
  // A set drops duplicates, so its size falls short of the count when two sources share an id or a
  // url. Two sources with one address give 1 against 2, and the state is refused. This keeps the
  // rule that add() enforces.
  const isUnique = (["id", "url"] as const).every(
    (field) => new Set(sources.map((source) => source[field])).size === sources.length,
  );
  return isUnique ? { schemaVersion: 1, sources } : null;
}
