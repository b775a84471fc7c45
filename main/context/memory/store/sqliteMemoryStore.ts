/** Memory in one SQLite database. Its package is optional and loaded only here. */
import { closeSync, mkdirSync, openSync, statSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { isRecord, parseJson } from "../../../../common/records.ts";
import { RetentionPolicy } from "../../../core/sessions/retentionPolicy.ts";
import { isAttendedEpisode, type MemoryEpisode, normalizeEpisode } from "../asks/memoryEpisode.ts";
import {
  bindingWith,
  bumpedBinding,
  type MemoryBinding,
  normalizeBinding,
  type PutOptions,
} from "./memoryBinding.ts";
import {
  episodeLimit,
  type MemoryStore,
  type MemoryStoreOptions,
  type NewEpisode,
  stampedEpisode,
} from "./memoryStore.ts";

/** What is used of the package. */
interface Database {
  /**
   * Kept this small so that the types don't need the optional package.
   */
  exec(sql: string): unknown;
  pragma(text: string, options: { simple: true }): unknown;
  prepare(sql: string): {
    get(...values: unknown[]): unknown;
    all(): unknown[];
    iterate(): Iterable<unknown>;
    run(...values: unknown[]): unknown;
  };
  close(): void;
}

/**
 * A database with a lower number gets the schema below; one with a higher number is refused.
 */
const schemaVersion = 1;
/**
 * The version is set in the same transaction as the tables, so a failure halfway leaves the old
 * number and the next opening tries again. Episode ids only grow, which makes them the order of
 * appending even when `ts` was given out of order.
 */
const schema = `
  CREATE TABLE IF NOT EXISTS bindings (key TEXT PRIMARY KEY, value TEXT, version INTEGER, confidence INTEGER,
    uses INTEGER, created INTEGER, updated INTEGER);
  CREATE TABLE IF NOT EXISTS episodes (id INTEGER PRIMARY KEY AUTOINCREMENT, ts INTEGER, data TEXT);
  PRAGMA user_version = ${schemaVersion};
`;
/**
 * Changing the row on a conflict keeps it in its place, where replacing it would delete it and
 * insert a new one.
 */
const writeBinding = `
  INSERT INTO bindings (key, value, version, confidence, uses, created, updated) VALUES (?, ?, ?, ?, ?, ?, ?)
  ON CONFLICT (key) DO UPDATE SET value = excluded.value, version = excluded.version,
    confidence = excluded.confidence, uses = excluded.uses, created = excluded.created, updated = excluded.updated
`;

/**
 * Nothing is cached between calls: reads and writes go to the database through `#open`, which
 * first checks that the file is still the same and its version still known. Before that comes the
 * question to the policy, since opening alone would already create the file.
 */
export class SqliteMemoryStore implements MemoryStore {
  readonly #folder: string;
  readonly #policy: RetentionPolicy;
  #database: Database | null = null;
  /** The file that it was opened from. */
  #file = "";
  /**
   * True while `together` runs, so that calls inside it join its transaction and keep its
   * connection.
   */
  #isTogether = false;

  /**
   * Opens at once and not at the first use, because only an error thrown here lets
   * `openMemoryStore` fall back to plain files.
   */
  constructor(folder: string, { retentionPolicy = new RetentionPolicy() }: MemoryStoreOptions = {}) {
    this.#folder = folder;
    this.#policy = retentionPolicy;
    if (retentionPolicy.canPersist()) this.#open();
    // Whether the package works must show now, while another store can still take over.
    else new (sqlite())(":memory:").close();
  }

  /**
   * Rows that don't hold a proper binding are left out and don't make the whole read fail.
   */
  allBindings(): ReadonlyMap<string, MemoryBinding> {
    if (!this.#policy.canPersist()) return new Map();
    const rows = this.#open().prepare("SELECT * FROM bindings").all();
    return new Map(rows.map(parseBindingRow).flatMap((binding) => (binding ? [[binding.key, binding]] : [])));
  }

  getBinding(key: string): MemoryBinding | null {
    if (!this.#policy.canPersist()) return null;
    return parseBindingRow(this.#open().prepare("SELECT * FROM bindings WHERE key = ?").get(key));
  }

  /**
   * The old binding is read first, as its creation time, uses and perhaps confidence carry over.
   * While nothing may be kept the result is still returned, made as if the key were new.
   */
  putBinding(key: string, value: string, options: PutOptions = {}): MemoryBinding {
    const binding = bindingWith(this.getBinding(key), key, value, options);
    if (this.#policy.canPersist()) this.#write(binding);
    return binding;
  }

  /**
   * Needs no question to the policy: `getBinding` gives null while nothing may be kept.
   */
  bumpBinding(key: string, delta: number, { now }: { now?: number } = {}): MemoryBinding | null {
    const old = this.getBinding(key);
    if (!old) return null;
    const binding = bumpedBinding(old, delta, now);
    this.#write(binding);
    return binding;
  }

  /**
   * A key without a binding is passed over. Outside `together` each deletion is a transaction of
   * its own, so a failure can leave some keys removed and others not.
   */
  removeBindings(keys: readonly string[]): void {
    if (!this.#policy.canPersist()) return;
    const statement = this.#open().prepare("DELETE FROM bindings WHERE key = ?");
    for (const key of keys) statement.run(key);
  }

  /**
   * An inner call simply runs its change, since SQLite allows no BEGIN within a transaction; the
   * outermost one decides on all of it. The change must be synchronous: a promise would be
   * returned, and the transaction committed, before its work was done.
   */
  together<Result>(change: () => Result): Result {
    if (this.#isTogether || !this.#policy.canPersist()) return change();
    // Comes before the flag is set, so that a removed or replaced file is still noticed here;
    // inside the transaction the connection must not change.
    const database = this.#open();
    this.#isTogether = true;
    try {
      return inTransaction(database, change);
    } finally {
      this.#isTogether = false;
    }
  }

  appendEpisode(episode: NewEpisode): MemoryEpisode {
    const stored = stampedEpisode(episode);
    if (this.#policy.canPersist()) {
      const insert = this.#open().prepare("INSERT INTO episodes (ts, data) VALUES (?, ?)");
      insert.run(stored.ts, JSON.stringify(stored));
    }
    return stored;
  }

  readEpisodes({ limit }: { limit?: number } = {}): MemoryEpisode[] {
    return this.#newest(episodeLimit(limit), () => true);
  }

  attendedEpisodes(limit: number): readonly MemoryEpisode[] {
    return this.#newest(limit, isAttendedEpisode);
  }

  close(): void {
    this.#database?.close();
    this.#database = null;
  }

  /**
   * Walks back from the newest row and stops once enough are found, so a small limit needn't parse
   * the whole log. With episodes 1 to 10 and a limit of 2 it collects 10 and 9, then turns them
   * round.
   */
  #newest(limit: number, isWanted: (episode: MemoryEpisode) => boolean): MemoryEpisode[] {
    const episodes: MemoryEpisode[] = [];
    // The limit is compared after an episode is added, so without this check a limit of 0 would
    // still give one.
    if (!this.#policy.canPersist() || limit < 1) return episodes;
    try {
      for (const row of this.#open().prepare("SELECT data FROM episodes ORDER BY id DESC").iterate()) {
        const data = isRecord(row) && typeof row.data === "string" ? parseJson(row.data) : null;
        const episode = normalizeEpisode(data);
        if (episode && isWanted(episode) && episodes.push(episode) >= limit) break;
      }
    } catch {
      // An error on the way also drops what was already collected.
      return [];
    }
    return episodes.reverse();
  }

  /**
   * The order must match the columns in `writeBinding`.
   */
  #write({ key, value, version, confidence, uses, created, updated }: MemoryBinding): void {
    const statement = this.#open().prepare(writeBinding);
    statement.run(key, value, version, confidence, uses, created, updated);
  }

  /** The database, of a version that this program knows. */
  #open(): Database {
    // Once the user has removed or replaced the file, what stood in it is gone.
    if (!this.#isTogether && this.#file !== databaseFile(this.#folder)) this.close();
    if (!this.#database) {
      this.#database = openDatabase(this.#folder);
      // Taken after opening, because that may just have created the file.
      this.#file = databaseFile(this.#folder);
    }
    // Asked at every call, as a newer program may change the database while this one has it open.
    try {
      const version = this.#database.pragma("user_version", { simple: true });
      if (typeof version !== "number" || !Number.isInteger(version) || version < 0) {
        throw new Error("SQLite memory store has an invalid schema version");
      }
      if (version > schemaVersion) {
        throw new Error(
          `SQLite memory store schema version ${version} is newer than this build supports (${schemaVersion})`,
        );
      }
      const database = this.#database;
      // A new database reports 0 and gets its tables here.
      if (version < schemaVersion) inTransaction(database, () => database.exec(schema));
      return database;
    } catch (error) {
      // The next call then starts with a fresh connection.
      this.close();
      throw error;
    }
  }
}

const databaseName = "memory.db";

/** Tells the present file from any other that stood or will stand in its place; empty when there is none. */
function databaseFile(folder: string): string {
  // Device and inode number change when another file takes the name, even with equal content.
  const found = statSync(join(folder, databaseName), { throwIfNoEntry: false });
  return found ? `${found.dev}:${found.ino}` : "";
}

/**
 * Opening for appending creates a missing file but leaves the content of an existing one alone.
 * The mode counts only for a file that is created.
 */
function openDatabase(folder: string): Database {
  mkdirSync(folder, { recursive: true });
  const path = join(folder, databaseName);
  // SQLite would make a file that every user of the machine can read.
  closeSync(openSync(path, "a", 0o600));
  return new (sqlite())(path);
}

/**
 * Throws when the package is missing, but only when called, so importing this module works without
 * it.
 */
function sqlite(): new (path: string) => Database {
  return createRequire(import.meta.url)("better-sqlite3");
}

/**
 * IMMEDIATE takes the write lock at the start, so no other writer can come between what the change
 * reads and what it writes. A COMMIT that fails is rolled back too.
 */
function inTransaction<Result>(database: Database, change: () => Result): Result {
  database.exec("BEGIN IMMEDIATE");
  try {
    const result = change();
    database.exec("COMMIT");
    return result;
  } catch (error) {
    try {
      database.exec("ROLLBACK");
    } catch {
      // What went wrong first tells more.
    }
    throw error;
  }
}

/**
 * SQLite doesn't hold columns to their declared types, so each value is checked.
 */
function parseBindingRow(row: unknown): MemoryBinding | null {
  return isRecord(row) ? normalizeBinding(row.key, row) : null;
}
