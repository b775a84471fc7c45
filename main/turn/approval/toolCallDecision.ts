/** The policy's word on one tool call, wherever its turn comes from. */
import type { StoredSettings } from "../../../common/settings/settings.ts";
import type { Assessment, CallPlace } from "../../../common/tools/toolAssessment.ts";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import type { ToolDescription, ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { toolRuleAllowed } from "../../safety/commands/allowlistRules.ts";
import { type ReadConsent, readConsent } from "../../safety/commands/commandClassification.ts";
import {
  type ApprovalSurface,
  decideByPolicy,
  type PolicyConsent,
  type PolicyDecision,
  type PolicyVerdict,
  policyVerdict,
} from "./approvalPolicy.ts";
import { applySessionApproval, type SessionApproval } from "./sessionApproval.ts";
import { type AssessedCall, assessToolCall } from "./toolCallAssessment.ts";

export type ApprovalSettings = Pick<
  StoredSettings,
  "allowlist" | "autoApproveReads" | "allowContentReads" | "allowNetworkReads" | "confinePlacelessReads"
>;

/** Where a turn comes from, and what follows from it for its calls. */
export interface ApprovalGrounds {
  surface: ApprovalSurface;
  /** What its user agreed to there, over what the settings say for all. */
  consent?: PolicyConsent;
  /** Tools that never run there. */
  denyNames?: readonly string[];
}

export interface DecidedCall {
  name: string;
  args: ToolArguments;
  place: CallPlace;
  named?: string[];
  sessionApproval?: SessionApproval | null;
}

export interface DecisionInput {
  call: DecidedCall;
  registry: ToolRegistry;
  settings: ApprovalSettings;
  /** Default the desktop. */
  grounds?: ApprovalGrounds;
  /** The user lets everything run that isn't dangerous. */
  envAuto?: boolean;
  forceApproval?: boolean;
}

export interface ToolCallDecision extends PolicyDecision {
  /** Only of session modes. */
  reason?: string;
  assessment: Assessment;
  toolMeta: ToolDescription | null;
}

export function decideToolCall({
  call,
  registry,
  settings,
  grounds = { surface: "desktop" },
  envAuto = false,
  forceApproval = false,
}: DecisionInput): ToolCallDecision {
  const { name, args, place, named, sessionApproval } = call;
  const { allowlist } = settings;
  const consent = readConsent(settings);
  const assessment = assessCarefully(registry, {
    name,
    args,
    place,
    allowlist,
    consent,
    named,
    confinePlaceless: settings.confinePlacelessReads !== false,
  });
  const toolMeta = registry.describe(name);
  const base = decideByPolicy({
    name,
    assessment,
    ...grounds,
    toolEffects: registry.get(name)?.effects,
    forceApproval,
    consent: {
      localReads: settings.autoApproveReads === true,
      toolAllowlisted: toolRuleAllowed(name, allowlist, toolMeta),
      blanket: envAuto,
      ...grounds.consent,
    },
  });
  // Somebody asked for the user's own word on this call, which accepted edits don't give.
  const isDemanded = base.verdict === "ask" && base.via === "lifecycle-check";
  const session = applySessionApproval({
    state: sessionApproval,
    name,
    args,
    cwd: place.cwd,
    assessment,
    baseVerdict: base.verdict,
  });
  const applies = session && !(isDemanded && session.verdict === "run");
  return { ...base, ...(applies && session), assessment, toolMeta };
}

/** For turns with nobody to ask. */
export function decideBackgroundCall({
  call,
  registry,
  allowlist = [],
  consent,
  grounds = { surface: "background" },
  forceApproval = false,
}: {
  call: Pick<DecidedCall, "name" | "args" | "place" | "named" | "sessionApproval">;
  registry: ToolRegistry;
  allowlist?: string[];
  consent?: ReadConsent;
  grounds?: ApprovalGrounds;
  forceApproval?: boolean;
}): PolicyVerdict {
  const { name, args, place, named, sessionApproval: state } = call;
  const assessment = assessCarefully(registry, { name, args, place, named, allowlist, consent });
  const baseVerdict = policyVerdict({ name, assessment, ...grounds, forceApproval });
  const session = applySessionApproval({ state, name, args, cwd: place.cwd, assessment, baseVerdict });
  return session?.verdict ?? baseVerdict;
}

/** A tool that fails to judge its own call must not end the turn: the call counts as dangerous. */
function assessCarefully(registry: ToolRegistry, call: AssessedCall): Assessment {
  try {
    return assessToolCall(registry, call);
  } catch {
    const { name, args } = call;
    return {
      name,
      tier: "danger",
      effect: "danger",
      danger: true,
      escalated: true,
      sensitive: false,
      reason: "Mivo could not tell what this call would do.",
      decision: "ask",
      summary: registry.get(name)?.summarize?.(args) ?? name,
    };
  }
}
