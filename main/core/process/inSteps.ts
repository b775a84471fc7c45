import { setImmediate } from "node:timers/promises";

const stepMs = 2;

/** Goes through much work in steps, so that windows and timers aren't held up. */
export async function inSteps(work: Iterable<unknown>): Promise<void> {
  let end = performance.now() + stepMs;
  for (const _ of work) {
    if (performance.now() < end) continue;
    await setImmediate();
    end = performance.now() + stepMs;
  }
}
