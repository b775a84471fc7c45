/** What the agent may do without asking. */
import { readConsentLabels } from "../../../../../common/settings/readConsentLabels.ts";
import { settingLimits } from "../../../../../common/settings/settingDefaults.ts";
import { useStore } from "../../../../shared/state/store.ts";
import { linesOf } from "../model/settingsForm.ts";
import { useSetting, useSettingsPanel } from "../rows/panelContext.ts";
import styles from "../rows/SettingRows.module.css";
import { CheckboxSetting, SettingField, SettingRow, SettingsSection } from "../rows/SettingRows.tsx";
import { FeedsRow } from "./FeedsRow.tsx";

const allowlistPlaceholder =
  "One rule per line, e.g.\nmake\nnpm run lint\nmake build (in /Users/you/project)";

export function SafetyPage() {
  return (
    <SettingsSection id="safety" subtitle="What Mivo may do on its own, and what it always asks about first.">
      <CheckboxSetting field="autoApproveReads">
        Run verified read-only tools without asking (what they read may be sent to the AI model)
      </CheckboxSetting>
      <CheckboxSetting field="allowContentReads">
        {readConsentLabels.contents} (cat, grep, git diff and the like stop asking — what they print goes to
        the AI model)
      </CheckboxSetting>
      <CheckboxSetting field="allowNetworkReads">
        {readConsentLabels.network} (gh, kubectl, npm view; turning this off makes them ask every time)
      </CheckboxSetting>
      <RoundBudgetRow />
      <AllowlistRow />
      <CheckboxSetting field="mcpServer">
        Let agents on this computer ask Mivo about itself (any program running as you can read your sessions,
        settings and what Mivo has learned, and start new sessions)
      </CheckboxSetting>
      <FeedsRow />
    </SettingsSection>
  );
}

function RoundBudgetRow() {
  const panel = useSettingsPanel();
  const { value, ...state } = useSetting("roundBudget");
  return (
    <SettingRow
      row="roundBudget"
      label="Tool-use rounds per message"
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
  const refused = useStore(panel.store, ({ refusedRules }) => refusedRules).filter((rule) =>
    lines.includes(rule),
  );
  return (
    <SettingField
      row="allowlist"
      label="Always-allowed commands"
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
