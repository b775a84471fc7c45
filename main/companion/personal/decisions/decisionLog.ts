/** Keeps each decision on an event, and what came of it, in a log that only grows. */
import { randomUUID } from "node:crypto";
import type { EffortClass } from "../../../../common/sessions/effortClass.ts";
import type { PersonalStoreOptions } from "../rules/triageRuleStore.ts";
import type { EventHistory } from "../triage/eventGate.ts";
import type { TriageClass } from "../triage/triageDecision.ts";
import { PersonalLog } from "./personalLog.ts";

/**
 * Learning takes "deferred", "dismissed" and "ignored" alike as unwelcome; "none" speaks neither
 * for nor against.
 */
export type UserResponse = "engaged" | "deferred" | "dismissed" | "ignored" | "none";

/**
 * All fields are optional because an outcome arrives piece by piece and is merged on reading.
 */
export interface DecisionOutcome {
  deliveredAt?: number;
  userResponse?: UserResponse;
  explicitFeedback?: string;
  prepUsed?: boolean;
}

export interface DecisionContext {
  /** Hours and minutes. */
  localTime: string;
  dayOfWeek: string;
  recentInterruptCount1h: number;
}

export interface DecisionFields {
  eventId: string;
  source: string;
  actorId: string;
  kind: string;
  actorRelationship: string;
  class: TriageClass;
  urgency: number;
  confidence: number;
  rationale: string;
  gateScore: number;
  effortClassAssigned: EffortClass;
  decidedBy: "model" | "fallback";
  /** What changed the decision, in its order. */
  rulesApplied?: string[];
  context: DecisionContext;
}

/**
 * The log gives the id and the time. The outcome is put together from later rows by readDecisions.
 */
export interface DecisionRecord extends DecisionFields {
  decisionId: string;
  ts: number;
  outcome?: DecisionOutcome;
}

const hourMs = 3_600_000;
const historyMs = 30 * 24 * hourMs;
/**
 * Doubles as the list of names that outcomeOf lets through. The key type makes a new outcome field
 * fail to compile until it is named here.
 */
const outcomeTypes: Record<keyof DecisionOutcome, string> = {
  deliveredAt: "number",
  userResponse: "string",
  explicitFeedback: "string",
  prepUsed: "boolean",
};

/** While nothing may be kept on the disk, the log is empty. */
export class DecisionLog {
  readonly #rows: PersonalLog;
  readonly #newId: () => string;

  constructor(folder: string, { retentionPolicy, id = randomUUID }: PersonalStoreOptions = {}) {
    this.#rows = new PersonalLog(folder, "decisions.jsonl", retentionPolicy);
    this.#newId = id;
  }

  /**
   * The record is returned even when the policy lets nothing be kept; readDecisions doesn't find
   * it then.
   */
  record(fields: DecisionFields, { now = Date.now() } = {}): DecisionRecord {
    const record = { decisionId: this.#newId(), ts: now, ...fields };
    this.#rows.append({ row: "decision", ...record });
    return record;
  }

  updateOutcome(decisionId: string, outcome: DecisionOutcome, { now = Date.now() } = {}): void {
    const given = outcomeOf(outcome);
    // An update with no id, or with no field of the right type, leaves no row behind.
    if (!decisionId || Object.keys(given).length === 0) return;
    this.#rows.append({ row: "outcome", decisionId, ts: now, ...given });
  }

  markPrepUsed(decisionId: string, options?: { now?: number }): void {
    this.updateOutcome(decisionId, { prepUsed: true }, options);
  }

  /** Oldest first; with a limit the newest ones. */
  readDecisions({ limit }: { limit?: number } = {}): DecisionRecord[] {
    // A map keeps the place of the first insertion, so the records stay in the order in which they
    // were written.
    const records = new Map<string, DecisionRecord>();
    for (const { row, ...fields } of this.#rows.read()) {
      const { decisionId, ts } = fields;
      if (typeof decisionId !== "string") continue;
      // An outcome counts only behind its decision, and later fields win: deliveredAt 5 with
      // "none", followed by "engaged", gives deliveredAt 5 with "engaged".
      const known = records.get(decisionId);
      if (row === "decision" && typeof ts === "number") {
        records.set(decisionId, fields as unknown as DecisionRecord);
      } else if (row === "outcome" && known) known.outcome = { ...known.outcome, ...outcomeOf(fields) };
    }
    const all = [...records.values()];
    // With five records and a limit of 2 this starts at index 3. A limit of 0 gives none, which
    // slice(-limit) would get wrong by giving all; a negative limit counts as no limit.
    return limit !== undefined && limit >= 0 ? all.slice(Math.max(0, all.length - limit)) : all;
  }
}

/** Without what isn't of its kind. */
function outcomeOf(fields: object): DecisionOutcome {
  // A name that isn't in outcomeTypes has no type to equal, so it drops out too. NaN needs its own
  // check because its type is "number".
  const known = Object.entries(fields).filter(
    ([name, value]) => typeof value === outcomeTypes[name as keyof DecisionOutcome] && !Number.isNaN(value),
  );
  return Object.fromEntries(known);
}

/** How many events of a source and of one of its actors were decided on in the month before a time. */
export function recentHistorySummary(
  records: readonly DecisionRecord[],
  { source, actorId, now }: { source: string; actorId: string; now: number },
): EventHistory {
  // There is no upper end to the time, so a caller who asks about the past must leave out later
  // records first, as replayDecisions does.
  const ofSource = records.filter((record) => record.source === source && record.ts >= now - historyMs);
  const ofActor = ofSource.filter((record) => record.actorId === actorId);
  return { sourceEvents: ofSource.length, actorEvents: ofActor.length };
}

export function recentInterruptCount1h(records: readonly DecisionRecord[], now: number): number {
  return records.filter((record) => record.class === "interrupt" && record.ts >= now - hourMs).length;
}

const days = ["sun", "mon", "tue", "wed", "thu", "fri", "sat"] as const;

/**
 * Uses the time zone of the computer. Five past nine gives "09:05", and a count of 2.7 becomes 2,
 * one of -1 becomes 0.
 */
export function decisionContext(time: number, interrupts: number): DecisionContext {
  const date = new Date(time);
  const two = (number: number) => String(number).padStart(2, "0");
  return {
    localTime: `${two(date.getHours())}:${two(date.getMinutes())}`,
    dayOfWeek: days[date.getDay()] ?? "",
    recentInterruptCount1h: Math.max(0, Math.floor(interrupts)),
  };
}
