/** The record of which windows were in front: whether there is one, of what, and what becomes of it. */
import { useEffect } from "react";
import { Button } from "../../../../shared/controls/controls.tsx";
import { useStore } from "../../../../shared/state/store.ts";
import { type ActivityHistoryView, activityHistoryText } from "../model/activityHistory.ts";
import { useSetting, useShownSettings, useTypedList } from "../rows/panelContext.ts";
import rows from "../rows/SettingRows.module.css";
import { CheckboxSetting, SettingField } from "../rows/SettingRows.tsx";
import styles from "./PrivacyPage.module.css";

export function ActivityHistoryRows({ history }: { history: ActivityHistoryView }) {
  const isLocked = useStore(history.store, ({ status, loading }) => loading || !status.available);
  const { row } = useShownSettings();
  const statusRow = row("activityHistoryEnabled") ? "activityHistoryEnabled" : "activityHistoryApps";
  useEffect(() => void history.read(), [history]);
  return (
    <>
      <CheckboxSetting field="activityHistoryEnabled" disabled={isLocked}>
        <b>Activity History</b> — opt in to a local, macOS-only history of foreground app names and scrubbed
        window-title changes. It never captures screenshots, keystrokes, clicks, clipboard contents, browser
        URLs or page bodies, audio, or microphone input. Browser window titles can still reveal page titles,
        including in private browsing; omit browsers from the include-only list if you don't want that
        metadata recorded. Raw observations stay on this device for at most 48 hours; derived spans remain
        locally until cleared, subject to a bounded 10,000-span cap. Only a short relevant slice is attached
        to a Morvane request you initiate. It cannot reinforce memory, approvals, or tool trust, or prove that
        an action happened.
      </CheckboxSetting>
      <ApplicationsRow disabled={isLocked} />
      <SettingField
        row={statusRow}
        label="Activity History status"
        help="Pause collection while keeping existing local history available for retrieval. Clear all removes both raw observations and derived spans."
      >
        <Status history={history} />
      </SettingField>
    </>
  );
}

function ApplicationsRow({ disabled }: { disabled: boolean }) {
  const { box, state } = useTypedList("activityHistoryApps");
  return (
    <SettingField
      row="activityHistoryApps"
      label="Include only these applications"
      htmlFor="setting-activityHistoryApps"
      help="Leave blank to include ordinary applications (Mivo and known sensitive/system surfaces are excluded). Enter one application name per line or separate names with commas."
      {...state}
    >
      <textarea
        id="setting-activityHistoryApps"
        className={rows.area}
        rows={3}
        placeholder={"Visual Studio Code\nTerminal\nSlack"}
        disabled={disabled}
        aria-describedby="setting-activityHistoryApps-help"
        {...box}
      />
    </SettingField>
  );
}

function Status({ history }: { history: ActivityHistoryView }) {
  const state = useStore(history.store, (all) => all);
  const { value: enabled } = useSetting("activityHistoryEnabled");
  const { status, loading, busy, notice, error } = state;
  const isLocked = loading || busy || !status.available;
  const look = !status.available ? "none" : status.running ? "running" : "resting";
  return (
    <>
      <p role="status" className={styles.activity} data-look={look}>
        {activityHistoryText(state, enabled)}
      </p>
      {status.reason && !loading && <p className={styles.reason}>{status.reason}</p>}
      <div className={rows.actions}>
        <Button
          disabled={isLocked || !enabled || !status.running}
          onClick={() => void history.onActivityHistoryAction("pause")}
        >
          Pause collection
        </Button>
        <Button
          disabled={isLocked || !enabled || !status.paused}
          onClick={() => void history.onActivityHistoryAction("resume")}
        >
          Resume collection
        </Button>
        <Button kind="danger" disabled={isLocked} onClick={() => void history.onClearActivityHistory()}>
          Clear all history
        </Button>
        {notice && (
          <span role="status" className={rows.connected}>
            {notice}
          </span>
        )}
        {error && (
          <span role="alert" className={styles.error}>
            {error}
          </span>
        )}
      </div>
    </>
  );
}
