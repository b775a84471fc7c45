/** The folder in which a session keeps what its turns' files held before. */
import fs from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { isRecord, parseJson } from "../../../../common/records.ts";
import { atomicWriteFile } from "../../files/atomicWrite.ts";
import { isSessionId } from "../sessionId.ts";
import { contentHash, type FileState } from "./fileState.ts";
import type { LineChanges } from "./lineChanges.ts";

export const maxEntries = 256;

export interface SnapshotEntry {
  path: string;
  /** Where links led, when the path has any. */
  beforePlace?: string;
  beforeState: FileState["kind"];
  beforeHash?: string;
  beforeBytes?: number;
  beforeReason?: string;
  /** Permission bits. */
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

export interface EntryChange extends LineChanges {
  rewindable: boolean;
}

export interface Manifest {
  version: 1;
  turnId: string;
  createdAt: number;
  updatedAt: number;
  entries: SnapshotEntry[];
  /** Of a rewind that hasn't ended well yet. */
  rewindStartedAt?: number;
  rewoundAt?: number;
}

/** Only a new turn makes folders: when the user has deleted the session meanwhile, its files must not come back. */
export class SnapshotFolder {
  readonly #path: string;

  constructor(path: string) {
    this.#path = path;
  }

  async addTurn(turnId: string): Promise<void> {
    await fs.mkdir(join(this.#path, turnId, "files"), { recursive: true });
    await fs.mkdir(join(this.#path, "blobs"), { recursive: true });
  }

  /** Fails when the turn's folder is gone, as after the user deleted the session. */
  async assertTurn(turnId: string): Promise<void> {
    await fs.access(join(this.#path, turnId));
  }

  async manifest(turnId: string): Promise<Manifest | null> {
    const manifest = await readJson(join(this.#path, turnId, "manifest.json"));
    const isValid =
      isRecord(manifest) &&
      manifest.version === 1 &&
      typeof manifest.turnId === "string" &&
      Array.isArray(manifest.entries) &&
      manifest.entries.every((entry) => isRecord(entry) && typeof entry.path === "string");
    return isValid ? (manifest as unknown as Manifest) : null;
  }

  storeManifest(manifest: Manifest): Promise<void> {
    return atomicWriteFile(join(this.#path, manifest.turnId, "manifest.json"), JSON.stringify(manifest));
  }

  /** The files of the session's last turn. */
  async trackedPaths(): Promise<string[]> {
    const tracked = await readJson(join(this.#path, "tracked.json"));
    const paths =
      isRecord(tracked) && tracked.version === 1 && Array.isArray(tracked.paths) ? tracked.paths : [];
    return paths
      .filter((path) => typeof path === "string" && path !== "")
      .slice(0, maxEntries)
      .map((path: string) => resolve(path));
  }

  storeTrackedPaths(paths: readonly string[]): Promise<void> {
    const distinct = [...new Set(paths)].slice(0, maxEntries);
    return atomicWriteFile(join(this.#path, "tracked.json"), JSON.stringify({ version: 1, paths: distinct }));
  }

  /** Each content is kept once for all turns. */
  async keep(hash: string, content: Uint8Array): Promise<void> {
    // What a crash leaves of it goes with the contents that nobody needs.
    if (!(await this.isKept(hash))) await atomicWriteFile(this.#blob(hash), content, { sweep: "never" });
  }

  isKept(hash: string): Promise<boolean> {
    return fs.access(this.#blob(hash)).then(
      () => true,
      () => false,
    );
  }

  /** The content before the turn, only when it is what was kept; null when there is none. */
  async backup(turnId: string, { backupHash, backup, beforeHash }: SnapshotEntry): Promise<Buffer | null> {
    const file = backupHash
      ? this.#blob(backupHash)
      : backup && join(this.#path, turnId, "files", basename(backup));
    const content = file ? await fs.readFile(file).catch(() => null) : null;
    return content && contentHash(content) === beforeHash ? content : null;
  }

  /** Removes turns past their time or number, then the contents that none of the others needs. */
  async sweep({ oldest, maxTurns }: { oldest: number; maxTurns: number }): Promise<void> {
    const names = (await fs.readdir(this.#path, { withFileTypes: true }))
      .filter((entry) => entry.isDirectory() && entry.name !== "blobs" && isSessionId(entry.name))
      .map(({ name }) => name);
    const turns: { name: string; time: number; manifest: Manifest | null }[] = [];
    for (const name of names) {
      const manifest = await this.manifest(name);
      const folder = manifest ? null : await fs.stat(join(this.#path, name)).catch(() => null);
      turns.push({ name, time: manifest?.createdAt ?? folder?.mtimeMs ?? 0, manifest });
    }
    const kept = turns
      .filter(({ time }) => time > oldest)
      .sort((a, b) => a.time - b.time)
      .slice(-maxTurns);
    for (const turn of turns) {
      if (!kept.includes(turn)) await fs.rm(join(this.#path, turn.name), { recursive: true, force: true });
    }
    const needed = new Set(
      kept.flatMap(({ manifest }) => manifest?.entries.map(({ backupHash }) => `${backupHash}.bin`) ?? []),
    );
    const blobs = join(this.#path, "blobs");
    for (const name of await fs.readdir(blobs).catch(() => [])) {
      if (!needed.has(name)) await fs.rm(join(blobs, name), { force: true });
    }
  }

  #blob(hash: string): string {
    return join(this.#path, "blobs", `${hash}.bin`);
  }
}

async function readJson(path: string): Promise<unknown> {
  return parseJson(await fs.readFile(path, "utf8").catch(() => ""));
}
