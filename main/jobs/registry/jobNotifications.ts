/** Tells the user once of each state of a job that they should hear of, also over restarts. */
import { hasEnded, type JobKind, type JobRecord, type JobStatus } from "../../../common/jobs/jobRecord.ts";
import type { NotificationItem, NotificationKind } from "../../../common/notifications.ts";
import { isRecord } from "../../../common/records.ts";
import { clipText, compositeKey } from "../../../common/text/text.ts";
import { readJsonFile, writeJsonFile } from "../../core/files/jsonFile.ts";

export type JobNotification = Pick<NotificationItem, "kind" | "title" | "detail" | "link">;

/** The note with the beginning of its title, and what it says when the job itself says nothing. */
type Note = readonly [kind: NotificationKind, title: string, detail: string];

const noteTexts: Record<JobKind, Partial<Record<JobStatus, Note>>> = {
  task: {
    done: ["BACKGROUND_JOB_DONE", "Background task finished", "Open the session to see what it did."],
    failed: ["BACKGROUND_JOB_FAILED", "Background task failed", "The task ended with an error."],
  },
  agent: {
    done: ["AGENT_DONE", "Agent finished", "The background agent completed."],
    failed: ["AGENT_FAILED", "Agent failed", "The background agent ended with an error."],
    waiting: ["AGENT_WAITING", "Agent waiting", "The background agent is waiting on a question."],
  },
  watch: {
    done: ["WATCH_MET", "Watch met", "The watched condition is now true."],
    failed: ["WATCH_FAILED", "Watch failed", "The watch could not check its condition."],
    expired: ["WATCH_EXPIRED", "Watch expired", "The condition was not met before the deadline."],
  },
};

const maxKeys = 1000;
const maxQuestionCharacters = 200;

export interface JobNotifierOptions {
  /** Remembers what was told. */
  file: string;
  notify(note: JobNotification): void;
}

/** Is given the whole list whenever it changes. */
export function createJobNotifier({
  file,
  notify,
}: JobNotifierOptions): (jobs: readonly JobRecord[]) => void {
  let notifiedJobKeys = parseNotifiedKeys(readJsonFile(file));
  return (jobs) => {
    const { notes, seen } = diffJobNotifications(jobs, notifiedJobKeys);
    if (notes.length === 0) return;
    notifiedJobKeys = seen;
    try {
      writeJsonFile(file, { notified: [...seen].slice(-maxKeys) });
    } catch {
      // Nothing repeats until the next start, and the next note tries again.
    }
    for (const note of notes) notify(note);
  };
}

/** What is to be told now, and the keys of all that was told then. */
function diffJobNotifications(
  jobs: readonly JobRecord[],
  seen: ReadonlySet<string>,
): { notes: JobNotification[]; seen: ReadonlySet<string> } {
  const fresh = jobs.flatMap((job) => {
    const note = noteTexts[job.kind][job.status];
    const keys = keysOf(job);
    return note && !keys.some((key) => seen.has(key))
      ? [{ key: keys[0], note: formatJobNotification(job, note) }]
      : [];
  });
  return {
    notes: fresh.map(({ note }) => note),
    seen: new Set([...seen, ...fresh.map(({ key }) => key)]),
  };
}

function parseNotifiedKeys(stored: unknown): ReadonlySet<string> {
  const keys = isRecord(stored) ? stored.notified : stored;
  return new Set(Array.isArray(keys) ? keys.filter((key) => typeof key === "string") : []);
}

/** The key that is kept, and the other forms in which the same note may have been kept before. */
function keysOf({ id, status, question = "", questionRequest }: JobRecord): [string, ...string[]] {
  const asked = status === "waiting" ? question.slice(0, maxQuestionCharacters) : "";
  const requestId =
    status === "waiting" && questionRequest?.source === "structured" && questionRequest.requestId;
  const plain = [id, status, ...(status === "waiting" ? [asked] : [])].join(":");
  return [compositeKey(id, status, requestId || asked), compositeKey(id, status, asked), plain];
}

function formatJobNotification(job: JobRecord, [kind, title, fallback]: Note): JobNotification {
  const { id, label, sessionId, question, questionRequest, resultText } = job;
  const detail = clipText(hasEnded(job) ? resultText : question, 200).trim();
  const canAnswer = kind === "AGENT_WAITING" && questionRequest?.source === "structured";
  return {
    kind,
    title: `${title}: ${clipText(label || id, 120).trim()}`,
    detail: detail || fallback,
    link: canAnswer ? `job:${id}` : sessionId && `session:${sessionId}`,
  };
}
