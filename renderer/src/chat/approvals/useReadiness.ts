import { type RefObject, useEffect, useState } from "react";
import { scrollerOf } from "../../../shared/controls/keepInPlace.ts";

const settleMs = 1000;
/** Shares of a card that are in view. Of one many times as high as its place, even a full view is a small share. */
const thresholds = Array.from({ length: 41 }, (_, index) => index / 40);

/** Which presses the user can be sure to have meant, as they have had the thing before them for a moment. */
export interface Readiness {
  pointer: boolean;
  /** What is typed also needs a window that has had the keyboard that long. */
  keys: boolean;
}

/** Follows how long something has been in view, and how long its window has had the focus. */
export function useReadiness(
  element: RefObject<HTMLElement | null>,
  /** With another one, the keys wait anew: the first of several has just changed. */
  turn: unknown,
): Readiness & { isSeen: boolean } {
  const [isSeen, setSeen] = useState(false);
  const [hasFocus, setFocus] = useState(() => document.hasFocus());
  useEffect(() => {
    if (!element.current) return;
    const observer = new IntersectionObserver((entries) => setSeen(isMostlySeen(entries.at(-1))), {
      threshold: thresholds,
    });
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  useEffect(() => {
    const update = () => setFocus(document.hasFocus());
    for (const type of focusEvents) window.addEventListener(type, update);
    return () => {
      for (const type of focusEvents) window.removeEventListener(type, update);
    };
  }, []);
  const pointer = useSettled(isSeen);
  return { isSeen, pointer, keys: useSettled(isSeen && hasFocus, turn) };
}

const focusEvents = ["focus", "blur"] as const;

/** Most of it, or as much as there is room for. */
function isMostlySeen(entry: IntersectionObserverEntry | undefined): boolean {
  if (!entry?.isIntersecting) return false;
  if (entry.intersectionRatio >= 0.6) return true;
  const room = scrollerOf(entry.target)?.clientHeight ?? window.innerHeight;
  return entry.intersectionRect.height >= 0.5 * room;
}

/** Whether something has been so for a while. */
function useSettled(isSo: boolean, turn?: unknown): boolean {
  const [isSettled, setSettled] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another turn begins anew
  useEffect(() => {
    if (!isSo) return;
    const timer = setTimeout(() => setSettled(true), settleMs);
    return () => {
      clearTimeout(timer);
      setSettled(false);
    };
  }, [isSo, turn]);
  return isSo && isSettled;
}
