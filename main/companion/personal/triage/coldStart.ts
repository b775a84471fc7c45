/** Until the user has shown that interrupts are welcome, none is made of the model's own accord. */
import type { TriageDecision } from "./triageDecision.ts";

/**
 * These sentences go into the prompt word for word. The keys are also the list of known roles, so
 * a new role needs no more than an entry here.
 */
const roleHints = {
  engineer: "The person may care more about engineering work such as code review, CI, and assigned issues.",
  marketing: "The person may care more about campaigns, customer communication, and scheduled work.",
  manager: "The person may care more about assigned work, meetings, and incoming communication.",
  other: "No role-specific relevance hint is available.",
};

export interface ColdStartState {
  role: keyof typeof roleHints;
  roleHint: string;
  interruptsAllowed: boolean;
  hasPositiveEngagement: boolean;
}

export interface ColdStartOptions {
  role?: string;
  /** Past decisions with what the user made of them. */
  decisions?: readonly { outcome?: { userResponse?: string } }[];
  explicitInterruptRule?: boolean;
}

/**
 * Called with nothing, it gives the strictest state: role "other" and no interrupts.
 */
export function coldStartState({
  role = "",
  decisions = [],
  explicitInterruptRule = false,
}: ColdStartOptions = {}): ColdStartState {
  // Only own keys count, so a role such as "toString" becomes "other" instead of finding something
  // inherited.
  const known = Object.hasOwn(roleHints, role) ? (role as ColdStartState["role"]) : "other";
  // A single "engaged" is enough, however many other responses there are. Decisions without an
  // outcome don't count.
  const hasPositiveEngagement = decisions.some(({ outcome }) => outcome?.userResponse === "engaged");
  return {
    role: known,
    roleHint: roleHints[known],
    interruptsAllowed: hasPositiveEngagement || explicitInterruptRule,
    hasPositiveEngagement,
  };
}

/**
 * This only asks the model to hold back. applyColdStart enforces the same limit on its answer, so
 * the two must agree.
 */
export function coldStartPolicy({ roleHint, interruptsAllowed }: ColdStartState): string {
  return [
    "Cold-start policy:",
    `- Role is weak relevance context only: ${roleHint}`,
    "- Role never grants permission to interrupt and never suppresses an opted-in source.",
    interruptsAllowed
      ? "- Interrupts are allowed because positive engagement or an explicit rule exists."
      : "- Cold-start ceiling: do not choose interrupt for any event yet; hold interrupt-worthy events at digest until positive engagement or an explicit rule exists.",
  ].join("\n");
}

export function applyColdStart(
  decision: TriageDecision,
  { interruptsAllowed }: ColdStartState,
): TriageDecision {
  // Only an interrupt is lowered; silent and digest come back as the same object. The lowered one
  // is a copy that keeps its urgency, effort and confidence, and its rationale tells why the class
  // changed.
  if (interruptsAllowed || decision.class !== "interrupt") return decision;
  const rationale = `${decision.rationale} (cold start: interrupt held at digest)`;
  return { ...decision, class: "digest", rationale };
}
