/** What is installed on this machine, looked up once a week. */
import { isRecord } from "../../../common/records.ts";
import type { MachineShape } from "../../../common/settings/machineShape.ts";
import { readJsonFile, writeJsonFile } from "../../core/files/jsonFile.ts";
import { scanMachineShape } from "../../turn/prompt/machineShape.ts";

export interface SystemScan {
  scan: MachineShape;
  /** Milliseconds since 1970. */
  scannedAt: number;
}

const weekMs = 604_800_000;
const shapes: readonly unknown[] = ["developer", "creative", "general"] satisfies MachineShape["shape"][];

export function readSystemScan(path: string): SystemScan | null {
  const stored = readJsonFile(path);
  if (!isRecord(stored) || !isRecord(stored.scan) || typeof stored.scannedAt !== "number") return null;
  const { tools, apps, frontier, shape } = stored.scan;
  const areLists = [tools, apps, frontier].every(
    (list) => Array.isArray(list) && list.every((entry) => typeof entry === "string"),
  );
  if (!areLists || !shapes.includes(shape)) return null;
  return { scan: { tools, apps, frontier, shape } as MachineShape, scannedAt: stored.scannedAt };
}

export function writeSystemScan(path: string, scan: MachineShape, { now = Date.now() } = {}): SystemScan {
  const record = { scan, scannedAt: now };
  writeJsonFile(path, record);
  return record;
}

export function isScanStale(
  record: SystemScan | null,
  { now = Date.now(), staleMs = weekMs }: { now?: number; staleMs?: number } = {},
): boolean {
  const age = record ? now - record.scannedAt : staleMs;
  // A scan from the future was made while the clock was ahead, and would count as fresh until then.
  return age < 0 || age >= staleMs;
}

export interface LoadScanOptions {
  now?: number;
  staleMs?: number;
  scan?: () => MachineShape;
}

/** What can't be stored is used all the same, and looked up again at the next start. */
export function loadOrRefreshScan(
  path: string,
  { now = Date.now(), staleMs, scan = scanMachineShape }: LoadScanOptions = {},
): SystemScan {
  const stored = readSystemScan(path);
  if (stored && !isScanStale(stored, { now, staleMs })) return stored;
  const found = scan();
  try {
    return writeSystemScan(path, found, { now });
  } catch {
    return { scan: found, scannedAt: now };
  }
}
