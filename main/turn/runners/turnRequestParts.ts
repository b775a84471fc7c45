/** What the requests of chats and of background tasks have in common. */
import { joinPromptParts } from "../../../common/text/text.ts";
import { clampRoundBudget } from "../../core/settings/settingValues.ts";
import { agentsMdGuidance } from "../prompt/projectGuidance.ts";
import { attempt } from "../state/attempt.ts";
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
  { folder, texts, prompt }: { folder: string; texts: readonly string[]; prompt: string },
): string {
  const { log, memory } = services;
  const activity = attempt(log, "activity history failed", () => memory?.activityText?.(prompt) ?? "", "");
  return joinPromptParts(agentsMdGuidanceFor(services, folder), ...texts, activity);
}

function agentsMdGuidanceFor({ settings, userDataDir }: TurnServices, folder: string): string {
  const { includeProjectAgentsMd, includeGlobalAgentsMd } = settings();
  return agentsMdGuidance({
    includeProjectAgentsMd: includeProjectAgentsMd === true,
    includeGlobalAgentsMd: includeGlobalAgentsMd === true,
    cwd: folder,
    userDataDir,
  });
}
