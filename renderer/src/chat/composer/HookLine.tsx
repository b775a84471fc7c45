/*
 * Draws one line that names the hook behind a chat and tells how long ago it ran. The chat's store
 * gives the hook's record and a shared ticker gives the present time; hookStartedAgo makes words
 * of the two.
 */
import { useSyncExternalStore } from "react";
import { countOf } from "../../../../common/text/text.ts";
import { LinkButton } from "../../../shared/controls/controls.tsx";
import { useStore } from "../../../shared/state/store.ts";
import { nowTicker } from "../../../shared/text/relativeTime.ts";
import type { ChatRoot } from "../state/chatRoot.ts";
import styles from "./Composer.module.css";

/** Says which hook began the chat that is shown. */
export function HookLine({ root }: { root: ChatRoot }) {
  const hook = useStore(root.store, (state) => state.hookProvenance);
  // Stands before the early return because React needs the same hooks in the same order at each
  // render, with or without a hook record.
  const now = useSyncExternalStore(nowTicker.subscribe, nowTicker.now);
  if (!hook) return null;
  const name = `“${hook.name}”`;
  return (
    <p className={styles.hint} dir="auto">
      Started by{" "}
      {hook.deleted ? (
        name
      ) : (
        <LinkButton onClick={() => root.openSettingsAt("tools:hooks", hook.hookId)}>{name}</LinkButton>
      )}{" "}
      · {hookStartedAgo(hook.occurredAt, now)}
    </p>
  );
}

export function hookStartedAgo(time: string, now: number): string {
  // A time in the future counts as 0 seconds. An unreadable time gives NaN, which Math.max lets
  // through to the check below.
  const seconds = Math.max(0, Math.round((now - Date.parse(time)) / 1000));
  if (Number.isNaN(seconds)) return "recently";
  if (seconds < 60) return "just now";
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${countOf(minutes, "minute")} ago`;
  // Each unit is rounded from the one before: 1410 minutes are 23.5 hours, which round to 24 and
  // so read as 1 day.
  const hours = Math.round(minutes / 60);
  return hours < 24 ? `${countOf(hours, "hour")} ago` : `${countOf(Math.round(hours / 24), "day")} ago`;
}
