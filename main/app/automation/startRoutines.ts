/*
 * Builds the routine engine from its store, its authors and a view of the tools, and feeds its
 * routines back into the tool registry. The two depend on each other: routines call tools, and
 * proven routines are tools. Getters break this circle, since they look up the registry when it is
 * needed.
 */
import { join } from "node:path";
import type { FrontierConfig } from "../../../common/tools/services.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import {
  frontierRoutineAuthor,
  inferenceRoutineAuthor,
} from "../../automation/routines/authoring/modelAuthors.ts";
import { createRoutineAuthor } from "../../automation/routines/authoring/routineAuthor.ts";
import type { RoutineRegistry } from "../../automation/routines/plan/routineCaution.ts";
import { RoutineEngine } from "../../automation/routines/routineEngine.ts";
import { RoutineStore } from "../../automation/routines/store/routineStore.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import { toolMachine } from "../tools/toolMachine.ts";
import type { ToolRegistryService } from "../tools/toolRegistryService.ts";

export interface RoutinesOptions {
  settings: Pick<SettingsArea, "model">;
  tools: ToolRegistryService;
  /** The coding agent that the user chose. */
  chosenAgent?(): FrontierConfig | undefined;
}

/** What the agent did once, as plans that can be repeated; those that have proved themselves are tools. */
export function startRoutines(
  program: Program,
  { settings, tools, chosenAgent }: RoutinesOptions,
): RoutineEngine {
  const { env, userDataDir } = program;
  const machine = toolMachine(program);
  // Takes a getter and not a registry, because a rebuild puts a new one in place. One kept from
  // the start would soon be out of date.
  const view = (registry: () => ToolRegistry): RoutineRegistry => ({
    get: (name) => registry().get(name),
    assess: (name, args, context) => registry().assess(name, args, context),
    availability: (name) => registry().availability(name, machine),
  });
  // The authors get `chosenAgent` itself, not its result, so the choice needn't be settled at this
  // point. Without it there is no frontier author.
  const routineEngine = new RoutineEngine({
    store: new RoutineStore({ file: env.MORVANE_MIVO_ROUTINES_FILE || join(userDataDir, "routines.json") }),
    registry: { ...view(tools.current), names: () => tools.current().names() },
    author: createRoutineAuthor({
      frontier: chosenAgent && frontierRoutineAuthor(chosenAgent),
      morvane: inferenceRoutineAuthor(settings.model.client),
    }),
  });
  // Uses `others`, the registry handed over during the build, since `tools.current()` may still
  // give the previous one then.
  tools.feed(() => ({ routineTools: (others) => routineEngine.tools(view(() => others)) }));
  // Routines that graduated before the last quit become tools here, without waiting for some other
  // change.
  tools.rebuildToolRegistry();
  return routineEngine;
}
