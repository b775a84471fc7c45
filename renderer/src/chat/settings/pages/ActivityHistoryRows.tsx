/** The record of which windows were in front: whether there is one, of what, and what becomes of it. */
import { useEffect } from "react";
import { Button } from "../../../../shared/controls/controls.tsx";
import { useStore } from "../../../../shared/state/store.ts";
import { type ActivityHistoryView, activityHistoryText } from "../model/activityHistory.ts";
import { otherLabels } from "../model/settingLabels.tsx";
import { useSetting, useSettingsInView, useTypedList } from "../rows/panelContext.ts";
import rows from "../rows/SettingRows.module.css";
import { CheckboxSetting, SettingField } from "../rows/SettingRows.tsx";
import styles from "./PrivacyPage.module.css";

/**
 * Shows whether the history of windows is recorded, limits it to chosen applications, and lets the
 * user pause, resume or clear it. The switch and the list of applications are settings and go
 * through the panel, while the state of the recording comes from the store of history and is read
 * once the rows appear. Status needs both: the setting says whether recording is wanted, the store
 * whether it runs.
 */
export function ActivityHistoryRows({ history }: { history: ActivityHistoryView }) {
  // Until the status has been read, and where recording isn't available, neither setting can be
  // changed.
  const isLocked = useStore(history.store, ({ status, loading }) => loading || !status.available);
  const { row } = useSettingsInView();
  // The status has no row id of its own and borrows one that is in view. If a search finds only
  // the row of the applications, the status goes with that one instead of vanishing with the
  // switch.
  const statusRow = row("activityHistoryEnabled") ? "activityHistoryEnabled" : "activityHistoryApps";
  // void keeps the result of read from being returned, as React would take it for a cleanup
  // function.
  useEffect(() => void history.read(), [history]);
  return (
    <>
      <CheckboxSetting field="activityHistoryEnabled" disabled={isLocked} />
      <ApplicationsRow disabled={isLocked} />
      <SettingField
        row={statusRow}
        label={otherLabels.activityHistoryEnabled}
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
  // Stricter than the lock on the settings above: busy blocks these buttons too, so no second
  // action starts during one. Clearing needs nothing more and thus works with recording switched
  // off, while pausing needs it to run and resuming needs it to be paused.
  const isLocked = loading || busy || !status.available;
  // Availability is tested first, so "resting" means that recording could run but doesn't.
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
