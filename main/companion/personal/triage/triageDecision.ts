/** What becomes of an event: nothing, a line in the next brief, or a notice at once. */
import { clamp } from "../../../../common/records.ts";
import type { EffortClass } from "../../../../common/sessions/effortClass.ts";
import type { EventEnvelope } from "../events/eventEnvelope.ts";

export const triageClasses = ["silent", "digest", "interrupt"] as const;
export type TriageClass = (typeof triageClasses)[number];

export const defaultEfforts: Record<TriageClass, EffortClass> = {
  silent: "reflex",
  digest: "read",
  interrupt: "read",
};

/** An event that is worth a judgement. */
export interface TriageInput {
  envelope: EventEnvelope;
  /** From 0 to 1. */
  gateScore: number;
  /** What becomes of it when nobody can judge. */
  triagePrior: TriageClass;
}

export interface TriageDecision {
  eventId: string;
  class: TriageClass;
  /** From 0 to 100. */
  urgency: number;
  rationale: string;
  /** From 0 to 1. */
  confidence: number;
  effortClass: EffortClass;
  /** What is to be made ready before the user looks. */
  prepActions: string[];
  decidedBy: "model" | "fallback";
}

export interface EventTriage {
  decisions: TriageDecision[];
  notes: string[];
}

export function isTriageClass(value: unknown): value is TriageClass {
  return triageClasses.some((known) => known === value);
}

export function fallbackDecision({ envelope, gateScore, triagePrior }: TriageInput): TriageDecision {
  const score = Number.isFinite(gateScore) ? clamp(gateScore, 0, 1) : 0;
  return {
    eventId: envelope.eventId,
    class: triagePrior,
    urgency: Math.round(score * 100),
    rationale: `fallback: manifest prior "${triagePrior}", gate score ${score.toFixed(2)}`,
    confidence: 0,
    effortClass: defaultEfforts[triagePrior],
    prepActions: [],
    decidedBy: "fallback",
  };
}

export function fallbackDecisions(inputs: readonly TriageInput[], note: string): EventTriage {
  return { decisions: inputs.map(fallbackDecision), notes: [note] };
}
