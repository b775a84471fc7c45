/** What the program offers before the user asks. */
import { useSetting, useTypedList } from "../rows/panelContext.ts";
import rows from "../rows/SettingRows.module.css";
import { CheckboxSetting, SettingField, SettingsSection } from "../rows/SettingRows.tsx";
import { PersonalBrief } from "./PersonalBrief.tsx";
import styles from "./ProactivePage.module.css";

/**
 * Puts the agent's brief below the settings as a sibling, since it draws sections of its own.
 */
export function ProactivePage() {
  // Decides only whether the note under "ambientOverlay" appears; that checkbox isn't disabled
  // from here, so it can be set before suggestions are switched on.
  const { value: isSuggesting } = useSetting("speculation");
  // One call supplies both halves of the row: `state` goes to the field around the box and `box`
  // to the input itself. They must come from the same call to speak of the same typed text. `box`
  // is spread last and so wins over the attributes written before it.
  const sources = useTypedList("personalSources");
  return (
    <>
      <SettingsSection
        id="proactive"
        subtitle="What Mivo offers before you ask. It learns from what you have done before and proposes a next step — it never runs one on its own."
      >
        <CheckboxSetting field="speculation" />
        <CheckboxSetting field="personalAgentEnabled" />
        <SettingField
          row="personalSources"
          htmlFor="setting-personalSources"
          help={`Which sources it polls for events. Off by default — leave blank to poll nothing; enter source names separated by commas ("github" is the one available today).`}
          {...sources.state}
        >
          <input
            id="setting-personalSources"
            type="text"
            className={rows.field}
            placeholder="github"
            aria-describedby="setting-personalSources-help"
            {...sources.box}
          />
        </SettingField>
        <CheckboxSetting field="ambientOverlay">
          {!isSuggesting && (
            <small className={styles.note}>
              Needs “Suggest likely next actions” on — with suggestions off there is nothing to float, so the
              panel stays closed.
            </small>
          )}
        </CheckboxSetting>
      </SettingsSection>
      <PersonalBrief />
    </>
  );
}
