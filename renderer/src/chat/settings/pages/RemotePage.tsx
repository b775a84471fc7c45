/** Lets the user's other devices use this computer. */
import { useRemoteStatus } from "../../../../shared/slices/remoteStatus.ts";
import { useStore } from "../../../../shared/state/store.ts";
import { deviceLabel, relayHostLabel } from "../../../../shared/text/deviceLabels.ts";
import { useHeldSetting, useSettingsInView, useSettingsPanel } from "../rows/panelContext.ts";
import styles from "../rows/SettingRows.module.css";
import { CheckboxRow, SettingField, SettingsSection } from "../rows/SettingRows.tsx";
import { Tooltip } from "../rows/Tooltip.tsx";
import own from "./RemotePage.module.css";

/**
 * Each keystroke in the two boxes goes to the panel's store and comes back as the box's value; it
 * is saved only when the user leaves the box. The checkbox saves at once. The live link status
 * comes from a separate source and may be absent, so each use of it has a fallback.
 */
export function RemotePage() {
  const panel = useSettingsPanel();
  const status = useRemoteStatus();
  const { row } = useSettingsInView();
  const { deviceName, relayUrl, usualRelay } = useStore(panel.store, ({ remote }) => remote);
  // Stands in for the checkbox until a live status is there. The fallback uses `??`, so a live
  // false counts: stored as on but reported as off shows an empty box. Settings that aren't loaded
  // count as off.
  const isStoredAsOn = useStore(panel.store, ({ settings }) => settings?.remoteEnabled === true);
  return (
    <SettingsSection
      id="remote"
      status={<RemoteLinkStatus status={status} host={relayHostLabel(relayUrl, usualRelay)} />}
      subtitle="Start a task from one device and let another of your devices carry it out, using the apps, sign-ins, and tools on that device."
    >
      <CheckboxRow
        row="remoteEnabled"
        checked={status?.enabled ?? isStoredAsOn}
        inactive={useHeldSetting("remoteEnabled")}
        onChange={(remoteEnabled) => void panel.onSetRemoteField({ remoteEnabled })}
      />
      <SettingField
        row="deviceName"
        htmlFor="setting-deviceName"
        help="How this computer appears in the device picker on your other devices."
        inactive={useHeldSetting("deviceName")}
      >
        <input
          id="setting-deviceName"
          className={styles.field}
          spellCheck={false}
          placeholder="My computer"
          value={deviceName}
          aria-describedby="setting-deviceName-help"
          onChange={({ target }) => panel.onDeviceNameChange(target.value)}
          onBlur={({ target }) => {
            // Trimmed for saving, so "  Desk " is sent as "Desk". A name of nothing but spaces
            // becomes empty and is not sent.
            const name = deviceName.trim();
            if (name && isLeft(target)) void panel.onSetRemoteField({ deviceName: name });
          }}
        />
      </SettingField>
      <SettingField
        row="relayUrl"
        htmlFor="setting-relayUrl"
        help="Where your devices meet. Leave blank for the default Morvane relay."
        inactive={useHeldSetting("remoteRelayUrl")}
      >
        <input
          id="setting-relayUrl"
          className={styles.field}
          inputMode="url"
          spellCheck={false}
          placeholder={usualRelay}
          value={relayUrl}
          aria-describedby="setting-relayUrl-help"
          onChange={({ target }) => panel.onRelayUrlChange(target.value)}
          onBlur={({ target }) => {
            // Unlike the device name, an empty address is sent as well, because blank is how the
            // user returns to the default relay.
            if (isLeft(target)) void panel.onSetRemoteField({ remoteRelayUrl: relayUrl.trim() });
          }}
        />
      </SettingField>
      {row("remoteRoster") && (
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

/** False while only the window lost the focus: what stands in the box may be half typed. */
function isLeft(box: HTMLElement): boolean {
  // When the focus moves within the page, the box is no longer the active element by the time blur
  // is handled. When the whole window loses the focus, blur fires too but the box stays active. So
  // switching to another program in the middle of a word saves nothing, and the text is saved when
  // the box is really left later.
  return document.activeElement !== box;
}

/**
 * Shows one short word and puts the full sentence in the tooltip and the accessible name, so that
 * a screen reader gets the host as well.
 */
function RemoteLinkStatus({ status, host }: { status: ReturnType<typeof useRemoteStatus>; host: string }) {
  const purpose = `${host}, where your devices find each other.`;
  // These defaults cover both a status that isn't there yet and one that is neither connected nor
  // configured. `connected` must be tested before `configured`: a link that is both would
  // otherwise read "Connecting…" although it is up.
  let word = "Not connected";
  let detail = "Not connected — sign in to connect your devices.";
  if (status?.connected) {
    word = "Connected";
    detail = `Connected to ${purpose}`;
  } else if (status?.configured) {
    word = "Connecting…";
    detail = `Connecting to ${purpose}`;
  }
  return (
    <Tooltip label={detail} delay={350}>
      <span
        role="status"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard shows the tooltip as well.
        tabIndex={0}
        aria-label={detail}
        className={own.link}
        data-connected={status?.connected}
      >
        {word}
      </span>
    </Tooltip>
  );
}
