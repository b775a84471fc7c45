/** The settings as the main process has them. */
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import type { SettingsSnapshot } from "../../../common/settings/settingsSnapshot.ts";
import type { Store } from "../state/store.ts";

export interface SettingsState {
  /** Null until they have arrived. */
  settings: SettingsSnapshot | null;
}

export function followSettings(api: PageApi, store: Store<SettingsState>): () => void {
  const end = api.onSettingsChanged((settings) => store.set({ settings }));
  void api
    .getSettings()
    .then((settings) => store.set({ settings }))
    .catch(() => {});
  return end;
}
