import { normalizeQuestionRequest, type QuestionRequest } from "../../../../common/jobs/agentQuestion.ts";
import type { JobRecord } from "../../../../common/jobs/jobRecord.ts";

const publishedSurfaces = ["chat", "live", "remote"];
const longestResult = 500;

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
  destinationClearsBar: (job: JobRecord) => boolean,
): JobSnapshot[] {
  return jobs
    .filter(({ origin }) => publishedSurfaces.includes(origin.surface))
    .map((job) => {
      const { id, kind, status, label, question, resultText, origin } = job;
      const request = normalizeQuestionRequest(job.questionRequest);
      return {
        id,
        kind,
        status,
        label,
        ...(question && { question }),
        ...(request?.source === "structured" && { questionRequest: request }),
        ...(resultText && { resultText: endOf(resultText) }),
        ...(origin.conversationId && { conversationId: origin.conversationId }),
        originSurface: origin.surface,
        proactiveEligible: destinationClearsBar(job),
      };
    });
}

function endOf(text: string): string {
  return text.length <= longestResult ? text : `…${text.slice(1 - longestResult)}`;
}
