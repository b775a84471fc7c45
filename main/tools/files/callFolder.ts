/** Where the relative paths of a call stand. Its own `cwd` counts in every tool, as it does when a call is judged. */
import path from "node:path";
import type { CapabilityUse } from "../../../common/tools/capability.ts";
import type { AssessmentContext, CallPlace } from "../../../common/tools/toolAssessment.ts";
import type { ToolArguments, ToolContext } from "../../../common/tools/toolDefinition.ts";
import { fromHome } from "../../core/files/paths.ts";
import { resolveToolPath } from "../../core/files/workingFolder.ts";

/** The place of a call in a turn that works in `root`. Another tool's call begins `from` where that tool works. */
export function callPlace(args: ToolArguments, root: string, from = root): CallPlace {
  return { root: root.trim(), cwd: commandCwd(args.cwd, from) };
}

/** The folder in which a call runs; empty for none. */
export function callFolder(
  args: ToolArguments,
  { place, defaultCwd }: Pick<ToolContext, "place" | "defaultCwd">,
): string {
  return place ? place.cwd : commandCwd(args.cwd, defaultCwd);
}

/** The file or folder that a call names as its `path`; throws when it is relative and there is no folder. */
export function callPath(args: ToolArguments, context: Pick<ToolContext, "place" | "defaultCwd">): string {
  return resolveToolPath(args.path, { defaultCwd: callFolder(args, context) });
}

/** The same path while the call is judged. */
export function judgedCallPath({ path }: ToolArguments, { cwd, root }: AssessmentContext): string {
  return resolveToolPath(path, { defaultCwd: cwd ?? root });
}

/** What a call uses of a contract that does nothing but work with these files and folders. */
export function pathsUse(operation: string, destinations: string[]): CapabilityUse {
  return { operation, destinations, credentials: [], network: false, delegates: false };
}

/** A call's own folder, which may be given from another one on, else that one; empty for none. */
function commandCwd(cwd: unknown, defaultCwd = ""): string {
  const folder = defaultCwd.trim();
  const own = typeof cwd === "string" ? fromHome(cwd.trim()) : "";
  if (!own || path.isAbsolute(own)) return own || folder;
  return path.isAbsolute(folder) ? path.resolve(folder, own) : "";
}
