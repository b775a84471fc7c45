/** The one list of background work, kept in a file over restarts, with a file of output for each job. */
import { randomUUID } from "node:crypto";
import {
  appendFileSync,
  closeSync,
  createWriteStream,
  fstatSync,
  mkdirSync,
  openSync,
  readSync,
  rmSync,
} from "node:fs";
import { join } from "node:path";
import { Writable } from "node:stream";
import {
  hasEnded,
  type JobKind,
  type JobOrigin,
  type JobRecord,
  type JobStatus,
  type JobWatch,
} from "../../../common/jobs/jobRecord.ts";
import { takeJsonFile, writeJsonFile } from "../../core/files/jsonFile.ts";
import { revalidateContract } from "../../safety/contracts/capabilityContracts.ts";
import { validateProvision } from "../../safety/contracts/provisions.ts";
import { storedJobs } from "./storedJobs.ts";

/** Contract and provision are what the work was allowed to begin with: no patch changes them. */
export interface NewJob {
  id?: string;
  label: string;
  kind: JobKind;
  origin?: JobOrigin;
  sessionId?: string;
  target?: string;
  destination?: string;
  capabilityContract?: JobRecord["capabilityContract"];
  capabilityProvision?: JobRecord["capabilityProvision"];
  watch?: JobWatch;
  /** For work that was over before it was a job. */
  ended?: { status: JobStatus; resultText: string };
}

/** A question is kept as long as the job waits. */
export type JobPatch = Partial<
  Pick<
    JobRecord,
    "label" | "sessionId" | "status" | "resultText" | "question" | "questionRequest" | "process"
  >
>;

export interface JobFilter {
  status?: JobStatus;
  /** Every field that is given must be the same. */
  origin?: Partial<JobOrigin>;
}

export interface JobRegistry {
  /** Throws for a contract or provision that isn't valid, and when the list can't be stored. */
  add(job: NewJob): JobRecord;
  /** Null when there is no such job. Throws when the list can't be stored; the change holds all the same. */
  update(id: string, patch: JobPatch): JobRecord | null;
  get(id: string): JobRecord | null;
  /** Newest first. */
  list(filter?: JobFilter): JobRecord[];
  /** The end of its output; empty when there is none. */
  tail(id: string, bytes?: number): string;
  /** Adds to its output, where that may be kept. Never fails: jobs go on without. */
  appendTail(id: string, line: string): void;
  /** The same for much output. Errors of the stream are heard already. */
  openTail(id: string): Writable;
  /** Ends the tasks and agents that the last run of the program left unfinished; answers how many. */
  reconcileOnLoad(): number;
}

export interface JobRegistryOptions {
  file: string;
  tailDir: string;
  /** Whether what jobs print may be kept. */
  canPersist?: () => boolean;
  now?: () => number;
  /** The most jobs that are kept. */
  max?: number;
  onChange?: (jobs: JobRecord[]) => void;
}

const maxResultCharacters = 2000;

