/** What authors of routines answer. It is only data: tools that don't exist are dropped, and nothing here runs. */
import { isRecord, parseJson, recordOf, type UnknownRecord } from "../../../../common/records.ts";
import type { Routine, RoutinePatch } from "../../../../common/routines/routine.ts";
import { routineNameFromSentence } from "../../../../common/routines/routineName.ts";
import { normalizeRoutine, normalizeRoutineSteps } from "../plan/routineRecords.ts";
import { cleanRoutineText } from "../plan/routineText.ts";
import {
  type AuthoringTool,
  absoluteFolder,
  authoringCatalog,
  authorText,
  type DraftRequest,
  maxAuthorCharacters,
  type PatchRequest,
} from "./authorRequest.ts";

/**
 * The prompt for patches names the same limit, but a reply may ignore it.
 */
const maxPatches = 3;
const maxLabelCharacters = 160;
const stepsSucceeded = { kind: "steps_succeeded" };

/** The record or list in a reply, which may stand in a fenced block or among other words; null when there is none. */
export function parseAuthorReply(reply: unknown): unknown {
  // A reply that is already parsed is refused whole when its JSON is too long, whereas text is cut
  // to the limit and then read.
  if (typeof reply === "object" && reply !== null) {
    return JSON.stringify(reply).length <= maxAuthorCharacters ? reply : null;
  }
  const text = typeof reply === "string" ? reply.slice(0, maxAuthorCharacters).trim() : "";
  const fences = [...text.matchAll(/^```(\w*)[^\n]*\n(.*?)^```/gims)];
  // Takes the first block marked as JSON or not marked at all, so a block in another language
  // before it is skipped. Without such a block the whole text is used.
  const [, , fenced = text] = fences.find(([, language = ""]) => /^(?:json)?$/i.test(language)) ?? [];
  const body = fenced.trim();
  // The second attempt cuts from the first "{" to the last "}", which frees a record from words
  // around it, as in `Here it is: {"steps":[]} Enjoy`.
  return parseJson(body) ?? parseJson(body.slice(body.indexOf("{"), body.lastIndexOf("}") + 1)) ?? null;
}

export function routineFromAuthorReply(parsed: unknown, request: DraftRequest, now: number): Routine | null {
  if (!isRecord(parsed)) return null;
  // Authors may wrap the plan in `routine` or `plan`, or answer with the bare plan.
  const plan = [parsed.routine, parsed.plan].find(isRecord) ?? parsed;
  const hasTool = knownTools(request.tools);
  // A step with an unknown tool is dropped without failing the reply; the routine is refused only
  // if no step remains.
  const steps = (Array.isArray(plan.steps) ? plan.steps : []).filter(hasTool);
  const sentence = authorText(request.sentence);
  // The author's id is left out, so that a reply can't choose which id the routine gets.
  const { id: _, ...fields } = plan;
  // What follows the spread overrides the author: a name or description from the request wins, and
  // a new routine starts with no clean runs, whatever the reply claims.
  const routine = normalizeRoutine(
    {
      ...fields,
      name: authorText(request.name) || authorText(plan.name) || routineNameFromSentence(sentence),
      description: authorText(request.description) || authorText(plan.description) || sentence,
      steps,
      check: isRecord(plan.check) ? plan.check : stepsSucceeded,
      cleanRuns: 0,
      graduated: false,
    },
    { now },
  );
  return routine && routine.steps.length > 0 && !asksForResults(steps) ? routine : null;
}

