import type { JobRecord } from "../../../../common/jobs/jobRecord.ts";
import type { StoredSettings } from "../../../../common/settings/settings.ts";
import { announcementKey } from "./jobAnnouncement.ts";

export interface ConversationJobsOptions {
  conversationId: string;
  /** Where its own jobs say that they were begun. */
  surface?: "live" | "remote";
  settings(): Pick<
    StoredSettings,
    "liveAnnounceExternalJobs" | "liveAnnounceExternalAgents" | "liveAnnounceExternalWatches"
  >;
  /** Whether the user works often enough where a job does. */
  destinationClearsBar(job: JobRecord): boolean;
  /** `source` is where the work came from, when this conversation didn't begin it. */
  announce(job: JobRecord, source: string | null): void;
}

/** Tells the news of jobs in a conversation: always of its own, and of others as the user wants it. */
export function createConversationJobs({
  conversationId,
  surface = "live",
  settings,
  destinationClearsBar,
  announce,
}: ConversationJobsOptions) {
  const seen = new Set<string>();
  let isFirst = true;

  const isOwn = ({ origin }: JobRecord) =>
    origin.surface === surface && origin.conversationId === conversationId;

  function isWanted(job: JobRecord): boolean {
    const chosen = settings();
    if (!chosen.liveAnnounceExternalJobs) return false;
    const ofKind =
      job.kind === "watch" ? chosen.liveAnnounceExternalWatches : chosen.liveAnnounceExternalAgents;
    return ofKind !== false && destinationClearsBar(job);
  }

  return {
    /** Takes all jobs as they are now and answers those of the conversation. */
    sync(jobs: readonly JobRecord[]): JobRecord[] {
      const own = jobs.filter(isOwn);
      for (const job of own) announce(job, null);
      for (const job of jobs) {
        const key = isOwn(job) ? null : announcementKey(job);
        if (!key || seen.has(key)) continue;
        seen.add(key);
        // What happened before the conversation began is no news.
        if (!isFirst && isWanted(job)) announce(job, job.origin.surface);
      }
      isFirst = false;
      return own;
    },
  };
}
