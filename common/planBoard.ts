/** The agent's plan, as the tools and the windows see it. */
export type PlanStatus = "pending" | "in_progress" | "completed";

export interface PlanStep {
  step: string;
  status: PlanStatus;
}

export interface PlanSnapshot {
  revision: number;
  steps: PlanStep[];
}
