import { errorText } from "../../../../common/records.ts";
import { JsonMemoryStore } from "./jsonMemoryStore.ts";
import type { MemoryStore, MemoryStoreOptions } from "./memoryStore.ts";
import { SqliteMemoryStore } from "./sqliteMemoryStore.ts";

export interface OpenMemoryStoreOptions extends MemoryStoreOptions {
  env?: NodeJS.ProcessEnv;
  log?: (text: string) => void;
}

/** Plain files, unless the environment asks for SQLite and that can be used. Each reads only its own. */
export function openMemoryStore(
  folder: string,
  { env = process.env, log = () => {}, ...options }: OpenMemoryStoreOptions = {},
): MemoryStore {
  if (env.MORVANE_MIVO_MEMORY_BACKEND === "sqlite") {
    try {
      return new SqliteMemoryStore(folder, options);
    } catch (error) {
      log(`morvane-mivo: memory keeps to plain files: ${errorText(error)}`);
    }
  }
  return new JsonMemoryStore(folder, options);
}
