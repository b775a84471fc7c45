/*
 * Takes events through the gate, the prompt, the reading of replies and the cold-start limit. The
 * clock is fixed, so ages in hours are exact, and replies are written by hand in place of a model.
 * The gate is tested on its own; the later tests share two inputs with given scores. The last test
 * joins the steps: a cold state shapes the prompt and then lowers an interrupt that was read from
 * a reply.
 */
import { expect, test } from "vitest";
import { type EventEnvelope, normalizeEventEnvelope, type Relationship } from "../events/eventEnvelope.ts";
import { applyColdStart, coldStartState } from "./coldStart.ts";
import { gateEvent } from "./eventGate.ts";
import { eventTriagePrompt, parseEventTriage } from "./eventTriage.ts";
import type { TriageInput } from "./triageDecision.ts";

const hourMs = 3_600_000;
const now = () => 1000 * hourMs;
/**
 * A negative hoursAgo puts the event in the future.
 */
const event = (kind: string, hoursAgo = 0, relationship: Relationship = "teammate", eventId = "e") =>
  normalizeEventEnvelope(
    {
      eventId,
      source: "github",
      kind,
      ts: now() - hoursAgo * hourMs,
      actor: { display: "Kim", relationship },
      subject: { title: "A title" },
    },
    now,
  ) as EventEnvelope;
const [asked, updated] = ["pull_request.review_requested", "pull_request.updated"];

test.each([
  ["asked by a bot, nearly too old", event(asked, 47, "bot"), {}, true, 0.9, `pass-kind ${asked}`],
  ["asked by a bot, too old", event(asked, 49, "bot"), {}, false, 0.05, "bot actor"],
  ["too old", event(updated, 49.5), {}, false, 0, "stale: 49h old"],
  [
    "a plain change",
    event(updated, 0.5),
    {},
    false,
    0.4,
    "scored 0.40 (kind 0.4 × teammate 1 × recency × familiarity 1.00)",
  ],
  [
    "of somebody known",
    event(updated, 0.5),
    { history: { actorEvents: 9, sourceEvents: 9 } },
    true,
    0.52,
    "scored 0.52 (kind 0.4 × teammate 1 × recency × familiarity 1.30)",
  ],
  [
    "with a rule",
    event(updated, 0.5),
    { thresholdDelta: -0.2 },
    true,
    0.4,
    "scored 0.40 (kind 0.4 × teammate 1 × recency × familiarity 1.00)",
  ],
  [
    "from the future",
    event("other", -5, "external"),
    {},
    false,
    0.21,
    "scored 0.21 (kind 0.3 × external 0.7 × recency × familiarity 1.00)",
  ],
])("the gate: %s", (_, envelope, options, pass, score, reason) => {
  const result = gateEvent(envelope, { now, ...options });
  // Rounded to two places, since the product of the factors needn't be an exact decimal.
  expect({ ...result, gateScore: Number(result.gateScore.toFixed(2)) }).toEqual({
    pass,
    gateScore: score,
    reason,
  });
});

/**
 * "a" comes first but scores lower than "b". The prompt must turn them round, while decisions must
 * come back in this order.
 */
const inputs: TriageInput[] = [
  { envelope: event(updated, 1, "teammate", "a"), gateScore: 0.62, triagePrior: "digest" },
  {
    envelope: { ...event(asked, 1, "teammate", "b"), text: "Two\n  lines" },
    gateScore: 0.9,
    triagePrior: "digest",
  },
];

// The expectation is for event "a" alone. An urgency of 150 is cut to 100, a missing confidence
// becomes 0.5, and of five prep verbs the fifth is dropped. A confidence of 85 makes the line
// unreadable, so "a" falls back to its gate score: 0.62 becomes urgency 62.
test.each([
  [
    "class, urgency and confidence",
    "event: a — DIGEST 150 read — late",
    {
      class: "digest",
      urgency: 100,
      effortClass: "read",
      confidence: 0.5,
      rationale: "late",
      decidedBy: "model",
    },
  ],
  [
    "what to prepare",
    "EVENT: a — interrupt 80 read 0.9 — blocks [prep: read_pr_diff, fetch_thread_history, x, y, z]",
    {
      class: "interrupt",
      confidence: 0.9,
      rationale: "blocks",
      prepActions: ["read_pr_diff", "fetch_thread_history", "x", "y"],
    },
  ],
  [
    "an unknown effort",
    "EVENT: a silent 1 deep: no",
    { class: "silent", effortClass: "reflex", decidedBy: "model" },
  ],
  [
    "a confidence of another form",
    "EVENT: a — digest 5 read 85 — x",
    { decidedBy: "fallback", urgency: 62, confidence: 0 },
  ],
  ["an invented event", "EVENT: z — digest 5 read — x", { decidedBy: "fallback", class: "digest" }],
  [
    "only the last block",
    "EVENT: a — silent 5 read — x\nWait.\nEVENT: a — digest 6 read — y",
    { class: "digest", urgency: 6 },
  ],
])("verdicts on events: %s", (_, reply, expected) => {
  const { decisions, notes } = parseEventTriage(reply, inputs);
  expect(decisions.map(({ eventId }) => eventId)).toEqual(["a", "b"]);
  expect(decisions[0]).toMatchObject(expected);
  // None of the replies speaks of "b", so it falls back in every row, whether alone or together
  // with "a".
  expect(decisions[1]?.rationale).toBe('fallback: manifest prior "digest", gate score 0.90');
  // For the same reason there is a note each time, even where the verdict on "a" is flawless.
  expect(notes.length).toBeGreaterThan(0);
});

test("the model gets what scored best first, and hears that nobody asked for interrupts yet", () => {
  const coldStart = coldStartState({ role: "manager" });
  const prompt = eventTriagePrompt(inputs, { coldStart });
  expect(prompt).toContain("Cold-start ceiling");
  // Everything after the heading is compared, so this also proves that no closing line is added
  // when all events fit.
  expect(prompt.split("\nEvents:\n")[1]).toBe(
    `b [github ${asked}] Kim — A title\n  Two lines\na [github ${updated}] Kim — A title`,
  );
  // Reading leaves the interrupt as the model gave it; only applyColdStart lowers it.
  const [decision] = parseEventTriage("EVENT: a — interrupt 80 read — now", inputs).decisions;
  if (!decision) throw new Error("no decision");
  expect(applyColdStart(decision, coldStart)).toMatchObject({
    class: "digest",
    rationale: "now (cold start: interrupt held at digest)",
  });
  // The empty first decision stands for one the user hasn't answered. It must neither fail nor
  // hide the engagement after it.
  const engaged = coldStartState({ decisions: [{}, { outcome: { userResponse: "engaged" } }] });
  // The very same object, not an equal copy.
  expect(applyColdStart(decision, engaged)).toBe(decision);
});
