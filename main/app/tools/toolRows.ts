/*
 * Flattens the registry into rows of plain data for the tool list. Each row joins what the tool
 * declares, what the registry says about it and whether this machine can run it; the caller gives
 * the names that are on trial or the user's own.
 */
import type { AvailabilityEnv } from "../../../common/tools/toolAssessment.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import type { ToolRow } from "../../../common/tools/toolRow.ts";

/** Every tool of a registry, in its order, with what this machine makes of it. */
export function buildToolList(
  registry: ToolRegistry,
  machine: AvailabilityEnv,
  { trial, own }: { trial: readonly string[]; own: readonly string[] },
): ToolRow[] {
  // `flatMap` lets a name drop out: without both a tool and its description it gives no row.
  return [...registry.names()].flatMap((name) => {
    const tool = registry.get(name);
    const about = registry.describe(name);
    if (!tool || !about) return [];
    // A tool without a tier counts as "prompt". Only an explicit `false` makes it disabled, while
    // `readOnly` needs an explicit `true`.
    const { description = "", tier = "prompt", classify, readOnly, enabled } = tool;
    const { surface, requires, effect, effects, cost, category } = about;
    const { available, reason } = registry.availability(name, machine);
    return [
      {
        name,
        description,
        tier,
        dynamic: classify !== undefined,
        readOnly: readOnly === true,
        danger: tier === "danger",
        enabled: enabled !== false,
        sandbox: trial.includes(name),
        removable: own.includes(name),
        surface,
        requires,
        effect,
        effects,
        cost,
        category,
        available,
        unavailableReason: available ? null : reason,
      },
    ];
  });
}
