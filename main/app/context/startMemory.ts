import { join } from "node:path";
import { CrossSessionMemory } from "../../context/memory/crossSessionMemory.ts";
import { openMemoryStore } from "../../context/memory/store/openMemoryStore.ts";
import type { RetentionPolicy } from "../../core/sessions/retentionPolicy.ts";
import type { Program } from "../process/programFrame.ts";
import type { ToolRegistryService } from "../tools/toolRegistryService.ts";

/** Until the first window stands and the program has nothing else to do. */
const readAheadMs = 1500;

/** What the program remembers of earlier sessions. */
export function startMemory(
  { env, home, userDataDir, writeLog, atQuit, attempt }: Program,
  { retentionPolicy, tools }: { retentionPolicy: RetentionPolicy; tools: ToolRegistryService },
): CrossSessionMemory {
  const folder = env.MORVANE_MIVO_MEMORY_DIR?.trim() || join(userDataDir, "memory");
  const store = openMemoryStore(folder, { env, log: writeLog, retentionPolicy });
  const crossSessionMemory = new CrossSessionMemory({ store, home, retentionPolicy });
  const locateBindings = crossSessionMemory.locateBindings();
  tools.feed(() => ({ locateBindings }));
  tools.rebuildToolRegistry();
  // Reading a long memory for the first time takes a moment, which the first ask shouldn't wait for.
  const recall = () => crossSessionMemory.retrieval(crossSessionMemory.signatureFor({ intent: "anything" }));
  const reading = setTimeout(() => void attempt("memory", recall), readAheadMs).unref();
  atQuit("memory", () => {
    clearTimeout(reading);
    store.close();
  });
  return crossSessionMemory;
}
