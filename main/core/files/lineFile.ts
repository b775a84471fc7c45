/** A file with one record on each line, parsed again only when somebody else changed it. */
import fs from "node:fs";
import { parseJson } from "../../../common/records.ts";
import { atomicWriteFileSync } from "./atomicWrite.ts";
import { fileFingerprint } from "./fileFingerprint.ts";
import { endsInsideLine } from "./linesFromEnd.ts";

export class LineFile<Row> {
  readonly #path: string;
  readonly #normalize: (rows: unknown[]) => Row[];
  #known: { fingerprint: string; rows: readonly Row[] } | null = null;

  constructor(path: string, normalize: (rows: unknown[]) => Row[]) {
    this.#path = path;
    this.#normalize = normalize;
  }

  /** Empty when there is no file; fails when it can't be read, so that nobody writes over it. */
  read(): readonly Row[] {
    const found = fileFingerprint(this.#path);
    if (!found) return [];
    if (found.fingerprint !== this.#known?.fingerprint) {
      const lines = fs.readFileSync(this.#path, "utf8").split("\n");
      const rows = this.#normalize(lines.flatMap((line) => (line.trim() ? [parseJson(line)] : [])));
      this.#known = { fingerprint: found.fingerprint, rows };
    }
    return this.#known?.rows ?? [];
  }

  append(row: Row): void {
    const rows = this.read();
    const start = endsInsideLine(this.#path) ? "\n" : "";
    fs.appendFileSync(this.#path, `${start}${JSON.stringify(row)}\n`, { mode: 0o600 });
    this.#remember([...rows, row]);
  }

  write(rows: readonly Row[]): void {
    atomicWriteFileSync(this.#path, rows.map((row) => `${JSON.stringify(row)}\n`).join(""));
    this.#remember(rows);
  }

  #remember(rows: readonly Row[]): void {
    const written = fileFingerprint(this.#path);
    this.#known = written && { fingerprint: written.fingerprint, rows };
  }
}
