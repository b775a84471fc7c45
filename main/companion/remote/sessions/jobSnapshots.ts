/*
 * Reduces the job list to what other devices may see. Jobs from unlisted surfaces are dropped, and
 * the rest are copied field by field, so a field added to the job record stays here until it is
 * named in the snapshot too.
 */
import { normalizeQuestionRequest, type QuestionRequest } from "../../../../common/jobs/agentQuestion.ts";
import type { JobRecord } from "../../../../common/jobs/jobRecord.ts";

const publishedSurfaces = ["chat", "live", "remote"];
const maxResultLength = 500;

/** A job as the user's other devices see it. */
export interface JobSnapshot extends Pick<JobRecord, "id" | "kind" | "status" | "label"> {
  question?: string;
  questionRequest?: QuestionRequest;
  resultText?: string;
  conversationId?: string;
  originSurface: string;
  /** Whether its news may be told unasked. */
  proactiveEligible: boolean;
}

/** Only what the user began themselves leaves the device. */
export function jobSnapshots(
  jobs: readonly JobRecord[],
  isProactiveEligible: (job: JobRecord) => boolean,
): JobSnapshot[] {
  return jobs.filter(isRosterJob).map((job) => {
    const { id, kind, status, label, question, resultText, origin } = job;
    const questionRequest = snapshotQuestionRequest(job);
    // Empty questions, results and conversation ids leave their keys out instead of sending empty
    // values.
    return {
      id,
      kind,
      status,
      label,
      ...(question && { question }),
      ...(questionRequest && { questionRequest }),
      ...(resultText && { resultText: tailText(resultText) }),
      ...(origin.conversationId && { conversationId: origin.conversationId }),
      originSurface: origin.surface,
      proactiveEligible: isProactiveEligible(job),
    };
  });
}

function isRosterJob({ origin }: JobRecord): boolean {
  return publishedSurfaces.includes(origin.surface);
}

/** Only questions with choices can be answered elsewhere. */
function snapshotQuestionRequest({ questionRequest }: JobRecord): QuestionRequest | null {
  const request = normalizeQuestionRequest(questionRequest);
  // Other questions still go out as plain text in the question field.
  return request?.source === "structured" ? request : null;
}

function tailText(text: string): string {
  // The ellipsis counts towards the limit: 501 characters become "…" and the last 499, which makes
  // 500.
  return text.length <= maxResultLength ? text : `…${text.slice(1 - maxResultLength)}`;
}
