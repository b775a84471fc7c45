/** Decides what becomes of the events of one scan: a notice at once, a line of the brief, or nothing. */
import type { StoredSettings } from "../../../../common/settings/settings.ts";
import { describeTurnError } from "../../../turn/state/turnErrorText.ts";
import {
  type DecisionLog,
  type DecisionRecord,
  decisionContext,
  recentHistorySummary,
  recentInterruptCount1h,
} from "../decisions/decisionLog.ts";
import {
  applyBurstBackoff,
  type BurstBackoff,
  type Learned,
  learnedRuleProposals,
  newProposals,
  patternKey,
} from "../decisions/learnedRules.ts";
import { type EventEnvelope, type EventSource, type RunCommand, thingOf } from "../events/eventEnvelope.ts";
import { createSourcePoller, type SourcePoller } from "../events/sourcePoller.ts";
import type { TriageRuleStore } from "../rules/triageRuleStore.ts";
import { applyRuleEffect, resolveRules, type TriageRule } from "../rules/triageRules.ts";
import type { Collected, ScanSignal } from "../signals/scanSignals.ts";
import { applyColdStart, type ColdStartState, coldStartState } from "../triage/coldStart.ts";
import { gateEvent } from "../triage/eventGate.ts";
import type { TriageDecision, TriageInput } from "../triage/triageDecision.ts";
import type { PersonalTriage } from "./personalTriage.ts";

export interface DecidedEvent {
  envelope: EventEnvelope;
  decision: TriageDecision;
  /** Empty when the decision couldn't be kept. */
  decisionId: string;
}

export interface PersonalEventsOptions {
  settings(): Pick<StoredSettings, "personalSources" | "role">;
  /** Those that can be asked now. */
  personalAdapters(): readonly EventSource[];
  run: RunCommand;
  now: () => number;
  log(line: string): void;
  decisionLog: DecisionLog;
  triageRuleStore: TriageRuleStore;
  triageEvents: PersonalTriage["triageEvents"];
  /** Tells the user now. */
  deliverInterrupt(event: EventEnvelope, decision: TriageDecision): void;
  /** The user will hear of the event. */
  onTold(event: DecidedEvent): void;
}

/** What decisions of one scan depend on besides their events. */
interface ScanState {
  records: DecisionRecord[];
  rules: readonly TriageRule[];
  backoffs: readonly BurstBackoff[];
  coldStart: ColdStartState;
  /** Events, and what they are about, that interrupt only by the user's own rule. */
  known: ReadonlySet<string>;
}

const dayMs = 24 * 3_600_000;

