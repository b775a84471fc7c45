/** Keeps the end of the conversation in view while the user stays there. */
import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef } from "react";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";

export interface FollowScrollState {
  following: boolean;
  top: number;
}

const nearBottomPx = 32;

/** Whether the view goes on following the newest row after the user has scrolled. */
export function updateFollowScroll(
  { following, top }: FollowScrollState,
  { scrollTop, scrollHeight, clientHeight }: Pick<Element, "scrollTop" | "scrollHeight" | "clientHeight">,
): FollowScrollState {
  const isNearBottom = scrollHeight - scrollTop - clientHeight <= nearBottomPx;
  const wentUp = scrollTop < top - 1;
  return { following: isNearBottom || (following && !wentUp), top: scrollTop };
}

/**
 * Follows the newest row until the user scrolls away from it, and again once they send a prompt. An answer that is
 * taller than the view is shown from its first line, where its reader begins.
 */
export function useFollowScroll(
  scroller: RefObject<HTMLDivElement | null>,
  promptsSent: number,
  events: readonly StoredEvent[],
): void {
  const follow = useRef<FollowScrollState>({ following: true, top: 0 });
  /**
   * How high the view was at most since the last answer came into it; 0 once the user has scrolled. A composer that
   * grows makes no answer tall.
   */
  const room = useRef(0);
  const lastSent = useRef(promptsSent);
  const lastAnswer = useRef("");
  const lastKind = events.at(-1)?.type;
  const answer = answerAtEnd(events);
  const keepUp = useCallback(() => {
    const element = scroller.current;
    if (!element) return;
    if (room.current) room.current = Math.max(room.current, element.clientHeight);
    if (follow.current.following || room.current) follow.current = scrolledToNewest(element, room.current);
  }, [scroller]);
  // Before the page is drawn: when a call ends, its output folds up, and the scroll event of that would pass for the
  // user's own.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useLayoutEffect(() => {
    if (lastSent.current !== promptsSent) {
      follow.current.following = true;
      room.current = 0;
    } else if (lastAnswer.current !== answer) room.current = answer && follow.current.following ? 1 : 0;
    lastSent.current = promptsSent;
    lastAnswer.current = answer;
    keepUp();
  }, [keepUp, promptsSent, lastKind, answer]);
  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const onScroll = () => {
      if (element.scrollTop === follow.current.top) return;
      room.current = 0;
      follow.current = updateFollowScroll(follow.current, element);
    };
    // Hears of what changes the height later, such as a growing composer or formulas that load.
    const observer = new ResizeObserver(keepUp);
    observer.observe(element);
    if (element.firstElementChild) observer.observe(element.firstElementChild);
    element.addEventListener("scroll", onScroll, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener("scroll", onScroll);
    };
  }, [scroller, keepUp]);
}

/** Tells the answer that the conversation ends with from others; empty while work goes on. */
function answerAtEnd(events: readonly StoredEvent[]): string {
  const last = events.findLast(({ type }) => type === "assistant_done" || beginsWork.has(type));
  return last?.type === "assistant_done" ? (last.ts ?? "answer") : "";
}

const beginsWork = new Set(["user_prompt", "tool_call"]);
const roomAbovePx = 12;

/** To the first line of an answer that doesn't fit into `room`, else to the end. */
function scrolledToNewest(element: HTMLElement, room: number): FollowScrollState {
  const answer = room > 0 && [...element.querySelectorAll<HTMLElement>("[data-answer]")].at(-1);
  const isTall = answer && answer.offsetHeight > room;
  if (isTall) {
    const distance = answer.getBoundingClientRect().top - element.getBoundingClientRect().top;
    element.scrollTop += distance - roomAbovePx;
  } else element.scrollTop = element.scrollHeight;
  return { following: !isTall, top: element.scrollTop };
}
