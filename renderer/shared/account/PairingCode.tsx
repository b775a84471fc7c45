/** The code by which the user knows that the console's page belongs to this program. */
import { useEffect, useState } from "react";
import { CopyButton } from "../controls/controls.tsx";
import styles from "./PairingCode.module.css";

export interface PairingCodeProps {
  code: string;
  /** The console's page, for a machine whose browser doesn't open. */
  address: string;
  handoffDelayMs: number;
  /** When the code came; 0 for the moment in which it is first shown. */
  startedAt: number;
  compact?: boolean;
}

const tickMs = 200;

export function PairingCode({ code, address, handoffDelayMs, startedAt, compact = false }: PairingCodeProps) {
  const [shownAt] = useState(Date.now);
  const [now, setNow] = useState(Date.now);
  const { opened, hint } = pairingHint(now - (startedAt || shownAt), handoffDelayMs);
  useEffect(() => {
    if (opened) return;
    const ticker = setInterval(() => setNow(Date.now()), tickMs);
    return () => clearInterval(ticker);
  }, [opened]);
  return (
    <div className={styles.pairing} data-compact={compact}>
      <span>
        <code>{code}</code>
        <CopyButton text={code} label="Copy pairing code" copiedLabel="Pairing code copied" />
      </span>
      <p role="status" data-opened={opened}>
        {hint}
      </p>
      {opened && address && (
        <p data-opened>
          No page there? Open <b>{address}</b> yourself.
        </p>
      )}
    </div>
  );
}

/** Whether the browser shows the console by now, and what the user does next. */
export function pairingHint(elapsedMs: number, handoffDelayMs: number): { opened: boolean; hint: string } {
  const opened = elapsedMs >= handoffDelayMs;
  return {
    opened,
    hint: opened
      ? "Enter this code on the page in your browser."
      : "Remember this code: your browser opens now.",
  };
}
