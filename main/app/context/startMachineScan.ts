import { join } from "node:path";
import type { MachineShape } from "../../../common/settings/machineShape.ts";
import { seedRepoDestinations } from "../../context/machine/repoDiscovery.ts";
import {
  isScanStale,
  loadOrRefreshScan,
  readSystemScan,
  type SystemScan,
} from "../../context/machine/systemScan.ts";
import type { CrossSessionMemory } from "../../context/memory/crossSessionMemory.ts";
import { machineShapeSummary } from "../../turn/prompt/machineShape.ts";
import type { Program } from "../process/programFrame.ts";

/** What is installed on this machine. With each new scan, memory learns which repositories there are. */
export function startMachineScan(
  { env, home, userDataDir, pages, atQuit }: Program,
  memory: CrossSessionMemory | null,
): () => MachineShape {
  const path = env.MORVANE_MIVO_SCAN_FILE?.trim() || join(userDataDir, "system-scan.json");
  const quit = new AbortController();
  let known: SystemScan | null = null;

  function machine(): MachineShape {
    known ??= loadOrRefreshScan(path);
    return known.scan;
  }

  // After the first window, which nobody should wait for.
  const start = setImmediate(() => {
    const isStale = isScanStale(readSystemScan(path));
    machine();
    if (isStale) seedRepoDestinations({ memory, home, signal: quit.signal }).catch(() => {});
  });
  atQuit("memory", () => {
    clearImmediate(start);
    quit.abort();
  });
  pages.handle("systemScan", () => ({ ...machine(), summary: machineShapeSummary(machine()) }));
  return machine;
}
