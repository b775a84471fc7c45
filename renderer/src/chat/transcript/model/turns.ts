/** A conversation in its turns, each from one prompt to the next: what is past stays as it was drawn. */
import type { StoredEvent } from "../../../../../common/sessions/sessionEvent.ts";

export interface TranscriptTurn {
  /** Where it begins in the session's list. */
  start: number;
  events: readonly StoredEvent[];
}

/** Takes over the turns that were known before, the same records where nothing has come to them. */
export function turnsOf(
  events: readonly StoredEvent[],
  known: readonly TranscriptTurn[] = [],
): readonly TranscriptTurn[] {
  const kept = stillThere(events, known);
  const open = kept.at(-1);
  const turns = kept.slice(0, -1);
  let start = open?.start ?? 0;
  const endTurn = (end: number) => {
    const isSame = open?.start === start && open.events.length === end - start;
    if (end > start) turns.push(isSame ? open : { start, events: events.slice(start, end) });
    start = end;
  };
  for (let at = start + (open?.events.length ?? 0); at < events.length; at++) {
    if (events[at]?.type === "user_prompt") endTurn(at);
  }
  endTurn(events.length);
  return turns;
}

/** All known turns when the list only grew, and none when it is another one. */
function stillThere(
  events: readonly StoredEvent[],
  known: readonly TranscriptTurn[],
): readonly TranscriptTurn[] {
  const last = known.at(-1);
  if (!last) return [];
  const end = last.start + last.events.length;
  const isGrown = known[0]?.events[0] === events[0] && last.events.at(-1) === events[end - 1];
  return isGrown ? known : [];
}
