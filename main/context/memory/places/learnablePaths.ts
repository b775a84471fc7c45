/** Finds the paths that tool calls name and print, and tells which of them are places to remember. */
import { join } from "node:path";
import { isRecord, trimmed } from "../../../../common/records.ts";
import { builtInToolNames } from "../../../../common/tools/toolNames.ts";
import type { ToolCallObservation } from "../../../turn/runners/toolCallRecorder.ts";
import { isPathLocator } from "./locators.ts";

const maxPaths = 25;
const maxDepth = 4;
const maxCharacters = 8000;

const ownTools: ReadonlySet<string> = new Set(builtInToolNames);

/** The paths that a call names. Our own tools take a relative `path` from the folder in which the call works. */
export function pathsOfCall({
  tool,
  args,
  cwd,
}: Omit<ToolCallObservation, "ok" | "output" | "at">): string[] {
  const path = isRecord(args) && ownTools.has(tool) ? trimmed(args.path) : "";
  const relative = cwd && path && !isPathLocator(path) ? [join(cwd, path)] : [];
  return [...relative, ...pathsInArgs(args)];
}

/** The paths among a call's arguments, as written there. */
export function pathsInArgs(args: unknown, max = maxPaths): string[] {
  const paths = new Set<string>();
  const visit = (value: unknown, depth: number) => {
    if (paths.size >= max) return;
    if (isPathLocator(value)) {
      const path = withoutPunctuation(value);
      if (path) paths.add(path);
    } else if (typeof value === "object" && value !== null && depth < maxDepth) {
      for (const inner of Object.values(value)) visit(inner, depth + 1);
    }
  };
  visit(args, 0);
  return [...paths];
}

const mentioned = /(?<=^|[\s"'`(<[=])(?:~?\/|~\\|[A-Za-z]:[\\/])[^\s"'`)<>[\]|]*/g;

export function pathsInText(text: string, max = maxPaths): string[] {
  const paths = new Set<string>();
  for (const [match] of text.slice(0, maxCharacters).matchAll(mentioned)) {
    const path = withoutPunctuation(match);
    if (path) paths.add(path);
    if (paths.size >= max) break;
  }
  return [...paths];
}

function withoutPunctuation(path: string): string {
  return path.replace(/(?<![.,;:!?)\]'"])[.,;:!?)\]'"]+$/, "");
}

/** Folders at the top of a file system that belong to the system, not to the user. */
const systemFolders = new Set(
  "usr bin sbin etc var opt private system library applications dev proc run cores nix snap tmp volumes".split(
    " ",
  ),
);
/** Folders that programs fill. */
const programFolders = new Set(["node_modules", ".git", ".cache", ".npm", ".trash", "library"]);

/** Whether a place, written from the home folder on, is one that a user would want to find again. */
export function isLearnablePath(locator: string): boolean {
  if (!isPathLocator(locator)) return false;
  const slashed = locator.replaceAll("\\", "/").toLowerCase();
  const parts = slashed.split("/").filter(Boolean);
  if (parts[0] === "~") parts.shift();
  const isAbsolute = !slashed.startsWith("~");
  if (parts.length < (isAbsolute ? 2 : 1)) return false;
  if (slashed.startsWith("/") && systemFolders.has(parts[0] ?? "")) return false;
  return !parts.some((part) => programFolders.has(part));
}
