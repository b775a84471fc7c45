/**
 * Runs a prompt in a session of its own while the user does other things. The task declares what it needs beforehand
 * and is held to that; what would need a person is refused, unless somebody is there to ask.
 */

import type { JobRecord } from "../../../common/jobs/jobRecord.ts";
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import type { SessionStart } from "../../../common/sessions/sessionRows.ts";
import { tildePath } from "../../../common/sessions/workingFolder.ts";
import type { CapabilityProvision, EffectiveCapabilityContract } from "../../../common/tools/capability.ts";
import {
  traceCapabilityContractRow,
  traceCapabilityDeniedRow,
  traceCapabilityRouteRow,
  traceModelRequestRow,
  traceModelResponseRow,
} from "../../core/sessions/trace/traceRows.ts";
import { backgroundProvision } from "../../safety/contracts/provisionPresets.ts";
import { matchProvision, requirementFromContract } from "../../safety/contracts/provisions.ts";
import type { ApprovalDeciderService } from "../approval/approvalDecider.ts";
import type { SessionApproval } from "../approval/sessionApproval.ts";
import type { ApprovalGrounds } from "../approval/toolCallDecision.ts";
import { attempt } from "../state/attempt.ts";
import type { ApprovalDecider } from "../state/turnRequest.ts";
import { runAppTurn } from "./appTurn.ts";
import { planJobCapabilities } from "./capabilityPlanning.ts";
import { recordedTurn } from "./recordedTurn.ts";
import { placePath, tellFolder, turnFolder } from "./turnFolder.ts";
import type { MemorySignature } from "./turnMemory.ts";
import { askSignature, buildInstincts, recallWork, tellUsualPlace } from "./turnRecall.ts";
import { capturePart, contextSlice, programPart } from "./turnRequestParts.ts";
import type { TurnCapture, TurnServices } from "./turnServices.ts";

/**
 * Applies after runs of white space have been collapsed, so line breaks in a prompt don't use up
 * the label.
 */
const maxLabelCharacters = 60;
const noFolderText =
  "This background task has no working directory. Pick a folder for it (or start it from a trigger that sets one) — Mivo will not scope an unattended job to your home folder.";

/** The user didn't say no: they were never asked. */
const unattendedReason = "this needs the user's approval, and a background task has nobody to ask";
/**
 * Goes to the model as the reason of a refused call, in place of `unattendedReason`, when the chat
 * was in plan mode.
 */
const planReason = "this task was started in plan mode, so it may only look, and it has nobody to ask";

const alone = "This is a background job: nobody is there to approve anything.";
/**
 * Tells the model beforehand what `defaultBackgroundDecide` is going to answer, so the note and
 * those rules have to change together.
 */
const unattendedNote = `${alone} Ordinary calls run at once, dangerous ones are refused. Refused are run_js, too, and commands that do more than look, unless the user has allowed them for good.`;
const planNote = `${alone} It was started in plan mode: calls that change something are refused.`;

export interface BackgroundTaskRequest {
  prompt: string;
  /**
   * Counts as the chosen folder when the task's folder is worked out; without it, the prompt,
   * `earlierFolder` and memory are what is left to go by.
   */
  cwdOverride?: string;
  /** Where the chat worked that the task comes from. */
  earlierFolder?: string;
  /**
   * Joins the context after the note and the recalled work.
   */
  contextExtra?: string;
  modelOverride?: string;
  capture?: TurnCapture | null;
  imageDataUrls?: string[];
  /**
   * Used when `capture` brings no context; if both are missing, the services' base context is
   * taken.
   */
  sessionContext?: DesktopContext;
  /**
   * Stored with the new session. A `trigger` in it also means that the turn gets no instincts.
   */
  sessionMeta?: SessionStart;
  /** Where the task comes from; default the background. */
  grounds?: ApprovalGrounds;
  /** How much the chat asks that the task comes from. */
  sessionApproval?: SessionApproval;
  /** Decides in place of the rules for unattended work. */
  decideOverride?: (sessionId: string, signature: MemorySignature | null) => ApprovalDecider;
  /**
   * Called before the task does any work, while `runBackgroundTask` itself returns the id only at
   * the end. An error in it is logged and doesn't stop the task.
   */
  onSession?: (sessionId: string) => void;
}

