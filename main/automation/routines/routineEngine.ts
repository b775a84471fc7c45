/**
 * All that the program does with routines. One that has passed three real runs in a row becomes a tool of the agent; a
 * real run that fails takes that back.
 */
import type { UnknownRecord } from "../../../common/records.ts";
import type {
  ListedRoutine,
  Routine,
  RoutineAttempt,
  RoutineAttemptRequest,
  RoutinePatch,
  RoutineRunOutcome,
} from "../../../common/routines/routine.ts";
import { signalWithin } from "../../../common/signalWithin.ts";
import {
  isDelegationTool,
  type ToolContext,
  type ToolDefinition,
} from "../../../common/tools/toolDefinition.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { effectOf } from "../../tools/registry/toolLevels.ts";
import type { AuthoringTool, DraftRequest } from "./authoring/authorRequest.ts";
import { type ObservedRun, proposeParameters } from "./authoring/parameterProposals.ts";
import type { AuthoredDraft, RoutineAuthor } from "./authoring/routineAuthor.ts";
import { patchCandidates, patchRoutineStep } from "./authoring/routinePatches.ts";
import { substituteArgs, typedParams } from "./plan/placeholders.ts";
import {
  deriveRoutineCaution,
  type RoutineRegistry,
  routineToolFacts,
  type ToolFacts,
} from "./plan/routineCaution.ts";
import { graduationRuns, maxNameCharacters } from "./plan/routineRecords.ts";
import { runRoutine } from "./plan/routineRun.ts";
import { graduatedRoutineTools, routineToolName } from "./plan/routineTools.ts";
import type { RoutineStore } from "./store/routineStore.ts";

export interface RoutineEngineOptions {
  store: RoutineStore;
  /** The tools as they are at each time. */
  registry: RoutineRegistry & Pick<ToolRegistry, "names">;
  now?: () => number;
  /** Without one, nothing is drafted from sentences. */
  author?: RoutineAuthor;
}

export interface AttemptOptions extends Omit<RoutineAttemptRequest, "id"> {
  ctx: ToolContext;
}

const maxObservedRuns = 20;
const maxAuthoringTools = 128;
/** How long the outcome of a failed run may wait for ideas how to mend it. */
const patchWaitMs = 120_000;

export class RoutineEngine {
  readonly facts: ToolFacts;
  readonly #store: RoutineStore;
  readonly #registry: RoutineEngineOptions["registry"];
  readonly #now: () => number;
  readonly #author: RoutineAuthor | undefined;
  /** By routine; these three are forgotten with the process. */
  readonly #observedRuns = new Map<string, readonly ObservedRun[]>();
  /** What authors proposed for a step that failed. */
  readonly #authored = new Map<string, readonly RoutinePatch[]>();
  /** What the user passed over for a step, by label. */
  readonly #rejected = new Map<string, ReadonlySet<string>>();

  constructor({ store, registry, now = Date.now, author }: RoutineEngineOptions) {
    this.#store = store;
    this.#registry = registry;
    this.#now = now;
    this.#author = author;
    this.facts = routineToolFacts(registry);
    store.attachProfileFacts(this.facts);
  }

