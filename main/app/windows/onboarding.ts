import type { Program } from "../process/programFrame.ts";
import type { SettingsEffect } from "../settings/settingsChanges.ts";
import { onboardingPatch } from "../settings/settingsPatch.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import type { ChatWindow } from "./chatWindow.ts";

/** Ends the first start: keeps its answers and goes on in the chat window. */
export function startOnboarding(
  { pages, windows }: Program,
  {
    settings,
    telemetry,
    chatWindow,
  }: { settings: SettingsArea; telemetry: TelemetryArea; chatWindow: ChatWindow },
): void {
  pages.handle("completeOnboarding", async (_, answers) => {
    const patch = onboardingPatch(answers);
    const effects: SettingsEffect[] = ["model client"];
    if ("shareProductAnalytics" in patch) effects.push("telemetry");
    if (patch.remoteEnabled) effects.push("remote devices");
    await settings.changes.change(patch, effects);
    windows.get("onboarding")?.close();
    chatWindow.show();
    const { configured } = settings.model.client();
    telemetry.record("onboarding_done", { configured, connected: configured });
    return true as const;
  });
}
