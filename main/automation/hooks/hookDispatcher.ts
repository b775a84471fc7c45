/** Decides which events a hook takes, and runs them one after another. Different hooks don't wait for each other. */
import { hookSourceKinds } from "../../../common/hooks/hookSource.ts";
import { errorText } from "../../../common/records.ts";
import { type HookEvent, normalizeHookEvent } from "./hookEvent.ts";
import type { HookInvocation, HookRecord } from "./hookRecords.ts";
import type { HookStore, InvocationPatch } from "./hookStore.ts";

export interface HookRun {
  hook: HookRecord;
  event: HookEvent;
  invocation: HookInvocation;
  signal: AbortSignal;
}

export interface HookRunResult {
  status: "done" | "stopped" | "failed";
  resultText: string;
}

export type HookRefusal =
  "disposed" | "hook-not-enabled" | "duplicate" | "rate-limit" | "cooldown" | "queue-full";

export type HookDispatch =
  { accepted: true; invocation: HookInvocation } | { accepted: false; reason: HookRefusal };

export interface HookDispatcherOptions {
  store: HookStore;
  /** Ends soon after its signal. */
  runInvocation(run: HookRun): Promise<HookRunResult>;
  now?: () => number;
  /** The runs of a hook changed. */
  onChange(hookId: string): void;
}

export interface HookDispatcher {
  dispatch(hookId: string, rawEvent: unknown): HookDispatch;
  /** Drops what waits; with `abort` the running one is stopped, too. */
  stop(hookId: string, options?: { abort: boolean }): void;
  dispose(): void;
}

interface Entry {
  event: HookEvent;
  invocation: HookInvocation;
  controller: AbortController;
}

/** What a hook has to do; there while it has anything. */
interface Slot {
  current: Entry | null;
  /** Oldest first. */
  queue: Entry[];
}

const maxWaiting = 8;
const tick = hookSourceKinds.schedule.eventType;
const hourMs = 3_600_000;

export function createHookDispatcher(options: HookDispatcherOptions): HookDispatcher {
  const { store, runInvocation, now = Date.now, onChange } = options;
  const slots = new Map<string, Slot>();
  /** When each hook took events in the last hour. */
  const takenAt = new Map<string, number[]>();
  let isDisposed = false;

  function refusal({ id, policy, lastInvocationAt }: HookRecord, { type }: HookEvent): HookRefusal | null {
    const time = now();
    /** Times in the future don't count: they were noted while the clock was ahead. */
    const isWithin = (ms: number, at: number) => at <= time && time - at < ms;
    if (policy.maxPerHour > 0) {
      const taken = (takenAt.get(id) ?? []).filter((at) => isWithin(hourMs, at));
      if (taken.length >= policy.maxPerHour) return "rate-limit";
      // Also for an event that is refused below.
      takenAt.set(id, [...taken, time]);
    }
    if (lastInvocationAt !== null && isWithin(policy.cooldownMs, lastInvocationAt)) return "cooldown";
    const { current, queue } = slots.get(id) ?? { current: null, queue: [] };
    const isFull = queue.length >= Math.min(maxWaiting, policy.queueLimit);
    // What a schedule missed is made up for once, not in a row.
    const isMissed = type === tick && queue.some(({ event }) => event.type === tick);
    return current && (isFull || isMissed) ? "queue-full" : null;
  }

  function pump(hookId: string): void {
    const slot = slots.get(hookId);
    const hook = store.get(hookId);
    if (!slot || slot.current || hook?.status !== "enabled") return;
    const entry = slot.queue.shift();
    if (!entry) return void slots.delete(hookId);
    slot.current = entry;
    const { event, controller } = entry;
    note(entry, { status: "running", startedAt: now() });
    onChange(hookId);
    runInvocation({ hook, event, invocation: entry.invocation, signal: controller.signal })
      .catch((error): HookRunResult => ({ status: "failed", resultText: errorText(error) }))
      .then((result) => finish(hookId, entry, result));
  }

  function finish(hookId: string, entry: Entry, { status: reached, resultText }: HookRunResult): void {
    const slot = slots.get(hookId);
    // It ended with the program, and its record with it.
    if (slot?.current !== entry) return;
    const status = entry.controller.signal.aborted ? "stopped" : reached;
    slot.current = null;
    note(entry, { status, resultText, endedAt: now(), unread: status !== "stopped" });
    onChange(hookId);
    pump(hookId);
  }

  function note({ invocation }: Entry, patch: InvocationPatch): void {
    store.updateInvocation(invocation.id, patch);
  }

  function stop(hookId: string, { abort } = { abort: true }): void {
    const slot = slots.get(hookId);
    if (!slot) return;
    for (const entry of slot.queue.splice(0)) {
      note(entry, { status: "stopped", resultText: "stopped before execution", endedAt: now() });
    }
    if (abort) slot.current?.controller.abort();
    onChange(hookId);
  }

  return {
    dispatch(hookId, rawEvent) {
      if (isDisposed) return { accepted: false, reason: "disposed" };
      const hook = store.get(hookId);
      if (hook?.status !== "enabled") return { accepted: false, reason: "hook-not-enabled" };
      const event = normalizeHookEvent(rawEvent, now);
      // From here on the event is known, whatever becomes of it.
      if (!store.acceptEvent(hookId, event.eventId)) return { accepted: false, reason: "duplicate" };
      const reason = refusal(hook, event);
      if (reason) {
        store.recordRejection(hookId, event, reason);
        return { accepted: false, reason };
      }
      const invocation = store.startInvocation({ hookId, event });
      const slot = slots.get(hookId) ?? { current: null, queue: [] };
      slots.set(hookId, slot);
      slot.queue.push({ event, invocation, controller: new AbortController() });
      onChange(hookId);
      pump(hookId);
      return { accepted: true, invocation };
    },
    stop,
    dispose() {
      isDisposed = true;
      for (const [hookId, slot] of slots) {
        stop(hookId);
        const end = { status: "stopped", resultText: "interrupted by restart", endedAt: now() } as const;
        if (slot.current) note(slot.current, end);
      }
      slots.clear();
    },
  };
}
