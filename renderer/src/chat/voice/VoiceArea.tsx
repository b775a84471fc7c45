import { useStore } from "../../../shared/state/store.ts";
import { LiveStrip } from "./LiveStrip.tsx";
import { SpeechPlayerBar } from "./SpeechPlayerBar.tsx";
import { VoiceSettingsMessage } from "./VoiceSettingsMessage.tsx";
import styles from "./voice.module.css";
import type { Voice } from "./voice.ts";

/** What stands above the composer while the program listens or speaks. */
export function VoiceArea({ voice, onOpenSettings }: { voice: Voice; onOpenSettings(): void }) {
  const { isLive, error } = useStore(voice.store, (state) => ({
    isLive: state.live?.state?.active === true,
    error: state.error,
  }));
  return (
    <>
      {isLive ? <LiveStrip voice={voice} /> : <SpeechPlayerBar player={voice.replies} />}
      {error && (
        <p className={styles.error} role="alert">
          <VoiceSettingsMessage message={error} onOpenVoiceSettings={onOpenSettings} />
        </p>
      )}
    </>
  );
}
