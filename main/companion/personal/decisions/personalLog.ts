/*
 * Keeps untyped rows in one file and asks the retention policy at each read and append; while it
 * forbids keeping, reads give nothing and appends do nothing.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { isRecord, type UnknownRecord } from "../../../../common/records.ts";
import { LineFile } from "../../../core/files/lineFile.ts";
import { RetentionPolicy } from "../../../core/sessions/retentionPolicy.ts";

/** A file of rows that obeys how long things may be kept. */
export class PersonalLog {
  readonly #folder: string;
  readonly #file: LineFile<UnknownRecord>;
  readonly #policy: RetentionPolicy;

  constructor(folder: string, name: string, policy = new RetentionPolicy()) {
    this.#folder = folder;
    this.#file = new LineFile(join(folder, name), (rows) => rows.filter(isRecord));
    this.#policy = policy;
  }

  /**
   * A file that can't be read counts as empty, whereas append lets its errors reach the caller.
   */
  read(): readonly UnknownRecord[] {
    try {
      return this.#policy.canPersist() ? this.#file.read() : [];
    } catch {
      return [];
    }
  }

  append(row: UnknownRecord): void {
    if (!this.#policy.canPersist()) return;
    mkdirSync(this.#folder, { recursive: true });
    this.#file.append(row);
  }
}
