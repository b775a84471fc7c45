/*
 * Carries out one look for a watch and turns it into a verdict. A fixed requirement is first
 * matched against the watch provision; if that fails, the answer is "unclear" and no turn is run.
 * Otherwise a turn with few rounds starts from an empty history, and each tool call it asks about
 * goes through watchToolDecision. The final text is then judged together with the rows of the
 * tools that ran.
 */
import type { JobRecord } from "../../../common/jobs/jobRecord.ts";
import type { CapabilityRequirement } from "../../../common/tools/capability.ts";
import { traceCapabilityRouteRow } from "../../core/sessions/trace/traceRows.ts";
import { watchProvision } from "../../safety/contracts/provisionPresets.ts";
import { matchProvision } from "../../safety/contracts/provisions.ts";
import { decideToolCall } from "../../turn/approval/toolCallDecision.ts";
import { runAppTurn } from "../../turn/runners/appTurn.ts";
import { recordedTurn } from "../../turn/runners/recordedTurn.ts";
import { programPart } from "../../turn/runners/turnRequestParts.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { DecideRequest } from "../../turn/state/turnRequest.ts";
import { checkWatchVerdict, type WatchVerdict, watchPollPrompt } from "./watchVerdict.ts";

const watchPollMaxRounds = 4;
/**
 * This goes back with each refusal, so that the model can read why a call was turned down.
 */
const reason =
  "a watch only reads, in its own folder and at the path that it was given, and has nobody to ask";

const requirement: CapabilityRequirement = {
  version: 1,
  approvals: "unattended",
  cancellation: "abortable",
  confinement: "none",
  network: true,
  persistence: "durable-job",
  effects: ["read", "network", "model"],
  filesystem: "none",
  enforcement: "required",
};

/** One short turn that nobody watches. It may only read, and leaves nothing in the chat. */
export async function runWatchPoll(
  services: TurnServices,
  { id: jobId, sessionId, destination, watch }: JobRecord,
  signal: AbortSignal,
): Promise<WatchVerdict> {
  // Made afresh for each look; the provision stored with the job isn't consulted here.
  const provision = watchProvision();
  const decision = matchProvision(requirement, provision);
  if (sessionId) {
    const route = { jobId, mode: "watch", requirement, provision, decision };
    const fallback = "none: the watch executor cannot provide its read-only contract";
    const outcome = decision.allowed ? { selected: provision.backend } : { selected: null, fallback };
    services.appendEvent(sessionId, traceCapabilityRouteRow({ ...route, ...outcome }));
  }
  // An answer and not an error, so the runner counts it like any look that couldn't tell: three in
  // a row end the watch.
  if (!decision.allowed) {
    return { verdict: "unclear", summary: `watch backend unavailable: ${decision.unmet.join(", ")}` };
  }

  const { result, error, toolRows } = await recordedTurn(services, "watch", {
    sessionId,
    signal,
    append: () => {},
    // The fields after the two spreads win over them, which is what keeps the history empty. A job
    // without a watch gets an empty condition.
    run: (recorded) =>
      runAppTurn(services, {
        ...programPart(services),
        ...recorded,
        messages: [],
        prompt: watchPollPrompt({ condition: "", ...watch }),
        context: services.baseContext(),
        cwdHint: destination ?? "",
        signal,
        maxRounds: watchPollMaxRounds,
        rules: { decide: (request) => watchToolDecision(services, request, watch?.path) },
      }),
    // Not remembered: a look each minute would soon push all that the user did out of memory.
  });
  // The runner catches this and counts it as an unclear look.
  if (!result) throw error;
  return checkWatchVerdict(result.text, toolRows);
}

function watchToolDecision(
  services: TurnServices,
  { name, args, place, forceApproval }: DecideRequest,
  path: string | undefined,
): unknown {
  const settings = services.settings();
  // Reads are approved in advance only when the consent was accepted and the setting is on; one
  // alone isn't enough.
  const standingReads = settings.liveConsentAccepted && settings.liveAutoApproveReads;
  const { verdict } = decideToolCall({
    call: { name, args, place, named: path ? [path] : [] },
    registry: services.registry(),
    settings,
    grounds: {
      surface: "watch",
      consent: { standingReads },
      denyNames: ["watch", "watch_pr", "dispatch_agent", "delegate"],
    },
    forceApproval,
  });
  // Whatever isn't a plain "run" becomes a refusal, also a verdict that would ask the user, since
  // a question would wait for nobody.
  return verdict === "run" ? verdict : { verdict: "deny", source: "background", reason };
}
