/** What every delegated agent has as a job, however it runs: its record, its output, and one end. */
import type { QuestionAnswers } from "../../../common/jobs/agentQuestion.ts";
import type { JobRecord, JobStatus } from "../../../common/jobs/jobRecord.ts";
import { clipLine } from "../../../common/text/text.ts";
import type { DispatchRequest } from "../../../common/tools/services.ts";
import { frontierProvision } from "../../safety/contracts/provisionPresets.ts";
import { matchProvision, requirementFromContract } from "../../safety/contracts/provisions.ts";
import type { JobPatch, JobRegistry } from "../registry/jobRegistry.ts";
import { buildFrontierLaunch, type FrontierLaunch } from "./frontierLaunch.ts";

export interface AgentTask extends DispatchRequest {
  model?: string;
  effort?: string;
  env?: NodeJS.ProcessEnv;
}

export interface AgentJobHandle {
  jobId: string;
  label: string;
  /** False when it has ended or is ending. */
  stop(): boolean;
  /** False when that isn't what it waits for. Missing for programs that can't be answered. */
  answer?(requestId: string, answers: QuestionAnswers): boolean;
  /** The job as it ended. */
  done: Promise<JobRecord>;
}

export interface AgentJob {
  id: string;
  label: string;
  launch: FrontierLaunch;
  /** Null as soon as the list has forgotten it. */
  record(): JobRecord | null;
  /** Adds to what it printed. */
  print(text: string): void;
  /** The last that it printed. */
  recent(): string;
  update(patch: JobPatch): void;
  /** Only the first end counts. */
  end(status: JobStatus, resultText?: string): void;
  hasEnded(): boolean;
  done: Promise<JobRecord>;
}

const maxRecentCharacters = 4000;
const maxResultCharacters = 2000;
const maxTaskCharacters = 64;

/** Throws, and records nothing, when the agent may not be started like that. */
export function beginAgentJob(jobs: JobRegistry, request: AgentTask): AgentJob {
  const { target, task, cwd, capabilityContract: contract, from, label: given } = request;
  const launch = buildFrontierLaunch({ ...request, contract });
  const provision = frontierProvision(target);
  const requirement = requirementFromContract(launch.effectiveContract, { surface: "frontier-detached" });
  const decision = matchProvision(requirement, provision);
  if (!decision.allowed) {
    throw new Error(`frontier backend cannot provide this capability contract: ${decision.unmet.join(", ")}`);
  }
  const { sessionId, ...origin } = from ?? { surface: "chat" };
  const { id, label, ...begun } = jobs.add({
    label: given?.trim() || agentJobLabel(launch.label, task),
    kind: "agent",
    origin,
    sessionId,
    target,
    destination: cwd,
    capabilityContract: launch.effectiveContract,
    capabilityProvision: provision,
  });

  const tail = jobs.openTail(id);
  let tellEnd: (job: JobRecord) => void;
  const done = new Promise<JobRecord>((resolve) => {
    tellEnd = resolve;
  });
  let recent = "";
  let isOver = false;

  function update(patch: JobPatch): void {
    try {
      jobs.update(id, patch);
    } catch {
      // It holds all the same, and the next change stores it, too.
    }
  }

  return {
    id,
    label,
    launch,
    record: () => jobs.get(id),
    print(text) {
      if (isOver) return;
      tail.write(text);
      recent = (recent + text).slice(-maxRecentCharacters);
    },
    recent: () => recent,
    update(patch) {
      if (!isOver) update(patch);
    },
    end(status, resultText = "") {
      if (isOver) return;
      isOver = true;
      const text = (resultText.trim() || recent.trim()).slice(-maxResultCharacters).trim();
      // Whoever hears of the end finds the whole output.
      tail.end(() => {
        update({ status, resultText: text || "(no output)" });
        tellEnd(jobs.get(id) ?? { ...begun, id, label, status });
      });
    },
    hasEnded: () => isOver,
    done,
  };
}

function agentJobLabel(agent: string, task: string): string {
  return `${agent}: ${clipLine(task.trim().replace(/\s+/g, " "), maxTaskCharacters)}`;
}
