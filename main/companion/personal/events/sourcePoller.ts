/** Asks the sources that the user chose for what happened. One that fails is left alone for a while. */
import { errorText } from "../../../../common/records.ts";
import {
  type EventEnvelope,
  type EventSource,
  normalizeEventEnvelope,
  type RunCommand,
  serviceName,
  type Unseen,
} from "./eventEnvelope.ts";

export interface SourcePollerOptions {
  adapters: readonly EventSource[];
  enabledSources: readonly string[];
  run: RunCommand;
  now?: () => number;
}

export interface SourcePoller {
  enabledSources: readonly string[];
  /** Never fails: what went wrong is told in the notes. */
  poll(): Promise<{ events: EventEnvelope[]; notes: string[]; unseen: Unseen[] }>;
}

const maxBackoffMs = 1_800_000;

export function createSourcePoller({
  adapters,
  enabledSources,
  run,
  now = Date.now,
}: SourcePollerOptions): SourcePoller {
  // By source name, and kept in memory between polls. No entry means that the last poll went well
  // or there was none yet.
  const backoffs = new Map<string, { failures: number; until: number }>();

  async function poll() {
    const events: EventEnvelope[] = [];
    const notes: string[] = [];
    const unseen: Unseen[] = [];
    // One source after another, so events and notes stand in the order of the adapters.
    for (const { name, poll } of adapters.filter(({ name }) => enabledSources.includes(name))) {
      const { failures, until } = backoffs.get(name) ?? { failures: 0, until: 0 };
      if (now() < until) {
        // Adds a note but nothing to `unseen`, which is filled just when a poll has really failed.
        notes.push(`${name}: backing off after ${failures} failure(s)`);
        continue;
      }
      try {
        for (const raw of await poll({ run, now })) {
          const event = normalizeEventEnvelope(raw, now);
          if (event) events.push(event);
          else notes.push(`${name}: dropped an envelope with no eventId/source/kind`);
        }
        // Reached when the source has answered; dropped envelopes don't count as a failure.
        backoffs.delete(name);
      } catch (error) {
        backoffs.set(name, { failures: failures + 1, until: now() + backoffDelay(failures + 1) });
        notes.push(`${name}: poll failed: ${errorText(error)}`);
        // eventsOfProbes puts the first probe's error into `cause`. That is the plainer reason for
        // the user, while the note keeps the full message.
        const reason = errorText((error instanceof Error && error.cause) || error);
        unseen.push({ place: serviceName(name), reason });
      }
    }
    return { events, notes, unseen };
  }

  return { enabledSources, poll };
}

export function backoffDelay(failures: number): number {
  // Doubles from one minute: 1, 2, 4, 8, 16. The sixth failure would give 32 minutes and is held
  // at 30.
  return Math.min(maxBackoffMs, 60_000 * 2 ** (failures - 1));
}
