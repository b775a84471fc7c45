/** Has the model judge what was found. Where it can't, what is known beforehand decides. */
import type { ModelClient } from "../../../core/model/modelClient.ts";
import { describeTurnError } from "../../../turn/state/turnErrorText.ts";
import { maxUnranked } from "../brief/morningBrief.ts";
import { rankSignals, type ScanSignal } from "../signals/scanSignals.ts";
import { parseScanTriage, type ScanTriage, scanTriagePrompt } from "../signals/scanTriage.ts";
import type { ColdStartState } from "../triage/coldStart.ts";
import { eventTriagePrompt, parseEventTriage } from "../triage/eventTriage.ts";
import { type EventTriage, fallbackDecisions, type TriageInput } from "../triage/triageDecision.ts";

export interface PersonalTriageOptions {
  /**
   * Asked for anew with each question, as is the privacy setting, so a change between two
   * questions counts from the next one on.
   */
  client(): Pick<ModelClient, "configured" | "chat">;
  /** What the service may do with what it reads here: keep none of it, unless the user lets it. */
  personalPrivacy(): "no-content" | undefined;
  /** The program quits: nothing is judged any more. */
  quit: AbortSignal;
}

export interface PersonalTriage {
  triageEvents(inputs: readonly TriageInput[], coldStart: ColdStartState): Promise<EventTriage>;
  triageScan(signals: readonly ScanSignal[]): Promise<ScanTriage>;
}

/**
 * Temperature 0 keeps the verdicts as repeatable as the model allows, and the token limit bounds
 * the length of a reply.
 */
const request = { max_tokens: 512, temperature: 0 };

export function createPersonalTriage({
  client,
  personalPrivacy,
  quit,
}: PersonalTriageOptions): PersonalTriage {
  /** The model's answer, or why there is none. */
  async function ask(what: string, prompt: string): Promise<{ reply: string } | { missing: string }> {
    // Quitting throws instead of giving a reason, so callers don't go on to build fallback
    // verdicts for a program that is ending.
    quit.throwIfAborted();
    if (!client().configured) return { missing: `${what} skipped: no inference endpoint configured` };
    try {
      const { content } = await client().chat([{ role: "user", content: prompt }], [], {
        request,
        privacy: personalPrivacy(),
        signal: quit,
      });
      // Content that isn't text becomes an empty reply, which is left to the parsers to judge.
      return { reply: typeof content === "string" ? content : "" };
    } catch (error) {
      // An aborted chat may reject like any other failure. Checking the signal again keeps
      // quitting from being reported as a failed model.
      quit.throwIfAborted();
      return { missing: `${what} failed: ${describeTurnError(error)}` };
    }
  }

  return {
    async triageEvents(inputs, coldStart) {
      if (inputs.length === 0) return { decisions: [], notes: [] };
      const answer = await ask("event triage", eventTriagePrompt(inputs, { coldStart }));
      // Tested by key and not by truth, since an empty reply is still a reply and has to reach the
      // parser.
      return "reply" in answer
        ? parseEventTriage(answer.reply, inputs)
        : fallbackDecisions(inputs, answer.missing);
    },
    async triageScan(signals) {
      // With nothing found the model isn't asked at all, so this verdict needs no endpoint.
      if (signals.length === 0) return { verdict: "quiet", salient: [], notes: [] };
      const answer = await ask("triage", scanTriagePrompt(signals));
      if ("missing" in answer) return fallbackScanTriage(signals, answer.missing);
      const triage = parseScanTriage(answer.reply, signals);
      // The parser marks a reply it can't use with the verdict "fallback". Its notes become the
      // reason: "a" and "b" give "triage reply unusable: a; b", and no notes give "unparseable".
      if (triage.verdict !== "fallback") return triage;
      const why = triage.notes.join("; ") || "unparseable";
      return fallbackScanTriage(signals, `triage reply unusable: ${why}`);
    },
  };
}

/**
 * Serves both a missing answer and an unusable one. Takes the first maxUnranked signals in the
 * order of rankSignals, or all when there are fewer, each with the same reason; the note tells why
 * the model had no say.
 */
export function fallbackScanTriage(signals: readonly ScanSignal[], note: string): ScanTriage {
  const reason = "ranked by kind and recency (no model triage)";
  const salient = rankSignals(signals)
    .slice(0, maxUnranked)
    .map(({ id }) => ({ id, reason }));
  return { verdict: "fallback", salient, notes: [note] };
}
