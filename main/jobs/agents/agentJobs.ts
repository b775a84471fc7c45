/** The delegated agents that run: starts them as the user has set it, answers and stops them. */
import { normalizeQuestionAnswers } from "../../../common/jobs/agentQuestion.ts";
import { isRecord } from "../../../common/records.ts";
import type { StoredSettings } from "../../../common/settings/settings.ts";
import type { AgentDispatcher, FrontierConfig } from "../../../common/tools/services.ts";
import { modelForHarness, normalizeFrontierEffort } from "../../core/settings/harnesses.ts";
import {
  type DelegationTargetId,
  delegationTargets,
  isDelegationTarget,
} from "../../safety/agents/delegationTargets.ts";
import type { JobRegistry } from "../registry/jobRegistry.ts";
import type { AgentJobHandle, AgentTask } from "./agentJob.ts";
import { dispatchAgentOnRuntime } from "./agentOnRuntime.ts";
import { dispatchAgent } from "./agentProcess.ts";
import type { AgentRuntime } from "./agentRuntime.ts";

export interface AgentJobsOptions {
  jobs: JobRegistry;
  settings(): StoredSettings;
  env: NodeJS.ProcessEnv;
  /** Runs agents that can ask the user; default as programs of their own. */
  runtime: AgentRuntime | null;
}

export interface AgentJobs {
  launchAgentJob: AgentDispatcher;
  /** What a page sends, an answer to a question. False when no agent waits for it. */
  answerJobQuestion(given: unknown): boolean;
  /** False when no such agent runs. */
  stop(jobId: string): boolean;
  stopAll(): void;
}

export function createAgentJobs({ jobs, settings, env, runtime }: AgentJobsOptions): AgentJobs {
  const agentHandles = new Map<string, AgentJobHandle>();
  return {
    async launchAgentJob(request) {
      const { target } = request;
      if (!isDelegationTarget(target)) throw new Error(`unknown frontier agent "${target}"`);
      const task = { ...request, env, ...agentModel(target, settings()) };
      const hasRuntime = runtime && delegationTargets[target].harness === "claude";
      const agent = startAgentJob(jobs, task, hasRuntime ? runtime : null);
      const { jobId, label } = agent;
      agentHandles.set(jobId, agent);
      void agent.done.then(() => agentHandles.delete(jobId));
      return { jobId, label };
    },
    answerJobQuestion(given) {
      const { jobId, requestId, answer } = isRecord(given) ? given : {};
      const answers = normalizeQuestionAnswers(answer);
      if (typeof jobId !== "string" || typeof requestId !== "string" || !answers) return false;
      return agentHandles.get(jobId)?.answer?.(requestId, answers) ?? false;
    },
    stop: (jobId) => agentHandles.get(jobId)?.stop() ?? false,
    stopAll() {
      for (const agent of agentHandles.values()) agent.stop();
    },
  };
}

function startAgentJob(jobs: JobRegistry, task: AgentTask, runtime: AgentRuntime | null): AgentJobHandle {
  return runtime ? dispatchAgentOnRuntime(jobs, task, runtime) : dispatchAgent(jobs, task);
}

/** What an agent is asked to think with. */
export function agentModel(
  target: DelegationTargetId,
  { frontierModelByHarness, frontierEffort }: StoredSettings,
): Pick<FrontierConfig, "model" | "effort"> {
  return {
    model: modelForHarness(delegationTargets[target].harness, frontierModelByHarness),
    effort: normalizeFrontierEffort(frontierEffort),
  };
}