/**
 * Made only once a contract is authorized and a provision matches it, which is why neither field
 * is optional.
 */
export type TaskJob = Pick<JobRecord, "id" | "label" | "origin" | "sessionId" | "destination"> & {
  kind: "task";
  capabilityContract: EffectiveCapabilityContract;
  capabilityProvision: CapabilityProvision;
};

export interface FinishedTask {
  id: string;
  status: "done" | "stopped" | "failed";
  /**
   * The last answer, or the error's text for a failed task. A task stopped without any text gets
   * "stopped by user".
   */
  resultText: string;
  /** For a task that ended before it was a job. */
  fallback: Pick<TaskJob, "label" | "origin" | "sessionId">;
}

/** The list of jobs that the user sees. */
export interface TaskJobs {
  add(job: TaskJob): void;
  /** False when that couldn't be stored. */
  finish(task: FinishedTask): boolean;
  /**
   * Gets the events of the turn itself, not the rows that are written while the task is prepared.
   */
  appendJobTail?(id: string, event: SessionEvent): void;
  broadcast(): void;
}

export interface BackgroundTaskOptions {
  services: TurnServices;
  decider: ApprovalDeciderService;
  jobs: TaskJobs;
  /** The running tasks, by which each can be stopped. */
  running: Map<string, { controller: AbortController }>;
}

/**
 * What the steps of one task share. `append` logs a failure instead of throwing, so a row that
 * can't be stored never ends the task.
 */
interface RunningTask extends BackgroundTaskOptions {
  id: string;
  request: BackgroundTaskRequest;
  context: DesktopContext;
  label: string;
  controller: AbortController;
  append(event: SessionEvent): void;
}

/** The session's id; null when there is nothing to do, or no session to do it in. Never throws. */
export async function runBackgroundTask(
  options: BackgroundTaskOptions,
  request: BackgroundTaskRequest,
): Promise<string | null> {
  const { services, jobs, running } = options;
  const { log } = services;
  const { prompt, capture, sessionMeta: meta, modelOverride: model } = request;
  // A blank prompt leaves nothing behind: no session, no entry in `running`, no broadcast.
  if (!prompt.trim()) return null;
  const context = capture?.context ?? request.sessionContext ?? services.baseContext();
  const create = () => services.createSession({ capture, context, meta, model });
  // A failure to create the session is logged and becomes null, which ends the call here, before
  // anything is registered that would need clearing up.
  const id = attempt(log, "no session for a background task", create, null);
  if (id === null) return null;
  attempt(log, "background session not told", () => request.onSession?.(id));
  const task: RunningTask = {
    ...options,
    id,
    request,
    context,
    label: prompt.trim().replace(/\s+/g, " ").slice(0, maxLabelCharacters),
    controller: new AbortController(),
    append: (event) => attempt(log, "event not kept", () => services.appendEvent(id, event)),
  };
  // Has to happen before the first `await`, so that a caller can stop the task as soon as it holds
  // the promise, and before the broadcast, so that whoever reacts to it finds the task.
  running.set(id, { controller: task.controller });
  jobs.broadcast();
  const images = request.imageDataUrls?.length;
  // Without images the count is undefined or 0, and spreading either adds no field.
  task.append({ type: "user_prompt", text: prompt, ...(images && { images }) });
  services.record("background_start");
  await runTask(task);
  return id;
}

/**
 * Takes a registered task to its end. `recordedTurn` turns the result or the error into an
 * outcome, and only then is the task taken off `running` and handed to the job list.
 */
