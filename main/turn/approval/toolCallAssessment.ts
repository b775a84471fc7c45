/** What is known of one tool call, in the place in which it would run. */
import { homedir } from "node:os";
import type { Assessment, AssessmentContext, CallPlace } from "../../../common/tools/toolAssessment.ts";
import type { ToolArguments, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { askRepositories } from "../../safety/repositories/repositoryReports.ts";

export interface AssessedCall
  extends Pick<AssessmentContext, "allowlist" | "consent" | "named" | "confinePlaceless" | "home"> {
  name: string;
  args: ToolArguments;
  place: CallPlace;
}

export function assessToolCall(
  registry: Pick<ToolRegistry, "assess">,
  { name, args, place, allowlist = [], consent, named, confinePlaceless, home = homedir() }: AssessedCall,
): Assessment {
  return registry.assess(name, args, {
    allowlist,
    cwd: place.cwd,
    home,
    repositories: place.repositories,
    ...(place.root && { root: place.root }),
    ...(named && { named }),
    ...(confinePlaceless && { confinePlaceless }),
    ...(consent && { consent }),
  });
}

/** The place of a call with what git says about the folders that it concerns. Judging needs it at once. */
export async function surveyedPlace(
  tool: ToolDefinition,
  args: ToolArguments,
  place: CallPlace,
): Promise<CallPlace> {
  const folders = tool.repositories?.(args, place) ?? [];
  return folders.length > 0 ? { ...place, repositories: await askRepositories(folders) } : place;
}

/** The command line that a call brings, or null. */
export function callCommand({ command }: ToolArguments): string | null {
  return typeof command === "string" ? command : null;
}
