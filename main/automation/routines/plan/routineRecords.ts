/** The one door for every routine: stored, drafted, imported or saved by a page. */
import { isRecord, type UnknownRecord } from "../../../../common/records.ts";
import type {
  Routine,
  RoutineCheck,
  RoutineParameter,
  RoutineStep,
} from "../../../../common/routines/routine.ts";
import { isRoutineName } from "../../../../common/routines/routineName.ts";
import { isEffortClass } from "../../../turn/state/effortClasses.ts";
import { isParameterName, routinePlaceholders } from "./placeholders.ts";
import { cleanRoutineProse, cleanRoutineText } from "./routineText.ts";

/** Of the stored file and of bundles. */
export const routineSchemaVersion = 1;
/** Real runs in a row after which a routine becomes a tool. */
export const graduationRuns = 3;
export const routineMaxSteps = 24;
export const maxParameters = 12;
export const maxNameCharacters = 40;
/** As long as the tools of connectors may be called. */
export const maxToolCharacters = 64;
const maxDescriptionCharacters = 400;

/** Null for anything that isn't a routine. Without an `id`, the record's own counts, else its name. */
export function normalizeRoutine(
  value: unknown,
  { id, now = 0 }: { id?: string; now?: number } = {},
): Routine | null {
  if (!isRecord(value)) return null;
  // Cutting and cleaning come before the blanks become underscores: "Morning  Report" is first
  // "Morning Report" and then "morning_report". A value that isn't a text ends up empty here.
  const name = cleanRoutineText(value.name, maxNameCharacters).toLowerCase().replace(/\s+/g, "_");
  if (!isRoutineName(name)) return null;
  // Parameters come first because the steps are checked against the names that were kept. When a
  // parameter is refused, the arguments that ask for it go as well.
  const parameters = normalizeParameters(value.parameters);
  const names = new Set(parameters.map((parameter) => parameter.name));
  const steps = normalizeRoutineSteps(value.steps, names);
  // Rounded down before it is compared with `graduationRuns`: a record that claims to be graduated
  // with 2.9 clean runs has 2 and stays ungraduated.
  const cleanRuns = wholeNumber(value.cleanRuns, 0);
  // A missing creation time becomes `now`, and a missing `updatedAt` takes the creation time in
  // turn.
  const createdAt = finite(value.createdAt) ?? now;
  const lastFiredAt = finite(value.lastFiredAt);
  const { fileHash, effortClass } = value;
  return {
    id: id || cleanRoutineText(value.id, maxNameCharacters) || name,
    name,
    description: cleanRoutineText(value.description, maxDescriptionCharacters),
    steps,
    parameters,
    check: normalizeRoutineCheck(value.check),
    effortClass: isEffortClass(effortClass) ? effortClass : "read",
    provenance: value.provenance === "graduated" ? "graduated" : "authored",
    prose: cleanRoutineProse(value.prose),
    version: wholeNumber(value.version, 1),
    ...(lastFiredAt !== undefined && { lastFiredAt }),
    ...(typeof fileHash === "string" && fileHash && { fileHash }),
    cleanRuns,
    graduated: value.graduated === true && cleanRuns >= graduationRuns && steps.length > 0,
    createdAt,
    updatedAt: finite(value.updatedAt) ?? createdAt,
  };
}

/** An argument that asks for a parameter which isn't declared can never be filled in, and is left out. */
export function normalizeRoutineSteps(value: unknown, parameters: ReadonlySet<string>): RoutineStep[] {
  const steps: RoutineStep[] = [];
  for (const entry of Array.isArray(value) ? value : []) {
    // Counts the steps that were kept, so broken entries before them use up no place.
    if (steps.length === routineMaxSteps) break;
    const { id, tool: given, args, note: noted }: UnknownRecord = isRecord(entry) ? entry : {};
    const tool = cleanRoutineText(given, maxToolCharacters);
    if (!tool) continue;
    const note = cleanRoutineText(noted, maxDescriptionCharacters);
    // Judges an argument as a whole: one undeclared name deep inside `[{ at: "{{gone}}" }]` drops
    // the entire argument. A value without placeholders passes, as `every` holds for an empty
    // list.
    const isFillable = ([, value]: [string, unknown]) =>
      [...routinePlaceholders(value)].every((name) => parameters.has(name));
    steps.push({
      id: cleanRoutineText(id, maxNameCharacters) || `s${steps.length + 1}`,
      tool,
      args: isRecord(args) ? Object.fromEntries(Object.entries(args).filter(isFillable)) : {},
      ...(note && { note }),
    });
  }
  return steps;
}

/** Of two parameters with the same name, the first counts. */
function normalizeParameters(value: unknown): RoutineParameter[] {
  const parameters = new Map<string, RoutineParameter>();
  for (const entry of Array.isArray(value) ? value : []) {
    if (parameters.size === maxParameters) break;
    if (!isRecord(entry) || typeof entry.name !== "string") continue;
    const { name, description, required } = entry;
    // The name is tested as it was given, not cleaned first: "Bad" is refused rather than turned
    // into "bad", since placeholders must match it exactly.
    if (!isParameterName(name) || parameters.has(name)) continue;
    // A number, even 0, stays a number, and that is what makes `typedParams` turn given texts into
    // numbers later. An empty text counts as no example.
    const example =
      finite(entry.example) ?? (cleanRoutineProse(entry.example, maxDescriptionCharacters) || undefined);
    parameters.set(name, {
      name,
      description: cleanRoutineText(description, maxDescriptionCharacters),
      required: required === true,
      ...(example !== undefined && { example }),
    });
  }
  return [...parameters.values()];
}

export function normalizeRoutineCheck(value: unknown): RoutineCheck {
  const { kind, value: wanted }: UnknownRecord = isRecord(value) ? value : {};
  const text = cleanRoutineText(wanted, maxDescriptionCharacters);
  // An empty text is found in any output, so without a text to look for the check falls back to
  // the success of the steps.
  const known = kind === "output_contains" && text ? "output_contains" : "steps_succeeded";
  return { kind: known, ...(text && { value: text }) };
}

function wholeNumber(value: unknown, least: number): number {
  // 2.9 gives 2; a value below `least`, or one that isn't a finite number, gives `least`.
  return Math.max(least, Math.floor(finite(value) ?? least));
}

function finite(value: unknown): number | undefined {
  // Refuses NaN, the infinities and digits in a text: a stored "3" isn't read as 3.
  return typeof value === "number" && Number.isFinite(value) ? value : undefined;
}
