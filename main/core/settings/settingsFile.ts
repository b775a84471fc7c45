/** The user's own settings file: read with care, never overwritten when it couldn't be read, replaced as a whole. */
import { randomBytes } from "node:crypto";
import fs from "node:fs";
import { dirname, isAbsolute, join } from "node:path";
import { isRecord, type UnknownRecord } from "../../../common/records.ts";
import type { SettingsRecovery } from "../../../common/settings/settings.ts";
import { atomicWriteFileSync } from "../files/atomicWrite.ts";
import { fileFingerprint } from "../files/fileFingerprint.ts";
import { parseSettingsText, settingsSizeCeiling } from "./settingsScopes.ts";

/**
 * Raising this number needs a step in `migrations` for the version before it, or files of that
 * version are refused as unsupported.
 */
const schemaVersion = 1;

/** Steps from each older version to the next. */
const migrations: Record<number, (values: UnknownRecord) => UnknownRecord> = {
  // Version 0 is a file without a version number. Its values stay as they are, and only the number
  // is added on writing.
  0: (values) => ({ ...values }),
};

export class UnsupportedSettingsSchemaError extends Error {
  override readonly name = "UnsupportedSettingsSchemaError";

  constructor(version: number) {
    super(`settings.json uses unsupported schema version ${version} (this build supports ${schemaVersion})`);
  }
}

export class SettingsFile {
  readonly path: string;
  /**
   * Also decides whether `write` may go on, so every outcome of `read` has to keep it up to date.
   */
  #recovery: SettingsRecovery | null = null;
  /**
   * The last values that were parsed and migrated, with the fingerprint of the file they came
   * from.
   */
  #known: { fingerprint: string; values: UnknownRecord } | null = null;

  constructor(userDataDir: string) {
    this.path = join(userDataDir, "settings.json");
  }

  /** A problem that the user should hear of, since the program started. */
  get recovery(): SettingsRecovery | null {
    return this.#recovery;
  }

  /** The stored values; not to be changed. Empty when there are none, or none that can be used. */
  read(): UnknownRecord {
    let found: ReturnType<typeof fileFingerprint>;
    try {
      found = fileFingerprint(this.path);
    } catch (error) {
      return this.#unreadable((error as Error).message);
    }
    // No file is the normal state before the first save, not a problem. It also ends an earlier
    // "unreadable", so that writing is possible again.
    if (!found) return this.#readable({});
    // This hands out the same object on each call while the file is unchanged, so a change made by
    // one caller would show up for the next.
    if (found.fingerprint === this.#known?.fingerprint) return this.#readable(this.#known.values);
    const { stat } = found;
    // Must come before the reading: opening a named pipe, for one, could block the program until
    // somebody writes to it.
    if (!stat.isFile()) {
      return this.#unreadable(`${this.path} is ${kindOf(stat)}, not a regular file, so it was not read`);
    }
    if (stat.size > settingsSizeCeiling) {
      return this.#unreadable(
        `${this.path} is ${stat.size} bytes, past the ${settingsSizeCeiling}-byte ceiling for a settings file, so it was not read`,
      );
    }
    return this.#readNew(found.fingerprint);
  }

