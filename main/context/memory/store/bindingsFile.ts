/** The file of all bindings: read once for each of its versions, and replaced as a whole. */
import fs from "node:fs";
import { dirname } from "node:path";
import { attemptQuietly, isRecord, parseJson } from "../../../../common/records.ts";
import { atomicWriteFileSync } from "../../../core/files/atomicWrite.ts";
import { fileFingerprint } from "../../../core/files/fileFingerprint.ts";
import { type MemoryBinding, normalizeBinding } from "./memoryBinding.ts";

type Bindings = ReadonlyMap<string, MemoryBinding>;

/** One state of the file. Whoever removes or replaces the file brings about another one. */
interface Version {
  /** Empty when there is no file. */
  fingerprint: string;
  bindings: Bindings;
  /** There is text in it that isn't ours to overwrite. */
  isDamaged: boolean;
}

export class BindingsFile {
  readonly #path: string;
  #last: Version = { fingerprint: "", bindings: new Map(), isDamaged: false };
  /** The bindings as they will be once the changes are written that are being made together. */
  #draft: Map<string, MemoryBinding> | null = null;

  constructor(path: string) {
    this.#path = path;
  }

  /** Empty when the file can't be read. */
  read(): Bindings {
    return this.#draft ?? attemptQuietly(() => this.#load().bindings, new Map());
  }

  set(binding: MemoryBinding): void {
    this.together(() => this.#draft?.set(binding.key, binding));
  }

  remove(keys: readonly string[]): void {
    this.together(() => {
      for (const key of keys) this.#draft?.delete(key);
    });
  }

  /** Writes once what the calls inside it change, or nothing when it throws. */
  together<Result>(change: () => Result): Result {
    if (this.#draft) return change();
    const before = this.#load();
    const draft = new Map(before.bindings);
    this.#draft = draft;
    try {
      const result = change();
      if (!isSame(draft, before.bindings)) this.#write(draft, before);
      return result;
    } finally {
      this.#draft = null;
    }
  }

  #load(): Version {
    const fingerprint = fileFingerprint(this.#path)?.fingerprint ?? "";
    if (fingerprint !== this.#last.fingerprint) {
      const document = fingerprint ? parseJson(fs.readFileSync(this.#path, "utf8")) : {};
      const isDamaged = !isRecord(document);
      this.#last = { fingerprint, bindings: isDamaged ? new Map() : bindingsOf(document), isDamaged };
    }
    return this.#last;
  }

  #write(bindings: Bindings, { isDamaged }: Version): void {
    if (isDamaged) fs.renameSync(this.#path, `${this.#path}.damaged-${Date.now()}`);
    fs.mkdirSync(dirname(this.#path), { recursive: true });
    atomicWriteFileSync(this.#path, `${JSON.stringify(Object.fromEntries(bindings), null, 2)}\n`);
    const fingerprint = fileFingerprint(this.#path)?.fingerprint ?? "";
    this.#last = { fingerprint, bindings, isDamaged: false };
  }
}

function bindingsOf(document: Record<string, unknown>): Bindings {
  const bindings = Object.entries(document).flatMap(([key, stored]) => normalizeBinding(key, stored) ?? []);
  return new Map(bindings.map((binding) => [binding.key, binding]));
}

/** A binding is replaced and never changed, so that a look at which ones there are is enough. */
function isSame(draft: Bindings, before: Bindings): boolean {
  if (draft.size !== before.size) return false;
  for (const [key, binding] of draft) if (before.get(key) !== binding) return false;
  return true;
}
