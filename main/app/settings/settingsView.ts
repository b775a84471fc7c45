/** The settings as pages see them: resolved, with what else they need to show, and without any secret. */
import { hostname } from "node:os";
import { makerEndpoints } from "../../../common/makerEndpoints.ts";
import { hostedModels, mergeModelLists } from "../../../common/settings/modelLevels.ts";
import { settingsStoreDefaults } from "../../../common/settings/settingDefaults.ts";
import type { Settings } from "../../../common/settings/settings.ts";
import type { HotkeyFailure, SettingsSnapshot } from "../../../common/settings/settingsSnapshot.ts";
import { resolveVoiceKey, speechVoices } from "../../companion/voice/provider/speechProvider.ts";
import type { ModelClient } from "../../core/model/modelClient.ts";
import { frontierEfforts, frontierModelCatalog } from "../../core/settings/harnesses.ts";
import { resolveConnection } from "../../core/settings/serviceConnection.ts";
import { shownSettings } from "../../core/settings/settingsTable.ts";
import { installedFrontierAgents } from "../../safety/agents/agentPermissionFlags.ts";
import { screenCaptureHotkey } from "./hotkeys.ts";

/**
 * The settings come in with their secrets, so whatever is added to the view has to be checked for
 * them. The last two fields may be left out, and an undefined keyringLocked, as a caller without a
 * secret box passes, becomes false.
 */
export interface SettingsViewOptions {
  settings: Settings;
  client: Pick<ModelClient, "servedModels">;
  env: NodeJS.ProcessEnv;
  home: string;
  version: string;
  isPackaged: boolean;
  hotkeyFailures?: Record<string, HotkeyFailure>;
  keyringLocked?: boolean;
}

export function buildSettingsView({
  settings,
  client,
  env,
  home,
  version,
  isPackaged,
  hotkeyFailures = {},
  keyringLocked = false,
}: SettingsViewOptions): SettingsSnapshot {
  // What holds may come from the environment or the home folder instead of the store, so the view
  // reports the resolved address and model along with their sources, not just the saved values.
  const connection = resolveConnection({ saved: settings, env, home });
  // The key is only tested for being there and never put into the view. With an empty key and a
  // valid address, apiKeySet and configured are both false and account is null.
  const { apiKey, baseUrl } = connection;
  const voiceKey = resolveVoiceKey(settings, env);
  // The spread stands first, so the fields named after it win. Settings are listed singly because
  // spreading them whole would hand the keys to the pages; a new setting reaches them only through
  // shownSettings or a line here.
  return {
    ...shownSettings({ ...settings, baseUrl, hotkey: screenCaptureHotkey(settings, env) }),
    settingsRecovery: settings.settingsRecovery,
    settingsSources: settings.settingsSources,
    defaultBaseUrl: makerEndpoints.modelService,
    baseUrlSource: connection.baseUrlSource,
    apiKeySet: apiKey !== "",
    apiKeySource: connection.apiKeySource,
    apiKeyEncrypted: settings.apiKeyEncrypted,
    credentialsPath: connection.credentialsPath,
    keyringLocked,
    configured: apiKey !== "" && baseUrl !== "",
    account: apiKey ? settings.account : null,
    resolvedModel: connection.model,
    models: mergeModelLists(hostedModels, client.servedModels()),
    liveConsentAccepted: settings.liveConsentAccepted,
    frontierAvailable: installedFrontierAgents(),
    frontierModels: frontierModelCatalog,
    frontierEfforts,
    deepgramKeySet: voiceKey.apiKey !== "",
    deepgramKeySource: voiceKey.source,
    voices: speechVoices,
    userTools: settings.userTools,
    telemetryPrompted: settings.telemetryPrompted,
    remoteEnabled: settings.remoteEnabled,
    remoteRelayUrl: settings.remoteRelayUrl,
    defaultRelayUrl: makerEndpoints.relay,
    deviceName: settings.deviceName || hostname(),
    version,
    defaults: shownSettings(settingsStoreDefaults),
    hotkeyFailures,
    devDataViewerAvailable: !isPackaged,
    customModels: settings.customModels,
    customModelsAvailable: !isPackaged,
  };
}
