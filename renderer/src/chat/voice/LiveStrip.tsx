/*
 * Draws the state of a spoken conversation from two stores: `voice.store` gives the mode and what
 * was heard, `voice.live.store` what the microphone and the playback do in this window. Nothing is
 * drawn unless the conversation is active. The buttons only call back into `voice`, so what they
 * change shows once the stores tell of it.
 */
import { quoteLabel } from "../../../../common/text/labels.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { Mic, Volume2 } from "../../../shared/controls/icons.ts";
import { useStore } from "../../../shared/state/store.ts";
import styles from "./voice.module.css";
import type { Voice } from "./voice.ts";

/** Shows while a spoken conversation runs what it hears and does. */
export function LiveStrip({ voice }: { voice: Voice }) {
  const { liveMode, liveTranscript } = useStore(voice.store, (state) => state);
  const { micState, speakingNow, unspoken } = useStore(voice.live.store, (state) => state);
  // The hooks stand above this return because React needs the same ones in the same order on each
  // render.
  if (!liveMode?.state?.active) return null;
  const { state, jobs } = liveMode;
  // Both sides must agree: with `micState` "listening" but `state.listening` false, the label is
  // "Paused". A held microphone still counts as listening, but not while a reply is being spoken.
  const isListening = ["listening", "held"].includes(micState) && state.listening && !speakingNow;
  const waiting = micState === "starting" ? "Starting…" : "Paused";
  // While a reply is spoken this is "Starting…" or "Paused", but the status line then shows
  // "Speaking" instead.
  const doing = isListening ? "Listening" : waiting;
  const hint = isListening ? "Say something — each sentence runs when you finish it." : "";
  return (
    <section className={styles.strip} aria-label="Live conversation">
      <p className={styles.doing} role="status" data-recording={isListening}>
        {speakingNow ? <Volume2 size={15} /> : <Mic size={15} />}
        Live — {speakingNow ? "Speaking" : doing}
      </p>
      <p className={styles.transcript} title={liveTranscript || undefined} dir="auto">
        {liveTranscript || hint}
      </p>
      {state.pendingApproval && <b className={styles.badge}>Awaiting approval — say approve or deny</b>}
      {state.queuedUtterances > 0 && <b className={styles.badge}>{state.queuedUtterances} queued</b>}
      <span className={styles.actions}>
        {speakingNow && (
          <Button aria-label="Stop speaking" onClick={voice.live.stopPlayback}>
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
      {state.approvalQuestion && (
        <p className={styles.said} dir="auto">
          {state.approvalQuestion}
        </p>
      )}
      {unspoken && (
        <p className={styles.said} role="alert" dir="auto">
          <b>Speaking failed.</b> {unspoken !== state.approvalQuestion && unspoken}
        </p>
      )}
      {jobs.length > 0 && (
        <ul className={styles.jobs} aria-label="Jobs this conversation started">
          {jobs.map(({ id, label, status }) => (
            <li key={id} data-status={status} title={`${status} — ${quoteLabel(label)}`}>
              {status} {quoteLabel(label)}
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