/** Returns a function that runs once in each scan. */
export function createPersonalEvents(options: PersonalEventsOptions): () => Promise<Collected> {
  const { settings, personalAdapters, run, now, log, decisionLog, triageRuleStore } = options;
  const { triageEvents, deliverInterrupt, onTold } = options;
  const announcedProposals = new Set<string>();
  /** Sources tell of the same events again and again: one never interrupts twice, and what it is about once a day. */
  const quietUntil = new Map<string, number>();
  let sourcePoller: SourcePoller | null = null;

  const attempt = personalAttempts(log);

  function noteInterrupt(eventId: string, at: number): void {
    quietUntil.set(thingOf(eventId), at + dayMs);
    quietUntil.set(eventId, Number.POSITIVE_INFINITY);
  }

  const isQuiet = ({ eventId }: EventEnvelope) =>
    [eventId, thingOf(eventId)].some((name) => (quietUntil.get(name) ?? 0) > now());

  /** A new choice of sources is asked anew, also those that failed. */
  function sourcePollerFor(names: readonly string[]): SourcePoller {
    const enabledSources = names.toSorted();
    if (!sourcePoller || sourcePoller.enabledSources.join() !== enabledSources.join()) {
      sourcePoller = createSourcePoller({ adapters: personalAdapters(), enabledSources, run, now });
    }
    return sourcePoller;
  }

  function gated(
    events: readonly EventEnvelope[],
    records: readonly DecisionRecord[],
    rules: readonly TriageRule[],
  ): Map<string, TriageInput> {
    const priors = new Map(personalAdapters().map(({ name, triagePrior }) => [name, triagePrior]));
    const passed = new Map<string, TriageInput>();
    for (const envelope of events) {
      const { eventId, source, actor } = envelope;
      if (passed.has(eventId) || isQuiet(envelope)) continue;
      const { pass, gateScore } = gateEvent(envelope, {
        now,
        history: recentHistorySummary(records, { source, actorId: actor.id, now: now() }),
        thresholdDelta: resolveRules(rules, envelope).effect.gateThresholdDelta,
      });
      if (pass) passed.set(eventId, { envelope, gateScore, triagePrior: priors.get(source) ?? "digest" });
    }
    return passed;
  }

  /** The decision with what the rules and too many interrupts make of it, kept in the log. */
  function decide(
    judgement: TriageDecision,
    { envelope, gateScore }: TriageInput,
    { records, rules, backoffs, coldStart, known }: ScanState,
  ): DecidedEvent {
    const { eventId, source, kind, actor } = envelope;
    const actorRelationship = actor.relationship;
    const resolved = resolveRules(rules, envelope);
    // Where the user's rule decides, an interrupt mustn't say that it was held back.
    const judged = resolved.effect.classOverride ? judgement : applyColdStart(judgement, coldStart);
    const isKnown = judged.class === "interrupt" && [eventId, thingOf(eventId)].some((it) => known.has(it));
    const news: TriageDecision = isKnown ? { ...judged, class: "digest" } : judged;
    const held = applyBurstBackoff(news, backoffs, patternKey({ source, kind, actorRelationship }), now());
    const decision = { ...held, ...applyRuleEffect(held, resolved) };
    const rulesApplied = [
      ...resolved.matched.map(({ id }) => id),
      ...(held === news ? [] : ["burst-backoff"]),
    ];
    const { urgency, confidence, rationale, effortClass, decidedBy } = decision;
    const fields = {
      eventId,
      source,
      actorId: actor.id,
      kind,
      actorRelationship,
      class: decision.class,
      urgency,
      confidence,
      rationale,
      gateScore,
      effortClassAssigned: effortClass,
      decidedBy,
      ...(rulesApplied.length > 0 && { rulesApplied }),
      context: decisionContext(now(), recentInterruptCount1h(records, now())),
    };
    const record = attempt("decision record", () => decisionLog.record(fields, { now: now() }), null);
    if (record) records.push(record);
    return { envelope, decision, decisionId: record?.decisionId ?? "" };
  }

  return async function collectPersonalEvents() {
    const { personalSources, role } = settings();
    if (personalSources.length === 0) return { signals: [], notes: [] };
    const { events, notes, unseen } = await sourcePollerFor(personalSources).poll();
    // Read once: the log may be long.
    const records = decisionLog.readDecisions();
    for (const { class: verdict, eventId, outcome } of records) {
      const at = outcome?.deliveredAt;
      if (verdict === "interrupt" && at !== undefined) noteInterrupt(eventId, at);
    }
    const known = knownThings(records, now() - dayMs);
    const nothing: Learned = { proposals: [], backoffs: [] };
    const { proposals, backoffs } = attempt("fast loop", () => learnedRuleProposals(records, now()), nothing);
    const rules = triageRuleStore.list();
    for (const { id } of newProposals(proposals, rules)) {
      if (!announcedProposals.has(id)) notes.push(`Zef proposes a rule (say the word to adopt it): ${id}`);
      announcedProposals.add(id);
    }
    const inputs = gated(events, records, rules);
    const coldStart = coldStartState({ role, decisions: records });
    const judged = await triageEvents([...inputs.values()], coldStart);
    const signals: ScanSignal[] = [];
    for (const judgement of judged.decisions) {
      const input = inputs.get(judgement.eventId);
      if (!input) continue;
      const decided = decide(judgement, input, { records, rules, backoffs, coldStart, known });
      const { envelope, decision, decisionId } = decided;
      if (decision.class === "silent") continue;
      if (decision.class === "interrupt") {
        noteInterrupt(envelope.eventId, now());
        deliverInterrupt(envelope, decision);
        const outcome = { deliveredAt: now(), userResponse: "none" } as const;
        attempt("decision outcome", () => decisionLog.updateOutcome(decisionId, outcome, { now: now() }));
      } else signals.push(eventSignal(envelope, decision));
      onTold(decided);
    }
    return { signals, notes: [...notes, ...judged.notes], unseen };
  };
}

/** What a brief has told already, and what the user put off since a time. */
function knownThings(records: readonly DecisionRecord[], since: number): Set<string> {
  return new Set(
    records.flatMap(({ eventId, class: verdict, ts, outcome }) => [
      ...(verdict === "digest" ? [eventId] : []),
      ...(outcome?.userResponse === "dismissed" && ts > since ? [thingOf(eventId)] : []),
    ]),
  );
}

export function eventSignal(
  { eventId, source, kind, actor, subject, ts }: EventEnvelope,
  { rationale }: Pick<TriageDecision, "rationale">,
): ScanSignal {
  // "Fix the tests" alone could be anybody's, anywhere.
  const place = kind.startsWith("pull_request.") ? `${subject.id}: ` : "";
  const title = place + (subject.title || kind);
  return {
    source: `event:${source}`,
    id: eventId,
    kind,
    title: title.includes(actor.display) ? title : `${title} (${actor.display})`,
    detail: rationale,
    observedAt: ts,
    evidence: subject.url,
  };
}

/** Does what the personal agent can go on without. A failure is only logged. */
export function personalAttempts(log: (text: string) => void) {
  function attempt(what: string, step: () => void): void;
  function attempt<Result>(what: string, step: () => Result, otherwise: Result): Result;
  function attempt<Result>(what: string, step: () => Result, otherwise?: Result): Result | undefined {
    try {
      return step();
    } catch (error) {
      log(`personal ${what} failed: ${describeTurnError(error)}`);
      return otherwise;
    }
  }
  return attempt;
}
