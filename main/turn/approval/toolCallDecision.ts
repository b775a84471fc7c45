/** The policy's word on one tool call of the desktop or of background work. */
import type { StoredSettings } from "../../../common/settings/settings.ts";
import type { Assessment } from "../../../common/tools/toolAssessment.ts";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import type { ToolDescription, ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { toolRuleAllowed } from "../../safety/commands/allowlistRules.ts";
import { type ReadConsent, readConsent } from "../../safety/commands/commandClassification.ts";
import { decideByPolicy, type PolicyDecision, type PolicyVerdict, policyVerdict } from "./approvalPolicy.ts";
import { applySessionApproval, type SessionApproval } from "./sessionApproval.ts";
import { type AssessedCall, assessToolCall } from "./toolCallAssessment.ts";

export type ApprovalSettings = Pick<
  StoredSettings,
  "allowlist" | "autoApproveReads" | "allowContentReads" | "allowNetworkReads"
>;

export interface DecidedCall {
  name: string;
  args: ToolArguments;
  cwd?: string;
  named?: string[];
  confinePlaceless?: boolean;
  sessionApproval?: SessionApproval | null;
}

export interface DecisionInput {
  call: DecidedCall;
  registry: ToolRegistry;
  settings: ApprovalSettings;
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
  envAuto = false,
  forceApproval = false,
}: DecisionInput): ToolCallDecision {
  const { name, args, cwd, named, confinePlaceless, sessionApproval } = call;
  const { allowlist } = settings;
  const consent = readConsent(settings);
  const assessment = assessCarefully(registry, {
    name,
    args,
    cwd,
    allowlist,
    consent,
    named,
    confinePlaceless,
  });
  const toolMeta = registry.describe(name);
  const base = decideByPolicy({
    name,
    assessment,
    surface: "desktop",
    forceApproval,
    consent: {
      localReads: settings.autoApproveReads === true,
      toolAllowlisted: toolRuleAllowed(name, allowlist, toolMeta),
      blanket: envAuto,
    },
  });
  const session = applySessionApproval({
    state: sessionApproval,
    name,
    args,
    cwd,
    assessment,
    baseVerdict: base.verdict,
  });
  return { ...base, ...session, assessment, toolMeta };
}

export function decideBackgroundCall({
  call,
  registry,
  allowlist = [],
  consent,
  forceApproval = false,
}: {
  call: Pick<DecidedCall, "name" | "args" | "cwd">;
  registry: ToolRegistry;
  allowlist?: string[];
  consent?: ReadConsent;
  forceApproval?: boolean;
}): PolicyVerdict {
  const assessment = assessCarefully(registry, { ...call, allowlist, consent });
  return policyVerdict({ name: call.name, assessment, surface: "background", forceApproval });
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
