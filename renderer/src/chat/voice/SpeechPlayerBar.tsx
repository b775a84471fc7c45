/*
 * Draws the controls for replies read aloud, wholly from the state in `player.store`. Buttons send
 * actions to the player, and the two selects go through `setRate` and `setVoice`; the bar keeps no
 * state of its own, so it changes when the store does. A track is one reply and its chunks are the
 * parts it is read in, with `index` and `chunk` counting both from zero.
 */
import { formatSpeakRate, speakRateOptions } from "../../../../common/settings/speakRate.ts";
import { IconButton } from "../../../shared/controls/controls.tsx";
import { Pause, Play, SkipBack, SkipForward, Square, Volume2, X } from "../../../shared/controls/icons.ts";
import { useStore } from "../../../shared/state/store.ts";
import type { SpokenReplyPlayer } from "./spokenReplyPlayer.ts";
import { currentTrack } from "./spokenReplyReducer.ts";
import styles from "./voice.module.css";

/** Controls what is being read aloud. */
export function SpeechPlayerBar({ player }: { player: SpokenReplyPlayer }) {
  const { replies, buffering, voices } = useStore(player.store, (state) => state);
  const { tracks, index, chunk, playing, dismissed, rate, voice, note } = replies;
  const track = currentTrack(replies);
  // Dismissal is asked apart from the track, as a dismissed bar may still have one.
  if (!track || dismissed) return null;
  const { chunks } = track;
  // With three tracks and `index` 0, going back is off and going on is allowed, as 0 < 2; at
  // `index` 2 it is the other way round.
  const canPrev = index > 0;
  const canNext = index < tracks.length - 1;
  // Wanting to play and being heard are two things: while `playing` is true but the sound is still
  // being fetched, the status shows "Preparing" instead of this word.
  const doing = playing ? "Speaking" : "Paused";
  return (
    // biome-ignore lint/a11y/useSemanticElements: it is no part of a form
    <div className={styles.player} role="group" aria-label="Spoken reply">
      <p className={styles.doing} role="status" data-speaking={playing && !buffering}>
        <Volume2 size={15} /> {playing && buffering ? "Preparing" : doing}
      </p>
      <IconButton
        label="Previous response"
        disabled={!canPrev}
        onClick={() => player.dispatch({ type: "prev" })}
      >
        <SkipBack size={15} />
      </IconButton>
      <IconButton label={playing ? "Pause" : "Play"} onClick={() => player.dispatch({ type: "toggle" })}>
        {playing ? <Pause size={15} /> : <Play size={15} />}
      </IconButton>
      <IconButton label="Stop" onClick={() => player.dispatch({ type: "stop" })}>
        <Square size={14} />
      </IconButton>
      <IconButton label="Next response" disabled={!canNext} onClick={() => player.dispatch({ type: "next" })}>
        <SkipForward size={15} />
      </IconButton>
      <p className={styles.transcript} title={chunks.join(" ")} dir="auto">
        {chunks[0]}
      </p>
      <small>
        Response {index + 1} of {tracks.length} · Part {chunk + 1} of {chunks.length}
      </small>
      <select
        aria-label="Playback speed"
        value={rate}
        onChange={({ target }) => player.setRate(target.value)}
      >
        {speakRateOptions(rate).map((choice) => (
          <option key={choice} value={choice}>
            {formatSpeakRate(choice)}
          </option>
        ))}
      </select>
      {voices.length > 1 && (
        <select
          aria-label="Voice"
          value={voice || voices[0]?.id}
          onChange={({ target }) => player.setVoice(target.value)}
        >
          {voices.map(({ id, label }) => (
            <option key={id} value={id}>
              {label}
            </option>
          ))}
        </select>
      )}
      <IconButton label="Dismiss spoken reply controls" onClick={() => player.dispatch({ type: "dismiss" })}>
        <X size={15} />
      </IconButton>
      <span className={styles.marks} aria-hidden>
        {chunks.map((_, number) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a reply never move
          <i key={number} data-part={partAt(number, chunk)} data-speaking={playing} />
        ))}
      </span>
      {note && (
        <small className={styles.note} role="status">
          {note.text}
        </small>
      )}
    </div>
  );
}

/**
 * Places a part against the one being read: with `present` 1 of three parts, 0 is "spoken", 1 is
 * "present" and 2 is "coming". Only the order decides, so a part that was skipped counts as spoken
 * too.
 */
function partAt(number: number, present: number): "spoken" | "present" | "coming" {
  if (number === present) return "present";
  return number < present ? "spoken" : "coming";
}
