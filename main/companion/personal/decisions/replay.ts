/** Tells what would become of past events under the present rules. */
import { type EventEnvelope, relationships } from "../events/eventEnvelope.ts";
import { applyRuleEffect, resolveRules, type TriageRule } from "../rules/triageRules.ts";
import { gateEvent } from "../triage/eventGate.ts";
import {
  fallbackDecision,
  type TriageClass,
  type TriageDecision,
  type TriageInput,
} from "../triage/triageDecision.ts";
import { type DecisionRecord, recentHistorySummary } from "./decisionLog.ts";
import type { TriageFixture } from "./triageFixtures.ts";

type Judged = Pick<TriageDecision, "class" | "urgency">;

export interface ReplayResult {
  decisionId: string;
  eventId: string;
  /**
   * The judgement from the log; "would" is what the replay gives.
   */
  was: Judged;
  would: Judged;
  gateDropped: boolean;
  changed: boolean;
  reasons: string[];
}

export interface ReplayOptions {
  records: readonly DecisionRecord[];
  rules?: readonly TriageRule[];
  /** Judges anew; left out, the old judgements stand. */
  triage?: (inputs: readonly TriageInput[]) => { decisions: readonly TriageDecision[] };
  /**
   * The prior class handed to triage and fallback for a source. A source without an entry uses the
   * class its record had.
   */
  priorBySource?: Readonly<Record<string, TriageClass>>;
  /** Only the newest are replayed. */
  limit?: number;
  /** Left out, each event is as old as it was then. */
  now?: number;
}

/**
 * Works in two passes: the first resolves rules and gate for each record, the second makes the
 * results. In between, triage gets all events that passed in a single call. Results keep the order
 * of the records.
 */
export function replayDecisions({
  records,
  rules = [],
  triage,
  priorBySource = {},
  limit = 20,
  now,
}: ReplayOptions): ReplayResult[] {
  // With 25 records and the limit of 20 this starts at index 5. A fraction is rounded down, and a
  // negative limit replays nothing.
  const replayed = records
    .slice(Math.max(0, records.length - Math.max(0, Math.floor(limit))))
    .map((record) => {
      const envelope = recordEnvelope(record);
      // Comes before the gate because a matching rule may shift the gate's threshold.
      const resolved = resolveRules(rules, envelope);
      const { source, actorId, ts } = record;
      // Taken from all records and not only from the replayed ones, so that the limit doesn't
      // shorten the history. Events of the same millisecond don't count for each other.
      const earlier = records.filter((other) => other.ts < ts);
      const gate = gateEvent(envelope, {
        now: () => now ?? ts,
        history: recentHistorySummary(earlier, { source, actorId, now: ts }),
        thresholdDelta: resolved.effect.gateThresholdDelta,
      });
      const triagePrior = priorBySource[source] ?? record.class;
      return { record, resolved, gate, input: { envelope, gateScore: record.gateScore, triagePrior } };
    });
  const passed = replayed.filter(({ gate }) => gate.pass).map(({ input }) => input);
  // Triage isn't called when no event passed the gate.
  const judged = triage && passed.length > 0 ? triage(passed).decisions : [];

  return replayed.map(({ record, resolved, gate, input }) => {
    const { decisionId, eventId, urgency } = record;
    const was = { class: record.class, urgency };
    const reasons: string[] = [];
    const { matched, effect } = resolved;
    if (matched.length > 0) reasons.push(`rules matched: ${matched.map(({ id }) => id).join(", ")}`);
    // Holds the same reasons array, so what is pushed further down still shows in the result.
    const result = { decisionId, eventId, was, reasons };
    // What the gate drops comes out silent with urgency 0, and the class and urgency effects of
    // the rules are no longer applied.
    if (!gate.pass) {
      const { gateThresholdDelta: delta } = effect;
      const rule = delta === undefined ? "" : `, rule threshold delta ${delta}`;
      reasons.push(`gate: dropped before triage — ${gate.reason}${rule}`);
      return { ...result, would: { class: "silent", urgency: 0 }, gateDropped: true, changed: true };
    }
    // Matched by event id, so the answers may come in another order or leave events out.
    const anew = judged.find((decision) => decision.eventId === eventId);
    let decision: Judged = was;
    if (anew) {
      decision = anew;
      reasons.push("triage: supplied triage function");
    } else if (record.decidedBy === "fallback") {
      // Judges from the gate score stored with the decision, not from the score of the gate just
      // run.
      decision = fallbackDecision(input);
      reasons.push("triage: fallback tier recomputed");
    } else reasons.push("triage: model-decided record carried forward (no triage function supplied)");
    // Gets the reasons to add its own to them, so it has to run before the lines on class and
    // urgency for these to come last.
    const would = applyRuleEffect(decision, resolved, reasons);
    if (would.class !== was.class) reasons.push(`class ${was.class} → ${would.class}`);
    if (would.urgency !== was.urgency) reasons.push(`urgency ${was.urgency} → ${would.urgency}`);
    const changed = would.class !== was.class || would.urgency !== was.urgency;
    return { ...result, would, gateDropped: false, changed };
  });
}

