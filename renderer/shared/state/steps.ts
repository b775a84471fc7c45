/** Draws long things a part at a time, so that typing and scrolling go on meanwhile. */
import { useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { clamp } from "../../../common/records.ts";

/** What a frame may spend on it at least, beside the browser's own work. */
const minBudgetMs = 8;
/** On a page that is full already, the browser's work takes long. Then fewer frames that do more are done sooner. */
const shareOfFrame = 1 / 3;
const maxBudgetMs = 2 * minBudgetMs;

/** Hears how much more than in the last frame there is time for. */
type Change = (pace: number) => void;

const waiting = new Set<Change>();
let isGoing = false;
let budgetMs = minBudgetMs;
let pace = 1;

/** Changes what is drawn in one of the next frames, as many at once as there is time for; the result takes it back. */
function inNextFrames(change: Change): () => void {
  waiting.add(change);
  if (!isGoing) requestAnimationFrame(runWaiting);
  isGoing = true;
  return () => void waiting.delete(change);
}

function runWaiting(): void {
  const began = performance.now();
  const spentMs = () => performance.now() - began;
  // What a change asks for in its turn waits until it is known how long this frame takes.
  for (const change of [...waiting]) {
    // It may have been taken back by the one before.
    if (!waiting.delete(change)) continue;
    flushSync(() => change(pace));
    if (spentMs() >= budgetMs) break;
  }
  const ownMs = spentMs();
  // The browser comes to this when it has laid out and drawn the frame.
  setTimeout(() => {
    budgetMs = clamp(spentMs() * shareOfFrame, minBudgetMs, maxBudgetMs);
    pace = clamp(budgetMs / ownMs, 0.5, 2);
    isGoing = waiting.size > 0;
    if (isGoing) requestAnimationFrame(runWaiting);
  });
}

/** How many of `total` things are drawn by now: the first ones at once, then at least `each` more at a time. */
export function useSteps(total: number, { first = 1, each = 1 } = {}): number {
  const room = useRef(first);
  const more = useRef(each);
  const [step, setStep] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step asks for the next one
  useEffect(() => {
    if (room.current < total) {
      return inNextFrames((pace) => {
        more.current = Math.max(each, more.current * pace);
        room.current += Math.floor(more.current);
        setStep((steps) => steps + 1);
      });
    }
    // What is added to a list that stands is drawn with it at once.
    room.current = total + each;
    more.current = each;
    return;
  }, [total, step, each]);
  return Math.min(room.current, total);
}
