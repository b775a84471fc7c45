/** Hands the settings' state to their rows, so that each row reads only its own part. */
import { createContext, useContext, useState } from "react";
import { useStore } from "../../../../shared/state/store.ts";
import type { FieldKey, FieldOf, SettingsForm } from "../model/settingsForm.ts";
import { isModified, type SettingsPanel } from "../model/settingsPanel.ts";
import type { ShownSettings } from "../model/settingsSearch.ts";

const PanelContext = createContext<SettingsPanel | null>(null);
export const SettingsPanelProvider = PanelContext.Provider;

const ShownContext = createContext<ShownSettings>({ searching: false, sections: new Set(), rows: new Set() });
export const ShownSettingsProvider = ShownContext.Provider;
export const useShownSettings = () => useContext(ShownContext);

export function useSettingsPanel(): SettingsPanel {
  const panel = useContext(PanelContext);
  if (!panel) throw new Error("A row of the settings stands outside their screen.");
  return panel;
}

/** What a row shows beside its value. */
export interface RowMark {
  modified: boolean;
  saving: boolean;
  onReset(): void;
}

export function useSetting<Key extends FieldKey>(key: Key): { value: SettingsForm[Key]; mark: RowMark } {
  const panel = useSettingsPanel();
  const { value, modified, saving } = useStore(panel.store, (state) => ({
    value: state.form[key],
    modified: isModified(state, key),
    saving: state.saving.includes(key),
  }));
  return { value, mark: { modified, saving, onReset: () => panel.reset(key) } };
}

/** For a list that is stored otherwise than it is typed: it stays as it is until its box is left. */
export function useTypedList(field: FieldOf<string>) {
  const panel = useSettingsPanel();
  const { value, mark } = useSetting(field);
  const [typed, setTyped] = useState<string | null>(null);
  return {
    mark,
    box: {
      value: typed ?? value,
      spellCheck: false,
      onChange({ target }: { target: { value: string } }) {
        setTyped(target.value);
        panel.setText(field, target.value);
      },
      onBlur() {
        setTyped(null);
        panel.flush(field);
      },
    },
  };
}
