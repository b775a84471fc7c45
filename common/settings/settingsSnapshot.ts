/** The settings as pages see them: resolved values, with what else a page needs to show them. Never a secret. */
import type {
  AccountProfile,
  CustomModel,
  FrontierEffort,
  FrontierModel,
  SettingsRecovery,
  SettingsScope,
  ShownSettings,
} from "./settings.ts";

/** Why a shortcut isn't bound: another one of the program has it, or the system refused it. */
export interface HotkeyFailure {
  accelerator: string;
  reason: "internal" | "conflict";
}

export interface SettingsSnapshot extends ShownSettings {
  settingsRecovery: SettingsRecovery | null;
  settingsSources: Partial<Record<string, SettingsScope>>;
  /** The same values when nothing is stored. */
  defaults: ShownSettings;

  // The model service and the account
  defaultBaseUrl: string;
  baseUrlSource: "settings" | "environment" | "file" | "default";
  apiKeySet: boolean;
  apiKeySource: "settings" | "environment" | "file" | "none";
  apiKeyEncrypted: boolean;
  /** The credentials file that was used, or empty. */
  credentialsPath: string;
  /** Secrets wait until the user has unlocked the system's keyring. */
  keyringLocked: boolean;
  /** An address and a key are known. */
  configured: boolean;
  account: AccountProfile | null;
  resolvedModel: string;
  models: string[];
  customModels: CustomModel[];
  customModelsAvailable: boolean;

  // Delegation
  /** The coding agents that are installed. */
  frontierAvailable: string[];
  frontierModels: Record<string, readonly FrontierModel[]>;
  frontierEfforts: readonly FrontierEffort[];

  // Voice
  deepgramKeySet: boolean;
  deepgramKeySource: "settings" | "environment" | "none";
  voices: readonly { id: string; label: string }[];

  userTools: unknown[];
  /** What was wrong with the tools that were just saved. */
  userToolErrors?: string[];
  liveConsentAccepted: boolean;
  telemetryPrompted: boolean;
  remoteEnabled: boolean;
  remoteRelayUrl: string;
  defaultRelayUrl: string;
  deviceName: string;
  version: string;
  /** By the setting of a shortcut, or the id of a tool's or trigger's. */
  hotkeyFailures: Record<string, HotkeyFailure>;
  devDataViewerAvailable: boolean;
}
