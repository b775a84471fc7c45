/** Every conversation with the agent: a folder with its sealed log, its metadata and the picture it began with. */
import fs from "node:fs";
import { join } from "node:path";
import { isRecord } from "../../../common/records.ts";
import type { SessionEvent, SessionRow, StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import type { SessionListRow } from "../../../common/sessions/sessionRecords.ts";
import type { SessionStart } from "../../../common/sessions/sessionRows.ts";
import type { Trajectory } from "../../../common/sessions/trajectory.ts";
import { redactOutput } from "../../../common/text/redaction.ts";
import { atomicWriteFileSync } from "../files/atomicWrite.ts";
import { inSteps } from "../process/inSteps.ts";
import { LogWriter } from "./logWriter.ts";
import { type ModelTraceOptions, ModelTraceWriter } from "./modelTraceWriter.ts";
import { RetentionPolicy } from "./retentionPolicy.ts";
import {
  hasLog,
  lastChange,
  logName,
  metaName,
  removeLeftovers,
  screenshotName,
  workspaceName,
} from "./sessionFolder.ts";
import { assertSessionId, isMadeId, isSessionId } from "./sessionId.ts";
import { SessionListing } from "./sessionListing.ts";
import { type LogHead, type LogPart, readLogHead, readLogPart, readLogRows } from "./sessionLog.ts";
import { SessionMetadata } from "./sessionMetadata.ts";
import { askTraceThread } from "./trace/traceThread.ts";
import { emptyIntegrity, type VerifiedTrace } from "./trace/traceVerification.ts";
import { buildTrajectory } from "./trace/trajectory.ts";

export interface SessionStoreOptions extends ModelTraceOptions {
  now?: () => number;
  /** A fraction from 0 to 1. */
  rng?: () => number;
  retentionPolicy?: RetentionPolicy;
  cleanupOnStart?: boolean;
}

export interface RemovedSession {
  id: string;
  deleted: true;
  scope: "local-session-directory";
  diskScrubbed: false;
  exportedCopies: "untouched";
}

export class SessionStore extends SessionMetadata {
  /** From then on the list is quick, and without what was past its time at the start. */
  readonly ready: Promise<void>;
  readonly #root: string;
  readonly #now: () => number;
  readonly #rng: () => number;
  readonly #retention: RetentionPolicy;
  readonly #logs = new LogWriter();
  readonly #modelTrace: ModelTraceWriter;
  readonly #listing = new SessionListing();
  readonly #ephemeral = new Set<string>();
  /** Deleted sessions, and private ones that have ended; a turn that still runs must not bring one back. */
  readonly #removed = new Set<string>();
  /** Sweeps that are under way. */
  readonly #sweeps = new Set<Iterable<unknown>>();

  constructor(root: string, options: SessionStoreOptions = {}) {
    super();
    const { now = Date.now, cleanupOnStart = true } = options;
    this.#root = root;
    this.#now = now;
    this.#rng = options.rng ?? Math.random;
    this.#modelTrace = new ModelTraceWriter(this.#logs, options);
    this.#retention = options.retentionPolicy ?? new RetentionPolicy(undefined, now);
    try {
      fs.mkdirSync(root, { recursive: true });
    } catch {
      // The program starts all the same; a new session will say what is wrong.
    }
    const swept = cleanupOnStart ? this.cleanup() : this.#sweep(() => false);
    this.ready = swept.then(() => inSteps(this.#rows(new Set())));
  }

  create(fields: SessionStart = {}, { ephemeral = false } = {}): string {
    const now = this.#time();
    const suffix = this.#rng().toString(36).slice(2, 6);
    const id = `${now.replace(/[:.]/g, "-")}-${suffix}`;
    this.#removed.delete(id);
    if (ephemeral || !this.#retention.canPersist()) {
      this.#ephemeral.add(id);
      return id;
    }
    this.#begin(id, { ts: now, ...fields });
    return id;
  }

  /** A chat that a cleanup removed while it was open is stored again from here on. */
  keepAgain(id: string, fields: SessionStart = {}): void {
    if (!this.#retention.canPersist() || !this.#removed.delete(id)) return;
    try {
      this.#begin(id, fields);
    } catch (error) {
      this.#removed.add(id);
      throw error;
    }
  }

  isEphemeral(id: string): boolean {
    return !this.#retention.canPersist() || this.#ephemeral.has(id);
  }

  /** Writes a row to the end of the log and answers it as it stands there, with its time. */
  append(id: string, row: SessionEvent): SessionEvent {
    const { ts = this.#time(), ...fields } = row;
    const stamped: SessionEvent = { ts, ...fields };
    assertSessionId(id);
    if (this.#removeAgain(id) || this.isEphemeral(id)) return stamped;
    if (stamped.type === "tool_result" || stamped.type === "tool_output") {
      stamped.output = redactOutput(stamped.output);
    }
    const isEnvelope = stamped.type === "trace_model_request" || stamped.type === "trace_model_response";
    if (isEnvelope) this.#modelTrace.append(this.#logPath(id), stamped);
    else this.#logs.append(this.#logPath(id), stamped);
    return stamped;
  }

  async readTrace(id: string): Promise<VerifiedTrace> {
    const path = this.transcriptPath(id);
    const trace = path && (await askTraceThread(path, "trace"));
    return trace || { rows: [], trusted: [], integrity: emptyIntegrity() };
  }

  /** How the runs of a session went, as far as its log can be trusted. */
  async trajectory(id: string): Promise<Trajectory> {
    const path = this.transcriptPath(id);
    return (path && (await askTraceThread(path, "trajectory"))) || buildTrajectory([]);
  }

  /** Fails when the log can't be read. */
  async read(id: string): Promise<StoredEvent[]> {
    assertSessionId(id);
    return this.isEphemeral(id) ? [] : readLogRows(this.#logPath(id));
  }

  /** The last turns, or those before a place in the log. */
  async readPart(id: string, before?: number): Promise<LogPart> {
    assertSessionId(id);
    return this.isEphemeral(id) ? { rows: [], start: 0 } : readLogPart(this.#logPath(id), before);
  }

  list(
    working: ReadonlySet<string> = new Set(),
    { includeHookInvocations = true, includeArchived = false } = {},
  ): SessionListRow[] {
    return [...this.#rows(working)].filter(
      (row) => (includeHookInvocations || !row.hook) && (includeArchived || !row.archived),
    );
  }

  firstRows(id: string): LogHead {
    if (this.isEphemeral(id)) return { first: null, prompt: null };
    try {
      return readLogHead(this.#logPath(id));
    } catch {
      return { first: null, prompt: null };
    }
  }

  startedEvent(id: string): SessionRow<"session_started"> | null {
    const { first } = this.firstRows(id);
    return first?.type === "session_started" ? { ...first, type: first.type } : null;
  }

  /** Whether somebody was there to ask. True when the log can't tell. */
  async hasAttendedTurn(id: string): Promise<boolean> {
    try {
      return (await this.read(id)).some(
        ({ type, unattended }) => type === "user_prompt" && unattended !== true,
      );
    } catch {
      return true;
    }
  }

  remove(id: string): RemovedSession {
    const folder = this.sessionDirectory(id);
    // First, since the log may go and the folder stay, when a tool left a file in it that can't be deleted.
    this.#forget(id);
    fs.rmSync(folder, { recursive: true, force: true });
    this.#ephemeral.delete(id);
    this.#removed.add(id);
    return {
      id,
      deleted: true,
      scope: "local-session-directory",
      diskScrubbed: false,
      exportedCopies: "untouched",
    };
  }

  /** Deletes what tools and turns wrote of a private session, and what they may still write. It stays private. */
  endPrivate(id: string): void {
    if (!this.isEphemeral(id)) return;
    this.#ephemeral.add(id);
    this.#removed.add(id);
    this.#removeAgain(id);
  }

  saveScreenshot(id: string, bytes: Uint8Array): string {
    const path = this.screenshotPath(id);
    if (!this.#removeAgain(id) && !this.isEphemeral(id)) atomicWriteFileSync(path, bytes);
    this.#listing.forget(id);
    return path;
  }

  sessionDirectory(id: string): string {
    assertSessionId(id);
    return join(this.#root, id);
  }

  screenshotPath(id: string): string {
    return join(this.sessionDirectory(id), screenshotName);
  }

  /** A scratch folder for tools; it is theirs to make. */
  workspaceDir(id: string): string {
    return join(this.sessionDirectory(id), workspaceName);
  }

  transcriptPath(id: string): string | null {
    if (!isSessionId(id) || this.isEphemeral(id)) return null;
    const path = this.#logPath(id);
    return fs.statSync(path, { throwIfNoEntry: false })?.isFile() ? path : null;
  }

  screenshotDataUrl(id: string): string | null {
    assertSessionId(id);
    if (this.isEphemeral(id)) return null;
    try {
      return `data:image/png;base64,${fs.readFileSync(this.screenshotPath(id), "base64")}`;
    } catch {
      return null;
    }
  }

  /** Removes what is past its time, or everything when nothing may be kept; how many sessions went. */
  cleanup(): Promise<number> {
    const isPast = (folder: string) => lastChange(folder) < this.#retention.cutoff(this.#now());
    return this.#sweep((folder) => !this.#retention.canPersist() || (hasLog(folder) && isPast(folder)));
  }

  /** Ends at once what cleanups have left to do, and all that is private: the program may not start again for long. */
  finishCleanup(): void {
    if (!this.#retention.canPersist()) void this.cleanup();
    for (const sweep of this.#sweeps) for (const _ of sweep);
    for (const id of this.#ephemeral) this.endPrivate(id);
  }

  async #sweep(isPast: (folder: string) => boolean): Promise<number> {
    let removed = 0;
    const sweep = this.#sweepFolders(isPast, () => removed++);
    this.#sweeps.add(sweep);
    await inSteps(sweep);
    this.#sweeps.delete(sweep);
    return removed;
  }

  *#sweepFolders(isPast: (folder: string) => boolean, onRemoved: () => void): Generator<void> {
    for (const id of this.#folders()) {
      yield;
      const folder = join(this.#root, id);
      try {
        // The user may have named a folder in which other programs keep something, too. Only when nothing may be kept,
        // whatever looks like a session goes.
        if (!isMadeId(id) && (this.#retention.canPersist() || !hasLog(folder))) continue;
        if (isPast(folder)) {
          this.#forget(id);
          fs.rmSync(folder, { recursive: true, force: true });
          // The tools of a private session may go on writing to its scratch folder.
          if (!this.#ephemeral.has(id)) this.#removed.add(id);
          onRemoved();
        } else if (!this.#ephemeral.has(id) && !hasLog(folder)) {
          // What was written in a private session of a run that crashed, or in a deleted one.
          removeLeftovers(folder);
        }
      } catch {
        // The next sweep tries again.
      }
    }
  }

  /** Newest first. */
  *#rows(working: ReadonlySet<string>): Generator<SessionListRow> {
    if (!this.#retention.canPersist()) return;
    for (const id of this.#folders().sort().reverse()) {
      const readMeta = () => this.metadata(id);
      const row = this.#listing.row(join(this.#root, id), { id, working: working.has(id), readMeta });
      if (row) yield row;
    }
  }

  #begin(id: string, fields: SessionStart & { ts?: string }): void {
    fs.mkdirSync(this.sessionDirectory(id), { recursive: true });
    try {
      this.append(id, { type: "session_started", ...fields });
      if (isRecord(fields.trigger)) {
        const { id: triggerId, icon } = fields.trigger;
        const text = (value: unknown) => (typeof value === "string" ? value : "");
        this.updateMeta(id, { trigger: { id: text(triggerId), icon: text(icon) } });
      }
    } catch (error) {
      // On a full disk the folder alone would stay in the list.
      fs.rmSync(this.sessionDirectory(id), { recursive: true, force: true });
      throw error;
    }
  }

  /** Deletes what a turn that ran on has written into a deleted session; false when the session wasn't deleted. */
  #removeAgain(id: string): boolean {
    if (!this.#removed.has(id)) return false;
    // A chat that is open when the user wants nothing kept any more still works with its scratch folder.
    if (!this.#retention.canPersist() && !this.#ephemeral.has(id)) return true;
    try {
      fs.rmSync(this.sessionDirectory(id), { recursive: true, force: true });
    } catch {
      // The next sweep tries again.
    }
    return true;
  }

  #time(): string {
    return new Date(this.#now()).toISOString();
  }

  #logPath(id: string): string {
    return join(this.sessionDirectory(id), logName);
  }

  protected override metaPath(id: string): string | null {
    const path = join(this.sessionDirectory(id), metaName);
    if (this.isEphemeral(id)) return null;
    // Without its folder, a write fails.
    this.#removeAgain(id);
    return path;
  }

  protected override onMetaChanged(id: string): void {
    this.#listing.forget(id);
  }

  #folders(): string[] {
    try {
      return fs
        .readdirSync(this.#root, { withFileTypes: true })
        .filter((entry) => entry.isDirectory())
        .map(({ name }) => name);
    } catch {
      return [];
    }
  }

  #forget(id: string): void {
    // Not by #logPath, which refuses the names of folders that are no session's.
    this.#logs.forget(join(this.#root, id, logName));
    this.#listing.forget(id);
  }
}
