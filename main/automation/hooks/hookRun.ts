/** Has the agent do what a hook says, for one event, in a session of its own that nobody watches. */
import { isAbsolute } from "node:path";
import type { HookSource } from "../../../common/hooks/hookSource.ts";
import { recordOf, textOf } from "../../../common/records.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { hookEventFence } from "../../../common/text/fences.ts";
import { fromHome } from "../../core/files/paths.ts";
import { hookOrigin } from "../../core/sessions/hookOrigin.ts";
import { runAppTurn } from "../../turn/runners/appTurn.ts";
import { recordedTurn } from "../../turn/runners/recordedTurn.ts";
import { tellFolder, turnFolder } from "../../turn/runners/turnFolder.ts";
import { askSignature } from "../../turn/runners/turnRecall.ts";
import { programPart } from "../../turn/runners/turnRequestParts.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import { attempt } from "../../turn/state/attempt.ts";
import { type HookApprovalOptions, hookApprovalDecider } from "./hookApprovals.ts";
import type { HookRun, HookRunResult } from "./hookDispatcher.ts";
import type { HookEvent } from "./hookEvent.ts";
import type { HookRecord } from "./hookRecords.ts";
import { followOwnWrites, type OwnWrites } from "./ownWrites.ts";

export interface HookRunnerOptions extends HookApprovalOptions {
  services: TurnServices;
}

export interface HookRunner {
  runHookInvocation(run: HookRun): Promise<HookRunResult>;
  /** Whether the hook's own run is writing this file just now. */
  isWriting(hookId: string, path: string): boolean;
}

export function createHookRunner(options: HookRunnerOptions): HookRunner {
  const { services, store } = options;
  const { log } = services;
  // One entry per hook is enough, since the dispatcher starts a hook's next run after the last one
  // has ended. The next run replaces the entry even while own.end() of the former is pending.
  const writes = new Map<string, OwnWrites>();

  // Opens the session and writes the instruction and the event into it before the turn starts. An
  // error thrown on the way reaches the dispatcher, which makes a failed result of it.
  async function runHookInvocation(task: HookRun): Promise<HookRunResult> {
    const { hook, event, invocation, signal } = task;
    const { id: hookId } = hook;
    const { id: hookInvocationId, hookRevision } = invocation;
    // The name from when the event was taken; the hook may have been renamed while the event
    // waited.
    const hookName = textOf(recordOf(invocation.hookSnapshot).name) || hook.name;
    const context = services.baseContext();
    const directory = watchedFolder(hook.source, services.home);
    const tags = { hook: true, hookId, hookInvocationId, hookRevision, unattended: true } as const;
    const sessionId = services.createSession({
      context,
      meta: { ...tags, hookName, hookOccurredAt: isoTime(event.occurredAt) },
    });
    // Noted before the turn, so that the invocation leads to its session while the run is still
    // going on.
    store.updateInvocation(hookInvocationId, { sessionId });
    // The tags come last, so a row can't replace them with fields of its own.
    const append = (row: SessionEvent) =>
      attempt(log, "event not kept", () => services.appendEvent(sessionId, { ...row, ...tags }));
    append({ type: "user_prompt", text: hook.instruction });
    const { eventId, type: eventType, summary, payload } = event;
    append({ type: "hook_event", eventId, sourceEventId: eventId, eventType, summary, payload });
    const asked = { context, signature: null, prompt: "", chosen: directory };
    const folder = directory ? turnFolder(services, asked).folder : null;
    if (folder) tellFolder(services, sessionId, folder, append);

    const own = followOwnWrites({
      directory,
      // A file that the run itself writes becomes a known event this way, and the dispatcher
      // refuses it as a duplicate. Otherwise a hook that writes into its own folder could start
      // itself again and again.
      markSeen: (id) => attempt(log, "written file not noted", () => void store.acceptEvent(hookId, id)),
    });
    // Set before the turn starts, so that isWriting can answer for its first write, too.
    writes.set(hookId, own);
    const signature = askSignature(services, context, hook.instruction);
    const { outcome, text: resultText } = await recordedTurn(services, "hook", {
      sessionId,
      signal,
      append,
      run: ({ usage, onEvent }) =>
        runAppTurn(services, {
          ...programPart(services),
          sessionId,
          messages: [],
          prompt: hookPrompt(hook, event),
          context,
          contextSlice: "",
          // The whole home folder isn't a project, even when a hook watches it.
          cwdHint: folder?.usable && folder.path ? folder.path : "",
          hasDestinations: false,
          signal,
          usage,
          rules: {
            decide: hookApprovalDecider(options, task, sessionId),
            beforeFileMutation: own.beforeFileMutation,
          },
          onEvent(row) {
            own.onEvent(row);
            onEvent(row);
          },
        }),
      episode: () => ({
        signature,
        context,
        unattended: true,
        origin: hookOrigin({ hookId, hookRevision, invocationId: hookInvocationId, attended: false }),
      }),
    });
    // The next run doesn't wait for a share that never answers.
    void own.end().then(() => writes.get(hookId) === own && writes.delete(hookId));
    // The dispatcher still makes it stopped when the signal was aborted, whatever the outcome
    // says.
    const status = ({ completed: "done", stopped: "stopped", error: "failed" } as const)[outcome];
    return { status, resultText };
  }

  // Without an entry for the hook the call gives undefined, which the comparison turns into false.
  return { runHookInvocation, isWriting: (hookId, path) => writes.get(hookId)?.isWriting(path) === true };
}

/** The event can't give the agent instructions. */
function hookPrompt({ instruction }: HookRecord, event: HookEvent): string {
  const { eventId, type, occurredAt, receivedAt, summary, payload } = event;
  const told = {
    eventId,
    type,
    occurredAt: isoTime(occurredAt),
    receivedAt: isoTime(receivedAt),
    summary,
    payload,
  };
  // The instruction stands before the fence and all that comes from the event inside it. A new
  // field of the event belongs in told, not beside the instruction.
  return `${instruction}\n\n${hookEventFence(told)}`;
}

/** The folder of a file hook as an absolute path; empty when there is none. */
export function watchedFolder(source: HookSource, home: string): string {
  const directory = source.type === "file-created" ? fromHome(source.directory, home) : "";
  // A relative path would depend on where the program was started, so it counts as no folder.
  return isAbsolute(directory) ? directory : "";
}

/** Undefined for a time that can't be written. */
function isoTime(time: number): string | undefined {
  // timeOr lets any finite number through, but a Date reaches just 8.64e15 ms from 1970. For 1e20
  // getTime gives NaN, and toISOString would throw.
  return Number.isNaN(new Date(time).getTime()) ? undefined : new Date(time).toISOString();
}
