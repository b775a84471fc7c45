/** Memory in two plain files. */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { RetentionPolicy } from "../../../core/sessions/retentionPolicy.ts";
import type { MemoryEpisode } from "../asks/memoryEpisode.ts";
import { BindingsFile } from "./bindingsFile.ts";
import { EpisodeLog } from "./episodeLog.ts";
import { bindingWith, bumpedBinding, type MemoryBinding, type PutOptions } from "./memoryBinding.ts";
import {
  episodeLimit,
  type MemoryStore,
  type MemoryStoreOptions,
  type NewEpisode,
  stampedEpisode,
} from "./memoryStore.ts";

/**
 * Asks the retention policy on every call instead of once, so a change in its answer takes effect
 * at the next call. While it forbids keeping, reads come back empty and writes leave the files
 * alone.
 */
export class JsonMemoryStore implements MemoryStore {
  readonly #policy: RetentionPolicy;
  readonly #bindings: BindingsFile;
  readonly #episodes: EpisodeLog;

  constructor(folder: string, { retentionPolicy = new RetentionPolicy() }: MemoryStoreOptions = {}) {
    this.#policy = retentionPolicy;
    this.#bindings = new BindingsFile(join(folder, "bindings.json"));
    this.#episodes = new EpisodeLog(join(folder, "episodes.jsonl"));
    // Skipping this is harmless later on: both files create the folder themselves when they write.
    if (retentionPolicy.canPersist()) mkdirSync(folder, { recursive: true });
  }

  allBindings(): ReadonlyMap<string, MemoryBinding> {
    return this.#policy.canPersist() ? this.#bindings.read() : new Map();
  }

  getBinding(key: string): MemoryBinding | null {
    return this.allBindings().get(key) ?? null;
  }

  putBinding(key: string, value: string, options: PutOptions = {}): MemoryBinding {
    // The old binding is looked up first because the new one is built from it. Without persistence
    // there is none to find, and the result is returned but not stored.
    const binding = bindingWith(this.getBinding(key), key, value, options);
    if (this.#policy.canPersist()) this.#bindings.set(binding);
    return binding;
  }

  bumpBinding(key: string, delta: number, { now }: { now?: number } = {}): MemoryBinding | null {
    const old = this.getBinding(key);
    if (!old) return null;
    const binding = bumpedBinding(old, delta, now);
    // Needs no policy check of its own: without persistence getBinding finds nothing, and the
    // method has already returned null.
    this.#bindings.set(binding);
    return binding;
  }

  removeBindings(keys: readonly string[]): void {
    if (this.#policy.canPersist()) this.#bindings.remove(keys);
  }

  together<Result>(change: () => Result): Result {
    // Calls to getBinding and putBinding inside change work on the shared draft, so they see each
    // other's results before anything is written.
    return this.#policy.canPersist() ? this.#bindings.together(change) : change();
  }

  appendEpisode(episode: NewEpisode): MemoryEpisode {
    // Stamped before the policy is asked, so the caller gets a complete episode even when none is
    // logged.
    const stored = stampedEpisode(episode);
    if (this.#policy.canPersist()) this.#episodes.append(stored);
    return stored;
  }

  readEpisodes({ limit }: { limit?: number } = {}): MemoryEpisode[] {
    return this.#policy.canPersist() ? this.#episodes.newest(episodeLimit(limit)) : [];
  }

  attendedEpisodes(limit: number): readonly MemoryEpisode[] {
    return this.#policy.canPersist() ? this.#episodes.attended(limit) : [];
  }

  /**
   * Nothing to release, as no file is held open between calls.
   */
  close(): void {}
}
