/** Where the relative paths of a call stand. Its own `cwd` counts in every tool, as it does when a call is judged. */
import path from "node:path";
import type { ToolArguments } from "../../../common/tools/toolDefinition.ts";
import { fromHome } from "../../core/files/paths.ts";
import { resolveToolPath } from "../../core/files/workingFolder.ts";

/** The call's own folder, which may be given from the turn's folder on, else the turn's folder; empty for none. */
export function commandCwd(cwd: unknown, defaultCwd = ""): string {
  const folder = defaultCwd.trim();
  const own = typeof cwd === "string" ? fromHome(cwd.trim()) : "";
  if (!own || path.isAbsolute(own)) return own || folder;
  return path.isAbsolute(folder) ? path.resolve(folder, own) : "";
}

/** The file or folder that a call names as its `path`; throws when it is relative and there is no folder. */
export function callPath(args: ToolArguments, { defaultCwd }: { defaultCwd?: string }): string {
  return resolveToolPath(args.path, { defaultCwd: commandCwd(args.cwd, defaultCwd) });
}
