/** The user's skills: drafted, tried, mended and taken from others. */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type {
  CatalogRoutine,
  ListedRoutine,
  RoutineAttempt,
  RoutinePatch,
} from "../../../../common/routines/routine.ts";
import { createStore, type Store } from "../../../shared/state/store.ts";
import type { LiteralArg } from "./skillWords.ts";

/**
 * Sets, maps and records in here are replaced by changed copies and not written to, so what a
 * reader has already got stays as it was.
 */
export interface SkillsState {
  /** Null until they have been read. */
  skills: readonly ListedRoutine[] | null;
  catalog: readonly CatalogRoutine[];
  error: string;
  /** Skills that something is done with, "sentence" while one is drafted, and `catalog:` with what is installed. */
  busy: ReadonlySet<string>;
  sentence: string;
  /** What the last run of each skill came to. */
  attempts: ReadonlyMap<string, RoutineAttempt | undefined>;
  /** What the user typed for the next run, by skill. */
  inputs: ReadonlyMap<string, SkillInputs>;
}

export interface SkillInputs {
  /** By parameter. */
  params: Readonly<Record<string, string>>;
  /** By step and argument. */
  overrides: Readonly<Record<string, Readonly<Record<string, string | number>>>>;
}

/**
 * Shared by all skills without an entry, so it must not be changed in place.
 */
export const noInputs: SkillInputs = { params: {}, overrides: {} };

export interface SkillsPanel {
  store: Store<SkillsState>;
  /** Reads the lists and follows them until the end that it answers. */
  show(): () => void;
  setSentence(sentence: string): void;
  draft(): Promise<void>;
  setParam(skillId: string, name: string, value: string): void;
  setArgument(skillId: string, argument: LiteralArg, text: string): void;
  attempt(skill: ListedRoutine, options: { dryRun: boolean }): Promise<void>;
  acceptParameters(skill: ListedRoutine): Promise<void>;
  patch(skill: ListedRoutine, stepId: string, patch: RoutinePatch): Promise<void>;
  remove(skill: ListedRoutine): Promise<void>;
  install(entry: CatalogRoutine): Promise<void>;
}

/**
 * What act() itself needs of a reply; whatever else a reply carries is for the callback of the
 * caller.
 */
interface Answer {
  ok: boolean;
  error?: string;
  routines?: readonly ListedRoutine[];
}

