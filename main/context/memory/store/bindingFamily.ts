import type { MemoryBinding } from "./memoryBinding.ts";
import type { MemoryStore } from "./memoryStore.ts";

/** The bindings whose keys begin alike and whose values are records of one kind. */
export interface BindingFamily<Stored> {
  key(name: string): string;
  /** Null when there is no binding, or none that can be read. */
  parse(binding: MemoryBinding | null | undefined): Stored | null;
  /** In no order. */
  list(store: MemoryStore): Stored[];
}

export function bindingFamily<Stored>(
  prefix: string,
  normalize: (binding: MemoryBinding) => Stored | null,
): BindingFamily<Stored> {
  /** A binding never changes, so that each needs reading once. */
  const known = new WeakMap<MemoryBinding, Stored | null>();

  function parse(binding: MemoryBinding | null | undefined): Stored | null {
    if (!binding) return null;
    let record = known.get(binding);
    if (record === undefined) {
      record = normalize(binding);
      known.set(binding, record);
    }
    return record;
  }

  function list(store: MemoryStore): Stored[] {
    const records: Stored[] = [];
    for (const [key, binding] of store.allBindings()) {
      const record = key.startsWith(prefix) ? parse(binding) : null;
      if (record !== null) records.push(record);
    }
    return records;
  }

  return { key: (name) => prefix + name, parse, list };
}
