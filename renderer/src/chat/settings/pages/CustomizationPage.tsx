/** What the user wants to be taken into account in every answer. */
import { useStore } from "../../../../shared/state/store.ts";
import { customInstructionsBudget } from "../model/customInstructions.ts";
import { useSetting, useSettingsPanel } from "../rows/panelContext.ts";
import rows from "../rows/SettingRows.module.css";
import { CheckboxSetting, SettingField, SettingsSection } from "../rows/SettingRows.tsx";
import styles from "./CustomizationPage.module.css";

/**
 * Lets the user write standing instructions and choose which AGENTS.md files are read. The text
 * goes to the panel with each change, and leaving the box flushes it. The meter and the count of
 * bytes are worked out from the text in the box, so they move while typing, whereas the notice
 * about cut text comes from the panel's store.
 */
export function CustomizationPage() {
  return (
    <SettingsSection
      id="customization"
      subtitle="Standing guidance Mivo carries into every turn, and which AGENTS.md files it may read."
    >
      <CustomInstructionsRow />
      <CheckboxSetting field="includeProjectAgentsMd" />
      <CheckboxSetting field="includeGlobalAgentsMd" />
    </SettingsSection>
  );
}

function CustomInstructionsRow() {
  const panel = useSettingsPanel();
  const { value, ...state } = useSetting("customInstructions");
  const clipped = useStore(panel.store, (state) => state.clipped);
  const budget = customInstructionsBudget(value);
  // full is tested before nearLimit, so a text that is both counts as full.
  const level = budget.full ? "full" : budget.nearLimit ? "near" : "free";
  // ratio is a fraction and becomes a width, so 0.5 fills half the meter. The paragraph for cut
  // text is there even when empty, because screen readers announce a change inside a status region
  // more reliably than a region that has just appeared. Enter has no handler, as it starts a new
  // line in this box.
  return (
    <SettingField
      row="customInstructions"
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
