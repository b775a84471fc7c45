/** The conclusion from an investigation's probes: a model-backed tool that no turn is told of. */
import { isRecord } from "../../../common/records.ts";
import { createModelBackedTool } from "../modelBacked/modelBackedTool.ts";

/**
 * Lengths here and below are counted in UTF-16 units, as `length` gives them, and a text exactly
 * at its limit still passes.
 */
const maxIncidentCharacters = 1000;
const maxEvidenceCharacters = 64_000;
const maxAnswerCharacters = 20_000;

export interface SynthesisInput {
  incident: string;
  evidence: string;
}

/**
 * An empty string passes, since no lower bound is checked. Being a type guard, it lets the parsers
 * below return the values as strings without a cast.
 */
const isText = (value: unknown, limit: number): value is string =>
  typeof value === "string" && value.length <= limit;

/**
 * Makes the strict form that validateModelBackedRecord demands: extra properties are refused, and
 * the names in `required` come from the same list as `properties`, so the two can't drift apart.
 */
const objectOf = (...names: string[]) => ({
  type: "object",
  properties: Object.fromEntries(names.map((name) => [name, { type: "string" }])),
  required: names,
  additionalProperties: false,
});

/**
 * One round and an empty pool are what chooseRunner needs before it accepts a plain completion in
 * place of a nested turn. Raising `maxRounds` or adding a tool would end that fallback, whatever
 * `legacyTextField` says.
 */
export const investigateSynthesis = createModelBackedTool(
  {
    name: "investigate_synthesis",
    description: "Produce a cited incident synthesis from the probe evidence supplied by investigate.",
    model: "morvane-1",
    maxRounds: 1,
    toolPool: [],
    prompt: {
      system: [
        "You diagnose a production incident from probe results, for an engineer who will act on your answer.",
        "Cite EVERY factual claim with the probe id it came from, in square brackets, like [p3]. A claim you cannot cite must not be made.",
        "Never cite a probe that failed, and never invent an id.",
        "Answer in three short sections: What happened, Most likely cause, What to do next. No preamble.",
        "If the probes do not support a conclusion, say which probe would settle it instead of guessing.",
      ].join(" "),
      user: ({ incident, evidence }: SynthesisInput) =>
        `Incident: ${incident}\n\nProbe results:\n\n${evidence}`,
    },
    input: {
      schema: objectOf("incident", "evidence"),
      // The schema states no lengths, so they are enforced here. A null makes runModelBackedTool
      // fail before the model is asked.
      parse: ({ incident, evidence }): SynthesisInput | null =>
        isText(incident, maxIncidentCharacters) && isText(evidence, maxEvidenceCharacters)
          ? { incident, evidence }
          : null,
    },
    output: {
      schema: objectOf("text"),
      // Counting the keys refuses extras: `{ text: "a", note: "b" }` has two and gives null.
      parse: (value) =>
        isRecord(value) && Object.keys(value).length === 1 && isText(value.text, maxAnswerCharacters)
          ? { text: value.text }
          : null,
    },
  },
  { legacyTextField: "text" },
);
