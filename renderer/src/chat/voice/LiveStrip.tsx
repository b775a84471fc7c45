import { quoteLabel } from "../../../../common/text/labels.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { Mic, Volume2 } from "../../../shared/controls/icons.ts";
import { useStore } from "../../../shared/state/store.ts";
import styles from "./voice.module.css";
import type { Voice } from "./voice.ts";

/** Shows while a spoken conversation runs what it hears and does. */
export function LiveStrip({ voice }: { voice: Voice }) {
  const { live, transcript } = useStore(voice.store, (state) => state);
  const { step } = useStore(voice.microphone.store, (state) => state);
  const { isSpeaking } = useStore(voice.speech.store, (state) => state);
  const state = live?.state;
  if (!live || !state?.active) return null;
  const isListening = step === "listening" && state.listening && !isSpeaking;
  const waiting = step === "starting" ? "Starting…" : "Paused";
  const doing = isListening ? "Listening" : waiting;
  const hint = isListening ? "Say something — each sentence runs when you finish it." : "";
  return (
    <section className={styles.strip} aria-label="Live conversation">
      <p className={styles.doing} role="status" data-recording={isListening}>
        {isSpeaking ? <Volume2 size={15} /> : <Mic size={15} />}
        Live — {isSpeaking ? "Speaking" : doing}
      </p>
      <p className={styles.transcript} title={transcript || undefined} dir="auto">
        {transcript || hint}
      </p>
      {state.pendingApproval && <b className={styles.badge}>Awaiting approval — say approve or deny</b>}
      {state.queuedUtterances > 0 && <b className={styles.badge}>{state.queuedUtterances} queued</b>}
      <span className={styles.actions}>
        {isSpeaking && (
          <Button aria-label="Stop speaking" onClick={voice.speech.stop}>
            Stop
          </Button>
        )}
        {!state.listening && (
          <Button title="Resume listening" onClick={voice.resumeLive}>
            Resume
          </Button>
        )}
        <Button title="End the Live conversation" onClick={() => void voice.toggleLive()}>
          End Live
        </Button>
      </span>
      {live.jobs.length > 0 && (
        <ul className={styles.jobs} aria-label="Jobs this conversation started">
          {live.jobs.map(({ id, label, status }) => (
            <li key={id} data-status={status} title={`${status} — ${quoteLabel(label)}`}>
              {status} {quoteLabel(label)}
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
