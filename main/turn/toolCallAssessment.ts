/** What is known of one tool call, in the folder in which it would run. */
import { homedir } from "node:os";
import path from "node:path";
import type { Assessment, AssessmentContext } from "../../common/toolAssessment.ts";
import type { ToolArguments } from "../../common/toolDefinition.ts";
import type { ToolRegistry } from "../../common/toolRegistry.ts";
import { fromHome } from "../core/files/paths.ts";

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

/** The call's own folder, which may be given from the turn's folder on, else the turn's folder. */
export function callCwd({ args, cwd }: { args: ToolArguments; cwd?: string | null }): string {
  const folder = cwd ?? "";
  const own = typeof args.cwd === "string" ? fromHome(args.cwd.trim()) : "";
  if (!own) return folder;
  return path.isAbsolute(folder) ? path.resolve(folder, own) : own;
}
