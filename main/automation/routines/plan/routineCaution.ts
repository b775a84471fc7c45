/** How much care a routine needs. It follows from the tools that it calls: a routine has no authority of its own. */
import type { Routine, RoutineCaution } from "../../../../common/routines/routine.ts";
import type { ToolEffect, ToolTier } from "../../../../common/tools/toolAssessment.ts";
import type { ToolRegistry } from "../../../../common/tools/toolRegistry.ts";
import { effectOf, maxTier, tierOf } from "../../../tools/registry/toolLevels.ts";

/** What routines use of a registry. */
export interface RoutineRegistry extends Pick<ToolRegistry, "get" | "assess"> {
  /** Whether it can run on this machine. */
  availability(name: string): { available: boolean };
}

/** Undefined for a tool that doesn't exist. */
export type ToolFacts = (tool: string) => ToolFact | undefined;

export interface ToolFact {
  tier: ToolTier;
  effect: ToolEffect;
  unavailable?: true;
}

/** Unlike that of single tools: what writes here weighs more than what only asks elsewhere. */
export const routineEffectOrder: readonly ToolEffect[] = ["read", "network", "write", "danger"];

export function routineToolFacts(registry: RoutineRegistry): ToolFacts {
  return (name) => {
    const tool = registry.get(name);
    if (!tool) return undefined;
    const { available } = registry.availability(name);
    return { tier: tierOf(tool.tier), effect: effectOf(tool), ...(!available && { unavailable: true }) };
  };
}

export function deriveRoutineCaution({ steps }: Pick<Routine, "steps">, facts: ToolFacts): RoutineCaution {
  if (steps.length === 0) return { tier: "prompt", effect: "read", reachesNetwork: false, missing: [] };
  const known = steps.map(({ tool }) => ({ tool, fact: facts(tool) }));
  const effects = known.map(({ fact }) => fact?.effect ?? "danger");
  return {
    tier: known.map(({ fact }) => fact?.tier ?? "danger").reduce(maxTier),
    effect: effects.reduce((one, other) =>
      routineEffectOrder.indexOf(other) > routineEffectOrder.indexOf(one) ? other : one,
    ),
    reachesNetwork: effects.includes("network"),
    missing: [...new Set(known.filter(({ fact }) => !fact || fact.unavailable).map(({ tool }) => tool))],
  };
}
