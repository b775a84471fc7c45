/** Remembers each file before a turn changes it, so that the user can see what changed and put it back. */
import { randomUUID } from "node:crypto";
import fs from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import type { SessionRow } from "../../../../common/sessions/sessionEvent.ts";
import type { FileRewindResult } from "../../../../common/sessions/sessionRecords.ts";
import { WorkQueues } from "../../files/workQueues.ts";
import { writeInPlace } from "../../files/writeInPlace.ts";
import { snapshotsName } from "../sessionFolder.ts";
import { isMadeId, isSessionId } from "../sessionId.ts";
import { FileReader, type FileState, placeOf, readFileState } from "./fileState.ts";
import { countLineChanges } from "./lineChanges.ts";
import {
  type EntryChange,
  type Manifest,
  maxEntries,
  type SnapshotEntry,
  SnapshotFolder,
} from "./snapshotFolder.ts";

export interface FileChange extends EntryChange {
  path: string;
}

export type RewindError =
  "not-found" | "snapshot-incomplete" | "nothing-to-rewind" | "unavailable" | "conflict" | "restore-failed";

export interface RewindResult extends FileRewindResult {
  files: FileChange[];
  error?: RewindError;
}

export interface TurnSnapshot {
  turnId: string;
  /** Completes when the files of earlier turns have been looked at: to be awaited before the first tool runs. */
  ready: Promise<void>;
  /** Awaited before a tool changes a file. */
  beforeFileMutation(path: string): Promise<void>;
  /** The `file_changes` row of the turn, or null when nothing changed. */
  finish(): Promise<SessionRow<"file_changes"> | null>;
}

export interface FileSnapshotOptions {
  now?: () => number;
  retentionMs?: number;
  maxTurns?: number;
}

const monthMs = 2_592_000_000;
const defaultMaxTurns = 100;
const capturedAtOnce = 16;

export class FileSnapshotStore {
  readonly #root: string;
  readonly #now: () => number;
  readonly #retentionMs: number;
  readonly #maxTurns: number;
  readonly #files = new FileReader();
  /** The work of one session runs one after another: a sweep must not meet a backup that no manifest names yet. */
  readonly #queues = new WorkQueues();

  constructor(
    root: string,
    { now = Date.now, retentionMs = monthMs, maxTurns = defaultMaxTurns }: FileSnapshotOptions = {},
  ) {
    this.#root = resolve(root);
    this.#now = now;
    this.#retentionMs = retentionMs;
    this.#maxTurns = maxTurns;
  }

