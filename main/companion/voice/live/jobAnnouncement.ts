import type { JobRecord, JobStatus } from "../../../../common/jobs/jobRecord.ts";
import { compositeKey } from "../../../../common/text/text.ts";
import { condenseForSpeech } from "../speech/spokenText.ts";

/** The news of a job as far as they are spoken. */
export type SpokenJob = Pick<JobRecord, "id" | "label" | "kind" | "status" | "question" | "resultText">;

const origins: Record<string, string> = {
  chat: "From your desktop chat",
  remote: "From a remote session",
  live: "From an earlier Live conversation",
};
const announced: readonly JobStatus[] = ["done", "failed", "waiting", "expired"];

/** The same for news that were told already; null for what isn't told. */
export function announcementKey({ id, label, status, question }: SpokenJob): string | null {
  if (!announced.includes(status)) return null;
  return compositeKey(id || label, status, status === "waiting" ? question?.slice(0, 200) : "");
}

/** Empty for what isn't told. `source` says where work came from that this conversation didn't begin. */
export function jobAnnouncement(job: SpokenJob, source: string | null): string {
  const news = newsOf({ ...job, label: job.label.trim() || "background" });
  const text =
    source === null || !news
      ? news
      : `${origins[source] ?? "From another surface"}: ${news.replace(/^The /, "the ")}`;
  return !text || /[.!?]$/.test(text) ? text : `${text}.`;
}

function newsOf({ label, kind, status, question, resultText }: SpokenJob): string {
  const told = condenseForSpeech(status === "waiting" ? question : resultText, { maxChars: 200 });
  const isWatch = kind === "watch";
  const how = told && `: ${told}`;
  if (status === "waiting") {
    return told ? `The ${label} agent is waiting: ${told}` : `The ${label} agent is waiting on a question.`;
  }
  if (status === "done") {
    if (isWatch) return `${label} — it happened${how}`;
    return `The ${label} agent finished${how}`;
  }
  if (status === "failed") return `The ${label} ${isWatch ? "watch" : "agent"} failed${how}`;
  if (!isWatch) return "";
  return told || `I stopped watching ${label}; the deadline passed before it was met.`;
}
