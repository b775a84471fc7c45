/** The question of a delegated agent that the user is answering. */
import type { QuestionAnswers, QuestionRequest } from "../../../../common/jobs/agentQuestion.ts";
import type { JobRecord } from "../../../../common/jobs/jobRecord.ts";
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import { createStore, type Store } from "../../../shared/state/store.ts";

/**
 * A job whose request is known to be there; askingJob is what checks this before it casts.
 */
export type AskingJob = JobRecord & { questionRequest: QuestionRequest };

export interface AgentQuestions {
  store: Store<{ questionJob: AskingJob | null }>;
  /** Nothing happens when the agent doesn't wait for an answer any more. */
  openAgentQuestion(jobId: string): Promise<void>;
  /** False when the agent didn't take them. */
  submitAgentAnswer(answers: QuestionAnswers["answers"]): Promise<boolean>;
  close(): void;
  follow(): () => void;
}

export function createAgentQuestions(api: PageApi, beforeOpen: () => void): AgentQuestions {
  const store: AgentQuestions["store"] = createStore<{ questionJob: AskingJob | null }>({
    questionJob: null,
  });
  const close = () => store.set({ questionJob: null });
  return {
    store,
    async openAgentQuestion(jobId) {
      // Asks for the current jobs, as the one that was pressed may have been answered or stopped
      // since it was drawn.
      const questionJob = askingJob(await api.listJobs(), jobId);
      if (!questionJob) return;
      // Runs only when there really is something to open, and before the dialog appears.
      beforeOpen();
      store.set({ questionJob });
    },
    async submitAgentAnswer(answers) {
      const { questionJob } = store.get();
      if (!questionJob) return false;
      // The request id goes along with the job id, so the answer names the very request that was
      // shown and not just the job.
      const { requestId } = questionJob.questionRequest;
      const isTaken = await api.answerAgentQuestion({
        jobId: questionJob.id,
        requestId,
        answer: { answers },
      });
      // Closes only on a taken answer. If the call throws, the question stays open and the error
      // reaches the caller, which can offer another try.
      if (isTaken) close();
      return isTaken;
    },
    close,
    follow: () =>
      api.onJobs(({ jobs }) => {
        const { questionJob } = store.get();
        // Matters only while a question is open. The job is looked up anew: a newer request
        // replaces the shown one, and a job that is gone or no longer waits gives null, which
        // closes the dialog.
        if (questionJob) store.set({ questionJob: askingJob(jobs, questionJob.id) });
      }),
  };
}

function askingJob(jobs: readonly JobRecord[], id: string): AskingJob | null {
  const job = jobs.find((job) => job.id === id);
  // Both must hold: the job waits now, and its request is a "structured" one. A missing job or
  // request fails the test as well, so the cast below is sound.
  const isAsking = job?.status === "waiting" && job.questionRequest?.source === "structured";
  return isAsking ? (job as AskingJob) : null;
}

/** What pressing an option makes of a question's answer. */
export function chooseOption(
  answer: string | string[] | undefined,
  label: string,
  multiSelect: boolean,
): string | string[] {
  // Pressing the chosen option of a single choice again keeps it; it can be changed but not
  // cleared.
  if (!multiSelect) return label;
  const chosen = Array.isArray(answer) ? answer : [];
  // Toggles without changing the old list: from ["One"], pressing "Two" gives ["One", "Two"], and
  // pressing "One" then gives ["Two"].
  return chosen.includes(label) ? chosen.filter((one) => one !== label) : [...chosen, label];
}
