/** Draws long things a part at a time, so that typing and scrolling go on meanwhile. */
import { useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";

/** What a frame may spend on it, beside the browser's own work. */
const frameBudgetMs = 8;
const waiting = new Set<() => void>();
let frame = 0;

/** Changes what is drawn in one of the next frames, as many at once as there is time for; the result takes it back. */
function inNextFrames(change: () => void): () => void {
  waiting.add(change);
  if (!frame) frame = requestAnimationFrame(runWaiting);
  return () => void waiting.delete(change);
}

function runWaiting(): void {
  const end = performance.now() + frameBudgetMs;
  // What a change asks for in its turn stands at the end of the row.
  for (const change of waiting) {
    waiting.delete(change);
    flushSync(change);
    if (performance.now() >= end) break;
  }
  frame = waiting.size > 0 ? requestAnimationFrame(runWaiting) : 0;
}

/** How many of `total` things are drawn by now: the first ones at once, then `each` more at a time. */
export function useSteps(total: number, { first = 1, each = 1 } = {}): number {
  const room = useRef(first);
  const [step, setStep] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step asks for the next one
  useEffect(() => {
    if (room.current < total) {
      return inNextFrames(() => {
        room.current += each;
        setStep((steps) => steps + 1);
      });
    }
    // What is added to a list that stands is drawn with it at once.
    room.current = total + each;
    return;
  }, [total, step, each]);
  return Math.min(room.current, total);
}
