/** Routines that have proved themselves, as tools that the agent can call. */
import type { Routine } from "../../../../common/routines/routine.ts";
import type { Assessment, AssessmentContext } from "../../../../common/tools/toolAssessment.ts";
import type { ToolArguments, ToolDefinition } from "../../../../common/tools/toolDefinition.ts";
import { toolRuleKey } from "../../../safety/commands/allowlistRules.ts";
import { deriveCapabilityUse } from "../../../safety/contracts/contractRegistry.ts";
import { callPlace } from "../../../tools/files/callFolder.ts";
import { maxTier, tierRank } from "../../../tools/registry/toolLevels.ts";
import { createToolRegistry } from "../../../tools/registry/toolRegistry.ts";
import { assessToolCall } from "../../../turn/approval/toolCallAssessment.ts";
import { substituteArgs, typedParams } from "./placeholders.ts";
import { deriveRoutineCaution, type RoutineRegistry, routineToolFacts } from "./routineCaution.ts";
import { runRoutine } from "./routineRun.ts";

/**
 * Also the name by which a step of another routine calls this one: the routine "inner" is reached
 * as `routine_inner`.
 */
export function routineToolName({ name }: Pick<Routine, "name">): string {
  return `routine_${name}`;
}

/**
 * The tools of the graduated routines that can run here. One may call another: each comes once all that it needs is
 * there, so that no two ever wait for each other.
 */
export function graduatedRoutineTools(
  routines: readonly Routine[],
  registry: RoutineRegistry,
): ToolDefinition[] {
  const tools = new Map<string, ToolDefinition>();
  let waiting = routines.filter(({ graduated }) => graduated);
  // Works in rounds. If `outer` calls `routine_inner`, the first round makes `inner` and the
  // second finds nothing missing for `outer`. A routine that calls itself, or a tool that isn't
  // there, never gets ready, and the loop ends with the first round that adds nothing.
  for (;;) {
    // Made anew in each round from the tools of the rounds before. A routine therefore can't reach
    // one made in its own round or later, which rules out circles between them.
    const known = withTools(registry, [...tools.values()]);
    const facts = routineToolFacts(known);
    const ready = waiting.filter((routine) => deriveRoutineCaution(routine, facts).missing.length === 0);
    if (ready.length === 0) return [...tools.values()];
    for (const routine of ready) {
      const tool = createRoutineTool({ routine, registry: known });
      // Of two ready routines with the same name, the first becomes the tool.
      if (!tools.has(tool.name)) tools.set(tool.name, tool);
    }
    // Removes all that were ready, even one whose name was taken; if it stayed, it would be ready
    // again in each round and the loop would never end.
    waiting = waiting.filter((routine) => !ready.includes(routine));
  }
}

/**
 * Lays the routine tools over the given registry; under the same name, the routine tool wins.
 * Assessment goes to the registry that holds the tool, and routine tools count as available
 * because they were made with nothing missing.
 */
function withTools(registry: RoutineRegistry, tools: readonly ToolDefinition[]): RoutineRegistry {
  const own = createToolRegistry(tools);
  return {
    get: (name) => own.get(name) ?? registry.get(name),
    assess: (name, args, context) => (own.has(name) ? own : registry).assess(name, args, context),
    availability: (name) => (own.has(name) ? { available: true } : registry.availability(name)),
  };
}

/**
 * Tier, effect and the other fixed facts are derived once, here, while `callsOf` looks at the
 * arguments of each call. Both use the registry passed in, which `run` uses too, so what is judged
 * and what is run are looked up in the same place.
 */
