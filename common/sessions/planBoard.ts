/** The steps that the agent says it will take in a turn, and how far it is. */
import { isRecord, oneOf } from "../records.ts";
import { cleanText } from "../text/text.ts";

export const planStatuses = ["pending", "active", "done", "dropped"] as const;
export type PlanStatus = (typeof planStatuses)[number];

export const maxPlanSteps = 12;
export const maxPlanStepLength = 160;

export interface PlanStep {
  /** One line. */
  step: string;
  status: PlanStatus;
}

export type PlanSnapshot = {
  revision: number;
  steps: PlanStep[];
};

/** The plan of one turn. */
export interface PlanBoard {
  steps(): PlanStep[];
  revision(): number;
  /** Replaces the whole plan. */
  update(steps: unknown): PlanSnapshot;
}

const statusNotes: Record<PlanStatus, string> = {
  pending: "not started",
  active: "in progress",
  done: "done",
  dropped: "dropped",
};

export function createPlanBoard({
  onChange,
}: {
  onChange?: (snapshot: PlanSnapshot) => void;
} = {}): PlanBoard {
  let steps: PlanStep[] = [];
  let revision = 0;
  // Copies the steps as well as the list, so that whoever changes what they were given can't
  // change the board's own plan.
  const copy = () => steps.map((step) => ({ ...step }));
  return {
    steps: copy,
    revision: () => revision,
    update(raw) {
      steps = normalizePlan(raw);
      // Rises with every update, even when the plan stays the same or becomes empty. Plan and
      // number are both in place before `onChange` runs, so a listener that asks the board gets
      // the new state, and one that throws doesn't undo it.
      revision++;
      onChange?.({ revision, steps: copy() });
      return { revision, steps: copy() };
    },
  };
}

/**
 * Anything but a list gives an empty plan, which clears the board when it comes through `update`.
 */
export function normalizePlan(value: unknown): PlanStep[] {
  const steps: PlanStep[] = [];
  for (const item of Array.isArray(value) ? value : []) {
    // Counts the steps that were kept, not the items that were read: items without text don't use
    // up the limit.
    if (steps.length === maxPlanSteps) break;
    const step = stepText(item);
    if (step) steps.push({ step, status: stepStatus(item) });
  }
  return steps;
}

function stepText(item: unknown): string {
  // Only null and undefined pass on to the next name: `{ step: "", text: "Read" }` stays empty,
  // and `normalizePlan` leaves it out.
  const named = isRecord(item) ? (item.step ?? item.text ?? item.title ?? item.name) : item;
  const text = typeof named === "string" ? cleanText(named) : "";
  // The ellipsis takes the last place: a text of 200 characters keeps at most 159 and ends up no
  // longer than 160.
  return text.length > maxPlanStepLength ? `${text.slice(0, maxPlanStepLength - 1).trimEnd()}…` : text;
}

function stepStatus(item: unknown): PlanStatus {
  // " Done " counts as `done`, while a word outside the list, such as "completed", becomes
  // `pending`.
  const given = isRecord(item) && typeof item.status === "string" ? item.status.trim().toLowerCase() : "";
  return oneOf(given, planStatuses, "pending");
}

export function openPlanSteps(steps: readonly PlanStep[]): PlanStep[] {
  return steps.filter(({ status }) => status === "pending" || status === "active");
}

export function renderPlan(steps: readonly PlanStep[], heading = "Plan"): string {
  if (steps.length === 0) return "";
  // Dropped steps count in the total but not as done: one done, one dropped and one pending give
  // "(1 of 3 done)".
  const done = steps.filter(({ status }) => status === "done").length;
  const lines = steps.map(({ step, status }, index) => `${index + 1}. ${step} — ${statusNotes[status]}`);
  return [`${heading} (${done} of ${steps.length} done):`, ...lines].join("\n");
}

export function planStepTexts(steps: readonly PlanStep[]): string {
  return steps.map(({ step }) => step).join("; ");
}

/** What the model is told when it ends with open steps. */
export function unfinishedPlanNudge(open: readonly PlanStep[]): string {
  return `Your plan still has unfinished steps: ${planStepTexts(open)}. Continue with the tools you have, or call update_plan to revise the plan if a step is blocked. If you cannot finish, say so plainly and leave the unfinished steps marked; do not describe this turn as complete. The user will see what you just answered, so do not repeat it.`;
}

/** What the user is told when the steps stay open. */
export function unfinishedPlanNotice(open: readonly PlanStep[]): string {
  return `I stopped with unfinished plan steps: ${planStepTexts(open)}. Treat this turn as unfinished.`;
}