async function runTask(task: RunningTask): Promise<void> {
  const { services, id, controller, append, label, context, jobs, running, request } = task;
  const { log } = services;
  const signature = askSignature(services, context, request.prompt);
  const { outcome, text } = await recordedTurn(services, "background", {
    sessionId: id,
    signal: controller.signal,
    append,
    // Preparing belongs inside the recorded turn: a missing folder or a refused contract throws,
    // and here that becomes a failed task with an error row instead of an exception for the
    // caller.
    async run({ usage, onEvent }) {
      const prepared = await prepareTask(task, signature);
      return runAppTurn(services, {
        ...prepared,
        usage,
        // The inner `onEvent` is the one that `recordedTurn` handed in, not this method calling
        // itself. The job's tail is guarded on its own, so a failure there doesn't keep the event
        // from the session.
        onEvent(event) {
          attempt(log, "job's tail not kept", () => jobs.appendJobTail?.(id, event));
          onEvent(event);
        },
      });
    },
    episode: () => ({ signature, context }),
  });

  // Reached for each of the three outcomes. The entry goes before the job is finished, so a job
  // reported as ended can no longer be stopped.
  running.delete(id);
  const status = ({ completed: "done", stopped: "stopped", error: "failed" } as const)[outcome];
  const resultText = outcome === "stopped" ? text || "stopped by user" : text;
  const fallback = { label, origin: { surface: "chat" }, sessionId: id };
  const finish = () => jobs.finish({ id, status, resultText, fallback });
  // A false from `finish` and an exception both arrive here as false, and then the runner
  // broadcasts itself.
  if (!attempt(log, "end of a job not stored", finish, false)) jobs.broadcast();
  services.record("background_done", { outcome });
}

/** Everything up to the first question to the model; throws what ends the task before it began. */
async function prepareTask(task: RunningTask, signature: MemorySignature | null) {
  // The order counts: the folder comes first because recall, context and contract all depend on
  // it, and the contract comes last because it asks the model and adds the job.
  const { services, id, request, context, controller, append, decider } = task;
  const { prompt, capture, contextExtra = "", sessionMeta = {} } = request;
  const { home } = services;
  const chosen = placePath(request.cwdOverride, home);
  const { earlierFolder: earlier } = request;
  const question = { context, signature, prompt, chosen, earlier, asksMemory: true };
  const { folder, usual } = turnFolder(services, question);
  // Nobody is there to pick another place, hence `canChoose` is false.
  tellUsualPlace(services, usual, prompt, append, { canChoose: false });
  // A folder that was found but can't be used counts as none: the empty string leads to the error
  // below.
  const cwd = folder.usable && folder.path ? folder.path : "";
  // Which tools the task may use is settled later.
  const recalled = recallWork(services, signature, { preselect: usual, folder: cwd, offers: () => false });
  tellFolder(services, id, folder, append);
  const { grounds, sessionApproval, decideOverride } = request;
  const isPlan = sessionApproval?.mode === "plan";
  const note = isPlan ? planNote : unattendedNote;
  // With `decideOverride` other rules apply, so a note about the usual ones would mislead the
  // model.
  const texts = [decideOverride ? "" : note, recalled.text, contextExtra];
  const slice = contextSlice(services, { folder: cwd, texts, prompt });
  // Stands before `authorizeTask`, so that without a folder no model is asked and no job is added.
  if (!cwd) throw new Error(noFolderText);

  // From here on the job is on the list, and whatever throws later still reaches `finish` through
  // `runTask`.
  const capabilityContract = await authorizeTask(task, cwd);
  const reason = isPlan ? planReason : unattendedReason;
  // The agent is told to read there what was too long for an answer.
  const named = [services.sessions.workspaceDir(id)];
  // Anything but "run" becomes a denial, so a verdict that would ask a person can't leave the turn
  // waiting. The source and reason keep the model from reading it as the user's no.
  const defaultBackgroundDecide: ApprovalDecider = ({ name, args, place, forceApproval }) =>
    decider.backgroundDecide({ name, args, place, named, sessionApproval, forceApproval, grounds }) === "run"
      ? "run"
      : { verdict: "deny", source: "background", reason };
  const messages: ChatMessage[] = [];
  // `decideOverride` replaces only the decision on single calls; the contract holds in either
  // case. Keys that stand after a spread win over it, so a capture can't replace the rules or the
  // signal.
  return {
    sessionId: id,
    ...programPart(services),
    messages,
    prompt,
    context,
    ...(capture && capturePart(capture)),
    imageDataUrls: request.imageDataUrls,
    rules: {
      decide: decideOverride?.(id, signature) ?? defaultBackgroundDecide,
      capabilityContract,
      capabilityJobId: id,
    },
    contextSlice: slice,
    cwdHint: cwd,
    signal: controller.signal,
    hasDestinations: recalled.served.destinations > 0,
    instincts: sessionMeta.trigger ? null : buildInstincts(services, signature, recalled.precedents),
    modelOverride: request.modelOverride,
  };
}

