/** Remembers which capabilities were missing and how often, for whoever writes new tools. */
import { appendFileSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { errorText, isRecord, parseJson, trimmed } from "../../../common/records.ts";
import { atomicWriteFileSync } from "../../core/files/atomicWrite.ts";
import { acquireFileLock, type FileLock, processAlive } from "../../core/files/fileLock.ts";
import { gapHash, isEmptySignature, normalizedResources, normalizedSignature } from "./gapHash.ts";

/** One line of the file. */
export interface ToolRequest {
  type: "tool_request";
  /** When it was first asked for, in ISO form. */
  ts: string;
  gap_hash: string;
  capability_signature: unknown;
  touched_resources: unknown[];
  status: "requested";
  hits: number;
  reason?: string;
}

/** Either spelling will do. */
export interface ToolRequestInput {
  capability_signature?: unknown;
  capabilitySignature?: unknown;
  touched_resources?: unknown;
  touchedResources?: unknown;
  reason?: unknown;
}

export interface ToolRequestAnswer {
  created: boolean;
  reused: boolean;
  record: ToolRequest;
  hits: number;
  /** It was asked for so often that a routine may be worth while. */
  offerRoutine: boolean;
}

export interface ToolRequestStoreOptions {
  now?: () => string;
  lockTimeoutMs?: number;
  staleLockMs?: number;
  processAlive?: (pid: number) => boolean;
}

const hitsForRoutine = 3;

/** Other processes may share the file. A request blocks while one of them writes. */
export class ToolRequestStore {
  readonly #file: string;
  readonly #options: Required<ToolRequestStoreOptions>;

  constructor(file: string, options: ToolRequestStoreOptions = {}) {
    if (!file) throw new Error("tool request store: file is required");
    this.#file = file;
    this.#options = {
      now: () => new Date().toISOString(),
      lockTimeoutMs: 2000,
      staleLockMs: 30_000,
      processAlive,
      ...options,
    };
  }

  all(): ToolRequest[] {
    return this.#lines().flatMap((line) => requestOf(line) ?? []);
  }

  get(hash: string): ToolRequest | null {
    return this.all().find(({ gap_hash }) => gap_hash === hash) ?? null;
  }

  /** Counts a gap that is known, and adds one that isn't. */
  request(gap: ToolRequestInput): ToolRequestAnswer {
    const signature = normalizedSignature(gap.capability_signature ?? gap.capabilitySignature);
    if (isEmptySignature(signature)) throw new Error("capability_signature is required");
    const resources = normalizedResources(gap.touched_resources ?? gap.touchedResources);
    const hash = gapHash(signature, resources);
    mkdirSync(dirname(this.#file), { recursive: true });
    const lock = this.#lock();
    try {
      const known = this.get(hash);
      if (known) return this.#count(known, lock);
      const why = trimmed(gap.reason);
      const record: ToolRequest = {
        type: "tool_request",
        ts: this.#options.now(),
        gap_hash: hash,
        capability_signature: signature,
        touched_resources: resources,
        status: "requested",
        hits: 1,
        ...(why && { reason: why }),
      };
      const isLineOpen = this.#lines().at(-1) !== "";
      checkHeld(lock);
      appendFileSync(this.#file, `${isLineOpen ? "\n" : ""}${JSON.stringify(record)}\n`, { mode: 0o600 });
      return { created: true, reused: false, record, hits: 1, offerRoutine: false };
    } finally {
      lock.release();
    }
  }

  #count(known: ToolRequest, lock: FileLock): ToolRequestAnswer {
    const hits = known.hits + 1;
    const record = { ...known, hits };
    const text = JSON.stringify(record);
    const lines = this.#lines().map((line) => (requestOf(line)?.gap_hash === known.gap_hash ? text : line));
    checkHeld(lock);
    atomicWriteFileSync(this.#file, lines.join("\n"));
    return { created: false, reused: true, record, hits, offerRoutine: hits >= hitsForRoutine };
  }

  #lock(): FileLock {
    const { lockTimeoutMs: timeoutMs, staleLockMs: staleMs, processAlive } = this.#options;
    try {
      return acquireFileLock(`${this.#file}.write.lock`, { timeoutMs, staleMs, processAlive });
    } catch (error) {
      throw new Error(`tool request store: ${errorText(error)}`);
    }
  }

  /** The last one is empty when the file ends with a whole line, as a missing file does. */
  #lines(): string[] {
    return existsSync(this.#file) ? readFileSync(this.#file, "utf8").split("\n") : [""];
  }
}

/** Null for a line that somebody else wrote, or nobody finished. */
function requestOf(line: string): ToolRequest | null {
  const record = parseJson(line);
  if (!isRecord(record) || typeof record.gap_hash !== "string" || record.gap_hash === "") return null;
  const { hits } = record;
  const isCounted = typeof hits === "number" && Number.isInteger(hits) && hits >= 1;
  return { ...record, hits: isCounted ? hits : 1 } as ToolRequest;
}

function checkHeld(lock: FileLock): void {
  if (!lock.held()) throw new Error("tool request store: the write lock was taken over mid-write");
}
