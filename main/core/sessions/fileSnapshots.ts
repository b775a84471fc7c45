/** Remembers each file before a turn changes it, so that the user can see what changed and put it back. */
import { randomUUID } from "node:crypto";
import fs from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { isRecord } from "../../../common/records.ts";
import type { SessionEvent } from "../../../common/sessionEvent.ts";
import { atomicWriteFile } from "../files/atomicWrite.ts";
import { contentHash, type FileState, readFileState } from "./fileState.ts";
import { countLineChanges, type LineChanges } from "./lineChanges.ts";
import { isSessionId } from "./sessionStore.ts";

/**
 * Filled in two steps: the "before" fields when the file is captured, the "after" fields when the
 * turn finishes. An entry without `afterState` belongs to a turn that never finished, and one
 * without `change` to a file that ended as it began.
 */
export interface SnapshotEntry {
  path: string;
  beforeState: FileState["kind"];
  beforeHash?: string;
  beforeBytes?: number;
  beforeReason?: string;
  /** Permission bits, for a file that has to be made anew. */
  beforeMode?: number;
  /** The name of the kept content. */
  backupHash?: string;
  /** A file of the turn's own folder, in older manifests. */
  backup?: string;
  afterState?: FileState["kind"];
  afterHash?: string;
  afterBytes?: number;
  afterReason?: string;
  change?: EntryChange;
}

interface EntryChange extends LineChanges {
  /**
   * A single false here makes `rewind` refuse the whole turn.
   */
  rewindable: boolean;
}

export interface FileChange extends EntryChange {
  path: string;
}

/**
 * Kept as `manifest.json` in the turn's folder. It is written at the start, after each newly
 * announced file and at the end, so the backups taken so far are named on disk.
 */
interface Manifest {
  version: 1;
  turnId: string;
  createdAt: number;
  updatedAt: number;
  entries: SnapshotEntry[];
  rewoundAt?: number;
}

/**
 * "unavailable" means that a change can't be undone at all, "conflict" that a file is no longer as
 * the turn left it. "restore-failed" can come when some files are already back; `restored` then
 * names them.
 */
export type RewindError =
  "not-found" | "snapshot-incomplete" | "nothing-to-rewind" | "unavailable" | "conflict" | "restore-failed";

export interface RewindResult {
  ok: boolean;
  sessionId: string;
  turnId: string;
  files: FileChange[];
  error?: RewindError;
  conflicts?: string[];
  restored?: string[];
}

/**
 * The order matters: a file announced only after its change would have the new content recorded as
 * the old one.
 */
export interface TurnSnapshot {
  turnId: string;
  /** Awaited before a tool changes a file. */
  beforeFileMutation(path: string): Promise<void>;
  /** The `file_changes` row of the turn, or null when nothing changed. */
  finish(): Promise<SessionEvent | null>;
}

export interface FileSnapshotOptions {
  now?: () => number;
  retentionMs?: number;
  maxTurns?: number;
}

/**
 * Thirty days of 86,400,000 ms.
 */
const monthMs = 2_592_000_000;
const mostTurns = 100;
/**
 * Limits both the entries of a turn and the list of watched files; watched files are captured
 * first and count towards it.
 */
const mostEntries = 256;

/**
 * Under the root, each session has a `file-snapshots` folder with one folder per turn for its
 * manifest, a `blobs` folder for contents named by their hash, and `tracked.json`, the files that
 * the next turn watches unasked. Only the queues live in memory, so a turn can still be rewound by
 * a new store on the same root.
 */
export class FileSnapshotStore {
  readonly #root: string;
  readonly #now: () => number;
  readonly #retentionMs: number;
  readonly #maxTurns: number;
  /** The work of one session runs one after another: a sweep must not meet a backup that no manifest names yet. */
  readonly #queues = new Map<string, Promise<unknown>>();

  constructor(
    root: string,
    { now = Date.now, retentionMs = monthMs, maxTurns = mostTurns }: FileSnapshotOptions = {},
  ) {
    // Made absolute once, so that a later change of the working folder doesn't move the store.
    this.#root = resolve(root);
    this.#now = now;
    this.#retentionMs = retentionMs;
    this.#maxTurns = maxTurns;
  }

