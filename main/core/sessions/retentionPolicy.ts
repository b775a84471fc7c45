import { clampRetentionDays } from "../settings/settingValues.ts";

const dayMs = 86_400_000;

/** How long what the user did stays on disk; with 0 days nothing is written at all. Shared by all such stores. */
export class RetentionPolicy {
  readonly #now: () => number;
  #days: number;

  constructor(days?: unknown, now: () => number = Date.now) {
    this.#days = clampRetentionDays(days);
    this.#now = now;
  }

  get retentionDays(): number {
    return this.#days;
  }

  setRetentionDays(days: unknown): number {
    this.#days = clampRetentionDays(days);
    return this.#days;
  }

  canPersist(): boolean {
    return this.#days > 0;
  }

  /** What is older goes. */
  cutoff(now = this.#now()): number {
    return now - this.#days * dayMs;
  }
}
