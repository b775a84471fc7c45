/** Where a turn works. */
import { statSync } from "node:fs";
import { isAbsolute } from "node:path";
import { textOf } from "../../../common/records.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import {
  type WorkingFolder,
  type WorkingFolderView,
  workingFolderView,
} from "../../../common/sessions/workingFolder.ts";
import { firstMentionedPath, resolveDraftWorkingFolder } from "../../core/files/workingFolder.ts";
import { attempt } from "../state/attempt.ts";
import type { DestinationChoice, MemorySignature } from "./turnMemory.ts";
import { remembered } from "./turnRecall.ts";
import type { TurnServices } from "./turnServices.ts";

export interface FolderQuestion {
  context: DesktopContext;
  signature: MemorySignature | null;
  prompt: string;
  /** Chosen by the user, already a path. */
  chosen?: string | null;
  place?: DestinationChoice | null;
  /** Where the conversation worked before. */
  earlier?: string | null;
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
  { context, signature, prompt, chosen, place, earlier }: FolderQuestion,
): WorkingFolder {
  const { home } = services;
  const known = () =>
    signature ? remembered(services, (memory) => memory.resolveCwd(signature), null) : null;
  const firstExistingFolder = (text: string) => firstMentionedPath(text, isFolder, home);
  // Where just this is usually done, as the user was told, comes before where something was done last.
  const usual = place?.mode === "preselect" ? place.path : null;
  return resolveDraftWorkingFolder({
    draft: prompt,
    chosen,
    statedDirectory: firstExistingFolder,
    recallCwd: () => earlier ?? usual ?? known(),
    windowTitle: context.windowTitle,
    home,
    exists: isFolder,
  });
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

/** False also for what may not be looked at. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/** A place as memory writes it, with "~" for the home folder; null when it isn't a path. */
export function placePath(locator: unknown, home: string): string | null {
  const text = textOf(locator).trim();
  if (text === "~" || text.startsWith("~/")) return home + text.slice(1);
  return isAbsolute(text) ? text : null;
}
