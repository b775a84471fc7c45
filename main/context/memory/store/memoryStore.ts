/** Where memory keeps what it learned: values under keys, and a log of finished turns. */
import type { RetentionPolicy } from "../../../core/sessions/retentionPolicy.ts";
import type { MemoryEpisode } from "../asks/memoryEpisode.ts";
import type { MemoryBinding, PutOptions } from "./memoryBinding.ts";

/**
 * While nothing may be kept on the disk, a store is empty and writes nothing. What it returns isn't to be changed.
 */
export interface MemoryStore {
  allBindings(): ReadonlyMap<string, MemoryBinding>;
  getBinding(key: string): MemoryBinding | null;
  putBinding(key: string, value: string, options?: PutOptions): MemoryBinding;
  /** Changes the confidence; null when there is no such binding. */
  bumpBinding(key: string, delta: number, options?: { now?: number }): MemoryBinding | null;
  removeBindings(keys: readonly string[]): void;
  /** Writes at once what the calls inside it change, or nothing when it throws. */
  together<Result>(change: () => Result): Result;
  appendEpisode(episode: NewEpisode): MemoryEpisode;
  /** Oldest first; with a limit the newest ones. */
  readEpisodes(options?: { limit?: number }): MemoryEpisode[];
  /** The newest episodes of runs that somebody watched, oldest first. */
  attendedEpisodes(limit: number): readonly MemoryEpisode[];
  close(): void;
}

export type NewEpisode = Omit<MemoryEpisode, "ts"> & { ts?: number };

export interface MemoryStoreOptions {
  retentionPolicy?: RetentionPolicy;
}

/** With each binding, reading and writing take longer. */
const [maxBindings, bindingsLeft] = [10_000, 8000];

/** Lets go of what is trusted least, and of that what changed longest ago. */
export function forgetSurplus(store: MemoryStore): void {
  const bindings = store.allBindings();
  if (bindings.size <= maxBindings) return;
  const trust = ({ confidence }: MemoryBinding) => (confidence > 0 ? 1 : 0);
  const surplus = [...bindings.values()]
    .sort((one, other) => trust(one) - trust(other) || one.updated - other.updated)
    .slice(0, bindings.size - bindingsLeft);
  store.removeBindings(surplus.map(({ key }) => key));
}

export function stampedEpisode({ ts = Date.now(), ...episode }: NewEpisode): MemoryEpisode {
  return { ts, ...episode } as MemoryEpisode;
}

export function episodeLimit(limit: unknown): number {
  return typeof limit === "number" && limit >= 0 ? limit : Number.POSITIVE_INFINITY;
}
