/** What the requests of chats and of background tasks have in common. */
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import { resolveWorkingFolder } from "../../core/files/workingFolder.ts";
import { clampRoundBudget } from "../../core/settings/settingValues.ts";
import { agentsMdGuidance } from "../prompt/projectGuidance.ts";
import { attempt } from "../state/attempt.ts";
import { isFolder } from "./turnFolder.ts";
import type { TurnCapture, TurnServices } from "./turnServices.ts";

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
