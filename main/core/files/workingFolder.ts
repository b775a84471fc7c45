/** Decides which folder a turn works in. The home folder is never one by itself: a turn rather has none. */
import path from "node:path";
import { trimmed } from "../../../common/records.ts";
import {
  homeNotProjectText,
  type WorkingFolder,
  type WorkingFolderSource,
} from "../../../common/sessions/workingFolder.ts";
import { fromHome, isNetworkPath, pathInsideRoot } from "./paths.ts";

export interface WorkingFolderInputs {
  /** Picked by the user for this chat. */
  chosen?: unknown;
  /** Named in the user's message. */
  stated?: unknown;
  remembered?: unknown;
  windowTitle?: unknown;
  home?: unknown;
}

export function resolveWorkingFolder(
  inputs: WorkingFolderInputs,
  exists: (path: string) => boolean = () => true,
): WorkingFolder {
  const [chosen, stated, remembered, title, home] = [
    inputs.chosen,
    inputs.stated,
    inputs.remembered,
    inputs.windowTitle,
    inputs.home,
  ].map(trimmed) as [string, string, string, string, string];
  const found = (source: WorkingFolderSource, folder: string): WorkingFolder => ({
    path: folder,
    source,
    inherited: source !== "chosen" && source !== "stated",
    usable: true,
  });
  if (chosen) return found("chosen", chosen);
  if (stated) return found("stated", stated);
  // Only the user may say that the home folder is meant, or one around it.
  const holdsHome = (folder: string) => home !== "" && pathInsideRoot(folder, home);
  if (remembered && !holdsHome(remembered)) return found("remembered", remembered);
  // Any page can choose the title of its window, and must not lead to another machine by it.
  const mayBeFolder = title.startsWith("/") && !isNetworkPath(title) && !holdsHome(title);
  if (mayBeFolder && exists(title)) return found("window", title);
  return { path: null, source: home ? "home" : "unset", inherited: true, usable: false };
}

export interface DraftInputs {
  draft?: unknown;
  chosen?: unknown;
  windowTitle?: unknown;
  home?: unknown;
  recallCwd?: (draft: string) => unknown;
  statedDirectory?: (draft: string) => unknown;
  exists?: (path: string) => boolean;
}

/** The folder that the composer's text would run in. */
export function resolveDraftWorkingFolder(inputs: DraftInputs): WorkingFolder {
  const { chosen, windowTitle, home, recallCwd, statedDirectory, exists } = inputs;
  const draft = typeof inputs.draft === "string" ? inputs.draft : "";
  const stated = draft.trim() ? statedDirectory?.(draft) : null;
  return resolveWorkingFolder({ chosen, stated, remembered: recallCwd?.(draft), windowTitle, home }, exists);
}

const mention = /(?<=^|[\s"'`([<])(?:~\/[^\s"'`)\]>]*|\/[^\s"'`)\]>]+)/g;

/** The absolute paths that a text names. */
export function extractPaths(text: unknown, home: string): string[] {
  const found = [...trimmed(text).matchAll(mention)].map(([match]) => {
    const written = match.replace(/(?<![.,;:!?])[.,;:!?]+$/, "");
    if (!written.startsWith("~/")) return written;
    return home ? home + written.slice(1) : "";
  });
  // A comment in pasted code begins with "//", which would name the whole disk.
  const disk = path.resolve("/");
  return [...new Set(found)].filter((place) => place !== "" && path.resolve(place) !== disk);
}

/** Doesn't look at other machines: in what the user pasted, an address may begin like a path there. */
export function firstMentionedPath(
  text: unknown,
  test: (path: string) => boolean,
  home: string,
): string | null {
  return extractPaths(text, home).find((path) => !isNetworkPath(path) && test(path)) ?? null;
}

/** What the model is told when there is no folder that a relative path could start from. */
export function noWorkingFolderText(value: unknown): string {
  const relative = trimmed(value);
  const what = relative
    ? `"${relative}" is a relative path and there is no working directory to resolve it against`
    : "there is no working directory to resolve a relative path against";
  return `${what}. ${homeNotProjectText}. Ask the user which folder to work in, or use an absolute path — do not guess a directory and do not enumerate the home folder.`;
}

export class NoWorkingDirectoryError extends Error {
  override readonly name = "NoWorkingDirectoryError";
  readonly code = "no_working_directory";

  constructor(value: unknown) {
    super(noWorkingFolderText(value));
  }
}

/** The absolute path that a tool was given; throws when it is relative and the turn has no folder. */
export function resolveToolPath(
  value: unknown,
  context: { defaultCwd?: string; home?: string },
  fallback = ".",
): string {
  const given = fromHome(trimmed(value) ? (value as string) : fallback, context.home);
  return path.isAbsolute(given) ? given : path.resolve(requireWorkingFolder(context, given), given);
}

export function requireWorkingFolder({ defaultCwd }: { defaultCwd?: string }, value: unknown): string {
  const folder = trimmed(defaultCwd);
  if (!folder) throw new NoWorkingDirectoryError(value);
  return folder;
}
