/*
 * Turns a scan's result into the short form for other devices. Signals are sorted and parked by
 * the same functions as in the written brief, so both agree, and normalizeBrief has the last word
 * on the result, which may be null.
 */
import type { PersonalBrief } from "../../../../common/remote/remoteStatus.ts";
import { countOf } from "../../../../common/text/text.ts";
import { normalizeBrief } from "../../remote/protocol/personalBrief.ts";
import type { Unseen } from "../events/eventEnvelope.ts";
import type { ScanSignal } from "../signals/scanSignals.ts";
import type { ScanTriage } from "../signals/scanTriage.ts";
import { parkedActions, sortedByAttention } from "./morningBrief.ts";

export interface ScanResult {
  signals: ScanSignal[];
  notes: string[];
  unseen: Unseen[];
  triage: ScanTriage;
  /** As Markdown. */
  brief: string;
  at: number;
}

/** The brief as the user's other devices get it. */
export function buildBriefPayload({
  signals,
  unseen,
  triage,
  brief,
  at,
}: Omit<ScanResult, "notes">): PersonalBrief | null {
  const { salient, quiet } = sortedByAttention(signals, triage);
  const needs = salient.length === 1 ? "needs" : "need";
  // A parked action carries only the first of its signal ids. The Markdown is sent even without
  // signals if some place couldn't be looked at.
  return normalizeBrief({
    generatedAt: new Date(at).toISOString(),
    headline: salient.length > 0 ? `${countOf(salient.length, "thing")} ${needs} your attention` : "",
    salient: salient.map(({ signal: { id, title }, reason }) => ({ id, title, reason })),
    parked: parkedActions(signals).map(({ action, signalIds: [id] }) => ({ id, action })),
    quiet: quiet.map(({ id, title }) => ({ id, title })),
    markdown: signals.length + unseen.length > 0 ? brief : "",
  });
}
