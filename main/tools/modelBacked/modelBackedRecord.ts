/** What a model-backed tool is made from: a prompt, its schemas, and the few tools that its model may call. */
import { deepFreeze, isRecord, type UnknownRecord } from "../../../common/records.ts";
import {
  effectLevels,
  type ToolEffect,
  type ToolRequirements,
} from "../../../common/tools/toolAssessment.ts";
import { isDelegationTool, type ToolArguments } from "../../../common/tools/toolDefinition.ts";

/**
 * `Input` ties `input.parse` to `prompt.user`: what the one returns is what the other is given.
 * `Output` is what `output.parse` accepts, and it becomes the tool's `value`.
 */
export interface ModelBackedToolRecord<Input = unknown, Output = unknown> {
  name: string;
  description: string;
  model: string;
  maxRounds: number;
  prompt: { system: string; user(input: Input): string };
  /** `parse` answers null for what the schema doesn't allow. */
  input: { schema: UnknownRecord; parse(args: ToolArguments): Input | null };
  /**
   * Receives whatever JSON the model answered, or null when it answered none, so it has to check
   * the shape itself. It may throw; the run treats that like null.
   */
  output: { schema: UnknownRecord; parse(value: unknown): Output | null };
  toolPool: readonly PoolEntry[];
}

/**
 * Describes a tool that the inner model may call. What is declared here is merged into the outer
 * tool's own effect, requirements and capabilities, so an entry that declares too little makes the
 * outer tool look milder than it is.
 */
export interface PoolEntry {
  name: string;
  /** The worst that the tool may do. */
  effect: ToolEffect;
  requires?: Partial<ToolRequirements>;
  /**
   * Leaving it out counts as true; false keeps the whole record from being accepted.
   */
  contractible?: boolean;
  capabilityDestinations?: readonly string[];
  capabilityOperations?: readonly string[];
}

const maxAllowedRounds = 8;
const maxPoolTools = 8;
const maxSchemaCharacters = 16_000;
/**
 * The first character must be a letter or digit, so a name can't begin like an option: "-x" is
 * refused. Models may also hold slashes.
 */
const toolNameForm = /^[a-z\d][\w.:-]*$/i;
const modelForm = /^[a-z\d][\w.:/-]*$/i;

/** The same record, unchangeable from now on. Throws for one that isn't sound. */
export function validateModelBackedRecord<Input, Output>(
  record: ModelBackedToolRecord<Input, Output>,
): Readonly<ModelBackedToolRecord<Input, Output>> {
  // Called both when a tool is made and at each run, because runModelBackedTool can also be given
  // a record directly.
  const problem = recordProblem(record);
  if (problem) throw new Error(`model-backed tool: ${problem}`);
  return deepFreeze(record);
}

/** What is wrong first, or empty. */
function recordProblem(record: unknown): string {
  if (!isRecord(record)) return "record must be an object";
  const { name, description, model, maxRounds, prompt, input, output, toolPool } = record;
  // Each check answers an empty string when content, so `||` moves on to the next and stops at the
  // first message. The order matters: the parser checks prove that `input` and `output` are
  // objects before their `schema` is read through a cast, which would throw for null.
  return (
    textProblem("name", name, 64, toolNameForm) ||
    textProblem("description", description, 2000) ||
    textProblem("model", model, 120, modelForm) ||
    (isWithin(maxRounds, maxAllowedRounds)
      ? ""
      : `maxRounds must be an integer from 1 to ${maxAllowedRounds}`) ||
    promptProblem(prompt) ||
    parserProblem("input", input) ||
    parserProblem("output", output) ||
    schemaProblem("input.schema", (input as UnknownRecord).schema) ||
    schemaProblem("output.schema", (output as UnknownRecord).schema) ||
    poolProblem(toolPool)
  );
}

/**
 * Refuses 0, 1.5, NaN and the string "3"; both ends of the range are allowed.
 */
const isWithin = (value: unknown, most: number) =>
  typeof value === "number" && Number.isInteger(value) && value >= 1 && value <= most;

