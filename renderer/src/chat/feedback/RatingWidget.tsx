/** Thumbs for a tool call or an answer, and room for a note. */
import { useEffect, useMemo } from "react";
import type { Rating } from "../../../../common/feedback.ts";
import { Button, IconButton } from "../../../shared/controls/controls.tsx";
import { ThumbsDown, ThumbsUp } from "../../../shared/controls/icons.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { useStore } from "../../../shared/state/store.ts";
import rows from "../transcript/rowParts/Transcript.module.css";
import styles from "./RatingWidget.module.css";
import { createRating, type RatingActions } from "./rating.ts";

/**
 * Names one tool call. All three must be non-empty for it to be rated.
 */
export interface RatedCall {
  sessionId: string;
  callId: string;
  tool: string;
}

/** The thumbs stand in the head of a call, the note below it. */
export function useToolRating({ sessionId, callId, tool }: RatedCall, stored: Rating | undefined) {
  const api = usePageApi();
  const actions = useRating(
    (rating, note) => api.sendToolFeedback({ sessionId, callId, tool, rating, note }),
    `${sessionId}:${callId}`,
  );
  // Comes after the hooks, which React needs in the same order on every render. A call that lacks
  // one of its names gets neither thumbs nor note.
  if (!sessionId || !callId || !tool) return { thumbs: null, note: null };
  return {
    thumbs: <RatingWidget actions={actions} stored={stored} thing="tool call" />,
    note: <RatingNote actions={actions} />,
  };
}

export interface ResponseRatingProps {
  sessionId: string;
  responseId: string;
  /** Those that were called for the answer. */
  tools: string[];
  /**
   * The rating known from before; it shows until the user gives another one here.
   */
  stored: Rating | undefined;
  /** Asks for more than a thumb. */
  onDetail(rating: Rating): void;
}

/**
 * Has no note field of its own: a press on a thumb also calls onDetail, through which the caller
 * can ask for more.
 */
export function ResponseRating({ sessionId, responseId, tools, stored, onDetail }: ResponseRatingProps) {
  const api = usePageApi();
  const actions = useRating(
    (rating, note) => api.sendResponseFeedback({ sessionId, responseId, tools, rating, note }),
    `${sessionId}:${responseId}`,
  );
  return <RatingWidget actions={actions} stored={stored} thing="response" onRated={onDetail} />;
}

/**
 * Keeps one rating store for each id. The callers pass a new send function on every render, so
 * depending on it would replace the store each time and lose the rating. In return, send keeps the
 * values it captured when the id last changed.
 */
function useRating(send: Parameters<typeof createRating>[0], id: string): RatingActions {
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is sent is a matter of what is rated
  const actions = useMemo(() => createRating(send), [id]);
  // Hands end to React as the cleanup, so it runs when the id changes or the component goes.
  useEffect(() => actions.end, [actions]);
  return actions;
}

const icons = { up: ThumbsUp, down: ThumbsDown } as const;

function RatingWidget({
  actions,
  stored,
  thing,
  onRated,
}: {
  actions: RatingActions;
  stored: Rating | undefined;
  thing: string;
  onRated?: (rating: Rating) => void;
}) {
  const { rating: given, isSending, thumbs, all } = useStore(actions.store, (state) => state);
  // A press made here outranks the stored rating: stored "up" and then a press on the other thumb
  // shows "down".
  const rating = given ?? stored ?? null;
  // "gone" in thumbs removes just the thumbs; in all it removes the note as well.
  if (thumbs === "gone" || all === "gone") return null;
  return (
    <span
      className={`${styles.thumbs} ${rating ? "" : rows.onHover}`}
      data-fading={thumbs === "fading" || all === "fading"}
    >
      {rating && <span role="status">Thanks</span>}
      {(["up", "down"] as const).map((thumb) => {
        const Icon = icons[thumb];
        return (
          <IconButton
            key={thumb}
            label={`Rate this ${thing} ${thumb === "up" ? "good" : "bad"}`}
            aria-pressed={rating === thumb}
            disabled={isSending}
            onClick={() => {
              void actions.rate(thumb);
              // Runs at once, without waiting to learn whether the rating was delivered.
              onRated?.(thumb);
            }}
          >
            <Icon size={14} />
          </IconButton>
        );
      })}
    </span>
  );
}

function RatingNote({ actions }: { actions: RatingActions }) {
  const { rating, note, noteSent, isSending, error, all } = useStore(actions.store, (state) => state);
  // Looks at the rating given here, not at a stored one, so an earlier rating alone brings up no
  // note field.
  if (!rating || all === "gone") return null;
  const isDone = noteSent || isSending;
  return (
    <div className={styles.note} data-fading={all === "fading"}>
      <textarea
        rows={2}
        dir="auto"
        aria-label="Optional note about this tool call"
        placeholder="Add a note (optional) — ⌘/Ctrl+Enter to send"
        disabled={isDone}
        value={note}
        onFocus={actions.beginNote}
        onChange={({ target }) => actions.writeNote(target.value)}
        onKeyDown={(event) => {
          // Plain Enter still starts a new line in the note.
          if (event.key !== "Enter" || !(event.metaKey || event.ctrlKey)) return;
          event.preventDefault();
          void actions.sendNote();
        }}
      />
      <Button disabled={isDone} onClick={() => void actions.sendNote()}>
        {noteSent ? "Sent" : "Send"}
      </Button>
      <small>Sent to the Morvane team with this session’s recent activity.</small>
      {error && <p role="alert">{error}</p>}
    </div>
  );
}
