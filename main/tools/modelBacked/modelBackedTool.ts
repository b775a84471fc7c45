/** Tools whose work is done by a little turn of the model, with no more authority than the tools that it may call. */
import { parseJson, textOf } from "../../../common/records.ts";
import { fenceToolOutput, wrapUntrusted } from "../../../common/text/fences.ts";
import { effectLevels, type ToolEffect } from "../../../common/tools/toolAssessment.ts";
import type {
  ModelBackedRun,
  ResultWith,
  ToolArguments,
  ToolContext,
  ToolDefinition,
} from "../../../common/tools/toolDefinition.ts";
import { normalizeRequires } from "../../../common/tools/toolRequirements.ts";
import { modelCompleteOperation, modelCredentialScope } from "../../safety/contracts/capabilityContracts.ts";
import {
  type ModelBackedToolRecord,
  type PoolEntry,
  validateModelBackedRecord,
} from "./modelBackedRecord.ts";

/** As whose words the answers of inner models are shown. */
export const innerModelAuthor = "the inner model";
/**
 * Applies to the user text that the record's prompt builds, before it is wrapped, and not to the
 * raw arguments.
 */
const maxInputCharacters = 64_000;

export interface ModelBackedOptions {
  /** Where nested turns aren't to be had, one plain answer will do, which may be no JSON: then it is this field. */
  legacyTextField?: string;
}

export interface ModelBackedResult<Output> {
  /** Only there when the answer was accepted. */
  value: Output;
  /**
   * How many the runner reported; a plain completion counts as 1.
   */
  rounds: number;
}

/**
 * Derives the tool's authority from its pool, so a caller can't declare a milder one by hand.
 * Throws at once for an unsound record, which surfaces mistakes when the tool is made and not when
 * it is first run.
 */
export function createModelBackedTool<Input, Output>(
  given: ModelBackedToolRecord<Input, Output>,
  options: ModelBackedOptions = {},
): ToolDefinition<ModelBackedResult<Output>> {
  const record = validateModelBackedRecord(given);
  const { name, description, input, toolPool } = record;
  // This one value also sets the tier, `effects` and `readOnly`: "read" gives a safe, read-only
  // tool, "danger" the danger tier, and anything between asks first.
  const effect = poolEffect(toolPool);
  const needs = toolPool.map(({ requires }) => normalizeRequires(requires));
  return {
    name,
    description,
    parameters: input.schema,
    effect,
    tier: effect === "read" ? "safe" : effect === "danger" ? "danger" : "prompt",
    stop: "cancel",
    modelBacked: true,
    requires: {
      network: true,
      bins: union(needs.flatMap(({ bins }) => bins)),
      credentials: union([modelCredentialScope, ...needs.flatMap(({ credentials }) => credentials)]),
      capabilities: union(needs.flatMap(({ capabilities }) => capabilities)),
    },
    capabilityOperations: union([
      modelCompleteOperation,
      ...toolPool.flatMap((entry) => [entry.name, ...(entry.capabilityOperations ?? [])]),
    ]),
    capabilityDestinations: union(toolPool.flatMap((entry) => entry.capabilityDestinations ?? [])),
    contractible: true,
    surface: "desktop",
    effects: effect === "read" ? [] : [effect],
    readOnly: effect === "read",
    reachesNetwork: true,
    cost: "moderate",
    category: "Model-backed tools",
    // Hands over the validated record, so later changes to what the caller gave can't alter its
    // prompt or pool.
    run: (args, context) => runModelBackedTool(record, args, context, options),
    render: ({ output }) => output || "model-backed tool returned no output",
  };
}

/**
 * Parses the arguments, builds the prompt, asks the model, and parses its answer. Failures along
 * the way become results with exit code 1, so past the validation a throwing parser, prompt or
 * runner doesn't reject the promise.
 */
