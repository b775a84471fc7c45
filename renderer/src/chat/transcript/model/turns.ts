/** A conversation in its turns, each from one prompt to the next: what is past stays as it was drawn. */
import type { StoredEvent } from "../../../../../common/sessions/sessionEvent.ts";

export interface TranscriptTurn {
  /** Where it begins in the session's list. What came before the first rows that were known counts below zero. */
  start: number;
  events: readonly StoredEvent[];
}

/** Takes over the turns that were known before, the same records where nothing has come to them. */
export function turnsOf(
  events: readonly StoredEvent[],
  known: readonly TranscriptTurn[] = [],
): readonly TranscriptTurn[] {
  const first = known[0];
  const open = known.at(-1);
  if (!first || !open) return split(events, 0);
  const at = events.indexOf(first.events[0] as StoredEvent);
  /** The number of the list's first row. */
  const begin = first.start - at;
  const openAt = open.start - begin;
  const isGrown = at >= 0 && open.events.at(-1) === events[openAt + open.events.length - 1];
  if (!isGrown) return split(events, 0);
  const last = split(events.slice(openAt), open.start);
  const isSame = last[0]?.events.length === open.events.length;
  return [
    ...split(events.slice(0, at), begin),
    ...known.slice(0, -1),
    ...(isSame ? [open, ...last.slice(1)] : last),
  ];
}

function split(events: readonly StoredEvent[], begin: number): TranscriptTurn[] {
  const turns: TranscriptTurn[] = [];
  let start = 0;
  for (let end = 1; end <= events.length; end++) {
    if (end < events.length && events[end]?.type !== "user_prompt") continue;
    turns.push({ start: begin + start, events: events.slice(start, end) });
    start = end;
  }
  return turns;
}
