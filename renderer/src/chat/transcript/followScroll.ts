/** Keeps the end of the conversation in view while the user stays there. */
import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";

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

/** Follows the newest row until the user scrolls away from it, and again once they send a prompt. */
export function useFollowScroll(
  scroller: RefObject<HTMLDivElement | null>,
  promptsSent: number,
  lastKind: string | undefined,
): void {
  const follow = useRef<FollowScrollState>({ following: true, top: 0 });
  const lastSent = useRef(promptsSent);
  // Before the page is drawn: when a call ends, its output folds up, and the scroll event of that would pass for the
  // user's own.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useLayoutEffect(() => {
    const isFollowing = follow.current.following || lastSent.current !== promptsSent;
    lastSent.current = promptsSent;
    if (isFollowing && scroller.current) follow.current = scrolledToEnd(scroller.current);
  }, [scroller, promptsSent, lastKind]);
  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const onScroll = () => {
      follow.current = updateFollowScroll(follow.current, element);
    };
    // Hears of what changes the height later, such as a growing composer or formulas that load.
    const observer = new ResizeObserver(() => {
      if (follow.current.following) follow.current = scrolledToEnd(element);
    });
    observer.observe(element);
    if (element.firstElementChild) observer.observe(element.firstElementChild);
    element.addEventListener("scroll", onScroll, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener("scroll", onScroll);
    };
  }, [scroller]);
}

function scrolledToEnd(element: HTMLElement): FollowScrollState {
  element.scrollTop = element.scrollHeight;
  return { following: true, top: element.scrollTop };
}
