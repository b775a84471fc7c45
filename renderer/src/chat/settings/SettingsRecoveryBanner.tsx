/** Says why the settings are not the user's own, and where those are. */
import type { SettingsRecovery } from "../../../../common/settings/settings.ts";
import styles from "./SettingsScreen.module.css";

/**
 * With the reason "corrupt" the old file has been moved, so the text names recovery.backupPath as
 * the place to copy from. With another reason the file is still in its place, and the text tells
 * how to make it readable. The detail stands under both.
 */
export function SettingsRecoveryBanner({ recovery }: { recovery: SettingsRecovery | null }) {
  // Null draws nothing at all, so a caller can place the banner without testing first.
  if (!recovery) return null;
  return (
    <div role="alert" className={styles.recovery}>
      <p>Mivo could not read your saved settings, so this page is showing defaults.</p>
      {recovery.reason === "corrupt" ? (
        <p>
          Your original file was not overwritten — it was moved to <code>{recovery.backupPath}</code>. Your
          custom instructions and your approved-command allowlist are still in that file; copy anything you
          want to keep back into Settings.
        </p>
      ) : (
        <p>
          The file is still where it was and has not been changed. Mivo will not save settings until it can be
          read, so nothing you type here will stick — fix the file’s permissions (or move it aside), then try
          again. No restart needed: the next save re-reads the file.
        </p>
      )}
      <small>{recovery.detail}</small>
    </div>
  );
}
