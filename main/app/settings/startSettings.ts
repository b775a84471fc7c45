import { randomUUID } from "node:crypto";
import { errorText } from "../../../common/records.ts";
import type { HotkeyFailure, SettingsSnapshot } from "../../../common/settings/settingsSnapshot.ts";
import type { Audience } from "../../core/model/modelRegistry.ts";
import type { ConfigurableConnector } from "../../core/settings/connectorConfig.ts";
import { type SecretBox, type SettingsPatch, SettingsStore } from "../../core/settings/settingsStore.ts";
import { type Program, traceOf } from "../process/programFrame.ts";
import { accountAudience } from "./audience.ts";
import { keychainSecretBox } from "./keychainSecretBox.ts";
import { createModelConnection, type ModelConnection } from "./modelConnection.ts";
import { createSettingsChanges, type SettingsChanges } from "./settingsChanges.ts";
import { registerSettingsHandlers, type SaveSettingsPatch } from "./settingsHandlers.ts";
import { baseChecks, checkedAllowlist, type UpperChecks } from "./settingsPatch.ts";
import { buildSettingsView } from "./settingsView.ts";

export interface SettingsArea {
  store: SettingsStore;
  /** Null in tests that keep no secrets. */
  secretBox: SecretBox | null;
  changes: SettingsChanges;
  /** Saves what somebody outside the program's own code wants changed, as far as they may. */
  saveSettingsPatch: SaveSettingsPatch;
  /** The area that understands a setting puts the check of it here. */
  checks: UpperChecks;
  /** Whether the account belongs to the makers. */
  currentAudience(): Audience;
  model: ModelConnection;
  /** Whoever registers the shortcuts keeps here which of them aren't bound. */
  shortcuts: { failures: Record<string, HotkeyFailure> };
  /** The settings as pages see them. */
  currentSettingsView(): SettingsSnapshot;
  /** Stores what nobody waits for and nothing follows from: a failure is only logged. */
  tryToSave(patch: SettingsPatch): void;
}

/** The settings, and the connection to the model service that comes from them. */
export function startSettings(
  { shell, env, home, userDataDir, writeLog, pages, tell }: Program,
  connectorCatalog: readonly ConfigurableConnector[] = [],
): SettingsArea {
  const { isPackaged, version } = shell.app;
  const secretBox = keychainSecretBox(shell.secureStorage, env, () =>
    tell("settingsChanged", currentSettingsView(), "all"),
  );
  const settingsStore = new SettingsStore(userDataDir, {
    secretBox,
    cwd: process.cwd(),
    connectorCatalog,
  });
  const changes = createSettingsChanges(settingsStore, (effect, error) =>
    writeLog(`morvane-mivo: ${effect} didn't follow the settings: ${traceOf(error)}`),
  );
  const tryToSave: SettingsArea["tryToSave"] = (patch) => {
    changes
      .change(patch, [])
      .catch((error) => writeLog(`morvane-mivo: settings not saved: ${errorText(error)}`));
  };
  const currentAccount = () => settingsStore.load().account;
  const currentAudience = () => accountAudience(currentAccount);
  const shortcuts: SettingsArea["shortcuts"] = { failures: {} };
  const currentSettingsView = () =>
    buildSettingsView({
      settings: settingsStore.load(),
      client: model.client(),
      env,
      home,
      version,
      isPackaged,
      hotkeyFailures: shortcuts.failures,
      keyringLocked: secretBox?.isLocked,
    });
  const model = createModelConnection({
    settings: () => settingsStore.load(),
    env,
    home,
    audience: currentAudience,
    isUnpackagedBuild: !isPackaged,
    hasFocus: () => shell.windows.focusedWindow() !== null,
    onModelsChanged: () => tell("settingsChanged", currentSettingsView(), "all"),
  });

  const atStart = settingsStore.load();
  if (atStart.lockedSecrets.length > 0) {
    void settingsStore
      .opened()
      .then(() =>
        changes.follow(atStart, ["model client", "remote devices", "suggestions", "connectors", "notice"]),
      );
  }
  // Names this installation once. Where that can't be stored, the next start tries again.
  const { installId, deviceId } = atStart;
  if (!installId || !deviceId) {
    tryToSave({ installId: installId || randomUUID(), deviceId: deviceId || randomUUID() });
  }
  changes.on("model client", () => void model.rebuildModelClient());
  changes.on("notice", ({ userToolErrors }) =>
    tell("settingsChanged", { ...currentSettingsView(), ...(userToolErrors && { userToolErrors }) }),
  );
  const checks: UpperChecks = {
    ...baseChecks,
    allowlist: (value) => checkedAllowlist(value, settingsStore.ownAllowlist()),
  };
  const saveSettingsPatch = registerSettingsHandlers({
    pages,
    tell,
    store: settingsStore,
    changes,
    currentSettingsView,
    checks,
  });
  // A key given to a second start is meant for this copy, which goes on.
  shell.app.on("secondInstance", (_, given) => {
    if (Object.entries(given).every(([name, value]) => env[name] === value)) return;
    Object.assign(env, given);
    model.rebuildModelClient();
    tell("settingsChanged", currentSettingsView(), "all");
  });
  pages.handle("warm", () => {
    model.warm();
    return true as const;
  });
  return {
    store: settingsStore,
    secretBox,
    changes,
    saveSettingsPatch,
    checks,
    currentAudience,
    model,
    shortcuts,
    currentSettingsView,
    tryToSave,
  };
}

/** Connects to the model service, now that all who want to hear of it are there. */
export function connectModel({ store, model, tryToSave }: SettingsArea): void {
  const { apiKey, managementToken } = model.rebuildModelClient();
  // A key of its own doesn't belong to the account that once signed in. That one's token may only be sealed for now.
  const { account, lockedSecrets, credentialsSealed } = store.load();
  const isSignedOut = !managementToken && lockedSecrets.length === 0 && !credentialsSealed;
  if (apiKey && account && isSignedOut) tryToSave({ account: null });
  model.startModelWarmTimer();
}
