/*
 * Runs each spoken request as an agent turn in a session of its own and lets the caller follow or
 * abort it. Starting a task creates the session, records the prompt and the capability decision,
 * then gathers remembered context and runs the turn through recordedTurn and runAppTurn. The
 * session id ties this together: it keys the map of abort controllers and addresses the appended
 * events. One signal per task reaches both the turn and its spoken approval questions.
 */
import type { UnknownRecord } from "../../../../common/records.ts";
import type { SessionEvent } from "../../../../common/sessions/sessionEvent.ts";
import type { CapabilityRequirement } from "../../../../common/tools/capability.ts";
import { traceCapabilityRouteRow, traceClaimRow } from "../../../core/sessions/trace/traceRows.ts";
import { liveProvision } from "../../../safety/contracts/provisionPresets.ts";
import { matchProvision, provisionVersion } from "../../../safety/contracts/provisions.ts";
import { runAppTurn } from "../../../turn/runners/appTurn.ts";
import { recordedTurn } from "../../../turn/runners/recordedTurn.ts";
import { askSignature, recallWork, remembered } from "../../../turn/runners/turnRecall.ts";
import { contextSlice, programPart } from "../../../turn/runners/turnRequestParts.ts";
import type { TurnServices } from "../../../turn/runners/turnServices.ts";
import type { ApprovalDecider } from "../../../turn/state/turnRequest.ts";
import type { SpokenVerdict } from "./classifyUtterance.ts";
import type { LiveTaskHandle } from "./live.ts";
import { askedDetails, liveDecider } from "./liveApproval.ts";
import { liveSystemPrompt } from "./liveDigest.ts";

/**
 * Matched against liveProvision() at each start; a requirement that isn't met stops the task
 * before its turn begins.
 */
const liveRequirement: CapabilityRequirement = {
  version: provisionVersion,
  approvals: "interactive",
  cancellation: "abortable",
  confinement: "none",
  network: true,
  persistence: "session",
  effects: ["read", "write", "network", "process", "model"],
  filesystem: "none",
  enforcement: "required",
};

export interface SpokenTasksOptions {
  services: TurnServices;
  conversationId: string;
  /** The device that the conversation is held from, when it isn't this one. */
  remote?: UnknownRecord;
  /** Asks the user aloud. */
  ask(summary: string, signal: AbortSignal): Promise<SpokenVerdict>;
  onChange(): void;
}

/** Runs what was said as agent turns, each in a session of its own. */
export function createSpokenTasks({ services, conversationId, remote, ask, onChange }: SpokenTasksOptions) {
  /** By their sessions, the newest last. */
  const running = new Map<string, AbortController>();
  // Events written here go through this helper, so that those of a remote conversation carry its
  // device. The spread puts `remote` last, so it replaces a field of that name in the event.
  const append = (id: string, event: SessionEvent) =>
    services.appendEvent(id, remote ? ({ ...event, remote } as SessionEvent) : event);

  // A refusal is thrown at once and not through `done`, so callers have to expect both. The prompt
  // and the route row are appended before the check, which leaves a refused task with a session
  // that shows the decision.
  function start(text: string, { context: digest }: { context: string }): LiveTaskHandle {
    const context = services.baseContext();
    const id = services.createSession({
      context,
      meta: { live: true, conversationId, ...(remote && { remote }) },
    });
    const provision = liveProvision();
    const decision = matchProvision(liveRequirement, provision);
    append(id, { type: "user_prompt", text });
    append(
      id,
      traceCapabilityRouteRow({
        mode: "live",
        requirement: liveRequirement,
        provision,
        decision,
        selected: decision.allowed ? provision.backend : null,
        ...(!decision.allowed && {
          fallback: "none: Live cannot provide the requested interactive task capabilities",
        }),
      }),
    );
    // Thrown before the controller is registered, so a refused task never shows among the running
    // ones and onChange isn't called for it.
    if (!decision.allowed) {
      throw new Error(`Live backend cannot provide this capability contract: ${decision.unmet.join(", ")}`);
    }
    const controller = new AbortController();
    // Registered before onChange and before the turn, so that a listener already finds the task
    // and can stop it.
    running.set(id, controller);
    onChange();
    // Cleans up after success and failure alike; a failure still rejects `done`, which the caller
    // has to handle.
    const done = run(id, text, digest, controller.signal).finally(() => {
      running.delete(id);
      onChange();
    });
    return {
      id,
      done,
      recordClaim: (claim) => append(id, traceClaimRow({ channel: "live", ...claim })),
    };
  }

  /** What is known of such a task before it begins. */
  function baseSlice(prompt: string, context: ReturnType<TurnServices["baseContext"]>) {
    // Without a signature no folder is looked up. The slice is then built with an empty folder,
    // while cwdHint stays undefined.
    const signature = askSignature(services, context, prompt);
    const folder = signature ? remembered(services, (memory) => memory.resolveCwd(signature), null) : null;
    const recalled = recallWork(services, signature, { folder: folder ?? "" });
    return {
      signature,
      slice: contextSlice(services, { folder: folder ?? "", texts: [recalled.text], prompt }),
      cwdHint: folder ?? undefined,
      hasDestinations: recalled.served.destinations > 0,
    };
  }

  async function run(sessionId: string, prompt: string, digest: string, signal: AbortSignal) {
    const context = services.baseContext();
    // What remains in `known` is cwdHint and hasDestinations, which go to runAppTurn as they are;
    // the signature is kept for the episode and the slice for the prompt.
    const { signature, slice, ...known } = baseSlice(prompt, context);
    const origin = { surface: remote ? "remote" : "live", conversationId, sessionId };
    const { result, error, toolRows } = await recordedTurn(services, "live", {
      sessionId,
      signal,
      append: (event) => append(sessionId, event),
      // Fields written after `...recorded` win over recorded ones of the same name. `messages` is
      // empty, so the earlier conversation comes in through the digest alone.
      run: (recorded) =>
        runAppTurn(services, {
          sessionId,
          ...programPart(services),
          ...recorded,
          messages: [],
          prompt,
          context,
          contextSlice: liveSystemPrompt(slice, digest),
          ...known,
          workOrigin: origin,
          rules: { decide: decider(sessionId, signal) },
          signal,
        }),
      episode: () => ({ signature, context, origin }),
    });
    // A failed turn comes back as a value; throwing its error here is what makes `done` reject.
    if (!result) throw error;
    return { text: result.text, events: toolRows };
  }

  function decider(sessionId: string, signal: AbortSignal): ApprovalDecider {
    return liveDecider({
      services,
      sessionId,
      ask({ name, summary, traceApprovalRequested }, assessment) {
        // The request is traced before the user is asked, so it is on record even when no answer
        // comes.
        traceApprovalRequested(askedDetails("spoken", assessment));
        const asked = ask(assessment.summary || summary || name, signal);
        // Called once the question is under way and again when it settles, whether answered or
        // failed.
        onChange();
        return asked.finally(onChange);
      },
    });
  }

  return {
    startTask: start,
    /** The sessions of those that run. */
    running: () => [...running.keys()],
    // Aborting only signals: the entry leaves the map when the turn has settled. An unknown id
    // does nothing.
    stop: (id: string) => running.get(id)?.abort(),
    // A Map keeps the order of insertion, so with A started before B, this aborts B.
    stopNewest: () => [...running.values()].at(-1)?.abort(),
    stopAll(): void {
      for (const controller of running.values()) controller.abort();
    },
  };
}
