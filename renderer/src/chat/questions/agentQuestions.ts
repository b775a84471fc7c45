/** The question of a delegated agent that the user is answering. */
import type { QuestionAnswers, QuestionRequest } from "../../../../common/jobs/agentQuestion.ts";
import type { JobRecord } from "../../../../common/jobs/jobRecord.ts";
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import { createStore, type Store } from "../../../shared/state/store.ts";

export type AskingJob = JobRecord & { questionRequest: QuestionRequest };

export interface AgentQuestions {
  store: Store<{ job: AskingJob | null }>;
  /** Nothing happens when the agent doesn't wait for an answer any more. */
  open(jobId: string): Promise<void>;
  /** False when the agent didn't take them. */
  answer(answers: QuestionAnswers["answers"]): Promise<boolean>;
  close(): void;
  follow(): () => void;
}

export function createAgentQuestions(api: PageApi, beforeOpen: () => void): AgentQuestions {
  const store: AgentQuestions["store"] = createStore<{ job: AskingJob | null }>({ job: null });
  const close = () => store.set({ job: null });
  return {
    store,
    async open(jobId) {
      const job = askingJob(await api.listJobs(), jobId);
      if (!job) return;
      beforeOpen();
      store.set({ job });
    },
    async answer(answers) {
      const { job } = store.get();
      if (!job) return false;
      const { requestId } = job.questionRequest;
      const isTaken = await api.answerAgentQuestion({ jobId: job.id, requestId, answer: { answers } });
      if (isTaken) close();
      return isTaken;
    },
    close,
    follow: () =>
      api.onJobs(({ jobs }) => {
        const { job } = store.get();
        if (job) store.set({ job: askingJob(jobs, job.id) });
      }),
  };
}

function askingJob(jobs: readonly JobRecord[], id: string): AskingJob | null {
  const job = jobs.find((job) => job.id === id);
  const isAsking = job?.status === "waiting" && job.questionRequest?.source === "structured";
  return isAsking ? (job as AskingJob) : null;
}

/** What pressing an option makes of a question's answer. */
export function chooseOption(
  answer: string | string[] | undefined,
  label: string,
  multiSelect: boolean,
): string | string[] {
  if (!multiSelect) return label;
  const chosen = Array.isArray(answer) ? answer : [];
  return chosen.includes(label) ? chosen.filter((one) => one !== label) : [...chosen, label];
}
