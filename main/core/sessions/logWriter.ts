import fs from "node:fs";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import { readLogTail } from "./sessionLog.ts";
import { type ChainHead, sealRow } from "./trace/sealChain.ts";

/** Of one log. */
const maxLateRows = 500;

/** Adds sealed rows to the logs of sessions, and remembers where each log's chain stands. */
export class LogWriter {
  readonly #chainHeads = new Map<string, ChainHead | null>();
  /** Logs that end in the middle of a line. */
  readonly #unterminated = new Set<string>();
  /** For each log what the disk didn't take, oldest first. The user saw it, and it follows once there is room. */
  readonly #late = new Map<string, StoredEvent[]>();

  append(path: string, row: StoredEvent): void {
    this.#write(path, [...(this.#late.get(path) ?? []), row]);
    for (const [other, rows] of [...this.#late]) {
      try {
        this.#write(other, rows);
      } catch {
        // It was told of when its rows came.
      }
    }
  }

  forget(path: string): void {
    this.#late.delete(path);
    this.#forgetTail(path);
  }

  #write(path: string, rows: readonly StoredEvent[]): void {
    this.#late.delete(path);
    for (const [at, row] of rows.entries()) {
      const sealed = sealRow(row, this.#head(path));
      const line = `${this.#unterminated.has(path) ? "\n" : ""}${JSON.stringify(sealed.row)}\n`;
      try {
        fs.appendFileSync(path, line, { mode: 0o600 });
      } catch (error) {
        // Half a row may stand there now; the next one looks at the tail again.
        this.#forgetTail(path);
        // Somebody else deleted the folder while the session's turn still ran.
        if ((error as NodeJS.ErrnoException).code === "ENOENT") return;
        this.#late.set(path, rows.slice(at).slice(-maxLateRows));
        throw error;
      }
      this.#unterminated.delete(path);
      this.#chainHeads.set(path, sealed.head);
    }
  }

  #forgetTail(path: string): void {
    this.#chainHeads.delete(path);
    this.#unterminated.delete(path);
  }

  #head(path: string): ChainHead | null {
    const known = this.#chainHeads.get(path);
    if (known !== undefined) return known;
    const { head, unterminated } = readLogTail(path);
    if (unterminated) this.#unterminated.add(path);
    this.#chainHeads.set(path, head);
    return head;
  }
}
