/** Tells of the files that appear in a folder, each once it is whole. */
import { type Dirent, readdirSync, type Stats, statSync } from "node:fs";
import { opendir, readdir, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { hookSourceKinds } from "../../../common/hooks/hookSource.ts";
import { errorText } from "../../../common/records.ts";
import { compositeKey } from "../../../common/text/text.ts";
import { WorkQueues } from "../../core/files/workQueues.ts";
import { unrefTimeout } from "../../core/process/unrefTimeout.ts";
import { diskOf, folderIdentity } from "./folderIdentity.ts";
import type { HookEvent } from "./hookEvent.ts";
import { isPassing, keepsName } from "./passingFiles.ts";
import { watchFolder } from "./watchFolder.ts";

export interface FileCreatedOptions {
  /** Absolute. */
  directory: string;
  /** Of the folder that is meant, as `folderIdentity` told it: a disk that doesn't answer would hold up everything. */
  identity: string;
  recursive: boolean;
  /** The end of the names that count; empty for all. */
  pattern: string;
  onEvent(event: HookEvent): void;
  /** The folder is gone, or can't be watched any more. Nothing else follows. */
  onLost(reason: string): void;
  /** How long a file must have stayed the same: one that is still being written is told of once. */
  settleMs?: number;
  /** How often to look whether the folder is still the one at its path. */
  checkMs?: number;
}

interface Arrival {
  notice: string;
  /** True for a file that is new or replaced another one, false for one that was there and has changed. */
  hasCome: boolean;
  /** How the file looked, and since when. */
  state: string;
  since: number;
}

/** How many files are remembered as they were at the beginning. */
const maxKnownFiles = 20_000;
const maxAnswerMs = 1000;
/** The times of files may be a little behind. */
const clockStepMs = 20;
/** A disk that doesn't answer keeps one of the few threads for files, and not one for each hook on it. */
const disks = new WorkQueues();

export interface CloseOptions {
  /** Tells at once of the files that have appeared but may not be whole yet. */
  tellsRest?: boolean;
}

/** Answers the way to stop. Rejects when the folder can't be watched. */
export async function openFileCreatedSource(
  options: FileCreatedOptions,
): Promise<(how?: CloseOptions) => void> {
  const {
    directory,
    identity,
    recursive,
    pattern,
    onEvent,
    onLost,
    settleMs = 2000,
    checkMs = 60_000,
  } = options;
  const openedAt = Date.now();
  const arrivals = new Map<string, Arrival>();
  /** The files that were there before or have been told of, as they looked then. */
  const known = new Map<string, string>();
  let endWatch = () => {};
  let cancel: (() => void) | null = null;
  let isClosed = false;
  let isFolderInDoubt = false;
  /** When the look began that is under way. */
  let lookedAt = Number.POSITIVE_INFINITY;
  const ask = <Answer>(question: () => Promise<Answer>) => disks.run(diskOf(identity), question);
  const statusOf = (name: string) => ask(() => stat(resolve(directory, name))).catch(() => null);

  // Nothing tells when a drive was put in anew, or a folder above this one has another name.
  const check = setInterval(() => {
    isFolderInDoubt = true;
    lookSoon();
  }, checkMs).unref();

  try {
    endWatch = await watchFolder({
      directory,
      recursive,
      ask,
      onNotice,
      onError: (error) => lose(errorText(error)),
    });
  } catch (error) {
    close();
    throw error;
  }
  // It may have been lost meanwhile.
  if (isClosed) endWatch();
  void noteKnown("");

  function onNotice(notice: string, name: string | null): void {
    // What happens to the folder itself is told of under its own name.
    isFolderInDoubt ||= name === null || name === basename(directory);
    if (name?.endsWith(pattern) && !isPassing(name)) {
      const hasCome = notice === "rename" || arrivals.get(name)?.hasCome === true;
      arrivals.set(name, { notice, hasCome, state: "", since: performance.now() });
    }
    lookSoon();
  }

  async function noteKnown(folder: string): Promise<void> {
    try {
      for await (const entry of entriesOf(join(directory, folder))) {
        if (isClosed || known.size === maxKnownFiles) return;
        const name = join(folder, entry.name);
        if (recursive && entry.isDirectory()) await noteKnown(name);
        if (!name.endsWith(pattern)) continue;
        const status = await statusOf(name);
        if (!status) continue;
        if (status.ctimeMs < openedAt - clockStepMs) known.set(name, stateOf(status));
        // It may have come before its folder was watched. The clock of a share can be far ahead.
        else if (status.ctimeMs <= Date.now()) onNotice("change", name);
      }
    } catch {
      // A file that can't be read now may pass for a new one when its rights change.
    }
  }

  async function* entriesOf(folder: string): AsyncGenerator<Dirent> {
    const entries = await ask(() => opendir(folder));
    try {
      for (let entry = await ask(() => entries.read()); entry; entry = await ask(() => entries.read())) {
        yield entry;
      }
    } finally {
      await entries.close();
    }
  }

  function lookSoon(): void {
    if (!isClosed) cancel ??= unrefTimeout(() => void look(), settleMs / 4);
  }

  async function look(): Promise<void> {
    lookedAt = performance.now();
    // A watch stays with a folder that was moved or deleted, and is silent from then on.
    if (isFolderInDoubt) {
      isFolderInDoubt = false;
      const found = await folderIdentity(directory).catch(() => null);
      if (isClosed) return;
      if (found !== identity) return lose(`${directory} is gone`);
    }
    for (const [name, arrival] of arrivals) {
      const status = await statusOf(name);
      if (isClosed) return;
      // It was written to just while it was looked at.
      if (arrivals.get(name) !== arrival) continue;
      const state = status ? stateOf(status) : "none";
      if (state !== arrival.state) Object.assign(arrival, { state, since: performance.now() });
      else if (performance.now() - arrival.since >= settleMs) {
        const path = resolve(directory, name);
        const siblings = status?.size === 0 ? await ask(() => readdir(dirname(path))).catch(() => []) : [];
        if (isClosed) return;
        if (arrivals.get(name) !== arrival) continue;
        arrivals.delete(name);
        if (!keepsName(path, siblings)) announceFile(name, arrival, status);
      }
    }
    cancel = null;
    lookedAt = Number.POSITIVE_INFINITY;
    if (arrivals.size > 0 || isFolderInDoubt) lookSoon();
  }

  function announceFile(name: string, { notice, hasCome }: Arrival, status: Stats | null): void {
    if (status?.isDirectory()) return;
    // Only its rights have changed, or what else is noted of it.
    if (!hasCome && status && known.get(name) === stateOf(status)) return;
    if (status && known.size < maxKnownFiles) known.set(name, stateOf(status));
    const event = fileCreatedEvent({ path: resolve(directory, name), notice, status });
    if (event) onEvent(event);
  }

  function close({ tellsRest = false }: CloseOptions = {}): void {
    isClosed = true;
    cancel?.();
    clearInterval(check);
    endWatch();
    // A disk that hasn't answered by now would hold up the end of the program.
    if (!tellsRest || performance.now() - lookedAt > maxAnswerMs) return;
    for (const [name, arrival] of arrivals) {
      const path = resolve(directory, name);
      const status = statSync(path, { throwIfNoEntry: false });
      const siblings = status?.size === 0 ? readdirSync(dirname(path)) : [];
      if (status && !keepsName(path, siblings)) announceFile(name, arrival, status);
    }
    arrivals.clear();
  }

  function lose(reason: string): void {
    if (isClosed) return;
    close();
    onLost(reason);
  }

  return close;
}

/** Null for a file that went away. Each new state of a file is an event of its own. */
export function fileCreatedEvent({
  path,
  notice = "rename",
  status,
}: {
  path: string;
  notice?: string;
  status: Pick<Stats, "mtimeMs" | "size"> | null;
}): HookEvent | null {
  if (!status && notice === "rename") return null;
  const { mtimeMs = 0, size = 0 } = status ?? {};
  const now = Date.now();
  const name = basename(path);
  return {
    eventId: compositeKey("file", path, mtimeMs, size),
    type: hookSourceKinds["file-created"].eventType,
    occurredAt: mtimeMs > 0 ? mtimeMs : now,
    receivedAt: now,
    summary: `File created: ${name}`,
    payload: { path, name, eventType: notice, size, modifiedAt: status ? mtimeMs : null },
  };
}

/** Changes with each write. */
const stateOf = ({ mtimeMs, size }: Stats) => `${mtimeMs} ${size}`;
