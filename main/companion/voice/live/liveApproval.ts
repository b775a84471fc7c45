import type { StoredSettings } from "../../../../common/settings/settings.ts";
import {
  type DecisionInput,
  decideToolCall,
  type ToolCallDecision,
} from "../../../turn/approval/toolCallDecision.ts";

export interface SpokenCall extends Pick<DecisionInput, "call" | "registry" | "forceApproval"> {
  settings: Pick<
    StoredSettings,
    | "allowlist"
    | "allowNetworkReads"
    | "confinePlacelessReads"
    | "liveAutoApproveReads"
    | "liveConsentAccepted"
  >;
}

/** Whether a call of a spoken task may run, or its user has to be asked. */
export function liveApprovalDecision({ settings, ...input }: SpokenCall): ToolCallDecision {
  const { allowlist, allowNetworkReads, confinePlacelessReads, liveAutoApproveReads, liveConsentAccepted } =
    settings;
  // Whom another device lets speak here may never have been asked for it at this one.
  const standingReads = liveAutoApproveReads === true && liveConsentAccepted === true;
  return decideToolCall({
    ...input,
    settings: {
      allowlist,
      allowNetworkReads,
      confinePlacelessReads,
      allowContentReads: false,
      autoApproveReads: false,
    },
    grounds: { surface: "live", consent: { standingReads } },
  });
}
