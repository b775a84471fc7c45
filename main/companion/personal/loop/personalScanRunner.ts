/** Scans every hour while it is wanted. */
import { errorText } from "../../../../common/records.ts";
import { unrefTimeout } from "../../../core/process/unrefTimeout.ts";
import type { ScanResult } from "../brief/briefPayload.ts";
import { renderMorningBrief } from "../brief/morningBrief.ts";
import type { Collected, ScanSignal } from "../signals/scanSignals.ts";
import type { ScanTriage } from "../signals/scanTriage.ts";

export interface PersonalScanRunnerOptions {
  collect(): Promise<Collected>;
  triage(signals: readonly ScanSignal[]): Promise<ScanTriage>;
  deliver(result: ScanResult): Promise<void>;
  schedule?: typeof unrefTimeout;
  log?: (line: string) => void;
}

export interface PersonalScanRunner {
  /** The first scan comes an interval later. */
  start(): void;
  /** A scan that runs comes to its end. */
  stop(): void;
  /** Null while another one runs. */
  scan(): Promise<ScanResult | null>;
  running(): boolean;
}

/**
 * One hour in milliseconds: 60 × 60 × 1000.
 */
const intervalMs = 3_600_000;

export function createPersonalScanRunner({
  collect,
  triage,
  deliver,
  schedule = unrefTimeout,
  log = () => {},
}: PersonalScanRunnerOptions): PersonalScanRunner {
  let isStarted = false;
  let isBusy = false;
  let cancel = () => {};

  // The old timer is cancelled first, so at most one is pending. A scan asked for by hand
  // therefore moves the next one: started at 9:00, with such a scan ending at 9:40, the next comes
  // at 10:40 and not at 10:00.
  function scheduleNext(): void {
    cancel();
    if (isStarted) cancel = schedule(() => void scan(), intervalMs);
  }

  /** A scan without one of its steps still tells what the others found. */
  async function attempt<Result>(
    what: string,
    step: () => Promise<Result>,
    otherwise: (message: string) => Result,
  ): Promise<Result> {
    try {
      // The await matters: without it a rejected step would leave this function before the catch
      // could see it.
      return await step();
    } catch (error) {
      log(`personal scan: ${what}: ${errorText(error)}`);
      return otherwise(errorText(error));
    }
  }

  async function scan(): Promise<ScanResult | null> {
    // Held until delivery has ended, so two scans can't overlap. A timer that fires meanwhile gets
    // null and sets no new timer; the running scan does that at its end.
    if (isBusy) return null;
    isBusy = true;
    const {
      signals,
      notes,
      unseen = [],
    } = await attempt(
      "collect failed",
      collect,
      (message): Collected => ({
        signals: [],
        notes: [`collect failed: ${message}`],
      }),
    );
    // A failed triage leaves salient empty, but the signals themselves still go into the brief and
    // the result.
    const judged = await attempt(
      "triage failed, using fallback ranking",
      () => triage(signals),
      (message): ScanTriage => ({
        verdict: "fallback",
        salient: [],
        notes: [`triage failed: ${message}`],
      }),
    );
    const at = Date.now();
    const brief = renderMorningBrief(signals, judged, at, unseen);
    const result = { signals, notes: [...notes, ...judged.notes], unseen, triage: judged, brief, at };
    // A failed delivery is only logged: the caller still gets the result, and the next scan is
    // still scheduled.
    await attempt(
      "deliver failed",
      () => deliver(result),
      () => {},
    );
    isBusy = false;
    scheduleNext();
    return result;
  }

  return {
    start() {
      if (isStarted) return;
      isStarted = true;
      scheduleNext();
    },
    // Drops the pending timer only. A scan under way finds isStarted false when it ends, and so
    // schedules nothing.
    stop() {
      isStarted = false;
      cancel();
    },
    scan,
    running: () => isStarted,
  };
}
