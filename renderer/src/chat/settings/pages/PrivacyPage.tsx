/** What the program shares and what it keeps. */
import type { ActivityHistoryView } from "../model/activityHistory.ts";
import { retentionChoices, retentionLabel } from "../model/settingsPanel.ts";
import { useSettingsPanel, useShownSettings } from "../rows/panelContext.ts";
import { CheckboxSetting, SelectSetting, SettingsSection } from "../rows/SettingRows.tsx";
import { ActivityHistoryRows } from "./ActivityHistoryRows.tsx";
import styles from "./PrivacyPage.module.css";

export function PrivacyPage({ history }: { history: ActivityHistoryView }) {
  const panel = useSettingsPanel();
  const { searching } = useShownSettings();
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
      <CheckboxSetting field="shareModelImprovement">
        <b>Help improve Morvane AI models</b> — allow this session's prompts and responses to be used in model
        development. Synced from your Morvane account; off means Mivo asks the service not to train on your
        sessions.
      </CheckboxSetting>
      <CheckboxSetting field="shareProductAnalytics">
        <b>Help improve Morvane Mivo</b> — record anonymous product-usage interactions (views, clicks — never
        your prompts, tasks, or results) so we can see which features get used. Crash reports ride this share:
        if Mivo crashes, it sends the exception and its stack trace, with home paths folded to <code>~</code>,
        to the Morvane team. Turn this off and the next crash goes unreported.
      </CheckboxSetting>
      <CheckboxSetting field="shareToolSafety">
        <b>Help keep Morvane Mivo tools safe</b> — contribute anonymous accept/decline signals to the shared
        safety effort. In exchange, Mivo uses the crowd's signal to rank suggestions; off means neither.
      </CheckboxSetting>
      <CheckboxSetting field="useCommunityInstincts">
        <b>Use community instincts in turns</b> — after you ask an explicit question, let supported shared
        tool outcomes weakly order the registered tools Mivo presents to the model. It never starts a task,
        chooses a tool, changes approval, or overrides your own history. Turn this off to ignore cached
        community priors.
      </CheckboxSetting>
      <SelectSetting
        field="sessionRetentionDays"
        label="Session transcript retention"
        help="Keep session events, screenshots, metadata, and model-trace envelopes on this computer for the selected window. On an upgrade from a build without this setting, existing sessions remain until you save a retention choice; later startup cleanup and changes to this setting remove expired sessions. Never writes no session transcript and removes existing session directories when selected. While Never is selected, new background job-tail writes and cross-session memory accretion are also suppressed; existing job records (including summaries), job tails, and memory are not deleted. Opt-in diagnostic traces under MORVANE_TRACE_DIR and file-history backups are not covered; this build has no file-history backup writer."
        choices={retentionChoices}
        labelOf={retentionLabel}
        onChoose={(days) => void panel.setRetention(days)}
        isMarked={false}
        isStacked
      />
      <CheckboxSetting field="personalSessionsEphemeral">
        <b>Personal agent sessions store no logs</b> — personal tasks read personal material like your email,
        so their sessions leave no local transcript, job tail, or memory episode. Turn this off and
        personal-agent sessions are retained like any other session, under the retention window above. Regular
        sessions are unaffected either way.
      </CheckboxSetting>
      <CheckboxSetting field="proactiveContentLogging">
        <b>Include contents in proactive session logs</b> — by default, proactive scans tell the Morvane
        service not to log request or response bodies at all, since they read personal material before you've
        seen what was ingested. Turn this on to let the service keep contents for proactive sessions like any
        other traffic. Interactive sessions are unaffected either way.
      </CheckboxSetting>
      <CheckboxSetting field="sessionModelTrace">
        <b>Keep detailed local model traces</b> — save the bounded, redacted provider requests and responses
        needed for trajectory inspection. These stay on this computer and are never sent to analytics or a
        remote controller. Turn this off to keep only the ordinary chat and tool history.
      </CheckboxSetting>
    </SettingsSection>
  );
}