/** The event as far as its decision tells of it. */
function recordEnvelope(record: DecisionRecord): EventEnvelope {
  const { eventId, source, kind, ts, actorId: id, actorRelationship } = record;
  // A relationship that isn't among the known ones counts as "external".
  const relationship = relationships.find((known) => known === actorRelationship) ?? "external";
  // Title, text and structured data aren't in the decision and stay empty, so rules and gate can
  // go only by source, kind, time and actor. The event id stands in as the subject's id.
  return {
    eventId,
    source,
    kind,
    ts,
    actor: { id, display: id, relationship },
    subject: { id: eventId, title: "", url: "" },
    text: "",
    structured: {},
    threadId: "",
  };
}

export interface FixtureVerdict {
  fixtureId: string;
  kind: TriageFixture["kind"];
  pass: boolean;
  would: Judged;
  reason: string;
}

/** Whether chosen decisions would still come out as they should. */
export function replayFixtures({
  fixtures,
  ...options
}: Omit<ReplayOptions, "limit"> & { fixtures: readonly TriageFixture[] }): FixtureVerdict[] {
  const count = options.records.length;
  // The limit is raised to all records, since the default of 20 would report older decisions as
  // not found.
  const results = replayDecisions({ ...options, limit: count });
  return fixtures.map(({ fixtureId, kind, decisionId, expected }) => {
    const result = results.find((known) => known.decisionId === decisionId);
    // A fixture whose decision is gone fails with a reason instead of stopping the others.
    if (!result) {
      const records = count === 1 ? "record" : "records";
      const reason = `no decision ${decisionId} among the ${count} ${records} replayed`;
      return { fixtureId, kind, pass: false, would: { class: "silent", urgency: 0 }, reason };
    }
    const { would, gateDropped } = result;
    const fault = faultOf(would, expected);
    // A dropped event can still pass: a fixture that expects silent without bounds is met, and the
    // prefix tells that the gate was the cause.
    const prefix = gateDropped ? "gate dropped it before triage; " : "";
    return {
      fixtureId,
      kind,
      pass: fault === null,
      would,
      reason: prefix + (fault ?? `replay gives ${would.class} ${would.urgency}${within(expected)}`),
    };
  });
}

/**
 * Null when all fits, otherwise only the first mismatch, the class before the bounds. Both bounds
 * are inclusive: urgency 50 meets a floor of 50.
 */
function faultOf(would: Judged, { class: wanted, urgencyMin, urgencyMax }: TriageFixture["expected"]) {
  if (would.class !== wanted) return `class ${wanted} expected, replay gives ${would.class}`;
  if (urgencyMin !== undefined && would.urgency < urgencyMin) {
    return `urgency ${would.urgency} below the floor ${urgencyMin}`;
  }
  if (urgencyMax !== undefined && would.urgency > urgencyMax) {
    return `urgency ${would.urgency} above the ceiling ${urgencyMax}`;
  }
  return null;
}

/**
 * An open side shows as a dash, so a floor of 50 alone gives " within 50..-".
 */
function within({ urgencyMin, urgencyMax }: TriageFixture["expected"]): string {
  if (urgencyMin === undefined && urgencyMax === undefined) return "";
  return ` within ${urgencyMin ?? "-"}..${urgencyMax ?? "-"}`;
}
