/** Hands the settings' state to their rows, so that each row reads only its own part. */
import { createContext, useContext, useState } from "react";
import { isHeldByPolicy } from "../../../../../common/settings/heldByPolicy.ts";
import type { SettingsSnapshot } from "../../../../../common/settings/settingsSnapshot.ts";
import { useStore } from "../../../../shared/state/store.ts";
import {
  type FieldKey,
  type FieldOf,
  isVoiceSettingActive,
  type SettingsForm,
} from "../model/settingsForm.ts";
import type { SettingsPanel } from "../model/settingsPanel.ts";
import { markFor, type RowMark } from "../model/settingsPanelState.ts";
import type { SettingsInView } from "../model/settingsSearch.ts";

const PanelContext = createContext<SettingsPanel | null>(null);
export const SettingsPanelProvider = PanelContext.Provider;

const InViewContext = createContext<SettingsInView>({
  searching: false,
  shown: () => false,
  row: () => false,
  anyShown: false,
});
export const SettingsInViewProvider = InViewContext.Provider;
export const useSettingsInView = () => useContext(InViewContext);

export function useSettingsPanel(): SettingsPanel {
  const panel = useContext(PanelContext);
  if (!panel) throw new Error("A row of the settings stands outside their screen.");
  return panel;
}

/** Why the user can't change a setting now. */
export type InactiveReason = "Voice is off" | "Set by your organisation";

/** The value of a setting, and what its row shows beside it. */
export function useSetting<Key extends FieldKey>(
  key: Key,
): { value: SettingsForm[Key]; mark: RowMark; inactive: InactiveReason | undefined } {
  const panel = useSettingsPanel();
  const held = useHeldSetting(key);
  const { value, isActive, ...mark } = useStore(panel.store, (state) => ({
    value: state.form[key],
    isActive: isVoiceSettingActive(state.form, key),
    ...markFor(state, key),
  }));
  return {
    value,
    mark: { ...mark, onReset: () => panel.reset(key) },
    inactive: held ?? (isActive ? undefined : "Voice is off"),
  };
}

/** Also for settings that aren't edited as fields of the form. */
export function useHeldSetting(key: keyof SettingsSnapshot): InactiveReason | undefined {
  const isHeld = useStore(
    useSettingsPanel().store,
    ({ settings }) => settings !== null && isHeldByPolicy(settings, key),
  );
  return isHeld ? "Set by your organisation" : undefined;
}

/** For a list that is stored otherwise than it is typed: it stays as it is until its box is left. */
export function useTypedList(field: FieldOf<string>) {
  const panel = useSettingsPanel();
  const { value, ...state } = useSetting(field);
  const [typed, setTyped] = useState<string | null>(null);
  return {
    state,
    box: {
      value: typed ?? value,
      spellCheck: false,
      onChange({ target }: { target: { value: string } }) {
        setTyped(target.value);
        panel.onSetText(field, target.value);
      },
      onBlur() {
        setTyped(null);
        panel.flushText(field);
      },
    },
  };
}