export async function runModelBackedTool<Input, Output>(
  given: ModelBackedToolRecord<Input, Output>,
  args: ToolArguments,
  context: ToolContext,
  options: ModelBackedOptions = {},
): Promise<ResultWith<ModelBackedResult<Output>>> {
  const record = validateModelBackedRecord(given);
  const { name, output } = record;
  // The refused answer is fenced under the inner model's name, so its words can't pass for the
  // tool's own.
  const fail = (reason: string, answer = "") => {
    const told = `Model-backed tool "${name}" rejected its result: ${reason}`;
    const text = answer ? fenceToolOutput(told, { author: innerModelAuthor, text: answer }) : told;
    return { tool: name, exitCode: 1, error: true, output: text };
  };

  // A parser that throws is treated like one that answers null.
  const input = orNull(() => record.input.parse(args));
  if (input === null) return fail("the caller supplied malformed arguments");
  let user: string;
  try {
    user = record.prompt.user(input);
  } catch {
    return fail("the declared prompt could not be built");
  }
  // Validation could merely establish that `user` is a function, so the type of what it returned
  // is checked here as well. Exactly 64,000 characters pass.
  if (typeof user !== "string" || user.length > maxInputCharacters) {
    return fail(`the prompt input exceeds the ${maxInputCharacters}-character limit`);
  }
  const ask = chooseRunner(record, context, options);
  if (!ask) return fail("no bounded model runner is available");
  // The schema is written into the prompt even though a nested runner also gets it as
  // `outputSchema`; a plain completion has no other way to learn it.
  const system = [
    record.prompt.system,
    "Return exactly one JSON object matching this declared output schema. Do not add prose outside the JSON object.",
    JSON.stringify(output.schema),
  ].join("\n\n");
  let answer: ModelBackedRun;
  try {
    // Only the user part is wrapped, as it carries the caller's input. The system part comes from
    // the record and its schema.
    answer = await ask({ system, user: wrapUntrusted(user) });
  } catch {
    return fail("the bounded model call failed");
  }
  const { text, rounds, stopped } = answer;
  // Comes before any parsing, since a stopped turn may leave a partial text that would otherwise
  // be reported as a malformed answer.
  if (stopped) {
    return { tool: name, exitCode: 0, aborted: true, output: "model-backed tool stopped", rounds };
  }
  const { legacyTextField } = options;
  // Where a nested runner exists, prose isn't accepted, even if the field is set.
  const isLegacy = !context.runModelBacked && legacyTextField !== undefined;
  // Valid JSON wins over the fallback: a plain answer `{"text":"Yes."}` is used as it is, while
  // `Yes.` becomes `{ text: "Yes." }`. JSON of the wrong shape isn't wrapped again and fails
  // below.
  const parsed = jsonIn(text) ?? (isLegacy ? { [legacyTextField]: text } : null);
  // `parsed` may be null here; a parser that throws on it ends in the same refusal.
  const value = orNull(() => output.parse(parsed));
  if (value === null) return fail("the response did not match the declared output schema", text);
  const shown = fenceToolOutput(`[${name}] Model-backed result`, {
    author: innerModelAuthor,
    text: jsonText(value),
  });
  return { tool: name, exitCode: 0, value, rounds, output: shown };
}

type Ask = (request: { system: string; user: string }) => Promise<ModelBackedRun>;

/** The turn's own runner, else its plain answers where they are enough; null when there is neither. */
function chooseRunner(
  {
    model,
    maxRounds,
    toolPool,
    output,
  }: Pick<ModelBackedToolRecord, "model" | "maxRounds" | "toolPool"> & { output: { schema: object } },
  { runModelBacked, complete, signal }: ToolContext,
  { legacyTextField }: ModelBackedOptions,
): Ask | null {
  // `request` is spread last, so the model, rounds and pool are those of the record.
  if (runModelBacked) {
    const request = { model, maxRounds, toolPool, outputSchema: output.schema, signal };
    return (texts) => runModelBacked({ ...texts, ...request });
  }
  // A plain completion can call no tools and take no second round, so a record that needs either
  // gets no runner at all rather than a weaker one.
  const isPlain = legacyTextField !== undefined && maxRounds === 1 && toolPool.length === 0;
  if (!isPlain || !complete) return null;
  return async (texts) => ({ text: await complete(texts), rounds: 1, stopped: false });
}

function poolEffect(pool: readonly PoolEntry[]): ToolEffect {
  // The levels run from mildest to worst, so the last one found in the pool is the worst: "write"
  // and "network" together give "network". An empty pool gives "read".
  return effectLevels.findLast((effect) => pool.some((entry) => entry.effect === effect)) ?? "read";
}

/** What was declared, each once and in order. */
function union(values: readonly unknown[]): string[] {
  return [
    ...new Set(values.filter((value) => typeof value === "string" && value.trim() !== "")),
  ].sort() as string[];
}

function orNull<Value>(make: () => Value): Value | null {
  try {
    // Undefined also becomes null, but 0, false and an empty string stay, so a parser may return
    // them as real values.
    return make() ?? null;
  } catch {
    return null;
  }
}

/** The JSON that a model answered, also in a block of code; null when it answered none. */
function jsonIn(answer: string): unknown {
  const text = textOf(answer).trim();
  // The pattern spans the whole trimmed text, so a code block with prose before or after it isn't
  // unwrapped. Without a match the empty list leaves `fenced` at its default, the text itself.
  const [, fenced = text] = /^```(?:json)?(.*)```$/is.exec(text) ?? [];
  return parseJson(fenced) ?? null;
}

function jsonText(value: unknown): string {
  // Stringifying gives undefined for a function and throws for a cycle; both end in the fixed
  // text.
  return orNull(() => JSON.stringify(value)) ?? "[the declared output could not be serialized]";
}
