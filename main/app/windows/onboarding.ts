/*
 * Greets a new user in a window of its own and takes in the answers given there. The page sends
 * them as `completeOnboarding`; they become a settings patch, which is stored before the chat
 * window is shown and the greeting goes. Both windows are found by name in the shared `windows`
 * register, so neither half holds a reference to the other's window.
 */
import type { ShellWindow } from "../../platform/desktopShell.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsEffect } from "../settings/settingsChanges.ts";
import { onboardingPatch } from "../settings/settingsPatch.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { TelemetryArea } from "../telemetry/startTelemetry.ts";
import type { ChatWindow } from "./chatWindow.ts";

export interface Onboarding {
  /** Greets a new user; their answers lead on to the chat window. */
  showOnboardingWindow(): void;
}

export function startOnboarding(
  { shell, pages, windows }: Program,
  {
    settings,
    telemetry,
    chatWindow: { showChatWindow },
  }: { settings: SettingsArea; telemetry: TelemetryArea; chatWindow: ChatWindow },
): Onboarding {
  pages.handle("completeOnboarding", async (_, answers) => {
    const patch = onboardingPatch(answers);
    const effects: SettingsEffect[] = ["model client"];
    // Asks for the key, not its value: a "no" to analytics must reach telemetry too, while
    // `remoteEnabled: false` adds no effect.
    if ("shareProductAnalytics" in patch) effects.push("telemetry");
    if (patch.remoteEnabled) effects.push("remote devices");
    // If this rejects, the greeting stays open and no chat window is shown.
    await settings.changes.change(patch, effects);
    showChatWindow();
    closeGreeting(windows.get("chat"));
    const { configured } = settings.model.client();
    telemetry.record("onboarding_done", { configured, connected: configured });
    return true as const;
  });

  /** It stays until the chat has loaded: a browser without any window may end, and the chat's window with it. */
  function closeGreeting(chat: ShellWindow | null): void {
    const close = () => windows.get("onboarding")?.close();
    if (chat?.pageLoading) {
      // Also on "closed", or a chat window shut while loading would leave the greeting behind.
      chat.on("pageLoaded", close);
      chat.on("closed", close);
    } else close();
  }

  return {
    showOnboardingWindow() {
      const open = windows.get("onboarding");
      if (open) {
        open.show();
        return open.focus();
      }
      const window = shell.windows.create({
        width: 720,
        height: 640,
        resizable: false,
        title: "Welcome to Morvane Mivo",
        bridge: true,
      });
      windows.add("onboarding", window);
      void window.loadPage("onboarding");
    },
  };
}
