import { homedir } from "node:os";
import path from "node:path";
import { pathInsideRoot } from "../../core/files/paths.ts";
import { pathRules } from "../../core/process/searchPath.ts";

/** Absolute folders, each as it was written and as it really is. Others are dropped. */
export function resolveRoots(
  values: unknown,
  platform: NodeJS.Platform,
  realpath: (path: string) => string | null,
): string[] {
  const { isAbsolute, resolve } = pathRules(platform);
  const roots = (Array.isArray(values) ? values : [])
    .filter((value): value is string => typeof value === "string" && isAbsolute(value))
    .map((value) => resolve(value));
  return [...new Set(roots.flatMap((root) => [root, realpath(root) ?? root]))];
}

/** What a program may read of where it lies: its folder, but itself alone where that would show the home folder. */
export function launcherRoot(command: string): string {
  const folder = path.posix.dirname(command);
  return pathInsideRoot(folder, homedir()) ? command : folder;
}