export function createSkillsPanel(api: PageApi, ask: (question: string) => Promise<boolean>): SkillsPanel {
  const store = createStore<SkillsState>({
    skills: null,
    catalog: [],
    error: "",
    busy: new Set(),
    sentence: "",
    attempts: new Map(),
    inputs: new Map(),
  });

  /** Does one thing with a skill, and tells what went wrong. The answer brings all skills along. */
  async function act<Reply extends Answer>(
    key: string,
    request: () => Promise<Reply>,
    failure: string,
    done: (reply: Reply) => void,
  ): Promise<void> {
    // A second request under the same key is dropped without a word, so a double click doesn't run
    // a skill twice.
    if (store.get().busy.has(key)) return;
    // The page has one error line, so beginning anything clears what an earlier action left there,
    // also that of another skill.
    store.set(({ busy }) => ({ busy: new Set(busy).add(key), error: "" }));
    try {
      const reply = await request();
      // Taken before ok is looked at: a refusal that brings the skills along updates them too.
      if (reply.routines) store.set({ skills: reply.routines });
      // With || an empty error also gives way to the caller's words.
      if (!reply.ok) store.set({ error: reply.error || failure });
      // Runs after a refusal as well, so callbacks look at ok where it matters. A rejected request
      // skips it.
      done(reply);
    } catch {
      store.set({ error: failure });
    }
    // Filters the set as it is now, not as it was at the start: other keys may have come or gone
    // during the request.
    store.set(({ busy }) => ({ busy: new Set([...busy].filter((other) => other !== key)) }));
  }

  function setAttempt(id: string, attempt: RoutineAttempt | undefined): void {
    store.set(({ attempts }) => ({ attempts: new Map(attempts).set(id, attempt) }));
  }

  // Lays the changed half over what was there, so a change of params keeps the overrides and the
  // other way round.
  function changeInputs(id: string, change: (inputs: SkillInputs) => Partial<SkillInputs>): void {
    store.set(({ inputs }) => {
      const before = inputs.get(id) ?? noInputs;
      return { inputs: new Map(inputs).set(id, { ...before, ...change(before) }) };
    });
  }

  /** The skill has changed: what was typed and found out about its steps no longer counts. */
  function begunAnew(id: string): void {
    setAttempt(id, undefined);
    changeInputs(id, () => ({ overrides: {} }));
  }

  return {
    store,
    show() {
      let isShown = true;
      // Drops an answer that arrives after the page has gone, which ending the subscription alone
      // wouldn't do for the list that was asked for.
      const whileShown = (state: Partial<SkillsState>) => isShown && store.set(state);
      const end = api.onRoutineCatalogChanged(({ catalog }) => whileShown({ catalog }));
      void api.listRoutines().then(
        ({ routines, catalog }) => whileShown({ skills: routines, catalog }),
        () => whileShown({ skills: [], error: "Couldn't read your skills." }),
      );
      return () => {
        isShown = false;
        end();
      };
    },
    setSentence: (sentence) => store.set({ sentence }),
    async draft() {
      const sentence = store.get().sentence.trim();
      if (!sentence) return;
      // The folder is asked for inside the request, so a failure there is told like one of the
      // draft, and the key is busy meanwhile.
      const request = async () => {
        const { usable, path } = await api.workingDirectory({ draft: sentence });
        // A folder that isn't usable counts as none, even if it has a path.
        return api.draftRoutineFromSentence({ sentence, cwd: (usable && path) || "" });
      };
      await act("sentence", request, "Couldn't draft that skill.", (reply) => {
        if (!reply.ok) return;
        // The reply is kept as an attempt under the new skill's id, so its card shows a result at
        // once.
        setAttempt(reply.routine.id, reply);
        store.set({ sentence: "" });
      });
    },
    setParam: (id, name, value) =>
      changeInputs(id, ({ params }) => ({ params: { ...params, [name]: value } })),
    setArgument(id, { stepId, key, value }, text) {
      // "7" becomes 7 where the step holds a number. Empty text is kept apart, since Number("") is
      // 0 and the box couldn't be cleared.
      const typed = typeof value === "number" && text !== "" ? Number(text) : text;
      // Copies both levels, so the step's other overrides and those of other steps survive.
      changeInputs(id, ({ overrides }) => ({
        overrides: { ...overrides, [stepId]: { ...overrides[stepId], [key]: typed } },
      }));
    },
    attempt({ id, name }, { dryRun }) {
      // Read when the run is asked for; what is typed during the run counts for the next one.
      const { params, overrides } = store.get().inputs.get(id) ?? noInputs;
      const request = () => api.attemptRoutine({ id, dryRun, params, argumentOverrides: overrides });
      // A refused run removes the earlier result, which would otherwise stand below the new error.
      return act(id, request, `Couldn't attempt “${name}”.`, (reply) =>
        setAttempt(id, reply.ok ? reply : undefined),
      );
    },
    async acceptParameters({ id, name }) {
      // The routine to save comes from the last attempt. Without one there is nothing to accept.
      const routine = store.get().attempts.get(id)?.parameterizedRoutine;
      if (!routine) return;
      const failure = `Couldn't accept parameters for “${name}”.`;
      await act(
        id,
        () => api.saveRoutine(routine, id),
        failure,
        ({ ok }) => ok && begunAnew(id),
      );
    },
    patch: ({ id, name }, stepId, { id: candidateId }) =>
      act(
        id,
        () => api.patchRoutine({ id, stepId, candidateId }),
        `Couldn't patch “${name}”.`,
        ({ ok }) => ok && begunAnew(id),
      ),
    async remove({ id, name }) {
      // Asked before act(), so the skill isn't marked as busy while the user makes up their mind.
      if (!(await ask(`Delete the “${name}” skill?`))) return;
      const failure = `Couldn't delete “${name}”.`;
      await act(
        id,
        () => api.deleteRoutine(id),
        failure,
        ({ ok }) => ok && begunAnew(id),
      );
    },
    install: ({ id, title }) =>
      act(
        `catalog:${id}`,
        () => api.installCatalogRoutine(id),
        `Couldn't install “${title}”.`,
        ({ catalog }) => store.set({ catalog }),
      ),
  };
}
