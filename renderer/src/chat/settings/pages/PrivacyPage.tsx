/** What the program shares and what it keeps. */
import type { ActivityHistoryView } from "../model/activityHistory.ts";
import { retentionChoices, retentionLabel } from "../model/settingsPanel.ts";
import { useSettingsInView, useSettingsPanel } from "../rows/panelContext.ts";
import { CheckboxSetting, SelectSetting, SettingsSection } from "../rows/SettingRows.tsx";
import { ActivityHistoryRows } from "./ActivityHistoryRows.tsx";
import styles from "./PrivacyPage.module.css";

/**
 * Most rows need only the name of their field and handle the setting themselves. Two differ: the
 * activity history is owned by the caller and passed through, and the retention time is saved by
 * `panel.setRetention`, because a choice there can also remove stored sessions, as its help tells
 * the user. The order of the rows here is the order on the page.
 */
export function PrivacyPage({ history }: { history: ActivityHistoryView }) {
  // Used for the retention time alone; its promise is not awaited, so the select doesn't wait for
  // the saving to end.
  const panel = useSettingsPanel();
  // The introductory note belongs to no single setting, so no search could match or drop it. It is
  // left out during a search, where it would otherwise stand above the results whatever was typed.
  const { searching } = useSettingsInView();
  return (
    <SettingsSection id="privacy" subtitle="What Mivo shares, and what stays on your computer.">
      {!searching && (
        <div className={styles.note}>
          <p>
            Feedback you send from Mivo is separate from all of this, and is never anonymous by accident: a
            report carries exactly the context you tick in the feedback form — your words, a picture of the
            Mivo window, this session’s recent activity, and any files you attach — and goes to the Morvane
            team. Secrets Mivo recognizes are redacted from the text; pictures and files are sent as captured.
          </p>
          <p>
            The two anonymous shares are on by default and were confirmed when you set up Mivo — turn either
            off here any time. “Improve AI models” is off unless you opt in, and syncs from your Morvane
            account when you sign in.
          </p>
        </div>
      )}
      <ActivityHistoryRows history={history} />
      <CheckboxSetting field="shareModelImprovement" />
      <CheckboxSetting field="shareProductAnalytics" />
      <CheckboxSetting field="shareToolSafety" />
      <CheckboxSetting field="useCommunityInstincts" />
      <SelectSetting
        field="sessionRetentionDays"
        help="Keep session events, screenshots, metadata, and model-trace envelopes on this computer for the selected window. On an upgrade from a build without this setting, existing sessions remain until you save a retention choice; later startup cleanup and changes to this setting remove expired sessions. Never writes no session transcript and removes existing session directories when selected. While Never is selected, new background job-tail writes and cross-session memory accretion are also suppressed; existing job records (including summaries), job tails, and memory are not deleted. Opt-in diagnostic traces under MORVANE_TRACE_DIR and file-history backups are not covered; this build has no file-history backup writer."
        choices={retentionChoices}
        labelOf={retentionLabel}
        onChoose={(days) => void panel.setRetention(days)}
        isMarked={false}
        isStacked
      />
      <CheckboxSetting field="personalSessionsEphemeral" />
      <CheckboxSetting field="proactiveContentLogging" />
      <CheckboxSetting field="sessionModelTrace" />
    </SettingsSection>
  );
}