function textProblem(field: string, value: unknown, limit: number, form?: RegExp): string {
  if (typeof value !== "string" || !value.trim()) return `${field} must be a non-empty string`;
  // Measures the text as given, with its outer spaces, although blankness is judged after
  // trimming.
  if (value.length > limit) return `${field} exceeds the ${limit}-character limit`;
  return form && !form.test(value) ? `${field} contains unsupported characters` : "";
}

function promptProblem(prompt: unknown): string {
  if (!isRecord(prompt)) return "prompt must be an object";
  const problem = textProblem("prompt.system", prompt.system, 16_000);
  return problem || (typeof prompt.user === "function" ? "" : "prompt.user must be a function");
}

function parserProblem(field: string, value: unknown): string {
  if (!isRecord(value)) return `${field} must be an object`;
  return typeof value.parse === "function" ? "" : `${field}.parse must be a function`;
}

/**
 * Checks just the outermost level of the schema and its size. Nested schemas aren't looked into,
 * and neither are the types of the properties.
 */
function schemaProblem(where: string, schema: unknown): string {
  if (!isRecord(schema) || schema.type !== "object") return `${where} must be an object JSON schema`;
  // The defaults stand in for missing fields alone. An explicit null isn't replaced and fails the
  // checks below.
  const { additionalProperties, properties = {}, required = [] } = schema;
  if (additionalProperties !== false) return `${where} must reject additional properties`;
  if (!isRecord(properties)) return `${where}.properties must be an object`;
  if (!Array.isArray(required) || required.some((name) => typeof name !== "string")) {
    return `${where}.required must be an array of property names`;
  }
  // Own properties are asked for, so a required "toString" isn't taken as present merely because
  // objects inherit one.
  const missing = required.find((name) => !Object.hasOwn(properties, name));
  if (missing !== undefined) return `${where}.required names a missing property "${missing}"`;
  try {
    // Stringifying throws for a cycle or a BigInt, and the catch turns that into a message like
    // the others.
    const isLong = JSON.stringify(schema).length > maxSchemaCharacters;
    return isLong ? `${where} exceeds the ${maxSchemaCharacters}-character limit` : "";
  } catch {
    return `${where} must be JSON serializable`;
  }
}

function poolProblem(pool: unknown): string {
  if (!Array.isArray(pool)) return "toolPool must be an array";
  if (pool.length > maxPoolTools) return `toolPool may contain at most ${maxPoolTools} tools`;
  // Entries are judged before their names are compared, so the destructuring below can rely on
  // each being an object with a valid name.
  const problem = pool.map(entryProblem).find(Boolean);
  if (problem) return problem;
  const names = pool.map(({ name }) => name);
  // A name is a repeat when its first position isn't its own: in ["grep", "grep"] the second
  // stands at 1 but is first found at 0.
  const twice = names.find((name, at) => names.indexOf(name) !== at);
  return twice === undefined ? "" : `toolPool contains duplicate tool "${twice}"`;
}

function entryProblem(entry: unknown, at: number): string {
  const where = `toolPool[${at}]`;
  if (!isRecord(entry)) return `${where} must be an object`;
  const { name, effect, modelBacked, contractible } = entry;
  // The name comes first, because the check for delegation and the later messages need it to be a
  // string. The detailed reason is dropped in favour of the entry's position.
  if (textProblem("name", name, 64, toolNameForm)) return `${where} has an invalid tool name`;
  if (isDelegationTool(name)) return `${where} may not invoke the open agent "${name}"`;
  // `modelBacked` isn't part of PoolEntry, but a full tool definition passed as an entry carries
  // it. Refusing it keeps model-backed tools from nesting.
  if (modelBacked) return `${where} may not contain another model-backed tool`;
  if (contractible === false) return `${where} is not contractible`;
  if (contractible !== undefined && contractible !== true) return `${where}.contractible must be boolean`;
  return effectLevels.some((known) => known === effect) ? "" : `${where} must declare a valid effect`;
}
