/** Lets the user's other devices use this computer. */
import { useState } from "react";
import { useRemoteStatus } from "../../../../shared/slices/remoteStatus.ts";
import { useStore } from "../../../../shared/state/store.ts";
import { deviceLabel, relayHostLabel } from "../../../../shared/text/deviceLabels.ts";
import { useSettingsPanel, useShownSettings } from "../rows/panelContext.ts";
import styles from "../rows/SettingRows.module.css";
import { SettingRow, SettingsSection } from "../rows/SettingRows.tsx";
import own from "./RemotePage.module.css";

export function RemotePage() {
  const panel = useSettingsPanel();
  const status = useRemoteStatus();
  const { rows } = useShownSettings();
  const { deviceName, relayUrl, usualRelay } = useStore(panel.store, ({ remote }) => remote);
  const [typedRelay, setTypedRelay] = useState<string | null>(null);
  const relay = typedRelay ?? relayUrl;
  return (
    <SettingsSection
      id="remote"
      subtitle="Start a task from one device and let another of your devices carry it out, using the apps, sign-ins, and tools on that device."
    >
      <RemoteLinkStatus status={status} host={relayHostLabel(relay, usualRelay)} />
      {rows.has("remoteEnabled") && (
        <div className={styles.row}>
          <label className={styles.checkbox}>
            <input
              type="checkbox"
              checked={status?.enabled ?? false}
              onChange={({ target }) => void panel.saveRemote({ remoteEnabled: target.checked })}
            />
            <span>
              Let my other devices run tasks on this computer (they use its apps, sign-ins, and tools;
              anything beyond safe, read-only steps still asks on the device you're driving from)
            </span>
          </label>
        </div>
      )}
      <SettingRow
        row="deviceName"
        label="This device's name"
        htmlFor="setting-deviceName"
        help="How this computer appears in the device picker on your other devices."
      >
        <input
          key={deviceName}
          id="setting-deviceName"
          className={styles.field}
          spellCheck={false}
          placeholder="My computer"
          defaultValue={deviceName}
          aria-describedby="setting-deviceName-help"
          onBlur={({ target }) => {
            const name = target.value.trim();
            if (name) void panel.saveRemote({ deviceName: name });
          }}
        />
      </SettingRow>
      <SettingRow
        row="relayUrl"
        label="Relay URL"
        htmlFor="setting-relayUrl"
        help="Where your devices meet. Leave blank for the default Morvane relay."
      >
        <input
          id="setting-relayUrl"
          className={styles.field}
          inputMode="url"
          spellCheck={false}
          placeholder={usualRelay}
          value={relay}
          aria-describedby="setting-relayUrl-help"
          onChange={({ target }) => setTypedRelay(target.value)}
          onBlur={() => void panel.saveRemote({ remoteRelayUrl: relay.trim() })}
        />
      </SettingRow>
      {rows.has("remoteRoster") && (
        <div className={styles.row}>
          {status && status.devices.length > 0 ? (
            <ul className={own.roster} aria-label="Your other devices">
              {status.devices.map((device) => (
                <li key={device.id} data-online={device.online === true}>
                  {deviceLabel(device)}
                  {device.role !== "controller" && " · can run tasks"}
                </li>
              ))}
            </ul>
          ) : status?.connected ? (
            "No other devices online. Sign in on your phone with the same account."
          ) : (
            "No other devices yet."
          )}
        </div>
      )}
    </SettingsSection>
  );
}

function RemoteLinkStatus({ status, host }: { status: ReturnType<typeof useRemoteStatus>; host: string }) {
  let word = "Not connected";
  let detail = "Sign in to connect your devices.";
  if (status?.configured) {
    word = status.connected ? "Connected" : "Connecting…";
    detail = `${host}, where your devices find each other.`;
  }
  return (
    <div className={styles.row}>
      <span role="status" className={own.link} data-connected={status?.connected}>
        {word}
        <small>{detail}</small>
      </span>
    </div>
  );
}