export function createRoutineTool({
  routine,
  registry,
}: {
  routine: Routine;
  registry: RoutineRegistry;
}): ToolDefinition {
  const { id, name: routineName, description, steps, parameters } = routine;
  const name = routineToolName(routine);
  const { tier, effect, reachesNetwork } = deriveRoutineCaution(routine, routineToolFacts(registry));
  const used = [...new Set(steps.map((step) => step.tool))];
  const tools = used.flatMap((tool) => registry.get(tool) ?? []);
  // False as soon as one tool doesn't declare its effects, and the field is then left out instead
  // of being incomplete. An empty list is kept: it says that all the tools declared none.
  const effects = tools.every((tool) => tool.effects) && [
    ...new Set(tools.flatMap((tool) => tool.effects ?? [])),
  ];
  /** The calls that one call of the routine makes. */
  const callsOf = (args: ToolArguments) => {
    // Typed as in `runRoutine`, so that a step is judged by the arguments it will get: with a
    // numeric example, "7" is 7 in both.
    const params = typedParams(routine, args);
    return steps.flatMap((step) => {
      const tool = registry.get(step.tool);
      return tool ? [{ tool, args: substituteArgs(step.args, params) }] : [];
    });
  };

  return {
    name,
    effect,
    tier,
    description: `${description || `Runs the ${routineName} routine.`} A routine the user grew: runs ${steps.length} step(s) — ${used.join(", ")} — and checks the result. Its caution is derived from those tools and grants them nothing.`,
    parameters: {
      type: "object",
      properties: Object.fromEntries(
        parameters.map((parameter) => [
          parameter.name,
          { type: "string", description: parameter.description || `${parameter.name} for ${routineName}` },
        ]),
      ),
      required: parameters.filter(({ required }) => required).map((parameter) => parameter.name),
    },
    category: "Skills",
    reachesNetwork,
    curatable: tools.every((tool) => tool.tier === "safe" || toolRuleKey(tool.name, tool) !== ""),
    ...(effects && { effects }),
    ...(tools.some(({ modelBacked }) => modelBacked) && { modelBacked: true }),
    capabilityUse(args, context) {
      // Adds up the use of all steps: destinations and credentials are joined without duplicates,
      // and one step that uses the network or delegates is enough to set the flag for the routine.
      const uses = callsOf(args).map((call) =>
        deriveCapabilityUse(call.tool.name, call.tool, call.args, context),
      );
      return {
        operation: name,
        destinations: [...new Set(uses.flatMap(({ destinations = [] }) => destinations))],
        credentials: [...new Set(uses.flatMap(({ credentials = [] }) => credentials))],
        network: uses.some(({ network }) => network),
        delegates: uses.some(({ delegates }) => delegates),
      };
    },
    repositories: (args, place) =>
      callsOf(args).flatMap(
        (call) => call.tool.repositories?.(call.args, callPlace(call.args, place.root, place.cwd)) ?? [],
      ),
    classify(args, context) {
      const found = callsOf(args).map((call) => judgeStep(registry, call, context));
      // `toSorted` keeps the order of equals, so among equally strict steps the first gives the
      // reason.
      const worst = found.toSorted((one, other) => tierRank(other.tier) - tierRank(one.tier))[0];
      return {
        tier: maxTier(tier, worst?.tier ?? tier),
        danger: found.some(({ danger }) => danger),
        sensitive: found.some(({ sensitive }) => sensitive),
        reason: worst?.reason ?? null,
      };
    },
    summarize: (args) =>
      callsOf(args)
        .map((call) => {
          const summary = call.tool.summarize?.(call.args) ?? call.tool.name;
          const { cwd } = call.args;
          // Whoever approves the call sees only the folder in which the routine is called.
          return typeof cwd === "string" && cwd ? `${summary} (in ${cwd})` : summary;
        })
        .join(" → "),
    async run(args, ctx) {
      const { ok, steps, check, output, failedStep } = await runRoutine(routine, {
        registry,
        params: args,
        ctx,
      });
      // Empty when all steps succeeded and the check failed, as there is no step to name then.
      const where = failedStep ? `step ${failedStep}; ` : "";
      const verdict = ok ? `ok (${check.reason})` : `FAILED (${where}${check.reason})`;
      // Shaped like the result of any other tool, so a routine can be a step of another one. When
      // it fails, `error` is true and the outer step takes its error text from the start of
      // `output`, which is why the verdict stands there before the output of the steps.
      return {
        tool: name,
        routine: id,
        error: !ok,
        exitCode: ok ? 0 : 1,
        steps,
        check,
        output: `routine ${routineName}: ${verdict}\n${output}`.trim(),
      };
    },
  };
}

/**
 * Judges the step as if it were called alone, without what the user has allowed before, since it won't be asked about
 * again.
 */
function judgeStep(
  registry: RoutineRegistry,
  { tool, args }: { tool: ToolDefinition; args: ToolArguments },
  { cwd = "", root = cwd, repositories, named, confinePlaceless, home }: AssessmentContext,
): Assessment {
  // The folder is that of the step, but the repositories are taken from the context of the
  // routine's call.
  const place = { ...callPlace(args, root, cwd), repositories };
  return assessToolCall(registry, { name: tool.name, args, place, named, confinePlaceless, home });
}
