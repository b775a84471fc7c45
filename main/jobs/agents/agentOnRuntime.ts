/*
 * Runs a delegated agent on a runtime and turns its events into the job's printed output, its
 * status and its single end. Open questions are kept in a map that decides whether the job shows
 * as waiting or running. The job can end through an event, the runtime's done promise, a failed
 * start or stop; whichever comes first wins, since the job ignores later ends.
 */
import type { QuestionRequest } from "../../../common/jobs/agentQuestion.ts";
import { errorText } from "../../../common/records.ts";
import type { JobRegistry } from "../registry/jobRegistry.ts";
import type { AgentJobEvent } from "./agentEvents.ts";
import { type AgentJobHandle, type AgentTask, beginAgentJob } from "./agentJob.ts";
import type { AgentRuntime, RunningAgent } from "./agentRuntime.ts";

/** A delegated agent that the user can answer. */
export function dispatchAgentOnRuntime(
  jobs: JobRegistry,
  task: AgentTask,
  runtime: AgentRuntime,
): AgentJobHandle {
  const job = beginAgentJob(jobs, task);
  const { id, label, launch, done } = job;
  /** Several steps of the agent may ask at once; the user sees the newest question that is open. */
  const open = new Map<string, QuestionRequest>();

  function tellQuestion(): void {
    // A map keeps insertion order, so the last entry is the newest. With r1 and r2 open, r2 shows;
    // once r2 is resolved r1 shows again, and after r1 the job is running.
    const request = [...open.values()].at(-1);
    job.update(
      request
        ? { status: "waiting", question: questionText(request), questionRequest: request }
        : { status: "running" },
    );
  }

  function onEvent(event: AgentJobEvent): void {
    // A runtime may still report after stop has ended the job; such events must not reopen a
    // question.
    if (job.hasEnded()) return;
    const line = tailLineOf(event);
    // Printing comes before the switch because a job that has ended takes no more output.
    if (line) job.print(`${line}\n`);
    switch (event.type) {
      case "question":
        open.set(event.request.requestId, event.request);
        tellQuestion();
        break;
      case "question-resolved":
        open.delete(event.requestId);
        tellQuestion();
        break;
      case "finished":
        job.end(event.status, event.resultText);
        break;
      case "error":
        job.end("failed", event.message);
    }
  }

  let agent: RunningAgent;
  try {
    agent = runtime.start({ jobId: id, launch, cwd: task.cwd, model: task.model, onEvent });
  } catch (error) {
    // The job is already recorded by now, so it must be ended here or it would stay open. The
    // caller gets the error and no handle.
    job.end("failed", `runtime failed: ${errorText(error)}`);
    throw error;
  }
  // Covers a runtime that settles without a finished or error event; after one, these ends do
  // nothing. Ending without a text makes the job use its recent output as the result.
  agent.done.then(
    () => job.end("done"),
    (error) => job.end("failed", errorText(error)),
  );

  return {
    jobId: id,
    label,
    done,
    answer(requestId, answers) {
      const record = job.record();
      // Only the question now shown in the record can be answered. An older open one is refused
      // until it shows again.
      const isAsked = record?.status === "waiting" && record.questionRequest?.requestId === requestId;
      return !job.hasEnded() && isAsked && agent.answer(requestId, answers);
    },
    stop() {
      if (job.hasEnded()) return false;
      // Ending first keeps "stopped": if the agent settled first, its own end would count instead.
      job.end("stopped", "stopped by user");
      agent.stop();
      return true;
    },
  };
}

function questionText({ questions }: QuestionRequest): string {
  return questions.map(({ header, question }) => (header ? `${header}: ${question}` : question)).join(" ");
}

function tailLineOf(event: AgentJobEvent): string {
  switch (event.type) {
    case "started":
      return event.sessionId ? `started session ${event.sessionId}` : "started";
    case "message":
      return event.text;
    case "tool-call":
      return `[tool:${event.name}] ${JSON.stringify(event.input)}`;
    case "question":
      return `[question:${event.request.requestId}] ${questionText(event.request)}`;
    case "question-resolved":
      return `[question-resolved:${event.requestId}]`;
    case "finished":
      return event.resultText;
    case "error":
      return `[error] ${event.message}`;
  }
}
