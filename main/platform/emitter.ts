/** Listeners of typed events, with the way to end each. */
import type { Unsubscribe } from "./desktopShell.ts";

export class Emitter<Events extends { [E in keyof Events]: unknown[] }> {
  /** Without a prototype, since names of events may come from a page. */
  readonly #listeners: { [E in keyof Events]?: Set<(...values: Events[E]) => void> } = Object.create(null);
  readonly #onFailure: (error: unknown, event: keyof Events) => void;

  /** Hears of listeners that fail; left out, they are told of on the console. */
  constructor(onFailure: (error: unknown, event: keyof Events) => void = (error) => console.error(error)) {
    this.#onFailure = onFailure;
  }

  on<E extends keyof Events>(event: E, listener: (...values: Events[E]) => void): Unsubscribe {
    // A listener registered twice is heard twice, and each registration ends on its own.
    const own = (...values: Events[E]) => listener(...values);
    const heard = this.#listeners[event] ?? new Set();
    this.#listeners[event] = heard.add(own);
    return () => void heard.delete(own);
  }

  /** A listener that fails keeps the event neither from the others nor from its cause. */
  emit<E extends keyof Events>(event: E, ...values: Events[E]): void {
    for (const listener of [...(this.#listeners[event] ?? [])]) {
      // Also when it fails later on.
      new Promise((resolve) => resolve(listener(...values))).catch((error) => this.#onFailure(error, event));
    }
  }
}
