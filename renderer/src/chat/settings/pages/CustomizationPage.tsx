/** What the user wants to be taken into account in every answer. */
import { useStore } from "../../../../shared/state/store.ts";
import { customInstructionsBudget } from "../model/customInstructions.ts";
import { useSetting, useSettingsPanel } from "../rows/panelContext.ts";
import rows from "../rows/SettingRows.module.css";
import { CheckboxSetting, SettingField, SettingsSection } from "../rows/SettingRows.tsx";
import styles from "./CustomizationPage.module.css";

export function CustomizationPage() {
  return (
    <SettingsSection
      id="customization"
      subtitle="Standing guidance Mivo carries into every turn, and which AGENTS.md files it may read."
    >
      <CustomInstructionsRow />
      <CheckboxSetting field="includeProjectAgentsMd">
        <b>
          Read this project's <code>AGENTS.md</code>
        </b>{" "}
        — the nearest one at or above the working directory of the task, so it changes with the repository you
        are in. It is how Mivo learns the commands this project actually uses instead of guessing at them.
        That file ships with the repository, so whoever wrote it is writing into Mivo's prompt — as data it
        reads, never as permission it grants: every command it suggests still needs the same approval. Turn
        this off for repositories you don't trust.
      </CheckboxSetting>
      <CheckboxSetting field="includeGlobalAgentsMd">
        <b>
          Read your global <code>AGENTS.md</code>
        </b>{" "}
        — the single file beside Mivo's own settings on this computer. It is yours, it applies everywhere, and
        no repository can change it.
      </CheckboxSetting>
    </SettingsSection>
  );
}

function CustomInstructionsRow() {
  const panel = useSettingsPanel();
  const { value, ...state } = useSetting("customInstructions");
  const clipped = useStore(panel.store, (state) => state.clipped);
  const budget = customInstructionsBudget(value);
  const level = budget.full ? "full" : budget.nearLimit ? "near" : "free";
  return (
    <SettingField
      row="customInstructions"
      label="Custom instructions"
      htmlFor="setting-customInstructions"
      help="Applied to every turn: how you want Mivo to answer, what it should assume, what it should never do. Every turn pays for this text, so it has a fixed size budget."
      {...state}
    >
      <textarea
        id="setting-customInstructions"
        className={rows.area}
        rows={6}
        spellCheck
        value={value}
        aria-describedby="instructions-budget"
        onChange={({ target }) => panel.onSetText("customInstructions", target.value)}
        onBlur={() => panel.flushText("customInstructions")}
      />
      <div className={styles.meter} data-level={level}>
        <i style={{ width: `${budget.ratio * 100}%` }} />
      </div>
      <p id="instructions-budget" className={styles.budget} data-near={budget.nearLimit}>
        {budget.remaining.toLocaleString()} of {budget.limit.toLocaleString()} bytes left
      </p>
      <p role="status" className={styles.clipped}>
        {clipped && "That didn't fit — Mivo kept what fills the budget and dropped the rest."}
      </p>
    </SettingField>
  );
}
