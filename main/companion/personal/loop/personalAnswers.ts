/** Shows the user what the agent found and learned, and keeps what they answer. */
import {
  type BriefItem,
  type EventAnswer,
  eventAnswers,
  type PersonalAgentView,
} from "../../../../common/personalAgent.ts";
import { isOneOf } from "../../../../common/records.ts";
import type { ScanResult } from "../brief/briefPayload.ts";
import { addressOf, parkedActions, sortedByAttention, unseenText } from "../brief/morningBrief.ts";
import { preparedHeading } from "../brief/prep.ts";
import type { DecisionLog, DecisionRecord } from "../decisions/decisionLog.ts";
import { learnedRuleProposals, newProposals } from "../decisions/learnedRules.ts";
import { thingOf } from "../events/eventEnvelope.ts";
import { ruleInWords } from "../rules/ruleTexts.ts";
import type { TriageRuleStore } from "../rules/triageRuleStore.ts";
import type { TriageRule } from "../rules/triageRules.ts";
import type { ScanSignal } from "../signals/scanSignals.ts";

export interface PersonalAnswersOptions {
  decisionLog: DecisionLog;
  triageRuleStore: TriageRuleStore;
  now: () => number;
}

/**
 * Nothing is cached between calls: each one reads the log and the rules again, so an answer or an
 * adopted rule shows in the next view. The returned functions don't use "this" and can be taken
 * apart.
 */
export function createPersonalAnswers({ decisionLog, triageRuleStore, now }: PersonalAnswersOptions) {
  /** The same is decided on with each scan: the decision that was answered counts, else the newest. */
  function decisionsByThing(): Map<string, DecisionRecord> {
    const decisions = new Map<string, DecisionRecord>();
    for (const record of decisionLog.readDecisions()) {
      const thing = thingOf(record.eventId);
      const known = decisions.get(thing);
      // Relies on the log giving older records first. Dismissed and then undecided keeps the
      // dismissed record; two without an answer, or two with one, keep the later.
      if (!known || !answerOf(known) || answerOf(record)) decisions.set(thing, record);
    }
    return decisions;
  }

  // Derived anew from the whole log and the current time, less what the present rules rule out. A
  // proposal is stored nowhere until it is adopted.
  function proposals(): TriageRule[] {
    const learned = learnedRuleProposals(decisionLog.readDecisions(), now());
    return newProposals(learned.proposals, triageRuleStore.list());
  }

  return {
    view(
      last: (ScanResult & { prepared: string }) | null,
      skillProposals: readonly string[],
    ): PersonalAgentView {
      const decisions = decisionsByThing();
      const item = (signal: ScanSignal, reason = ""): BriefItem => {
        // Signals from elsewhere have no decision, so their item lacks the answer field
        // altogether. An event that was decided on but not answered has it as null.
        const decision = signal.source.startsWith("event:") && decisions.get(thingOf(signal.id));
        return {
          id: signal.id,
          title: signal.title,
          detail: [signal.detail, reason].filter(Boolean).join(" — "),
          url: addressOf(signal),
          ...(decision && { answer: answerOf(decision) }),
        };
      };
      // Without a last scan this is null, and so is the brief; proposals and rules are still
      // shown.
      const sorted = last && sortedByAttention(last.signals, last.triage);
      return {
        brief: last &&
          sorted && {
            at: last.at,
            attention: sorted.salient.map(({ signal, reason }) => item(signal, reason)),
            quiet: sorted.quiet.map((signal) => item(signal)),
            parked: parkedActions(last.signals).map(({ action }) => action),
            unseen: last.unseen.map(unseenText),
            // The page has a heading of its own.
            prepared: last.prepared.replace(preparedHeading, "").trim(),
          },
        proposals: proposals().map(inWords),
        skillProposals: [...skillProposals],
        rules: triageRuleStore.list().map(inWords),
      };
    },
    answerEvent(eventId: string, userResponse: EventAnswer): void {
      // Goes through the same map as the view, so a new answer overwrites the one shown instead of
      // adding a second that would count towards a rule. An event without a decision is ignored.
      const decision = decisionsByThing().get(thingOf(eventId));
      if (decision) decisionLog.updateOutcome(decision.decisionId, { userResponse }, { now: now() });
    },
    adoptRule(id: string): void {
      // The list may have changed since the user saw it: an id that is no longer proposed does
      // nothing.
      const proposal = proposals().find((rule) => rule.id === id);
      if (proposal && triageRuleStore.addRule(proposal, { now: now() }).ok) {
        // Confirming needs the rule in the store, so it comes second, and not at all when adding
        // was refused.
        triageRuleStore.confirmRule(id, { now: now() });
      }
    },
    removeRule: (id: string) => void triageRuleStore.removeRule(id),
  };
}

/**
 * No outcome, or a response that isn't among the event answers, counts as unanswered.
 */
function answerOf({ outcome }: DecisionRecord): EventAnswer | null {
  return isOneOf(outcome?.userResponse, eventAnswers) ? outcome.userResponse : null;
}

/**
 * The id goes along because adopting and removing take it back.
 */
const inWords = (rule: TriageRule) => ({ id: rule.id, text: ruleInWords(rule) });
