/** Ways to mend a step that failed. */
import type { Routine, RoutineParameter, RoutinePatch } from "../../../../common/routines/routine.ts";
import { isParameterName, placeholderName } from "../plan/placeholders.ts";
import { maxParameters, normalizeRoutine } from "../plan/routineRecords.ts";

/** What is on offer for a step, without what the user has passed over. */
export function patchCandidates(
  routine: Routine,
  stepId: string,
  {
    proposals = [],
    rejected = new Set(),
  }: { proposals?: readonly RoutinePatch[]; rejected?: ReadonlySet<string> } = {},
): RoutinePatch[] {
  const step = routine.steps.find(({ id }) => id === stepId);
  if (!step) return [];
  const { tool } = step;
  const args = askedArgs(step.args, routine.parameters);
  const candidates: RoutinePatch[] = [
    ...proposals,
    ...(args
      ? [{ id: `${stepId}-parameterise`, label: `ask me for ${tool}'s arguments`, step: { ...step, args } }]
      : []),
    { id: `${stepId}-drop`, label: `drop the ${tool} step`, step: null },
  ];
  return candidates.filter(({ label }) => !rejected.has(label));
}

/** Places for the arguments that a user can type in, the others as they are; null when there are none of the first. */
function askedArgs(args: Routine["steps"][number]["args"], parameters: readonly RoutineParameter[]) {
  const names = new Set(parameters.map(({ name }) => name));
  let isAsked = false;
  const asked = Object.entries(args).map(([key, value]) => {
    // The folder in which the step worked goes on counting: few would know what to type.
    const isTyped = key !== "cwd" && (typeof value === "string" || typeof value === "number");
    if (!isTyped || !isParameterName(key) || placeholderName(value) !== undefined) return [key, value];
    if (!names.has(key) && names.size === maxParameters) return [key, value];
    names.add(key);
    isAsked = true;
    return [key, `{{${key}}}`];
  });
  return isAsked ? Object.fromEntries(asked) : null;
}

/** The routine with another step in place of the failed one, or without it; it has to prove itself again. */
export function patchRoutineStep(
  routine: Routine,
  stepId: string,
  { step: patched }: Pick<RoutinePatch, "step">,
  { now = 0 }: { now?: number } = {},
): Routine {
  const before = routine.steps.find(({ id }) => id === stepId);
  const steps = routine.steps.flatMap((step) => (step === before ? (patched ?? []) : step));
  const parameters = new Map(routine.parameters.map((parameter) => [parameter.name, parameter]));
  for (const { tool, args } of steps) {
    for (const [key, value] of Object.entries(args)) {
      const name = placeholderName(value);
      if (name === undefined || parameters.has(name)) continue;
      const example = before?.args[key];
      const isExample =
        typeof example === "number" ||
        (typeof example === "string" && placeholderName(example) === undefined);
      parameters.set(name, {
        name,
        description: `supplied for ${tool}`,
        required: true,
        ...(isExample && { example }),
      });
    }
  }
  const next = {
    ...routine,
    steps,
    parameters: [...parameters.values()],
    cleanRuns: 0,
    graduated: false,
  };
  return normalizeRoutine(next, { id: routine.id, now }) ?? routine;
}
