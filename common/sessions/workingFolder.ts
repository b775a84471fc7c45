/** The folder that a turn works in, and how the user is told of it. */
import { quoteText } from "../text/text.ts";

export type WorkingFolderSource = "chosen" | "stated" | "remembered" | "window" | "home" | "unset";

export interface WorkingFolder {
  /** Null when there is none. */
  path: string | null;
  source: WorkingFolderSource;
  /** The user didn't pick it for this message. */
  inherited: boolean;
  usable: boolean;
}

export type WorkingFolderView = {
  path: string | null;
  source: WorkingFolderSource;
  usable: boolean;
  label: string;
  reason: string;
  tone: "invite" | "warn" | "neutral";
  text: string;
};

export const homeNotProjectText = "Mivo will not treat your home folder as a project";

/**
 * Typed as a full `Record`, so a new member of `WorkingFolderSource` won't compile until it has a
 * note here.
 */
const sourceNotes: Record<WorkingFolderSource, string> = {
  chosen: "you chose it for this chat",
  stated: "you named it in this message",
  remembered: "carried over from what you did here before",
  window: "from your frontmost window",
  home: "",
  unset: "",
};

export function workingFolderView(folder: WorkingFolder, home: string): WorkingFolderView {
  const { path, source, usable } = folder;
  return {
    path,
    source,
    usable,
    label: workingFolderLabel(folder, home),
    reason: workingFolderSourceNote(folder),
    tone: workingFolderTone(folder),
    text: workingFolderSentence(folder, home),
  };
}

/**
 * Goes by `usable` alone: an unusable folder gets the fixed text even if its `path` is set.
 */
export function workingFolderLabel({ path, usable }: WorkingFolder, home: string): string {
  return usable ? tildePath(path, home) : "No folder chosen";
}

export function workingFolderSourceNote({ source }: WorkingFolder): string {
  return sourceNotes[source];
}

/**
 * `usable` is tested first, so an inherited folder that can't be used gives "invite", not "warn".
 */
export function workingFolderTone({ usable, inherited }: WorkingFolder): WorkingFolderView["tone"] {
  if (!usable) return "invite";
  return inherited ? "warn" : "neutral";
}

export function workingFolderSentence(folder: WorkingFolder, home: string): string {
  if (!folder.usable) {
    return `No folder chosen yet. Pick the folder to work in, or name one in your message — ${homeNotProjectText}.`;
  }
  // Starts with its own space because it is appended straight after the full stop of the sentence
  // below.
  const correction = folder.inherited ? " Say where to work if that is wrong." : "";
  return `Working in ${quoteText(tildePath(folder.path, home))} — ${workingFolderSourceNote(folder)}.${correction}`;
}

/** A path as people write it, with "~" for their home folder. */
export function tildePath(path: string | null | undefined, home: string | null | undefined): string {
  const text = path?.trim() ?? "";
  const root = home?.trim() ?? "";
  // With no home known, the trimmed path is returned unshortened; a null or blank path gives "".
  if (!root || !text) return text;
  if (text === root) return "~";
  // The slash in the prefix keeps siblings apart: with home "/home/u", "/home/u/app" becomes
  // "~/app", while "/home/u2" stays as it is.
  return text.startsWith(`${root}/`) ? `~${text.slice(root.length)}` : text;
}

/** The last part of a path, of whichever system. */
export function folderName(path: string): string {
  // Dropping empty parts makes "/work/app/" give "app"; a bare "/" has no parts left, so the path
  // itself is returned.
  return path.split(/[/\\]/).filter(Boolean).at(-1) ?? path;
}

export function sameWorkingFolder(
  a: WorkingFolder | null | undefined,
  b: WorkingFolder | null | undefined,
): boolean {
  // Two absent folders don't count as the same. `usable` and `inherited` aren't compared, so
  // folders that differ only in those are equal.
  return Boolean(a && b) && a?.path === b?.path && a?.source === b?.source;
}
