/** Where a turn works. */
import { existsSync } from "node:fs";
import { isAbsolute, join, normalize, sep } from "node:path";
import { textOf } from "../../../common/records.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import {
  type WorkingFolder,
  type WorkingFolderView,
  workingFolderView,
} from "../../../common/sessions/workingFolder.ts";
import { isFolder, isNetworkPath, pathInsideRoot } from "../../core/files/paths.ts";
import { extractPaths, resolveDraftWorkingFolder } from "../../core/files/workingFolder.ts";
import { attempt } from "../state/attempt.ts";
import type { DestinationChoice, MemorySignature, TurnMemory } from "./turnMemory.ts";
import { remembered } from "./turnRecall.ts";
import type { TurnServices } from "./turnServices.ts";

export interface FolderQuestion {
  context: DesktopContext;
  signature: MemorySignature | null;
  prompt: string;
  /** Chosen by the user, already a path. */
  chosen?: string | null;
  /** Where the conversation worked before. */
  earlier?: string | null;
  /** Whether it counts where just this is usually done. */
  asksMemory?: boolean;
  /** The prompt is still being written, and each letter asks anew. */
  isDraft?: boolean;
}

export interface TurnPlace {
  folder: WorkingFolder;
  /** Where just this is usually done, when that counted; null for nowhere in particular. */
  usual: DestinationChoice | null;
}

/** The folder that a session worked in last, if it is still there. */
export function sessionFolder(
  { sessions, log }: Pick<TurnServices, "sessions" | "log">,
  id: string,
): string | null {
  const path = id && attempt(log, "project not read", () => sessions.metadata(id).project?.path, "");
  return path && isFolder(path) ? path : null;
}

/** Where a prompt works, or would work while it is still being written. */
export function turnFolder(
  services: TurnServices,
  { context, signature, prompt, chosen, earlier, asksMemory = false, isDraft }: FolderQuestion,
): TurnPlace {
  const { home } = services;
  const recall = <Value>(ask: (memory: TurnMemory, signature: MemorySignature) => Value) =>
    signature && remembered(services, (memory) => ask(memory, signature), null);
  const named = endsOf(extractPaths(prompt, home).filter((path) => !isNetworkPath(path)));
  // A file, also one that is still to be written, stands for its project. Later only a named folder moves the chat.
  const stated = named.find(isFolder) ?? (earlier ? null : folderAround(named, home, isRepository));
  const choice =
    asksMemory && !chosen && !stated && !earlier
      ? recall((memory, ask) => memory.destinationForIntent(ask, { isDraft }))
      : null;
  const usual = choice && choice.mode !== "none" ? choice : null;
  // Where just this is usually done, as the user is told, comes before where something was done last.
  const known = () =>
    (usual?.mode === "preselect" ? usual.path : null) ??
    recall((memory, ask) => memory.namedRepository(ask)) ??
    recall((memory, ask) => memory.resolveCwd(ask));
  const resolve = (folder: string | null) =>
    resolveDraftWorkingFolder({
      draft: prompt,
      chosen,
      statedDirectory: () => folder,
      recallCwd: () => earlier ?? known(),
      windowTitle: context.windowTitle,
      home,
      exists: isFolder,
    });
  const folder = resolve(stated);
  // A log in the folder for temporary files moves nobody who works elsewhere.
  const nearest = folder.usable || earlier ? null : folderAround(named, home, isFolder);
  return { folder: nearest ? resolve(nearest) : folder, usual };
}

/** A pasted log may name a hundred thousand, and what is asked of it stands before or behind it. */
const maxPathsAtEachEnd = 500;

function endsOf(paths: string[]): string[] {
  if (paths.length <= 2 * maxPathsAtEachEnd) return paths;
  return [...paths.slice(0, maxPathsAtEachEnd), ...paths.slice(-maxPathsAtEachEnd)];
}

/** To look for a file's project takes several looks. */
const maxFilesLookedAt = 50;

/**
 * The nearest wanted folder above the first file that has one; never the home folder or one that holds it. Looks from the
 * top, as nothing stands in what isn't there: a pasted picture may read like a path through thousands of folders.
 */
function folderAround(
  files: readonly string[],
  home: string,
  isWanted: (folder: string) => boolean,
): string | null {
  for (const file of files.slice(0, maxFilesLookedAt).map(normalize)) {
    let nearest: string | null = null;
    for (let end = file.indexOf(sep, 1); end > 0; end = file.indexOf(sep, end + 1)) {
      const folder = file.slice(0, end);
      if (!isFolder(folder)) break;
      if (!pathInsideRoot(folder, home) && isWanted(folder)) nearest = folder;
    }
    if (nearest) return nearest;
  }
  return null;
}

function isRepository(folder: string): boolean {
  return existsSync(join(folder, ".git"));
}

/** Shows where the session works, and stores it as the session's project. */
export function tellFolder(
  services: TurnServices,
  sessionId: string,
  folder: WorkingFolder,
  append: (event: SessionEvent) => void,
): void {
  const view = workingFolderView(folder, services.home);
  rememberSessionProject(services, sessionId, view);
  append({ type: "working_directory", ...view });
}

/** The list of sessions is grouped by it. One that can't be stored is only missing there. */
export function rememberSessionProject(
  { sessions, log }: Pick<TurnServices, "sessions" | "log">,
  sessionId: string,
  folder: WorkingFolderView | null,
): void {
  const project = folder?.usable ? { path: folder.path, label: folder.label } : {};
  attempt(log, "project not stored", () => sessions.rememberProject(sessionId, project));
}

/** A place as memory writes it, with "~" for the home folder; null when it isn't a path. */
export function placePath(locator: unknown, home: string): string | null {
  const text = textOf(locator).trim();
  if (text === "~" || text.startsWith("~/")) return home + text.slice(1);
  return isAbsolute(text) ? text : null;
}