/** Nothing fills in such places as `{{steps.s1.output}}`. Others may belong to a text, such as a template. */
function asksForResults(steps: unknown): boolean {
  // Searching the JSON text finds the placeholder at any depth of the arguments. `{{date}}`
  // doesn't match and stays.
  return /\{\{\s*steps\./.test(JSON.stringify(steps));
}

function knownTools(tools: readonly AuthoringTool[]) {
  // Built from the same catalog as the prompt, so a tool that was held back from authors there is
  // refused here too.
  const names = new Set(authoringCatalog(tools).map(({ name }) => name));
  return (step: unknown): step is UnknownRecord =>
    isRecord(step) && typeof step.tool === "string" && names.has(step.tool);
}

export function patchesFromReply(parsed: unknown, { routine, step, tools }: PatchRequest): RoutinePatch[] {
  const { patches: named, candidates }: UnknownRecord = isRecord(parsed) ? parsed : {};
  // The list may be the reply itself or stand under `patches` or `candidates`; the first one found
  // is used.
  const alternatives = [parsed, named, candidates].find(Array.isArray) ?? [];
  const hasTool = knownTools(tools);
  const parameters = new Set(routine.parameters.map(({ name }) => name));
  // Not all authors say again where the step works.
  const folder = step.args.cwd ? { cwd: step.args.cwd } : {};
  const patches: RoutinePatch[] = [];
  for (const alternative of alternatives.filter(isRecord)) {
    // Counts accepted patches only, so refused alternatives don't use up the limit.
    if (patches.length === maxPatches) break;
    const label = cleanRoutineText(alternative.label, maxLabelCharacters);
    // The user chooses by label, so one without a label or with a label already taken is skipped.
    if (!label || patches.some((patch) => patch.label === label)) continue;
    const { step: given } = alternative;
    // Three outcomes: a step with a known tool is normalized under the failed step's id, an
    // explicit null stays null as an answer of its own, and anything else becomes undefined and is
    // skipped below. The author's arguments are spread after the old `cwd`, so a folder they name
    // wins.
    const [patched] = hasTool(given)
      ? normalizeRoutineSteps(
          [{ ...given, id: step.id, args: { ...folder, ...recordOf(given.args) } }],
          parameters,
        )
      : [given === null ? null : undefined];
    if (patched === undefined || asksForResults(patched)) continue;
    // Numbered by accepted patches, without gaps: for step s2 the ids are s2-author-1, s2-author-2
    // and so on.
    patches.push({ id: `${step.id}-author-${patches.length + 1}`, label, step: patched });
  }
  return patches;
}

/** A plan of one step that can't be far off, for when nobody could write a better one. */
export function fallbackDraft(request: DraftRequest, now: number): Routine | null {
  // Null when the catalog is empty, and then there is no draft either.
  const step = fallbackStep(request);
  const sentence = authorText(request.sentence);
  return (
    step &&
    normalizeRoutine(
      {
        name: authorText(request.name) || routineNameFromSentence(sentence),
        description: authorText(request.description) || sentence,
        steps: [{ ...step, id: "s1" }],
        check: stepsSucceeded,
      },
      { now },
    )
  );
}

function fallbackStep({ tools, cwd }: DraftRequest): object | null {
  const catalog = authoringCatalog(tools);
  const path = absoluteFolder(cwd);
  // In order of preference. Each needs an absolute folder and a tool that is in the catalog;
  // otherwise the choice falls to the tools below.
  const inFolder = [
    { tool: "list_dir", args: { path }, note: "list the selected working directory" },
    { tool: "glob", args: { pattern: "**/*", path }, note: "enumerate the selected working directory" },
    { tool: "grep", args: { pattern: "\\S", path }, note: "search the selected working directory" },
  ].find(({ tool }) => path && catalog.some(({ name }) => name === tool));
  if (inFolder) return { ...inFolder, note: `deterministic fallback: ${inFolder.note}` };
  // The step is made with empty arguments, so tools without required parameters come first. A tool
  // with no schema counts as one of them.
  const free = catalog.filter(({ parameters }) => {
    const { required }: UnknownRecord = parameters ?? {};
    return !Array.isArray(required) || required.length === 0;
  });
  // Among those, one that only reads is preferred, since nobody has thought about what this step
  // should do.
  const chosen = free.find(({ effect }) => effect === "read") ?? free[0] ?? catalog[0];
  const note = "deterministic fallback: authoring was unavailable";
  return chosen ? { tool: chosen.name, args: {}, note } : null;
}
