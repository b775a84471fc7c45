/*
 * Shows either the strip of the spoken conversation or the player of read replies, never both,
 * depending on `isLiveActive`. The error has its own condition, so its message can still be read
 * when the conversation is no longer active.
 */
import { useStore } from "../../../shared/state/store.ts";
import { LiveStrip } from "./LiveStrip.tsx";
import { SpeechPlayerBar } from "./SpeechPlayerBar.tsx";
import { VoiceSettingsMessage } from "./VoiceSettingsMessage.tsx";
import styles from "./voice.module.css";
import { isLiveActive, type Voice } from "./voice.ts";

/** What stands above the composer while the program listens or speaks. */
export function VoiceArea({ voice, onOpenVoiceSettings }: { voice: Voice; onOpenVoiceSettings(): void }) {
  const { liveActive, liveErr } = useStore(voice.store, (state) => ({
    liveActive: isLiveActive(state),
    liveErr: state.liveErr,
  }));
  return (
    <>
      {liveActive ? <LiveStrip voice={voice} /> : <SpeechPlayerBar player={voice.replies} />}
      {liveErr && (
        <p className={styles.error} role="alert">
          <VoiceSettingsMessage message={liveErr} onOpenVoiceSettings={onOpenVoiceSettings} />
        </p>
      )}
    </>
  );
}
