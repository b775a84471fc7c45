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
import { ensureLoginShellEnv } from "../../core/process/loginShellEnv.ts";
import { machineShapeSummary, scanMachineShape } from "../../turn/prompt/machineShape.ts";
import type { Program } from "../process/programFrame.ts";

/** What is installed on this machine. With each new scan, memory learns which repositories there are. */
export function startMachineScan(
  { env, home, userDataDir, pages, atQuit }: Program,
  memory: CrossSessionMemory | null,
): () => MachineShape {
  const scanFile = env.MORVANE_MIVO_SCAN_FILE?.trim() || join(userDataDir, "system-scan.json");
  const quit = new AbortController();
  const loginShell = ensureLoginShellEnv({ env });
  let cachedSystemScan: SystemScan | null = null;
  /** Before the login shell has told its search path, a scan may miss what the user installed. */
  let isPathKnown = false;

  function machine(): MachineShape {
    if (!cachedSystemScan && !isPathKnown && isScanStale(readSystemScan(scanFile))) return scanMachineShape();
    cachedSystemScan ??= loadOrRefreshScan(scanFile);
    return cachedSystemScan.scan;
  }

  // After the first window, which nobody should wait for.
  const start = setImmediate(async () => {
    await loginShell;
    if (quit.signal.aborted) return;
    isPathKnown = true;
    const isStale = isScanStale(readSystemScan(scanFile));
    machine();
    if (isStale) seedRepoDestinations({ memory, home, signal: quit.signal }).catch(() => {});
  });
  atQuit("memory", () => {
    clearImmediate(start);
    quit.abort();
  });
  // The greeting asks once, and tells a new user what was found.
  pages.handle("systemScan", async () => {
    await loginShell;
    const scan = machine();
    return { ...scan, summary: machineShapeSummary(scan) };
  });
  return machine;
}
