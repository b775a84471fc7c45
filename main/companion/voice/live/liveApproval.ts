import type { ApprovalDetails } from "../../../../common/sessions/sessionRows.ts";
import type { Assessment } from "../../../../common/tools/toolAssessment.ts";
import { decideToolCall } from "../../../turn/approval/toolCallDecision.ts";
import type { TurnServices } from "../../../turn/runners/turnServices.ts";
import type { ApprovalDecider, DecideRequest } from "../../../turn/state/turnRequest.ts";

const notByVoiceReason =
  "This can't be approved by voice. The user can ask for it in a chat of the Mivo window, and approve it there.";

export interface LiveDeciderOptions {
  services: Pick<TurnServices, "sessions" | "settings" | "registry">;
  sessionId: string;
  /** Has the user decide what no rule settles. */
  ask(request: DecideRequest, assessment: Assessment): unknown;
}

/** Decides the calls of a spoken task, at whichever device it was spoken. */
export function liveDecider({ services, sessionId, ask }: LiveDeciderOptions): ApprovalDecider {
  // Its own saved output is read unasked, as in a chat.
  const named = [services.sessions.workspaceDir(sessionId)];
  return (request) => {
    const { name, args, place, forceApproval } = request;
    const settings = services.settings();
    // Whom another device lets speak here may never have been asked for it at this one.
    const standingReads = settings.liveAutoApproveReads === true && settings.liveConsentAccepted === true;
    const { verdict, assessment } = decideToolCall({
      call: { name, args, place, named },
      registry: services.registry(),
      settings: { ...settings, allowContentReads: false, autoApproveReads: false },
      grounds: { surface: "live", consent: { standingReads } },
      forceApproval,
    });
    if (verdict === "ask") return ask(request, assessment);
    return verdict === "deny" ? { verdict, source: "policy", reason: notByVoiceReason } : verdict;
  };
}

/** What a turn notes of a question to its user. */
export function askedDetails(
  modality: string,
  { tier, danger, reason, readOnly, reachesNetwork, trust }: Assessment,
): ApprovalDetails {
  return { modality, assessment: { tier, danger, reason, readOnly, reachesNetwork, trust } };
}
