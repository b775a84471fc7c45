/*
 * Picks the step arguments that can be retyped as text or number, and words the day of a skill's
 * last run.
 */
import type { Routine } from "../../../../common/routines/routine.ts";

/** An argument that stands in a step as it is. */
export interface LiteralArg {
  stepId: string;
  tool: string;
  key: string;
  value: string | number;
}

export function routineLiteralArgs({ steps }: Pick<Routine, "steps">): LiteralArg[] {
  return steps.flatMap(({ id: stepId, tool, args }) =>
    Object.entries(args).flatMap(([key, value]) => {
      // Of "x", 5, true and "{{asked}}" the first two pass; a string with "{{" isn't a literal.
      const isLiteral = typeof value === "number" || (typeof value === "string" && !value.includes("{{"));
      return isLiteral ? [{ stepId, tool, key, value }] : [];
    }),
  );
}

export function lastFiredLabel(lastFiredAt: unknown): string {
  const date = new Date(typeof lastFiredAt === "number" ? lastFiredAt : Number.NaN);
  // An invalid date must be caught first, because toISOString throws on it.
  return Number.isNaN(date.getTime()) ? "never fired" : `last fired ${date.toISOString().slice(0, 10)}`;
}