  #readNew(fingerprint: string): UnknownRecord {
    let text: string;
    try {
      text = fs.readFileSync(this.path, "utf8");
    } catch (error) {
      return this.#unreadable((error as Error).message);
    }
    // An empty file holds nothing worth a backup, so it counts as no settings instead of a corrupt
    // file.
    if (text.trim() === "") return this.#readable({});
    let document: unknown;
    try {
      document = parseSettingsText(text);
    } catch (error) {
      // Text that is no JSON is moved away, which frees the path for the next `write`. A file that
      // merely couldn't be read stays where it is.
      return this.#moveAside(parseFailure((error as Error).message));
    }
    if (!isRecord(document)) {
      return this.#moveAside(
        `settings.json contains a JSON ${typeName(document)} where an object was expected`,
      );
    }
    try {
      const { values, version } = migrated(document);
      this.#known = { fingerprint, values };
      // Has to come before the rewrite, because `write` refuses as long as an earlier "unreadable"
      // stands.
      this.#readable(values);
      if (version !== schemaVersion) this.#rewrite(values);
      return values;
    } catch (error) {
      // A file of a newer version ends up here. It stays in place and blocks `write`, so this
      // build can't overwrite settings that it doesn't understand.
      return this.#unreadable((error as Error).message);
    }
  }

  /** Replaces the file, or what a link in its place points to. */
  write(values: UnknownRecord): void {
    // Relies on the last `read`. Without this test, the empty values that an unreadable file gives
    // could be saved over the user's real ones.
    if (this.#recovery?.reason === "unreadable") {
      throw new Error(
        `Refusing to overwrite ${this.path}: it exists but could not be read (${this.#recovery.detail}). Move or repair that file, then try again.`,
      );
    }
    fs.mkdirSync(dirname(this.path), { recursive: true });
    // `schemaVersion` comes last so that it wins over one in the values.
    atomicWriteFileSync(
      finalTarget(this.path),
      `${JSON.stringify({ ...values, schemaVersion }, null, 2)}\n`,
      { temporaryName: ".settings.json", uuid: shortId, sweep: "always" },
    );
  }

  #rewrite(values: UnknownRecord): void {
    try {
      this.write(values);
    } catch {
      // The older form can be read as well.
    }
  }

  #readable(values: UnknownRecord): UnknownRecord {
    // Where a corrupt file went is worth telling until the program ends.
    if (this.#recovery?.reason === "unreadable") this.#recovery = null;
    return values;
  }

  /**
   * The caller gets empty values and can go on; the reason is kept for the user and for `write`.
   */
  #unreadable(detail: string): UnknownRecord {
    this.#recovery = { reason: "unreadable", backupPath: "", detail };
    return {};
  }

  #moveAside(detail: string): UnknownRecord {
    // Colons aren't allowed in file names on Windows, and so 10:20:30.123Z becomes 10-20-30-123Z.
    const stamp = () => new Date().toISOString().replace(/[:.]/g, "-");
    const folder = dirname(this.path);
    let backupPath = join(folder, `settings.corrupt-${stamp()}.json`);
    // A rename would replace an existing file, so a number is added until the name is free and no
    // earlier backup is lost.
    for (let n = 1; fs.existsSync(backupPath); n++)
      backupPath = join(folder, `settings.corrupt-${stamp()}-${n}.json`);
    try {
      fs.renameSync(this.path, backupPath);
    } catch (error) {
      // The corrupt file is still in its place, so this counts as unreadable, which keeps `write`
      // from replacing the only copy.
      return this.#unreadable(`${detail} — and it could not be moved aside: ${(error as Error).message}`);
    }
    this.#recovery = { reason: "corrupt", backupPath, detail };
    return {};
  }
}

function migrated(document: UnknownRecord): { values: UnknownRecord; version: number } {
  const { schemaVersion: stored = 0, ...rest } = document;
  // A version such as "1", 1.5 or -1 becomes NaN.
  const version = Number.isInteger(stored) && (stored as number) >= 0 ? (stored as number) : Number.NaN;
  // The comparison is negated on purpose: NaN <= 1 is false and so throws, while `version >
  // schemaVersion` would let NaN through.
  if (!(version <= schemaVersion)) throw new UnsupportedSettingsSchemaError(version);
  let values: UnknownRecord = rest;
  for (let from = version; from < schemaVersion; from++) {
    const step = migrations[from];
    if (!step) throw new UnsupportedSettingsSchemaError(from);
    values = step(values);
  }
  // The version is the stored one, not the one reached, so that the caller can see whether the
  // file needs rewriting.
  return { values, version };
}

/** The parser's message without what it quotes of the file, which may hold secrets. */
function parseFailure(message: string): string {
  // `Unexpected token 'x', "{x" is not valid JSON` loses all from the comma on and then the quoted
  // letter, which leaves `Unexpected token …`.
  const told = message.replace(/,?\s*(?:\.\.\.)?".*$/s, "").replace(/'[^']*'/g, "…");
  // A quote that is left over means that some of the file may still be in the message. Then only
  // the position is told, if there is one.
  if (told.trim() && !/["'`]/.test(told)) return told;
  const place = /at position \d+(?: \(line \d+ column \d+\))?/.exec(message)?.[0];
  return place ? `settings.json is not valid JSON (${place})` : "settings.json is not valid JSON";
}

function typeName(value: unknown): string {
  // `typeof` says "object" for arrays and null alike, so both are tested first.
  return Array.isArray(value) ? "array" : value === null ? "null" : typeof value;
}

function kindOf(stat: fs.BigIntStats): string {
  if (stat.isDirectory()) return "a directory";
  if (stat.isCharacterDevice()) return "a character device";
  if (stat.isBlockDevice()) return "a block device";
  return stat.isFIFO() ? "a named pipe" : "a socket";
}

function finalTarget(path: string): string {
  let target = path;
  // Links are followed so that the write goes to the file they lead to and the link itself stays.
  // The limit of 32 ends a circle of links.
  for (let hops = 0; hops < 32; hops++) {
    let link: string;
    try {
      // Throws for a path that is no link and for one that doesn't exist; either way the target is
      // found.
      link = fs.readlinkSync(target);
    } catch {
      return target;
    }
    // A relative link counts from the folder that holds the link, not from the current one.
    target = isAbsolute(link) ? link : join(dirname(target), link);
  }
  return target;
}

/** Eight random letters and digits. */
function shortId(): string {
  // Each byte gives one character: 47 leaves 11, which is "b" in base 36.
  return randomBytes(8).reduce((text, byte) => text + (byte % 36).toString(36), "");
}
