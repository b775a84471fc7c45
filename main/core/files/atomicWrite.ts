/** How the program replaces a whole state file: readers see the old file or the new one. */

import { randomUUID } from "node:crypto";
import fs from "node:fs";
import { basename, dirname, join } from "node:path";
import { attemptQuietly } from "../../../common/records.ts";

export interface AtomicWriteOptions {
  /** Permission bits of the new file; default 0600. */
  mode?: number;
  /** When temporary files that a crash left beside the target are removed; "once" for each target and process. */
  sweep?: "once" | "always" | "never";
  uuid?: () => string;
  /** The age from which a temporary file counts as left over. */
  staleMs?: number;
  /** What the names of the temporary files begin with; default the target's own name. */
  temporaryName?: string;
}

const privateFile = 0o600;
const oneHourMs = 3_600_000;
const sweptTargets = new Set<string>();

export async function atomicWriteFile(
  target: string,
  data: string | Uint8Array | AsyncIterable<string>,
  options: AtomicWriteOptions = {},
): Promise<void> {
  const mode = options.mode ?? privateFile;
  const stem = temporaryStem(target, options);
  const temporary = temporaryPath(stem, options.uuid);
  let file: fs.promises.FileHandle | undefined;
  try {
    file = await fs.promises.open(temporary, "wx", mode);
    // The process's file-creation mask must not decide the mode.
    await file.chmod(mode);
    await fs.promises.writeFile(file, data);
    await file.sync();
    await file.close();
    file = undefined;
    await fs.promises.rename(temporary, target);
  } catch (error) {
    await file?.close().catch(() => {});
    if (!isNameTaken(error)) await fs.promises.rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  if (shouldSweep(target, options.sweep)) await sweepStaleTemps(stem, options.staleMs);
}

/** The same, blocking; for small documents. */
export function atomicWriteFileSync(
  target: string,
  data: string | Uint8Array,
  options: AtomicWriteOptions = {},
): void {
  const mode = options.mode ?? privateFile;
  const stem = temporaryStem(target, options);
  const temporary = temporaryPath(stem, options.uuid);
  let file: number | undefined;
  try {
    file = fs.openSync(temporary, "wx", mode);
    fs.fchmodSync(file, mode);
    fs.writeFileSync(file, data);
    fs.fsyncSync(file);
    const written = file;
    file = undefined;
    fs.closeSync(written);
    fs.renameSync(temporary, target);
  } catch (error) {
    if (file !== undefined) attemptQuietly(() => fs.closeSync(file as number), undefined);
    if (!isNameTaken(error)) attemptQuietly(() => fs.rmSync(temporary, { force: true }), undefined);
    throw error;
  }
  if (shouldSweep(target, options.sweep)) sweepStaleTempsSync(stem, options.staleMs);
}

/** Removes temporary files of a target that are older than `staleMs`. Never fails. */
export async function sweepStaleTemps(target: string, staleMs = oneHourMs): Promise<void> {
  const folder = dirname(target);
  const names = await fs.promises.readdir(folder).catch(() => []);
  for (const name of names.filter((name) => isTemporaryOf(target, name))) {
    const path = join(folder, name);
    const stat = await fs.promises.stat(path).catch(() => null);
    if (stat && isStale(stat, staleMs)) await fs.promises.rm(path, { force: true }).catch(() => {});
  }
}

function sweepStaleTempsSync(target: string, staleMs = oneHourMs): void {
  const folder = dirname(target);
  const names = attemptQuietly(() => fs.readdirSync(folder), []);
  for (const name of names.filter((name) => isTemporaryOf(target, name))) {
    attemptQuietly(() => {
      const path = join(folder, name);
      if (isStale(fs.statSync(path), staleMs)) fs.rmSync(path, { force: true });
    }, undefined);
  }
}

function temporaryStem(target: string, { temporaryName }: AtomicWriteOptions): string {
  return temporaryName ? join(dirname(target), temporaryName) : target;
}

function temporaryPath(stem: string, uuid: () => string = randomUUID): string {
  return `${stem}.${process.pid}.${uuid()}.tmp`;
}

function isTemporaryOf(target: string, name: string): boolean {
  return name.startsWith(`${basename(target)}.`) && name.endsWith(".tmp");
}

function isStale(stat: fs.Stats, staleMs: number): boolean {
  return stat.mtimeMs <= Date.now() - staleMs;
}

/** Another write owns a temporary file of that name, so it isn't ours to remove. */
function isNameTaken(error: unknown): boolean {
  const { code, syscall } = error as NodeJS.ErrnoException;
  return code === "EEXIST" && syscall === "open";
}

function shouldSweep(target: string, sweep: AtomicWriteOptions["sweep"] = "once"): boolean {
  if (sweep !== "once") return sweep === "always";
  if (sweptTargets.has(target)) return false;
  sweptTargets.add(target);
  return true;
}
