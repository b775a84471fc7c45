/** Finds arguments that differ from run to run, and asks for them instead. */
import type { UnknownRecord } from "../../../../common/records.ts";
import type { Routine, RoutineParameter } from "../../../../common/routines/routine.ts";
import { isParameterName, routinePlaceholders } from "../plan/placeholders.ts";
import { maxParameters, normalizeRoutine } from "../plan/routineRecords.ts";

/** The arguments with which each step was called, by its id. */
export type ObservedRun = Readonly<Record<string, UnknownRecord>>;

export interface VariedArgument {
  stepId: string;
  key: string;
  parameter: RoutineParameter;
}

/**
 * Gathers the distinct values of each argument of each step over all runs, then keeps those with
 * at least two. Only texts and numbers count, since other values can't be typed in as a parameter.
 */
export function variedArguments(runs: readonly ObservedRun[]): VariedArgument[] {
  const seen = new Map<string, { stepId: string; key: string; values: Map<string, string | number> }>();
  for (const [stepId, args] of runs.flatMap((run) => Object.entries(run))) {
    for (const [key, value] of Object.entries(args)) {
      if (typeof value !== "string" && typeof value !== "number") continue;
      // As JSON, the pair can't be confused with another whose id and key happen to join to the
      // same text.
      const place = JSON.stringify([stepId, key]);
      const { values } = seen.get(place) ?? { values: new Map() };
      // Compared as text, so 5 and "5" are one value, and the first seen keeps its type. Runs with
      // 5, 5 and 6 leave "5" and "6", with the number 5 as example.
      if (!values.has(String(value))) values.set(String(value), value);
      seen.set(place, { stepId, key, values });
    }
  }
  const names = new Set<string>();
  return [...seen.values()].flatMap(({ stepId, key, values }) => {
    const name = key.replaceAll(".", "_");
    const [example] = values.values();
    // Names are unique across steps: when path varies in both s1 and s2, only the first place is
    // asked for and the other keeps its literal.
    if (values.size < 2 || !isParameterName(name) || names.has(name)) return [];
    names.add(name);
    const examples = [...values.keys()].slice(0, 3).map((value) => JSON.stringify(value));
    const description = `varied across runs (${examples.join(", ")})`;
    return [{ stepId, key, parameter: { name, description, required: true, example } }];
  });
}

/** The routine that asks for what differed, or null when there is nothing new to ask for. */
export function proposeParameters(
  routine: Routine,
  runs: readonly ObservedRun[],
  { now = 0 }: { now?: number } = {},
): { routine: Routine; parameters: RoutineParameter[] } | null {
  // An argument that already holds a placeholder is left alone, so it isn't asked for twice.
  const isLiteral = (value: unknown) =>
    (typeof value === "string" || typeof value === "number") && routinePlaceholders(value).size === 0;
  // The step must still exist and have the argument, as runs may have been observed before the
  // routine changed. What exceeds the room left beside the existing parameters is dropped.
  const found = variedArguments(runs)
    .filter(({ stepId, key, parameter }) => {
      const step = routine.steps.find(({ id }) => id === stepId);
      const isNew = !routine.parameters.some(({ name }) => name === parameter.name);
      return isNew && step && Object.hasOwn(step.args, key) && isLiteral(step.args[key]);
    })
    .slice(0, maxParameters - routine.parameters.length);
  if (found.length === 0) return null;
  const steps = routine.steps.map((step) => {
    const asked = found.filter(({ stepId }) => stepId === step.id);
    const places = asked.map(({ key, parameter }) => [key, `{{${parameter.name}}}`]);
    return { ...step, args: { ...step.args, ...Object.fromEntries(places) } };
  });
  // With other arguments the plan has to prove itself again, so clean runs and graduation start
  // over, while the id stays.
  const next = normalizeRoutine(
    {
      ...routine,
      steps,
      parameters: [...routine.parameters, ...found.map(({ parameter }) => parameter)],
      cleanRuns: 0,
      graduated: false,
    },
    { id: routine.id, now },
  );
  // The new parameters were appended, so those after the old count are the new ones, in their
  // normalised form.
  return next && { routine: next, parameters: next.parameters.slice(routine.parameters.length) };
}