  /** Answers at once, never fails, and never lets the turn fail: what can't be recorded just can't be put back. */
  async beginTurn(sessionId: string, turnId: string = randomUUID()): Promise<TurnSnapshot> {
    if (!isSessionId(sessionId) || !isSessionId(turnId)) {
      return {
        turnId: isSessionId(turnId) ? turnId : "",
        ready: Promise.resolve(),
        beforeFileMutation: async () => {},
        finish: async () => null,
      };
    }
    const now = this.#now();
    const manifest: Manifest = { version: 1, turnId, createdAt: now, updatedAt: now, entries: [] };
    const { entries } = manifest;
    const folder = this.#folder(sessionId);
    /** Files of the last turn that no tool of this one has announced. */
    const onlyWatched = new Set<string>();
    /** False where the disk is full: changes are told all the same. */
    let hasFolder = false;
    const record = (work: () => Promise<void>) => this.#queues.run(sessionId, () => work().catch(() => {}));

    void this.cleanupSession(sessionId);
    const ready = record(async () => {
      const paths = await folder.trackedPaths();
      await folder.addTurn(turnId).then(
        () => {
          hasFolder = true;
        },
        () => {},
      );
      for (const path of paths) onlyWatched.add(path);
      // The first tool waits for this, and most of the time goes by until the disk has what it was given.
      for (let at = 0; at < paths.length; at += capturedAtOnce) {
        const some = paths.slice(at, at + capturedAtOnce);
        entries.push(...(await Promise.all(some.map((path) => captureFile(folder, path, this.#files)))));
      }
      await folder.storeManifest(manifest);
    });
    return {
      turnId,
      ready,
      beforeFileMutation: (path) =>
        record(async () => {
          const target = resolve(path);
          const place = placeOf(target);
          // A known file may have another name now, be it only in other capitals.
          const known = entries.find(
            (entry) =>
              entry.path === target || ((entry.beforePlace ?? entry.path) === place && isSamePlace(entry)),
          );
          onlyWatched.delete(known?.path ?? target);
          if (known) return;
          if (entries.length >= maxEntries) {
            // Otherwise a long session would end up watching old files and record none of the new ones.
            const spare = entries.findIndex((entry) => onlyWatched.has(entry.path));
            if (spare < 0) return;
            entries.splice(spare, 1);
          }
          entries.push(await captureFile(folder, target, this.#files));
          await folder.storeManifest(manifest);
        }),
      finish: async () => {
        let files: FileChange[] = [];
        await record(async () => {
          if (hasFolder) await folder.assertTurn(turnId);
          files = await finishTurn(folder, manifest, this.#files);
        });
        await this.cleanupSession(sessionId);
        return files.length > 0 ? { type: "file_changes", turnId, files } : null;
      },
    };
  }

  rewind(sessionId: string, turnId: string): Promise<RewindResult> {
    const failed = (
      error: RewindError,
      files: FileChange[] = [],
      more: Partial<RewindResult> = {},
    ): RewindResult => ({
      ok: false,
      sessionId,
      turnId,
      files,
      error,
      ...more,
    });
    if (!isSessionId(sessionId) || !isSessionId(turnId)) return Promise.resolve(failed("not-found"));
    return this.#queues.run(sessionId, async () => {
      const folder = this.#folder(sessionId);
      const manifest = await folder.manifest(turnId);
      if (!manifest) return failed("not-found");
      const changed = manifest.entries.filter((entry) => entry.change);
      const files = changed.map(fileChange);
      const isComplete = manifest.entries.length > 0 && manifest.entries.every((entry) => entry.afterState);
      if (!isComplete) return failed("snapshot-incomplete", files);
      if (changed.length === 0) return failed("nothing-to-rewind", files);

      const conflicts: string[] = [];
      for (const entry of changed) {
        if (!(await isAsLeft(folder, manifest, entry))) conflicts.push(entry.path);
      }
      if (conflicts.length > 0) {
        const lost = changed.some((entry) => !entry.change?.rewindable);
        return failed(lost ? "unavailable" : "conflict", files, { conflicts });
      }
      // All backups are looked at before the first file is written: half a turn put back is worse than none.
      for (const entry of changed) {
        const error = await backupError(folder, turnId, entry);
        if (error) return failed(error, files, { conflicts: [entry.path], restored: [] });
      }
      try {
        // Without this note, a rewind that breaks off could never be ended.
        await folder.storeManifest({ ...manifest, rewindStartedAt: this.#now() });
      } catch {
        return failed("restore-failed", files, { conflicts: [], restored: [] });
      }
      const restored: string[] = [];
      for (const entry of changed) {
        try {
          await restoreFile(folder, turnId, entry);
        } catch {
          return failed("restore-failed", files, { conflicts: [entry.path], restored });
        }
        restored.push(entry.path);
      }
      const { rewindStartedAt: _, ...rest } = manifest;
      await folder.storeManifest({ ...rest, rewoundAt: this.#now() }).catch(() => {});
      return { ok: true, sessionId, turnId, files, restored };
    });
  }

  async cleanup(): Promise<void> {
    const names = await fs.readdir(this.#root).catch(() => []);
    for (const name of names.filter(isMadeId)) await this.cleanupSession(name);
  }

  /** Removes what is past its time or number. */
  cleanupSession(sessionId: string): Promise<void> {
    if (!isSessionId(sessionId)) return Promise.resolve();
    const limits = { oldest: this.#now() - this.#retentionMs, maxTurns: this.#maxTurns };
    return this.#queues.run(sessionId, () =>
      this.#folder(sessionId)
        .sweep(limits)
        .catch(() => {}),
    );
  }

  #folder(sessionId: string): SnapshotFolder {
    return new SnapshotFolder(join(this.#root, sessionId, snapshotsName));
  }
}

/** How a file changed; whether that can be undone depends on what is known of it before and after. */
export function snapshotLineChanges(
  entry: SnapshotEntry,
  after: FileState,
  before: Buffer | null,
): EntryChange {
  const wasCreated = entry.beforeState === "missing" && after.kind === "present";
  const old = wasCreated ? Buffer.alloc(0) : before;
  const isKnown = entry.beforeState === "present" && after.kind !== "unavailable";
  if (!(wasCreated || isKnown) || !old)
    return { insertions: 0, deletions: 0, rewindable: false, approximate: true };
  const { insertions, deletions, ...rest } = countLineChanges(
    old,
    after.kind === "present" ? after.content : Buffer.alloc(0),
  );
  return { insertions, deletions, rewindable: true, ...rest };
}

async function captureFile(folder: SnapshotFolder, path: string, reader: FileReader): Promise<SnapshotEntry> {
  const known = await reader.read(path);
  const isReadAgain = known.kind === "present" && !known.content && !(await folder.isKept(known.hash));
  const state = isReadAgain ? await readFileState(path) : known;
  const place = placeOf(path);
  const file = { path, ...(place !== path && { beforePlace: place }) };
  if (state.kind === "missing") return { ...file, beforeState: "missing" };
  const beforeBytes = state.bytes;
  if (state.kind === "unavailable")
    return { ...file, beforeState: "unavailable", beforeBytes, beforeReason: state.reason };
  const { hash, mode, content } = state;
  try {
    if (content) await folder.keep(hash, content);
  } catch {
    const beforeReason = "backup-write-failed";
    // The hash still tells whether the turn changes the file.
    return { ...file, beforeState: "unavailable", beforeHash: hash, beforeBytes, beforeReason };
  }
  return {
    ...file,
    beforeState: "present",
    beforeHash: hash,
    beforeBytes,
    beforeMode: mode,
    backupHash: hash,
  };
}

async function finishTurn(
  folder: SnapshotFolder,
  manifest: Manifest,
  reader: FileReader,
): Promise<FileChange[]> {
  for (const entry of manifest.entries) {
    const known = await reader.read(entry.path);
    entry.afterState = known.kind;
    if (known.kind === "present") entry.afterHash = known.hash;
    if (known.kind !== "missing" && known.bytes !== undefined) entry.afterBytes = known.bytes;
    if (known.kind === "unavailable") entry.afterReason = known.reason;
    const isSame =
      known.kind === "present" ? known.hash === entry.beforeHash : known.kind === entry.beforeState;
    if (isSame) continue;
    const state =
      known.kind === "present" && !known.content ? await readFileState(entry.path) : (known as FileState);
    const before = await folder.backup(manifest.turnId, entry);
    entry.change = snapshotLineChanges(entry, state, before);
    if (!isSamePlace(entry)) entry.change.rewindable = false;
  }
  const changed = manifest.entries.filter((entry) => entry.change);
  await folder.storeManifest(manifest).catch(() => {
    // Without its manifest the turn can't be found again.
    for (const { change } of changed) if (change) change.rewindable = false;
  });
  // The next turn then watches the files of an earlier one.
  await folder.storeTrackedPaths(manifest.entries.map(({ path }) => path)).catch(() => {});
  return changed.map(fileChange);
}

function fileChange({ path, change }: SnapshotEntry): FileChange {
  return { path, ...(change as EntryChange) };
}

/** Through a link that was set anew, a file would be written that has nothing to do with the old one. */
function isSamePlace({ path, beforePlace = path }: SnapshotEntry): boolean {
  return placeOf(path) === beforePlace;
}

/** Whether nobody has touched a file since the turn, so that nothing is lost when it is put back. */
async function isAsLeft(folder: SnapshotFolder, manifest: Manifest, entry: SnapshotEntry): Promise<boolean> {
  if (!entry.change?.rewindable || !isSamePlace(entry)) return false;
  const state = await readFileState(entry.path);
  const isUntouched =
    state.kind === entry.afterState && (state.kind !== "present" || state.hash === entry.afterHash);
  if (isUntouched || manifest.rewindStartedAt === undefined) return isUntouched;
  // An earlier rewind broke off: it may have put this file back, or only its beginning.
  if (state.kind !== "present") return state.kind === entry.beforeState;
  const before = await folder.backup(manifest.turnId, entry);
  return before?.subarray(0, state.bytes).equals(state.content) ?? false;
}

async function backupError(
  folder: SnapshotFolder,
  turnId: string,
  entry: SnapshotEntry,
): Promise<RewindError | null> {
  if (entry.beforeState === "missing") return null;
  if (entry.beforeState !== "present" || !(entry.backupHash || entry.backup)) return "unavailable";
  return (await folder.backup(turnId, entry)) ? null : "restore-failed";
}

async function restoreFile(folder: SnapshotFolder, turnId: string, entry: SnapshotEntry): Promise<void> {
  const { beforePlace: place = entry.path, beforeMode: mode } = entry;
  if (entry.beforeState === "missing") return fs.rm(place, { force: true });
  const content = await folder.backup(turnId, entry);
  if (!content) throw new Error("The backup is gone.");
  await fs.mkdir(dirname(place), { recursive: true });
  await writeInPlace(place, content, { mode });
}
