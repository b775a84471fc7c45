/** A lock between processes: a file that names its holder. Whoever waits for it blocks the thread. */
import { randomUUID } from "node:crypto";
import { closeSync, openSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { isRecord, parseJson } from "../../../common/records.ts";

export interface FileLock {
  readonly path: string;
  /** False once another process took this lock for an abandoned one and has it now. */
  held(): boolean;
  release(): void;
}

export interface FileLockOptions {
  /** How long to wait for another holder. */
  timeoutMs?: number;
  /** The age from which a lock that names nobody counts as abandoned. */
  staleMs?: number;
  /** The age from which the holder's process id is assumed to belong to another process. */
  reusedPidAfterMs?: number;
  now?: () => number;
  processAlive?: (pid: number) => boolean;
  token?: string;
}

export class FileLockBusyError extends Error {
  override readonly name = "FileLockBusyError";

  constructor(path: string) {
    super(`${path} is held by another process`);
  }
}

const retryMs = 10;

export function acquireFileLock(
  path: string,
  {
    timeoutMs = 2000,
    staleMs = 30_000,
    reusedPidAfterMs = 86_400_000,
    now = Date.now,
    processAlive: isAlive = processAlive,
    token = randomUUID(),
  }: FileLockOptions = {},
): FileLock {
  const held = () => holderOf(path)?.token === token;
  const lock: FileLock = {
    path,
    held,
    release() {
      if (held()) rmSync(path, { force: true });
    },
  };
  const create = () => createExclusively(path, { pid: process.pid, createdAt: now(), token });
  // Not by the clock of the day, which may be set back meanwhile.
  const deadline = performance.now() + timeoutMs;
  while (!create()) {
    if (performance.now() < deadline) {
      sleep(retryMs);
      continue;
    }
    const changedAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs;
    if (changedAt === undefined) continue;
    const holder = holderOf(path);
    const isLive = holder
      ? isAlive(holder.pid) && now() - holder.createdAt < reusedPidAfterMs
      : now() - changedAt < staleMs;
    if (isLive) throw new FileLockBusyError(path);
    rmSync(path, { force: true });
  }
  return lock;
}

/** Also for a process of somebody else, which may not be signalled. */
export function processAlive(pid: number): boolean {
  if (!Number.isSafeInteger(pid) || pid <= 0) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EPERM";
  }
}

interface LockHolder {
  pid: number;
  createdAt: number;
  token: string;
}

/** False when the file exists. */
function createExclusively(path: string, holder: LockHolder): boolean {
  let file: number;
  try {
    file = openSync(path, "wx", 0o600);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
  try {
    writeFileSync(file, `${JSON.stringify(holder)}\n`);
    closeSync(file);
    return true;
  } catch (error) {
    try {
      closeSync(file);
    } finally {
      rmSync(path, { force: true });
    }
    throw error;
  }
}

/** Null for a missing file and for one that names nobody, perhaps because it is just being written. */
function holderOf(path: string): LockHolder | null {
  try {
    const holder = parseJson(readFileSync(path, "utf8"));
    if (!isRecord(holder)) return null;
    const { pid, createdAt, token } = holder;
    const isWhole = Number.isInteger(pid) && Number.isFinite(createdAt) && typeof token === "string";
    return isWhole ? (holder as unknown as LockHolder) : null;
  } catch {
    return null;
  }
}

/** Without keeping a processor busy. */
function sleep(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
