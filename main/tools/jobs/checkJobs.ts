/*
 * Reports on background jobs from a lookup that the caller supplies, without changing them. A run
 * picks one job by id or a list by status, cuts the list to a fixed number, adds the end of each
 * job's output unless told not to, and returns both a text and the structured records. The text is
 * built from the same cut list as the records, while the full count travels beside it so that a
 * reader can tell that something was left out. Labels, questions and outputs come from elsewhere,
 * so they are quoted or indented before they enter the text.
 */
import { type JobLookup, type JobRecord, jobStatuses } from "../../../common/jobs/jobRecord.ts";
import { textOf, trimmed } from "../../../common/records.ts";
import { countOf, indentText, quoteText } from "../../../common/text/text.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "../files/toolResults.ts";

const name = "check_jobs";
/**
 * Bounds the report however many jobs match. With several jobs the tails come to at most 20 × 512
 * = 10,240 bytes asked for.
 */
const maxJobs = 20;
/** Of one job's output, and of each when there are several. */
const tailBytes = { one: 2048, several: 512 };

export interface ReportedJob extends JobRecord {
  /**
   * Missing when the caller passed `includeTail: false`.
   */
  tail?: string;
}

export interface CheckJobsOptions {
  jobs: JobLookup;
  /**
   * The clock, in milliseconds like `Date.now`. It is read once per report, so the ages of the
   * jobs in it agree with one another.
   */
  now?: () => number;
}

/** Tells how the background work is doing. */
export function createCheckJobsTool({ jobs, now = Date.now }: CheckJobsOptions): ToolDefinition<{
  count: number;
  totalCount: number;
  truncated: boolean;
  jobs: ReportedJob[];
}> {
  return {
    name,
    effect: "read",
    description:
      "Check on background jobs (dispatched agents and background tasks): status, label, timings, any question a job is waiting on, and bounded recent output excerpts. Read-only. Filter by status or a specific jobId.",
    parameters: {
      type: "object",
      properties: {
        status: { type: "string", enum: jobStatuses, description: "Only jobs with this status." },
        jobId: { type: "string", description: "A single job to inspect." },
        includeTail: {
          type: "boolean",
          description: "Include each job's recent output excerpt (default true).",
        },
      },
      required: [],
    },
    tier: "safe",
    stop: "cancel",
    readOnly: true,
    surface: "desktop",
    effects: [],
    cost: "cheap",
    category: "Inspect",
    summarize({ jobId, status }) {
      if (jobId) return `check job ${textOf(jobId)}`;
      return status ? `check ${textOf(status)} jobs` : "check jobs";
    },
    run(args, context) {
      const cancelled = cancelledResult(name, context);
      if (cancelled) return cancelled;
      const id = trimmed(args.jobId);
      // An id wins over a status: the job it names is reported even if `status` asks for another.
      // A blank id counts as none and leads to the list.
      const one = id ? jobs.get(id) : null;
      if (id && !one) return failedResult(name, `no job with id ${id}`);
      // Looking the value up in the known statuses also narrows its type. An unknown status
      // becomes undefined and is passed on so, not refused.
      const status = jobStatuses.find((status) => status === args.status);
      const found = one ? [one] : jobs.list({ status });
      // Decided by how many were found, not by whether an id was given: a status that matches a
      // single job also gets the long excerpt.
      const bytes = found.length === 1 ? tailBytes.one : tailBytes.several;
      // The cut comes before the tails are fetched, so no output is read for jobs that won't be
      // shown. Spreading into a new object leaves the lookup's own record without a `tail`.
      const reported = found
        .slice(0, maxJobs)
        .map((job) => (args.includeTail === false ? job : { ...job, tail: jobs.tail(job.id, bytes) }));
      // The full count goes in separately, because `reported` has already been cut and can't tell
      // how many there were.
      return succeededResult(name, formatJobsReport(reported, now(), found.length), {
        count: reported.length,
        totalCount: found.length,
        truncated: found.length > reported.length,
        jobs: reported,
      });
    },
    render: (result) => renderUnfinished(result, name) ?? result.output,
  };
}

/** Every text of others stands in quotes or behind an indent. */
function formatJobsReport(jobs: readonly ReportedJob[], now: number, total: number): string {
  if (jobs.length === 0) return `[${name}] no jobs`;
  // With 35 jobs found and 20 shown the count begins with "20 of"; when nothing was cut, just the
  // total is given.
  const count = total > jobs.length ? `${jobs.length} of ${countOf(total, "job")}` : countOf(total, "job");
  return [`[${name}] ${count}`, ...jobs.flatMap((job) => jobLines(job, now))].join("\n");
}

function jobLines(job: ReportedJob, now: number): string[] {
  const { id, label, kind, status, startedAt, endedAt, capabilityProvision: provision } = job;
  // A job without `endedAt` is still taken to be running and shows its age. An ended one shows how
  // long it ran and how long ago that ended.
  const timing =
    endedAt === undefined
      ? `started ${duration(now - startedAt)} ago`
      : `ran ${duration(endedAt - startedAt)}, ended ${duration(now - endedAt)} ago`;
  // Gives an empty list for missing or blank text, so that spreading it below adds no title
  // without a body.
  const part = (title: string, text: string | undefined) =>
    text?.trim() ? [`  ${title}:`, indentText(text.trim())] : [];
  return [
    `- ${quoteText(label, id)} (${quoteText(kind)}, id ${quoteText(id)}) — ${quoteText(status)}, ${timing}`,
    ...part("waiting on", job.question),
    ...part("result", job.resultText),
    ...(provision ? [`  execution: ${formatProvisionLine(provision)}`] : []),
    ...part("recent output", job.tail),
  ];
}

/**
 * The whole line is joined first and quoted once, so the values inside it need no quoting of their
 * own. An empty `effects` list is written as "none" to keep the pair from looking cut off.
 */
function formatProvisionLine(provision: NonNullable<JobRecord["capabilityProvision"]>): string {
  const { backend, approvals, cancellation, confinement, network, persistence, effects } = provision;
  const guarantees = Object.entries({
    approvals,
    cancellation,
    confinement,
    network,
    persistence,
    effects: effects.join(",") || "none",
  });
  return quoteText([backend, ...guarantees.map(([what, value]) => `${what}=${value}`)].join("; "));
}

function duration(ms: number): string {
  // A start or end slightly ahead of the clock would give a negative time; it is shown as 0s.
  const seconds = Math.max(0, Math.round(ms / 1000));
  if (seconds < 60) return `${seconds}s`;
  // The unit is chosen before rounding: 90 seconds gives 2m, 3,599 seconds gives 60m, and 3,600
  // gives 1h.
  return seconds < 3600 ? `${Math.round(seconds / 60)}m` : `${Math.round(seconds / 3600)}h`;
}
