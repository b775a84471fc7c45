/** What a tool call came to, in words and colours. */

import type { StoredEvent } from "../../../../../common/sessions/sessionEvent.ts";
import { findReportAspect } from "../../../../../common/tools/reportAspects.ts";
import { tellsOfError } from "../../../../../common/tools/toolDefinition.ts";

export type OutcomeTone = "ok" | "warn" | "note" | "bad";

const failedFlags = ["denied", "reported", "aborted", "unavailable"];

export function toolResultSucceeded(result: StoredEvent): boolean {
  return (
    !failedFlags.some((flag) => result[flag] === true) && !tellsOfError(result.error) && result.exitCode === 0
  );
}

export function toolOutcome(result: StoredEvent): { text: string; tone: OutcomeTone } {
  if (result.denied === true) return { text: "denied — nothing was run", tone: "bad" };
  if (result.reported === true) {
    const aspect = findReportAspect(result.reportAspect);
    const text = aspect
      ? `reported: ${aspect.label.toLowerCase()} — asking for a corrected call`
      : "reported — asking for a corrected command";
    return { text, tone: "note" };
  }
  const ms = milliseconds(result.durationMs);
  const took = ms === null ? "" : `${ms} ms`;
  if (result.aborted === true) {
    return { text: took ? `stopped (cancelled) after ${took}` : "stopped (cancelled)", tone: "bad" };
  }
  if (result.exitCode === 0) return { text: "", tone: "ok" };
  if (typeof result.exitCode !== "number") return { text: "didn't run", tone: "warn" };
  return { text: took ? `failed in ${took}` : "failed", tone: "bad" };
}

/** The output worth showing, and whether it tells of a failure. */
export function toolResultView(result: StoredEvent): { body: string; failed: boolean } {
  const output = typeof result.output === "string" ? result.output : "";
  if (result.denied === true) {
    return { body: /^denied by user\.?$/i.test(output.trim()) ? "" : output, failed: false };
  }
  if (result.aborted === true) return { body: output === "(cancelled)" ? "" : output, failed: false };
  if (result.reported === true) return { body: output, failed: false };
  const isBad = typeof result.exitCode === "number" && result.exitCode !== 0;
  return { body: output, failed: result.unavailable === true || tellsOfError(result.error) || isBad };
}

/** JSON on lines of its own. What holds numbers that would lose digits stays as it is. */
export function prettyJson(text: string): string {
  if (!/^\s*[[{]/.test(text) || /\d{16}/.test(text)) return text;
  try {
    return JSON.stringify(JSON.parse(text), null, 2);
  } catch {
    return text;
  }
}

export interface PairedResults {
  /** By the call's place in the list. */
  resultForCall: Map<number, StoredEvent>;
  /** Results that are drawn with their call. */
  hoistedResults: Set<number>;
}

export function pairToolResults(events: readonly StoredEvent[]): PairedResults {
  const pending = new Map<string, number>();
  const resultForCall = new Map<number, StoredEvent>();
  const hoistedResults = new Set<number>();
  events.forEach((event, index) => {
    if (!event.callId || !event.tool) return;
    const id = String(event.callId);
    if (event.type === "tool_call") pending.set(id, index);
    else if (event.type === "tool_result") {
      const call = pending.get(id);
      if (call === undefined) return;
      pending.delete(id);
      resultForCall.set(call, event);
      hoistedResults.add(index);
    }
  });
  return { resultForCall, hoistedResults };
}

/** What running calls have printed so far. The pieces are joined once, however many there are. */
export function toolOutputByCall(events: readonly StoredEvent[]): Map<string, string> {
  const pieces = new Map<string, string[]>();
  for (const { type, callId, output } of events) {
    if (type !== "tool_output" || typeof callId !== "string" || typeof output !== "string") continue;
    const known = pieces.get(callId);
    if (known) known.push(output);
    else pieces.set(callId, [output]);
  }
  return new Map([...pieces].map(([id, parts]) => [id, parts.join("")]));
}

/** The latest word of each call that has not returned. */
export function toolStatusByCall(events: readonly StoredEvent[]): Map<string, StoredEvent> {
  const statuses = new Map<string, StoredEvent>();
  for (const event of events) {
    if (typeof event.callId !== "string") continue;
    if (event.type === "tool_status" && typeof event.text === "string") statuses.set(event.callId, event);
    else if (event.type === "tool_result") statuses.delete(event.callId);
  }
  return statuses;
}

/** Whole milliseconds, or null for what isn't a number. */
export function milliseconds(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) ? Math.max(0, Math.round(value)) : null;
}
