/** A state file that is whole or refused, and is never overwritten while it can't be read. */
import { randomUUID } from "node:crypto";
import { readFileSync, renameSync } from "node:fs";
import type { DistributionCode } from "../../../../common/connectors/distribution.ts";
import { parseJson } from "../../../../common/records.ts";
import { writeJsonFile } from "../../../core/files/jsonFile.ts";
import { DistributionError } from "../keys/distributionError.ts";

export interface StateFileOptions<State> {
  path: string;
  empty: State;
  /** Reads the content; throws, or returns null, when it isn't valid. */
  parse(value: unknown): State | null;
  corrupt: { code: DistributionCode; message: string };
}

export class StateFile<State> {
  readonly #options: StateFileOptions<State>;

  constructor(options: StateFileOptions<State>) {
    this.#options = options;
  }

  /** An error of the disk passes on as it is: the next reading may succeed. */
  read(): State {
    const { path, empty, parse, corrupt } = this.#options;
    let text: string;
    try {
      text = readFileSync(path, "utf8");
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return empty;
      throw error;
    }
    let state: State | null = null;
    try {
      state = parse(parseJson(text));
    } catch {
      // Treated like any other invalid content.
    }
    if (state) return state;
    throw new DistributionError(corrupt.code, corrupt.message);
  }

  write(state: State): void {
    writeJsonFile(this.#options.path, state);
  }

  /** Moves a file aside that holds nothing usable, and says where; null when there was no need. */
  recover(): string | null {
    try {
      this.read();
      return null;
    } catch (error) {
      if (!(error instanceof DistributionError)) throw error;
      const { path } = this.#options;
      const backup = `${path}.corrupt.${randomUUID()}`;
      renameSync(path, backup);
      return backup;
    }
  }
}
