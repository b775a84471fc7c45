/** What a turn knows before the model is asked: what is meant, where to work, and what memory and project say. */
import { statSync } from "node:fs";
import { isAbsolute } from "node:path";
import type { DesktopContext } from "../../common/desktopContext.ts";
import { textOf } from "../../common/records.ts";
import type { SessionEvent } from "../../common/sessionEvent.ts";
import { type WorkingFolder, workingFolderView } from "../../common/workingFolder.ts";
import { clampRoundBudget } from "../core/settings/settingValues.ts";
import { firstMentionedPath, resolveWorkingFolder } from "../safety/workingFolder.ts";
import { attempt } from "./attempt.ts";
import { agentsMdGuidance } from "./projectGuidance.ts";
import type { Instincts } from "./toolRanking.ts";
import type { DestinationChoice, MemorySignature, RetrievalSlice, TurnMemory } from "./turnMemory.ts";
import type { TurnCapture, TurnServices } from "./turnServices.ts";

/** Memory may fail, as with a full disk; turns go on without it. */
export function remembered<Value>(
  { memory, log }: TurnServices,
  recall: (memory: TurnMemory) => Value,
  fallback: Value,
): Value {
  return memory ? attempt(log, "memory failed", () => recall(memory), fallback) : fallback;
}

export function askSignature(
  services: TurnServices,
  { frontApp = "", windowTitle = "" }: DesktopContext,
  intent: string,
): MemorySignature | null {
  const { home } = services;
  return remembered(services, (memory) => memory.signatureFor({ frontApp, windowTitle, intent, home }), null);
}

/** Tells where this kind of work is usually done. A split choice is only told when somebody can choose. */
export function usualPlace(
  services: TurnServices,
  signature: MemorySignature | null,
  prompt: string,
  append: (event: SessionEvent) => void,
  { canChoose = true } = {},
): DestinationChoice | null {
  const none: DestinationChoice = { mode: "none" };
  const choice = signature
    ? remembered(services, (memory) => memory.destinationForIntent(signature), none)
    : none;
  if (choice.mode === "preselect") {
    append({ type: "user_prompt", text: `↳ in ${choice.locator} — where you usually do this` });
    services.record("destination_preselected");
  } else if (choice.mode === "split" && canChoose) {
    const candidates = choice.candidates.map(({ locator }) => ({
      reading: `${prompt} in ${locator}`,
      tools: [],
    }));
    append({ type: "did_you_mean", original: prompt, candidates });
    services.record("destination_split", { candidates: candidates.length });
  }
  return choice.mode === "none" ? null : choice;
}

export function usualTools(
  services: TurnServices,
  signature: MemorySignature | null,
  precedents: unknown[],
): Instincts | null {
  const recall = () => services.instincts?.(signature, precedents) ?? null;
  return attempt(services.log, "instincts failed", recall, null);
}

/** What memory tells the model of similar work, and the work itself. */
export function recallWork(
  services: TurnServices,
  signature: MemorySignature | null,
  place: DestinationChoice | null,
): { recalled: RetrievalSlice; precedents: unknown[] } {
  const nothing: RetrievalSlice = { text: "", served: { destinations: 0 } };
  if (!signature) return { recalled: nothing, precedents: [] };
  return {
    recalled: remembered(services, (memory) => memory.retrieval(signature, { preselect: place }), nothing),
    precedents: remembered(services, (memory) => memory.recall(signature).precedents, []),
  };
}

export interface FolderQuestion {
  context: DesktopContext;
  signature: MemorySignature | null;
  prompt: string;
  /** Chosen by the user, already a path. */
  chosen: string | null;
  place: DestinationChoice | null;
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

export function turnFolder(
  services: TurnServices,
  { context, signature, prompt, chosen, place, earlier }: FolderQuestion,
): WorkingFolder {
  const { home } = services;
  const known = signature ? remembered(services, (memory) => memory.resolveCwd(signature), null) : null;
  return resolveWorkingFolder(
    {
      chosen,
      stated: firstMentionedPath(prompt, isFolder, home),
      remembered: earlier ?? known ?? (place?.mode === "preselect" ? place.path : null),
      windowTitle: context.windowTitle,
      home,
    },
    isFolder,
  );
}

/** Shows where the session works, and stores it as the session's project. */
export function tellFolder(
  services: TurnServices,
  sessionId: string,
  folder: WorkingFolder,
  append: (event: SessionEvent) => void,
): void {
  const view = workingFolderView(folder, services.home);
  const { path, label, usable } = view;
  attempt(services.log, "project not stored", () =>
    services.sessions.rememberProject(sessionId, usable ? { path, label } : {}),
  );
  append({ type: "working_directory", ...view });
}

/** Project guidance, memory and recent activity, for the system message. */
export function contextSlice(
  services: TurnServices,
  {
    folder,
    context,
    texts,
    prompt,
  }: { folder: string; context: DesktopContext; texts: readonly string[]; prompt: string },
): string {
  const { includeProjectAgentsMd, includeGlobalAgentsMd } = services.settings();
  const { home, userDataDir, log } = services;
  const { path } = resolveWorkingFolder({ windowTitle: context.windowTitle, home }, isFolder);
  const guidance = agentsMdGuidance({
    includeProjectAgentsMd: includeProjectAgentsMd === true,
    includeGlobalAgentsMd: includeGlobalAgentsMd === true,
    cwd: folder || (path ?? ""),
    userDataDir,
  });
  const activity = attempt(log, "activity history failed", () => services.activityText?.(prompt) ?? "", "");
  return [guidance, ...texts, activity].filter((text) => text.trim()).join("\n\n");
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

/** What every turn takes from the program as it is now. */
export function programPart(services: TurnServices) {
  const { capabilities, traceModel } = services;
  return {
    client: services.client(),
    registry: services.registry(),
    capabilities,
    maxRounds: clampRoundBudget(services.settings().roundBudget),
    installed: services.installed?.(),
    traceModel,
  };
}

export function capturePart({ dataUrl, png }: TurnCapture) {
  return {
    screenshotDataUrl: dataUrl,
    capturePngDataUrl: png ? `data:image/png;base64,${Buffer.from(png).toString("base64")}` : undefined,
  };
}
