/** Whether a tool call runs at once, waits for the user, or is refused: one row of rules for each place turns come from. */
import type { Assessment, TrustLevel } from "../../../common/tools/toolAssessment.ts";
import { trustRank } from "../../../common/tools/trust.ts";
import { effectOf } from "../../tools/registry/toolLevels.ts";

export type PolicyVerdict = "run" | "ask" | "deny";

export type ApprovalSurface = "desktop" | "background" | "remote" | "live" | "watch" | "personal" | "hook";

interface SurfacePolicy {
  /** For a call that no rule settles. */
  unresolved: PolicyVerdict;
  danger: PolicyVerdict;
  /** Which consent lets reads run. */
  reads: "none" | "local" | "standing";
  /** The least trust that such a read needs. */
  readTrust: TrustLevel;
  /** For a call that its own tool calls safe. */
  tierAuto: "run" | "run-if-effect-free";
  toolRules: boolean;
  blanket: boolean;
}

const surfacePolicies: Record<ApprovalSurface, SurfacePolicy> = {
  desktop: policy("ask", "ask", "local", "verified", { toolRules: true, blanket: true }),
  background: policy("run", "deny", "none", "verified"),
  remote: policy("ask", "ask", "none", "verified", { toolRules: true }),
  live: policy("ask", "deny", "standing", "publisher"),
  watch: policy("deny", "deny", "standing", "publisher"),
  personal: policy("deny", "deny", "standing", "publisher"),
  hook: policy("ask", "ask", "local", "community", { toolRules: true, tierAuto: "run-if-effect-free" }),
};

function policy(
  unresolved: PolicyVerdict,
  danger: PolicyVerdict,
  reads: SurfacePolicy["reads"],
  readTrust: TrustLevel,
  more: Partial<SurfacePolicy> = {},
): SurfacePolicy {
  return {
    unresolved,
    danger,
    reads,
    readTrust,
    tierAuto: "run",
    toolRules: false,
    blanket: false,
    ...more,
  };
}

export interface PolicyConsent {
  localReads?: boolean;
  standingReads?: boolean;
  toolAllowlisted?: boolean;
  blanket?: boolean;
}

export interface PolicyQuestion {
  name: string;
  assessment: Assessment | null | undefined;
  surface: ApprovalSurface;
  consent?: PolicyConsent;
  /** What the tool declares; an empty list says that it has no effects. */
  toolEffects?: readonly string[];
  denyNames?: readonly string[];
  /** Somebody asked for ordinary approval. */
  forceApproval?: boolean;
}

export type PolicyRule =
  | "denylist"
  | "unreadable"
  | "danger"
  | "lifecycle-check"
  | "tier"
  | "read"
  | "tool-rule"
  | "blanket"
  | "danger-class"
  | "unresolved"
  | "session";

export interface PolicyDecision {
  verdict: PolicyVerdict;
  /** The rule that decided. */
  via: PolicyRule;
}

/** The first rule that matches decides. */
export function decideByPolicy(question: PolicyQuestion): PolicyDecision {
  const { name, assessment, surface, consent = {}, denyNames = [], forceApproval = false } = question;
  const rules = surfacePolicies[surface];
  const { unresolved, danger } = rules;
  if (denyNames.includes(name)) return { verdict: "deny", via: "denylist" };
  if (!assessment) return { verdict: unresolved, via: "unreadable" };
  if (denyNames.includes(assessment.name)) return { verdict: "deny", via: "denylist" };
  if (assessment.danger) return { verdict: danger, via: "danger" };
  if (forceApproval) return { verdict: unresolved === "run" ? "deny" : unresolved, via: "lifecycle-check" };

  const { toolEffects } = question;
  const isTrustedTier = rules.tierAuto === "run" || name === "run_command" || toolEffects?.length === 0;
  if (assessment.decision === "auto" && isTrustedTier) return { verdict: "run", via: "tier" };
  if (isConsentedRead(rules, assessment, consent)) return { verdict: "run", via: "read" };
  const effect = effectOf(assessment);
  const isOrdinary = !assessment.escalated && !assessment.sensitive;
  if (rules.toolRules && consent.toolAllowlisted === true && effect !== "danger" && isOrdinary) {
    return { verdict: "run", via: "tool-rule" };
  }
  if (rules.blanket && consent.blanket === true) return { verdict: "run", via: "blanket" };
  // Where nobody is asked, nobody can allow what would tell the model a secret.
  if ((effect === "danger" || assessment.sensitive) && unresolved === "run")
    return { verdict: danger, via: "danger-class" };
  return { verdict: unresolved, via: "unresolved" };
}

export function policyVerdict(question: PolicyQuestion): PolicyVerdict {
  return decideByPolicy(question).verdict;
}

function isConsentedRead(
  { reads, readTrust }: SurfacePolicy,
  assessment: Assessment,
  { localReads, standingReads }: PolicyConsent,
): boolean {
  const { escalated, sensitive, readOnly, reachesNetwork, trust } = assessment;
  if (reads === "none" || escalated || sensitive || readOnly !== true) return false;
  if (trustRank(trust) < trustRank(readTrust)) return false;
  const effect = effectOf(assessment);
  return reads === "local"
    ? localReads === true && effect === "read" && reachesNetwork !== true
    : standingReads === true && (effect === "read" || effect === "network");
}