  /** Never fails, and never lets the turn fail: what can't be recorded just can't be put back. */
  async beginTurn(sessionId: string, turnId: string = randomUUID()): Promise<TurnSnapshot> {
    // Both ids become folder names. With a bad one the caller gets a snapshot that does nothing,
    // and its turn goes on as usual.
    if (!isSessionId(sessionId) || !isSessionId(turnId)) {
      return {
        turnId: isSessionId(turnId) ? turnId : "",
        beforeFileMutation: async () => {},
        finish: async () => null,
      };
    }
    const now = this.#now();
    const manifest: Manifest = { version: 1, turnId, createdAt: now, updatedAt: now, entries: [] };
    const turnFolder = this.#turnFolder(sessionId, turnId);
    // After one failed step the later ones are skipped and `finish` gives null: a record with gaps
    // isn't reported as the turn's changes.
    let healthy = true;
    const record = (work: () => Promise<void>) =>
      this.#queue(sessionId, async () => {
        if (!healthy) return;
        try {
          await work();
        } catch {
          healthy = false;
        }
      });

    // Outside `record`, because it queues its own work: awaited from within queued work, it would
    // wait for itself forever.
    await this.cleanupSession(sessionId);
    await record(async () => {
      await fs.mkdir(join(turnFolder, "files"), { recursive: true });
      // Files of earlier turns are captured unasked, so that a change which no tool announces,
      // such as one by a shell command, is noticed too.
      for (const path of await this.#trackedPaths(sessionId)) {
        if (manifest.entries.length < mostEntries)
          manifest.entries.push(await this.#capture(sessionId, path));
      }
      // Stored before anything has changed. If the program ends during the turn, the entries lack
      // their `afterState`, and `rewind` answers "snapshot-incomplete".
      await this.#store(sessionId, manifest);
    });
    return {
      turnId,
      beforeFileMutation: (path) =>
        record(async () => {
          const target = resolve(path);
          // Only the first capture holds the content from before the turn; a second one could take
          // the turn's own change for it. As the calls are queued, two at once for the same path
          // can't both pass this check.
          if (
            manifest.entries.length >= mostEntries ||
            manifest.entries.some((entry) => entry.path === target)
          )
            return;
          // The user may have deleted the session meanwhile; its files must not come back.
          await fs.access(turnFolder);
          manifest.entries.push(await this.#capture(sessionId, target));
          await this.#store(sessionId, manifest);
        }),
      finish: async () => {
        let files: FileChange[] = [];
        await record(async () => {
          await fs.access(turnFolder);
          files = await this.#finishTurn(sessionId, manifest);
        });
        await this.cleanupSession(sessionId);
        // `files` stays empty when a step failed or nothing changed, and the turn gets no row in
        // either case.
        return healthy && files.length > 0 ? { type: "file_changes", turnId, files } : null;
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
    // Queued like a turn's own steps, so no sweep can remove a backup between the checks and the
    // writing.
    return this.#queue(sessionId, async () => {
      const manifest = await this.#manifest(sessionId, turnId);
      if (!manifest) return failed("not-found");
      const changed = manifest.entries.filter((entry) => entry.change);
      const files = changed.map(fileChange);
      const isComplete = manifest.entries.length > 0 && manifest.entries.every((entry) => entry.afterState);
      if (!isComplete) return failed("snapshot-incomplete", files);
      if (changed.length === 0) return failed("nothing-to-rewind", files);

      const conflicts: string[] = [];
      // Looks at every file before the first is written, so that a conflict in one leaves all of
      // them alone. A change that can't be undone counts as a conflict without a look at the disk.
      for (const entry of changed) {
        const isAsLeft = entry.change?.rewindable && equalsAfter(entry, await readFileState(entry.path));
        if (!isAsLeft) conflicts.push(entry.path);
      }
      if (conflicts.length > 0) {
        // One file that can't be undone decides the error, even when others merely changed since;
        // `conflicts` names both kinds.
        const lost = changed.some((entry) => !entry.change?.rewindable);
        return failed(lost ? "unavailable" : "conflict", files, { conflicts });
      }
      const restored: string[] = [];
      // Stops at the first failure. Files put back before it stay so, and are named in `restored`.
      for (const entry of changed) {
        const error = await this.#restore(sessionId, turnId, entry);
        if (error) return failed(error, files, { conflicts: [entry.path], restored });
        restored.push(entry.path);
      }
      // The files are back by now, so failing to note the time doesn't make the rewind a failure.
      await this.#store(sessionId, { ...manifest, rewoundAt: this.#now() }).catch(() => {});
      return { ok: true, sessionId, turnId, files, restored };
    });
  }

  async cleanup(): Promise<void> {
    // A root that doesn't exist yet counts as empty, and names that aren't session ids are passed
    // over.
    for (const name of await fs.readdir(this.#root).catch(() => [])) await this.cleanupSession(name);
  }

  /** Removes turns past their time or number, then the contents that none of the others needs. */
  cleanupSession(sessionId: string): Promise<void> {
    if (!isSessionId(sessionId)) return Promise.resolve();
    return this.#queue(sessionId, () => this.#sweep(sessionId).catch(() => {}));
  }

  /**
   * Starts the work once all earlier work of the session has settled. The caller gets its failure
   * through `result`, while the queue holds a copy that can't fail, so the next work runs anyway.
   */
  #queue<T>(sessionId: string, work: () => Promise<T>): Promise<T> {
    const result = (this.#queues.get(sessionId) ?? Promise.resolve()).then(work);
    const settled = result.catch(() => {});
    this.#queues.set(sessionId, settled);
    void settled.then(() => {
      // Only the last in the queue clears the entry. With A and B queued, the map holds B's
      // promise when A settles; deleting it then would let C start beside B.
      if (this.#queues.get(sessionId) === settled) this.#queues.delete(sessionId);
    });
    return result;
  }

  #folder(sessionId: string): string {
    return join(this.#root, sessionId, "file-snapshots");
  }

  #turnFolder(sessionId: string, turnId: string): string {
    return join(this.#folder(sessionId), turnId);
  }

  /**
   * Equal contents share one blob, across files and turns alike.
   */
  #blob(sessionId: string, hash: string): string {
    return join(this.#folder(sessionId), "blobs", `${hash}.bin`);
  }

  async #trackedPaths(sessionId: string): Promise<string[]> {
    const tracked = await readJson(join(this.#folder(sessionId), "tracked.json"));
    // A missing or unusable list just means that the turn watches only what is announced.
    const paths =
      isRecord(tracked) && tracked.version === 1 && Array.isArray(tracked.paths) ? tracked.paths : [];
    return paths
      .filter((path) => typeof path === "string" && path !== "")
      .slice(0, mostEntries)
      .map((path: string) => resolve(path));
  }

  /**
   * A backup that can't be written marks only this file as unavailable; the turn's record stays
   * usable for the others.
   */
  async #capture(sessionId: string, path: string): Promise<SnapshotEntry> {
    const state = await readFileState(path);
    if (state.kind === "missing") return { path, beforeState: "missing" };
    const beforeBytes = state.bytes;
    if (state.kind === "unavailable")
      return { path, beforeState: "unavailable", beforeBytes, beforeReason: state.reason };
    const { hash, mode } = state;
    try {
      const blob = this.#blob(sessionId, hash);
      // The name is the hash of the content, so a blob that exists needn't be written again.
      if (!(await exists(blob))) await writeWithFolder(blob, state.content);
      return {
        path,
        beforeState: "present",
        beforeHash: hash,
        beforeBytes,
        beforeMode: mode,
        backupHash: hash,
      };
    } catch {
      return { path, beforeState: "unavailable", beforeBytes, beforeReason: "backup-write-failed" };
    }
  }

  async #finishTurn(sessionId: string, manifest: Manifest): Promise<FileChange[]> {
    for (const entry of manifest.entries) {
      const state = await readFileState(entry.path);
      entry.afterState = state.kind;
      if (state.kind === "present") entry.afterHash = state.hash;
      // The size may be known even when the content isn't available.
      if (state.kind !== "missing" && state.bytes !== undefined) entry.afterBytes = state.bytes;
      if (state.kind === "unavailable") entry.afterReason = state.reason;
      // Missing before and after is no change: the file was announced but never made. Unavailable
      // both times counts as the same too, as there are no contents to compare.
      const isSame =
        state.kind === entry.beforeState && (state.kind !== "present" || state.hash === entry.beforeHash);
      if (isSame) continue;
      // Read back from the disk, so a change is called rewindable only if its backup could be read
      // and matched its hash.
      const before = await this.#backup(sessionId, manifest.turnId, entry);
      entry.change = snapshotLineChanges(entry, state, before);
    }
    const changed = manifest.entries.filter((entry) => entry.change);
    await this.#store(sessionId, manifest).catch(() => {
      // Without its manifest the turn can't be found again.
      for (const { change } of changed) if (change) change.rewindable = false;
    });
    // The entries include the files watched from before, so the list grows: if one turn announces
    // `a` and the next `b`, the third watches both.
    const paths = [...new Set(manifest.entries.map(({ path }) => resolve(path)))].slice(0, mostEntries);
    await writeWithFolder(
      join(this.#folder(sessionId), "tracked.json"),
      JSON.stringify({ version: 1, paths }),
    );
    return changed.map(fileChange);
  }

  /** The content before the turn, only when it is what was kept; null when there is none. */
  async #backup(sessionId: string, turnId: string, entry: SnapshotEntry): Promise<Buffer | null> {
    // An older entry's backup is cut to its bare file name, so that "x/y/3" is looked up as "3" in
    // the turn's own folder.
    const file = entry.backupHash
      ? this.#blob(sessionId, entry.backupHash)
      : entry.backup &&
        join(this.#turnFolder(sessionId, turnId), "files", entry.backup.replace(/^.*[\\/]/, ""));
    const content = file ? await fs.readFile(file).catch(() => null) : null;
    // An empty file is no special case: a buffer of length zero is still truthy, here and in
    // `#restore`.
    return content && contentHash(content) === entry.beforeHash ? content : null;
  }

  async #restore(sessionId: string, turnId: string, entry: SnapshotEntry): Promise<RewindError | null> {
    try {
      if (entry.beforeState === "missing") {
        // Undoes a creation. `force` accepts that the file is already gone; folders that the turn
        // made for it stay.
        await fs.rm(entry.path, { force: true });
        return null;
      }
      if (entry.beforeState !== "present" || !(entry.backupHash || entry.backup)) return "unavailable";
      const content = await this.#backup(sessionId, turnId, entry);
      if (!content) return "restore-failed";
      // The turn may have deleted the folder along with the file. The mode below takes effect only
      // when the file is created.
      await fs.mkdir(dirname(entry.path), { recursive: true });
      // In place, so that a link stays a link and a file keeps its rights.
      await fs.writeFile(entry.path, content, { mode: entry.beforeMode ?? 0o666 });
      return null;
    } catch {
      return "restore-failed";
    }
  }

  /**
   * Null for a manifest that is missing, malformed or of another version; `rewind` then reports
   * "not-found", and the sweep judges the turn by its folder's age.
   */
  async #manifest(sessionId: string, turnId: string): Promise<Manifest | null> {
    const manifest = await readJson(join(this.#turnFolder(sessionId, turnId), "manifest.json"));
    const isValid =
      isRecord(manifest) &&
      manifest.version === 1 &&
      typeof manifest.turnId === "string" &&
      Array.isArray(manifest.entries);
    return isValid ? (manifest as unknown as Manifest) : null;
  }

  /**
   * Creates the turn's folder if need be, which is why a running turn checks that it still exists
   * before storing.
   */
  #store(sessionId: string, manifest: Manifest): Promise<void> {
    const file = join(this.#turnFolder(sessionId, manifest.turnId), "manifest.json");
    return writeWithFolder(file, JSON.stringify(manifest));
  }

  /**
   * Throws when the session has no snapshots yet; `cleanupSession` ignores that.
   */
  async #sweep(sessionId: string): Promise<void> {
    const folder = this.#folder(sessionId);
    const names = (await fs.readdir(folder, { withFileTypes: true }))
      .filter((entry) => entry.isDirectory() && entry.name !== "blobs" && isSessionId(entry.name))
      .map(({ name }) => name);
    const turns: { name: string; time: number; manifest: Manifest | null }[] = [];
    for (const name of names) {
      const manifest = await this.#manifest(sessionId, name);
      // Without a readable manifest the folder's own time counts, and failing that 0, which is
      // older than any usual limit.
      const time = manifest?.createdAt ?? (await fs.stat(join(folder, name)).catch(() => null))?.mtimeMs ?? 0;
      turns.push({ name, time, manifest });
    }
    const oldest = this.#now() - this.#retentionMs;
    // First by age, then by number: with room for two, the turns t1, t2 and t3 leave t2 and t3.
    const kept = turns
      .filter(({ time }) => time > oldest)
      .sort((a, b) => a.time - b.time)
      .slice(-this.#maxTurns);
    // Turns go before blobs. If the sweep is cut short, some unneeded contents remain for the next
    // one, but no manifest loses a content it names.
    for (const turn of turns) {
      if (!kept.includes(turn)) await fs.rm(join(folder, turn.name), { recursive: true, force: true });
    }
    // An entry without a backup yields "undefined.bin", which matches no blob and so does no harm.
    const needed = new Set(
      kept.flatMap(({ manifest }) => manifest?.entries.map(({ backupHash }) => `${backupHash}.bin`) ?? []),
    );
    for (const name of await fs.readdir(join(folder, "blobs")).catch(() => [])) {
      if (!needed.has(name)) await fs.rm(join(folder, "blobs", name), { force: true });
    }
  }
}

/** How a file changed; whether that can be undone depends on what is known of it before and after. */
export function snapshotLineChanges(
  entry: SnapshotEntry,
  after: FileState,
  before: Buffer | null,
): EntryChange {
  // A new file has no backup; an empty buffer stands for its old content, so all its lines count
  // as inserted.
  const wasCreated = entry.beforeState === "missing" && after.kind === "present";
  const old = wasCreated ? Buffer.alloc(0) : before;
  // Includes a file that is gone afterwards: its old lines then count as deleted, and the backup
  // can bring it back.
  const isKnown = entry.beforeState === "present" && after.kind !== "unavailable";
  if (!(wasCreated || isKnown) || !old)
    return { insertions: 0, deletions: 0, rewindable: false, approximate: true };
  const { insertions, deletions, ...rest } = countLineChanges(
    old,
    after.kind === "present" ? after.content : Buffer.alloc(0),
  );
  // `rest` passes on the mark that the counts are only approximate.
  return { insertions, deletions, rewindable: true, ...rest };
}

/**
 * Callers pass only entries with a `change`; the cast relies on that.
 */
function fileChange({ path, change }: SnapshotEntry): FileChange {
  return { path, ...(change as EntryChange) };
}

/**
 * A file that the turn deleted matches as long as it is still missing; no hash is compared then.
 */
function equalsAfter(entry: SnapshotEntry, state: FileState): boolean {
  return state.kind === entry.afterState && (state.kind !== "present" || state.hash === entry.afterHash);
}

/**
 * Makes missing parent folders, so it would also bring back those of a deleted session.
 */
async function writeWithFolder(path: string, data: string | Uint8Array): Promise<void> {
  await fs.mkdir(dirname(path), { recursive: true });
  await atomicWriteFile(path, data);
}

/**
 * Missing, unreadable and malformed files all give null; callers treat them alike.
 */
async function readJson(path: string): Promise<unknown> {
  try {
    return JSON.parse(await fs.readFile(path, "utf8"));
  } catch {
    return null;
  }
}

async function exists(path: string): Promise<boolean> {
  return fs.access(path).then(
    () => true,
    () => false,
  );
}
