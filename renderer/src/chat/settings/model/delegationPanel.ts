/** The page of delegated work: which agents are installed, and which of their models the user picks. */
import type { PageApi } from "../../../../../common/pages/channels/pageChannels.ts";
import type {
  DelegationModel,
  DelegationStrategy,
  FrontierEffort,
} from "../../../../../common/settings/settings.ts";
import type { SettingsSnapshot } from "../../../../../common/settings/settingsSnapshot.ts";
import { createStore, type Store } from "../../../../shared/state/store.ts";
import {
  collapseForStrategy,
  type Detections,
  delegationSelectionFromSettings,
  delegationSettingsPatch,
  effortOf,
  setDelegationEffort,
  toggleDelegationModel,
} from "./delegation.ts";
import type { SettingsPanel } from "./settingsPanel.ts";

export interface DelegationState {
  detections: Detections;
  detectionError: string;
  isDetecting: boolean;
  /**
   * What the page shows as picked. It can be narrower than what is stored, because reading old
   * settings collapses it without saving.
   */
  selection: DelegationModel[];
}

export interface DelegationPanel {
  store: Store<DelegationState>;
  start(): () => void;
  /** Looks anew for the agents of this computer. */
  onRefreshHarnesses(): Promise<void>;
  onSetDelegationStrategy(strategy: DelegationStrategy): void;
  onToggleDelegationModel(harness: string, model: string, isTicked: boolean): void;
  onSetDelegationEffort(harness: string, model: string, effort: FrontierEffort): void;
}

export function createDelegationPanel(api: PageApi, panel: SettingsPanel): DelegationPanel {
  const store = createStore<DelegationState>({
    detections: null,
    detectionError: "",
    isDetecting: false,
    selection: [],
  });
  // The snapshot that was read last, compared by identity to tell new settings from a mere change
  // of the form.
  let loaded: SettingsSnapshot | null = null;
  /** Picked by an older version, which says nothing of one model for all: what is installed decides. */
  let legacy: DelegationModel[] | null = null;

  // Taken from the form and not from the loaded settings, so a choice that isn't saved yet counts
  // already.
  const strategy = () => panel.store.get().form.delegationStrategy as DelegationStrategy;
  const collapsed = (selection: DelegationModel[]) =>
    collapseForStrategy(selection, store.get().detections, strategy());

  function read(): void {
    const { settings } = panel.store.get();
    // This runs at every change of the settings panel. Without the comparison, an edit elsewhere
    // on the form would put the selection back to what was loaded.
    if (!settings || settings === loaded) return;
    loaded = settings;
    const selection = delegationSelectionFromSettings(settings);
    // Kept uncollapsed, so that a later detection can still choose among all of them.
    legacy = settings.delegationModels.length > 0 ? null : selection;
    store.set({ selection: collapsed(selection) });
  }

  function commit(selection: DelegationModel[], chosen = strategy()): void {
    // From here on the user has decided; otherwise the next detection would overwrite the pick
    // with the old one.
    legacy = null;
    store.set({ selection });
    const patch = delegationSettingsPatch(chosen, selection, store.get().detections);
    // The strategy goes along as an argument because the form still holds the former one while the
    // patch is built.
    panel.setTogether("delegationStrategy", chosen, patch);
  }

  async function detect(refresh: boolean): Promise<void> {
    store.set({ isDetecting: true });
    try {
      store.set({ detections: await api.detectHarnesses(refresh), detectionError: "" });
    } catch {
      // An empty list and not null: null would leave the agents pending, whereas a list with an
      // error makes them unknown.
      store.set({ detections: [], detectionError: "Couldn't check which coding agents are installed." });
    }
    store.set({ isDetecting: false });
    // With c1 of claude and x1 of codex stored, the fixed strategy shows c1 until this point, and
    // x1 once only codex turns out to be installed.
    if (legacy) store.set({ selection: collapsed(legacy) });
  }

  return {
    store,
    start() {
      void detect(false);
      // Covers settings that are there already; the subscription brings those that come later.
      read();
      return panel.store.subscribe(read);
    },
    onRefreshHarnesses: () => detect(true),
    onSetDelegationStrategy: (chosen) =>
      commit(collapseForStrategy(store.get().selection, store.get().detections, chosen), chosen),
    onToggleDelegationModel(harness, model, isTicked) {
      const { form, settings } = panel.store.get();
      // A newly ticked model starts with the effort of the form, or "medium" if that is empty.
      const entry = { harness, model, effort: effortOf(form.frontierEffort) };
      const catalog = settings?.frontierModels ?? {};
      commit(toggleDelegationModel(store.get().selection, entry, isTicked, strategy(), catalog));
    },
    onSetDelegationEffort(harness, model, effort) {
      commit(setDelegationEffort(store.get().selection, harness, model, effort));
    },
  };
}
