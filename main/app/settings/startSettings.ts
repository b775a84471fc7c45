import { randomUUID } from "node:crypto";
import { errorText } from "../../../common/records.ts";
import type { SettingsSnapshot } from "../../../common/settings/settingsSnapshot.ts";
import { SettingsStore } from "../../core/settings/settingsStore.ts";
import type { Program } from "../process/programFrame.ts";
import { keychainSecretBox } from "./keychainSecretBox.ts";
import { createModelConnection, type ModelConnection } from "./modelConnection.ts";
import { buildSettingsView } from "./settingsView.ts";

export interface SettingsArea {
  store: SettingsStore;
  model: ModelConnection;
  /** The settings as pages see them. */
  view(): SettingsSnapshot;
  /** Saves what nobody waits for: a failure is only logged. */
  tryToSave(patch: Parameters<SettingsStore["save"]>[0]): void;
}

/** The settings, and the connection to the model service that comes from them. */
export function startSettings({ shell, env, home, userDataDir, log, pages, tell }: Program): SettingsArea {
  const { isPackaged, version } = shell.app;
  const store = new SettingsStore(userDataDir, {
    secretBox: keychainSecretBox(shell.secureStorage, env),
    cwd: process.cwd(),
  });
  const tryToSave: SettingsArea["tryToSave"] = (patch) => {
    try {
      store.save(patch);
    } catch (error) {
      log(`morvane-mivo: settings not saved: ${errorText(error)}`);
    }
  };
  const view = () =>
    buildSettingsView({ settings: store.load(), client: model.client(), env, home, version, isPackaged });
  const model = createModelConnection({
    settings: () => store.load(),
    env,
    home,
    audience: () => "public",
    allowsCustomModels: !isPackaged,
    hasFocus: () => shell.windows.focusedWindow() !== null,
    onModelsChanged: () => tell("settingsChanged", view(), "all"),
  });

  // Names this installation once. Where that can't be stored, the next start tries again.
  const { installId, deviceId } = store.load();
  if (!installId || !deviceId) {
    tryToSave({ installId: installId || randomUUID(), deviceId: deviceId || randomUUID() });
  }
  pages.handle("warm", () => {
    model.warm();
    return true as const;
  });
  return { store, model, view, tryToSave };
}

/** Connects to the model service, now that all who want to hear of it are there. */
export function connectModel({ store, model, tryToSave }: SettingsArea): void {
  const { apiKey, managementToken } = model.rebuild();
  // A key of its own doesn't belong to the account that once signed in.
  if (apiKey && !managementToken && store.load().account) tryToSave({ account: null });
  model.startWarming();
}
