/** What is known of one tool call, in the folder in which it would run. */
import { homedir } from "node:os";
import type { Assessment, AssessmentContext } from "../../../common/tools/toolAssessment.ts";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { commandCwd } from "../../tools/files/callFolder.ts";

export interface AssessedCall
  extends Pick<AssessmentContext, "allowlist" | "consent" | "named" | "confinePlaceless" | "home"> {
  name: string;
  args: ToolArguments;
  /** The turn's folder. */
  cwd?: string | null;
}

export function assessToolCall(
  registry: Pick<ToolRegistry, "assess">,
  { name, args, cwd, allowlist = [], consent, named, confinePlaceless, home = homedir() }: AssessedCall,
): Assessment {
  return registry.assess(name, args, {
    allowlist,
    cwd: callCwd({ args, cwd }),
    home,
    ...(cwd?.trim() && { root: cwd }),
    ...(named && { named }),
    ...(confinePlaceless && { confinePlaceless }),
    ...(consent && { consent }),
  });
}

/** The folder in which a call would run, or empty. */
export function callCwd({ args, cwd }: { args: ToolArguments; cwd?: string | null }): string {
  return commandCwd(args.cwd, cwd ?? "");
}

/** The command line that a call brings, or null. */
export function callCommand({ command }: ToolArguments): string | null {
  return typeof command === "string" ? command : null;
}