export function createJobRegistry({
  file,
  tailDir,
  canPersist = () => true,
  now = Date.now,
  max = 200,
  onChange = () => {},
}: JobRegistryOptions): JobRegistry {
  /** Oldest first. Records are replaced, never changed. */
  let jobs = takeJsonFile(file, storedJobs) ?? [];
  const left = jobs.filter((job) => job.kind !== "watch" && !hasEnded(job));
  const unfinished = new Set(left.map(({ id }) => id));

  function save(next: JobRecord[]): void {
    writeJsonFile(file, { jobs: next });
  }

  /** What is true is told, also when it can't be stored. */
  function keep(next: JobRecord[]): void {
    jobs = next;
    try {
      save(next);
    } finally {
      onChange(list());
    }
  }

  function patched(job: JobRecord, patch: JobPatch): JobRecord {
    const { question, questionRequest, process, ...next } = { ...job, ...patch };
    if (patch.resultText !== undefined) next.resultText = endOf(patch.resultText);
    if (hasEnded(next)) return { ...next, endedAt: job.endedAt ?? now() };
    return { ...next, process, ...(next.status === "waiting" && { question, questionRequest }) };
  }

  function list({ status, origin = {} }: JobFilter = {}): JobRecord[] {
    const wanted = Object.entries(origin).filter(([, value]) => value !== undefined);
    return jobs
      .toReversed()
      .sort((one, other) => other.startedAt - one.startedAt)
      .filter(
        (job) =>
          (!status || job.status === status) &&
          wanted.every(([field, value]) => job.origin[field as keyof JobOrigin] === value),
      );
  }

  const get = (id: string) => jobs.find((job) => job.id === id) ?? null;

  return {
    add({ id = randomUUID(), ended, ...input }) {
      const { capabilityContract: contract, capabilityProvision: provision } = input;
      const begun: JobRecord = {
        origin: { surface: "chat" },
        sessionId: "",
        ...input,
        id,
        status: "running",
        startedAt: now(),
        tailPath: join(tailDir, `${id}.log`),
        ...(contract && { capabilityContract: revalidateContract(contract) }),
        ...(provision && { capabilityProvision: validateProvision(provision) }),
      };
      const job = ended ? patched(begun, ended) : begun;
      mkdirSync(tailDir, { recursive: true });
      const { kept, dropped } = withinLimit([...jobs, job], max);
      save(kept);
      jobs = kept;
      for (const { tailPath } of dropped) removeTail(tailPath);
      onChange(list());
      return job;
    },
    update(id, patch) {
      const index = jobs.findIndex((job) => job.id === id);
      const old = jobs[index];
      if (!old) return null;
      const job = patched(old, patch);
      keep(jobs.with(index, job));
      return job;
    },
    get,
    list,
    tail(id, bytes = 2048) {
      const job = get(id);
      return job ? endOfFile(job.tailPath, bytes) : "";
    },
    appendTail(id, line) {
      const job = get(id);
      if (!job || !canPersist()) return;
      try {
        appendFileSync(job.tailPath, `${line}\n`, { mode: 0o600 });
      } catch {
        // The disk may be full.
      }
    },
    openTail(id) {
      const job = canPersist() ? get(id) : null;
      const tail = job
        ? createWriteStream(job.tailPath, { flags: "a", mode: 0o600 })
        : new Writable({ write: (_chunk, _encoding, done) => done() });
      return tail.on("error", () => {});
    },
    reconcileOnLoad() {
      const isInterrupted = (job: JobRecord) => unfinished.has(job.id) && !hasEnded(job);
      const count = jobs.filter(isInterrupted).length;
      if (count === 0) return 0;
      const end = { status: "stopped", resultText: "interrupted by restart" } as const;
      keep(jobs.map((job) => (isInterrupted(job) ? patched(job, end) : job)));
      return count;
    },
  };
}

/** Work that still goes on is the last to be forgotten. */
function withinLimit(jobs: JobRecord[], max: number): { kept: JobRecord[]; dropped: JobRecord[] } {
  const ended = jobs.filter(hasEnded);
  const byWorth = [...ended, ...jobs.filter((job) => !hasEnded(job))];
  const dropped = byWorth.slice(0, Math.max(0, jobs.length - max));
  return { kept: jobs.filter((job) => !dropped.includes(job)), dropped };
}

function endOf(text: string): string {
  return text.length > maxResultCharacters ? `…${text.slice(-maxResultCharacters)}` : text;
}

function removeTail(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // It costs room and nothing else.
  }
}

function endOfFile(path: string, bytes: number): string {
  let file: number | undefined;
  try {
    file = openSync(path, "r");
    const { size } = fstatSync(file);
    const end = Buffer.alloc(Math.min(size, bytes));
    const read = readSync(file, end, 0, end.length, size - end.length);
    return end.toString("utf8", 0, read);
  } catch {
    return "";
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
