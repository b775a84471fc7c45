/** What a scan observes of the user's work and machine. */
import { errorText } from "../../../../common/records.ts";
import type { Unseen } from "../events/eventEnvelope.ts";

export interface ScanSignal {
  /** Who observed it; "event:" and the source for something that happened. */
  source: string;
  id: string;
  kind: string;
  title: string;
  detail: string;
  observedAt: number;
  /** What it was read from. */
  evidence: string;
}

export interface Collected {
  signals: ScanSignal[];
  notes: string[];
  /** Only of places that the user expects to be looked at. */
  unseen?: Unseen[];
}

/** Runs all at the same time. */
export async function collectSignals(collectors: readonly (() => Promise<Collected>)[]): Promise<Collected> {
  const results = await Promise.all(
    collectors.map((collect) =>
      collect().catch(
        (error): Collected => ({ signals: [], notes: [`collector failed: ${errorText(error)}`] }),
      ),
    ),
  );
  return {
    signals: results.flatMap(({ signals }) => signals),
    notes: results.flatMap(({ notes }) => notes),
    unseen: results.flatMap(({ unseen = [] }) => unseen),
  };
}

/** Events come last. */
const kindOrder = [
  "ci-failure-cluster",
  "open-pr",
  "stale-pr",
  "bead-ready",
  "disk-pressure",
  "stale-worktree",
];

/** By kind, then the newest first. */
export function rankSignals(signals: readonly ScanSignal[]): ScanSignal[] {
  const rank = ({ kind }: ScanSignal) =>
    kindOrder.includes(kind) ? kindOrder.indexOf(kind) : kindOrder.length;
  return signals.toSorted(
    (one, other) =>
      rank(one) - rank(other) || other.observedAt - one.observedAt || (one.id < other.id ? -1 : 1),
  );
}