/** Has the task's contract declared, checks that it can be kept, and makes the task a job. */
async function authorizeTask(task: RunningTask, cwd: string): Promise<EffectiveCapabilityContract> {
  // Three steps, each of which can end the task: the model's declaration, the check of it against
  // the tools, and the match with what the background can provide. The job is added only after all
  // three.
  const { services, jobs, id, label, request, controller, append } = task;
  const mode = "background";
  const stream = "capability_planner";
  const { requested, effective } = await planJobCapabilities({
    client: services.client(),
    registry: services.registry(),
    prompt: request.prompt,
    destination: cwd,
    authorization: { id: `background:${id}`, source: "direct_user_action" },
    signal: controller.signal,
    ...(services.traceModel() && {
      // Requests and replies are traced only when model tracing is on. A null `toolChoice` becomes
      // undefined for the row.
      onRequest: (sent) =>
        append(traceModelRequestRow({ ...sent, stream, round: 0, toolChoice: sent.toolChoice ?? undefined })),
      onResponse: (message) => append(traceModelResponseRow({ stream, round: 0, message })),
    }),
    // Runs before the planner throws, so a refused task still leaves two rows: the contract with
    // `effective` null, and the denial with its code. `requested` is null if no declaration came
    // back.
    onDenied({ requested, code, reason }) {
      append(traceCapabilityContractRow({ jobId: id, mode, requested, effective: null }));
      const use = { operation: "background.dispatch", requested };
      append(traceCapabilityDeniedRow({ jobId: id, use, code, reason }));
    },
  });
  const requirement = requirementFromContract(effective, { surface: mode });
  const provision = backgroundProvision();
  const decision = matchProvision(requirement, provision);
  // Written before the check below, so the route is on record whether it was allowed or not.
  append(
    traceCapabilityRouteRow({
      jobId: id,
      mode,
      requirement,
      provision,
      decision,
      selected: decision.allowed ? provision.backend : null,
      ...(!decision.allowed && {
        fallback: "none: the background contract runtime cannot provide the authorized contract",
      }),
    }),
  );
  // Names each unmet requirement in the error, which becomes the failed task's text.
  if (!decision.allowed) {
    const unmet = decision.unmet.join(", ");
    throw new Error(`background runtime cannot provide this capability contract: ${unmet}`);
  }
  // The session's id serves as the job's id too, so `finish` in `runTask` can refer to the job
  // without looking it up.
  jobs.add({
    id,
    label,
    kind: "task",
    origin: { surface: "chat" },
    sessionId: id,
    capabilityContract: effective,
    capabilityProvision: provision,
    destination: tildePath(cwd, services.home),
  });
  // The counterpart of the row in `onDenied`: here `effective` holds the contract that the turn
  // will be held to.
  append(traceCapabilityContractRow({ jobId: id, mode, requested, effective }));
  return effective;
}
