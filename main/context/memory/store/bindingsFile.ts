/** The file of all bindings: parsed once for each of its versions, and replaced as a whole. */
import fs from "node:fs";
import { dirname } from "node:path";
import { isRecord, parseJson } from "../../../../common/records.ts";
import { atomicWriteFileSync } from "../../../core/files/atomicWrite.ts";
import { fileFingerprint } from "../../../core/files/fileFingerprint.ts";
import { type MemoryBinding, normalizeBinding } from "./memoryBinding.ts";

type Bindings = Map<string, MemoryBinding>;

/** Each binding as it stands in the file, in the same order. Most of them stay the same from one write to the next. */
type Parts = Map<string, Buffer>;

/** What stands in the way of writing: text that isn't ours to lose, or a file that can't even be read. */
type Obstacle = { kind: "damaged" } | { kind: "failed"; error: unknown } | null;

export class BindingsFile {
  readonly #path: string;
  #known: { fingerprint: string; bindings: Bindings; parts: Parts } | null = null;
  /** Changes that are written together at the end. */
  #held: { bindings: Bindings; changed: Set<string> } | null = null;

  constructor(path: string) {
    this.#path = path;
  }

  read(): ReadonlyMap<string, MemoryBinding> {
    return this.#held?.bindings ?? this.#load().bindings;
  }

  set(binding: MemoryBinding): void {
    const held = this.#held;
    if (held) {
      held.bindings.set(binding.key, binding);
      held.changed.add(binding.key);
    } else this.together(() => this.set(binding));
  }

  remove(keys: readonly string[]): void {
    this.together(() => {
      for (const key of keys) if (this.#held?.bindings.delete(key)) this.#held.changed.add(key);
    });
  }

  together<Result>(change: () => Result): Result {
    if (this.#held) return change();
    const { bindings, obstacle } = this.#load();
    const held = { bindings, changed: new Set<string>() };
    const known = this.#known;
    this.#held = held;
    // Until it is written, the file doesn't say what the map says.
    this.#known = null;
    try {
      const result = change();
      if (held.changed.size > 0) this.#write(bindings, partsWith(known?.parts, held), obstacle);
      else this.#known = known;
      return result;
    } finally {
      this.#held = null;
    }
  }

  #load(): { bindings: Bindings; obstacle: Obstacle } {
    try {
      const found = fileFingerprint(this.#path);
      if (!found) return { bindings: new Map(), obstacle: null };
      const { fingerprint } = found;
      if (this.#known?.fingerprint === fingerprint) return { bindings: this.#known.bindings, obstacle: null };
      const document = parseJson(fs.readFileSync(this.#path, "utf8"));
      if (!isRecord(document)) return { bindings: new Map(), obstacle: { kind: "damaged" } };
      const bindings = new Map(
        Object.entries(document).flatMap(([key, stored]) => {
          const binding = normalizeBinding(key, stored);
          return binding ? [[key, binding]] : [];
        }),
      );
      this.#known = { fingerprint, bindings, parts: new Map() };
      return { bindings, obstacle: null };
    } catch (error) {
      return { bindings: new Map(), obstacle: { kind: "failed", error } };
    }
  }

  #write(bindings: Bindings, parts: Parts, obstacle: Obstacle): void {
    if (obstacle?.kind === "failed") throw obstacle.error;
    if (obstacle) fs.renameSync(this.#path, `${this.#path}.damaged-${Date.now()}`);
    fs.mkdirSync(dirname(this.#path), { recursive: true });
    const document = Buffer.concat([...parts.values(), Buffer.from("\n}\n")]);
    // Each part begins with the comma behind the one before it.
    document.write("{");
    atomicWriteFileSync(this.#path, document);
    const written = fileFingerprint(this.#path);
    this.#known = written && { fingerprint: written.fingerprint, bindings, parts };
  }
}

function partsWith(
  known: Parts = new Map(),
  { bindings, changed }: { bindings: Bindings; changed: ReadonlySet<string> },
): Parts {
  const isComplete = known.size > 0;
  const parts = isComplete ? known : new Map<string, Buffer>();
  for (const key of isComplete ? changed : bindings.keys()) {
    const binding = bindings.get(key);
    if (!binding) {
      parts.delete(key);
      continue;
    }
    const text = JSON.stringify(binding, null, 2).replaceAll("\n", "\n  ");
    parts.set(key, Buffer.from(`,\n  ${JSON.stringify(key)}: ${text}`));
  }
  return parts;
}
