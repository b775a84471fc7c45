/** What the agent may do without asking. */
import { settingLimits } from "../../../../../common/settings/settingDefaults.ts";
import { useStore } from "../../../../shared/state/store.ts";
import { linesOf } from "../model/settingsForm.ts";
import { useSetting, useSettingsPanel } from "../rows/panelContext.ts";
import styles from "../rows/SettingRows.module.css";
import { CheckboxSetting, SettingField, SettingRow, SettingsSection } from "../rows/SettingRows.tsx";
import { FeedsRow } from "./FeedsRow.tsx";

const allowlistPlaceholder =
  "One rule per line, e.g.\nmake\nnpm run lint\nmake build (in /Users/you/project)";

/**
 * The page passes only field names. CheckboxSetting looks up value and label by field, and the
 * three custom rows do their own reading. The order here is the order on screen, and
 * SettingsSection returns null, so none of the rows mount, while the section is out of view.
 */
export function SafetyPage() {
  return (
    <SettingsSection id="safety" subtitle="What Mivo may do on its own, and what it always asks about first.">
      <CheckboxSetting field="autoApproveReads" />
      <CheckboxSetting field="allowContentReads" />
      <CheckboxSetting field="allowNetworkReads" />
      <RoundBudgetRow />
      <AllowlistRow />
      <CheckboxSetting field="mcpServer" />
      <FeedsRow />
    </SettingsSection>
  );
}

/**
 * The input hands its raw text to onSetText and parses nothing here. A number input reports an
 * empty string for text that isn't a number, so the panel has to expect that as well as figures
 * outside the limits, which the browser doesn't stop anyone from typing.
 */
function RoundBudgetRow() {
  const panel = useSettingsPanel();
  // The value goes to the input; the rest, the mark and the inactive reason, goes to SettingRow,
  // which uses it for the reset button, the saving sign and disabling the control.
  const { value, ...state } = useSetting("roundBudget");
  return (
    <SettingRow
      row="roundBudget"
      htmlFor="setting-roundBudget"
      help="How many times Mivo may go back to the model for another tool call while answering one message. Raise it for long investigations; the ceiling is 100, because a turn keeps everything it has read and eventually stops fitting."
      {...state}
    >
      <input
        id="setting-roundBudget"
        className={styles.field}
        type="number"
        {...settingLimits.roundBudget}
        value={value}
        aria-describedby="setting-roundBudget-help"
        onChange={({ target }) => panel.onSetText("roundBudget", target.value)}
      />
    </SettingRow>
  );
}

function AllowlistRow() {
  const panel = useSettingsPanel();
  const { value, ...state } = useSetting("allowlist");
  const lines = linesOf(value);
  // The store's refused rules are narrowed to those that still stand as a line in the text. With
  // the lines “make” and “foo” and refusals of “foo” and “bar”, only “foo” is reported, and it
  // goes as soon as that line is edited. The match is exact.
  const refused = useStore(panel.store, ({ refusedRules }) => refusedRules).filter((rule) =>
    lines.includes(rule),
  );
  // The status element stays mounted even when nothing is refused, because screen readers announce
  // reliably only what is added to a live region that already exists.
  return (
    <SettingField
      row="allowlist"
      htmlFor="setting-allowlist"
      help="These run without asking. A rule has to describe the whole command, so “make” allows only bare “make”; to stop being asked about a command with arguments, name the whole line and the folder it runs in. Common read-only commands are always allowed, and picking “Always allow” on an approval adds the right rule here for you."
      {...state}
    >
      <textarea
        id="setting-allowlist"
        className={styles.area}
        rows={5}
        spellCheck={false}
        placeholder={allowlistPlaceholder}
        value={value}
        aria-describedby="setting-allowlist-help"
        onChange={({ target }) => panel.onSetText("allowlist", target.value)}
      />
      <div role="status">
        {refused.length > 0 && (
          <p className={styles.refused}>
            Not saved as a rule:
            {refused.map((rule) => (
              <code key={rule}>{rule}</code>
            ))}
          </p>
        )}
      </div>
    </SettingField>
  );
}
