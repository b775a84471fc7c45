import { join } from "node:path";
import { CrossSessionMemory } from "../../context/memory/crossSessionMemory.ts";
import { openMemoryStore } from "../../context/memory/store/openMemoryStore.ts";
import type { RetentionPolicy } from "../../core/sessions/retentionPolicy.ts";
import type { Program } from "../process/programFrame.ts";

/** What the program remembers of earlier sessions. */
export function startMemory(
  { env, home, userDataDir, log, atQuit }: Program,
  retentionPolicy: RetentionPolicy,
): CrossSessionMemory {
  const folder = env.MORVANE_MIVO_MEMORY_DIR?.trim() || join(userDataDir, "memory");
  const store = openMemoryStore(folder, { env, log, retentionPolicy });
  atQuit("memory", () => store.close());
  return new CrossSessionMemory({ store, home, retentionPolicy });
}
