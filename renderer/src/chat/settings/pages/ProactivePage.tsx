/** What the program offers before the user asks. */
import { useSetting } from "../rows/panelContext.ts";
import { CheckboxSetting, SettingsSection } from "../rows/SettingRows.tsx";
import styles from "./ProactivePage.module.css";

export function ProactivePage() {
  const { value: isSuggesting } = useSetting("speculation");
  return (
    <SettingsSection
      id="proactive"
      subtitle="What Mivo offers before you ask. It learns from what you have done before and proposes a next step — it never runs one on its own."
    >
      <CheckboxSetting field="speculation">
        Suggest likely next actions (learns from your past use; only ever proposes, never runs on its own)
      </CheckboxSetting>
      <CheckboxSetting field="ambientOverlay">
        Float those suggestions over other apps (a small always-on-top panel; shows actions only, never your
        screen)
        {!isSuggesting && (
          <small className={styles.note}>
            Needs “Suggest likely next actions” on — with suggestions off there is nothing to float, so the
            panel stays closed.
          </small>
        )}
      </CheckboxSetting>
    </SettingsSection>
  );
}