  list(): Omit<ListedRoutine, "ladderState">[] {
    return this.#store.list().map((routine) => ({
      ...routine,
      derived: deriveRoutineCaution(routine, this.facts),
      toolName: routineToolName(routine),
    }));
  }

  get(id: string): Routine | undefined {
    return this.#store.get(id);
  }

  save(raw: unknown, options?: { id?: string }): Routine | null {
    const saved = this.#store.save(raw, options);
    if (saved) this.#observedRuns.delete(saved.id);
    return saved;
  }

  /** Saves it as a new routine. Nobody chose its name, so it gets one that is free. */
  saveNew(routine: Routine): Routine | null {
    const names = new Set(this.#store.list().flatMap(({ id, name }) => [id, name]));
    let { name } = routine;
    for (let number = 2; names.has(name); number++) {
      const ending = `_${number}`;
      name = routine.name.slice(0, maxNameCharacters - ending.length) + ending;
    }
    return this.save({ ...routine, name }, { id: name });
  }

  delete(id: string): boolean {
    const steps = this.get(id)?.steps ?? [];
    if (!this.#store.delete(id)) return false;
    this.#observedRuns.delete(id);
    for (const step of steps) this.#authored.delete(stepKey(id, step.id));
    return true;
  }

  /** What authors may plan with. */
  authoringTools(): AuthoringTool[] {
    return [...this.#registry.names()].slice(0, maxAuthoringTools).flatMap((name) => {
      const tool = this.#registry.get(name);
      if (!tool?.run || isDelegationTool(name) || !this.#registry.availability(name).available) return [];
      const { description, parameters } = tool;
      return [{ name, description, parameters, effect: effectOf(tool) }];
    });
  }

  /** Tries a routine. Only a real run counts. Null when there is none. */
  async attempt(
    id: string,
    { params = {}, dryRun = true, ctx, argumentOverrides = {} }: AttemptOptions,
  ): Promise<RoutineAttempt | null> {
    const stored = this.#store.get(id);
    if (!stored) return null;
    const tried = applyArgumentOverrides(stored, argumentOverrides);
    const outcome = await runRoutine(tried, { registry: this.#registry, params, ctx, dryRun });
    // What the end of the program broke off says nothing of the routine.
    const routine = ctx.signal?.aborted ? stored : this.recordRun(stored, outcome);
    const proposal = outcome.steps.length > 0 ? this.#observe(routine, tried, params) : null;
    return {
      routine,
      outcome,
      derived: deriveRoutineCaution(routine, this.facts),
      patches: outcome.ok ? [] : await this.#offerPatches(routine, outcome, ctx),
      ...(proposal && {
        parameterProposal: proposal.parameters,
        parameterizedRoutine: proposal.routine,
      }),
    };
  }

  /** Counts a real run. One that never started says nothing of the routine, nor does one of what it was before. */
  recordRun(routine: Routine, { ok, dryRun, steps }: RoutineRunOutcome): Routine {
    const stored = this.#store.get(routine.id);
    if (dryRun || steps.length === 0 || stored?.version !== routine.version) return stored ?? routine;
    const cleanRuns = ok ? stored.cleanRuns + 1 : 0;
    const graduated = cleanRuns >= graduationRuns;
    const provenance = graduated ? "graduated" : stored.provenance;
    const next = { ...stored, cleanRuns, graduated, provenance, lastFiredAt: this.#now() };
    try {
      return this.#store.save(next, { id: stored.id }) ?? stored;
    } catch {
      // What the run did is done, and has to be told.
      return stored;
    }
  }

  #observe(routine: Routine, tried: Routine, params: UnknownRecord) {
    const earlier = this.#observedRuns.get(routine.id) ?? [];
    const runs = [...earlier, resolvedStepArgs(tried, params)].slice(-maxObservedRuns);
    this.#observedRuns.set(routine.id, runs);
    return proposeParameters(routine, runs, { now: this.#now() });
  }

  async #offerPatches(
    routine: Routine,
    outcome: RoutineRunOutcome,
    { defaultCwd: cwd, signal }: ToolContext,
  ): Promise<RoutinePatch[]> {
    const stepId = outcome.failedStep ?? routine.steps[0]?.id ?? "";
    const step = routine.steps.find(({ id }) => id === stepId);
    if (!step) return [];
    const end = signalWithin(patchWaitMs, signal);
    const request = { routine, step, outcome, tools: this.authoringTools(), cwd, signal: end };
    // Where no step failed, there is nothing that an author could mend.
    const proposals = outcome.failedStep ? await this.#author?.patch(request).catch(() => []) : [];
    this.#authored.set(stepKey(routine.id, stepId), proposals ?? []);
    return this.patchesFor(routine.id, stepId);
  }

  /** What is on offer for a step. */
  patchesFor(id: string, stepId: string): RoutinePatch[] {
    const routine = this.#store.get(id);
    const key = stepKey(id, stepId);
    const [proposals, rejected] = [this.#authored.get(key), this.#rejected.get(key)];
    return routine ? patchCandidates(routine, stepId, { proposals, rejected }) : [];
  }

  /** Mends a step as the user chose; the other ways aren't offered again. */
  patch(id: string, stepId: string, chosen: RoutinePatch): Routine | null {
    const routine = this.#store.get(id);
    if (!routine) return null;
    const key = stepKey(id, stepId);
    const passedOver = this.patchesFor(id, stepId).filter((patch) => patch.id !== chosen.id);
    const labels = passedOver.map(({ label }) => label);
    this.#rejected.set(key, new Set([...(this.#rejected.get(key) ?? []), ...labels]));
    this.#authored.delete(key);
    return this.save(patchRoutineStep(routine, stepId, chosen, { now: this.#now() }), { id });
  }

  /** Has a routine written, keeps it and tries it. Null when nothing came of it. */
  async draftFromSentence(
    request: Omit<DraftRequest, "tools" | "signal">,
    ctx: ToolContext,
  ): Promise<(RoutineAttempt & Pick<AuthoredDraft, "source" | "notes">) | null> {
    if (!this.#author || !request.sentence.trim()) return null;
    const asked = { ...request, tools: this.authoringTools(), signal: ctx.signal };
    const { routine, source, notes } = await this.#author.draft(asked);
    if (ctx.signal?.aborted) return null;
    const saved = routine && (request.name ? this.save(routine) : this.saveNew(routine));
    const attempt = saved && (await this.attempt(saved.id, { ctx }));
    return attempt && { ...attempt, source, notes };
  }

  /** The tools that the graduated routines are, over those of the registry that is being put together. */
  tools(registry: RoutineRegistry): ToolDefinition[] {
    return graduatedRoutineTools(this.#store.list(), registry);
  }

  /** The one routine whose tool is among these, for what remembers the work. */
  readonly routineSkillForTools = (tools: ReadonlySet<string>) => {
    const [found, ...others] = this.#store.list().filter((routine) => tools.has(routineToolName(routine)));
    return found && others.length === 0 ? { skillId: found.id, skillVersion: String(found.version) } : null;
  };
}

function stepKey(id: string, stepId: string): string {
  return JSON.stringify([id, stepId]);
}

function resolvedStepArgs(routine: Routine, params: UnknownRecord): ObservedRun {
  const typed = typedParams(routine, params);
  return Object.fromEntries(routine.steps.map(({ id, args }) => [id, substituteArgs(args, typed)]));
}

function applyArgumentOverrides(
  routine: Routine,
  overrides: NonNullable<AttemptOptions["argumentOverrides"]>,
): Routine {
  const isLiteral = (value: unknown) => typeof value === "string" || Number.isFinite(value);
  const steps = routine.steps.map((step) => {
    const given = Object.hasOwn(overrides, step.id) ? Object.entries(overrides[step.id] ?? {}) : [];
    const usable = given.filter(([key, value]) => Object.hasOwn(step.args, key) && isLiteral(value));
    return usable.length > 0 ? { ...step, args: { ...step.args, ...Object.fromEntries(usable) } } : step;
  });
  return { ...routine, steps };
}
