/** What pages ask about routines. Whatever changes them changes the agent's tools at once. */
import { errorText, isRecord, recordOf, textOf, type UnknownRecord } from "../../../common/records.ts";
import type {
  CatalogRoutine,
  ImportedRoutine,
  ListedRoutine,
  RoutineReply,
} from "../../../common/routines/routine.ts";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import { draftRoutineFromTrace } from "../../automation/routines/authoring/traceDraft.ts";
import { deriveRoutineCaution } from "../../automation/routines/plan/routineCaution.ts";
import type { RoutineEngine } from "../../automation/routines/routineEngine.ts";
import { readRoutineBundle, writeRoutineBundle } from "../../automation/routines/store/routineBundle.ts";
import type { SharedRoutines } from "../../automation/routines/store/sharedRoutines.ts";
import { traceDigest } from "../../core/sessions/trace/traceDigest.ts";
import { toolRuleAllowed } from "../../safety/commands/allowlistRules.ts";
import type { ChatState } from "../../turn/runners/chatSession.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import { workingDirectoryView } from "../chats/chatChoiceHandlers.ts";
import type { Program } from "../process/programFrame.ts";
import type { ToolRegistryService } from "../tools/toolRegistryService.ts";

/**
 * What the handlers need from the rest of the program. The whole object also goes to
 * `workingDirectoryView`, so a field that isn't read by name here, such as `chat`, may still be in
 * use.
 */
export interface RoutineHandlersOptions {
  /** Null when routines couldn't start. */
  engine: RoutineEngine | null;
  shared: SharedRoutines;
  tools: ToolRegistryService;
  services: TurnServices;
  chat: ChatState;
}

/**
 * The answer of handlers that can do nothing without an engine. Listing, the catalog and deleting
 * work without one and answer with what they have.
 */
const unavailable = { ok: false, error: "routines are unavailable" } as const;

export function registerRoutineIpc(
  { pages, tell, atQuit }: Program,
  options: RoutineHandlersOptions,
): {
  /** Tells the pages what others publish. */
  tellCatalog(): void;
} {
  const { engine, shared, tools, services } = options;
  // One signal for the steps of all routines started from pages: quitting the program aborts it,
  // and with it whatever step heeds it.
  const quit = new AbortController();
  atQuit("routines", () => quit.abort());

  const routineLadderState = ({
    toolName,
    graduated,
  }: Pick<ListedRoutine, "toolName" | "graduated">): ListedRoutine["ladderState"] => {
    // Too few clean runs make a candidate, whatever the allowlist says. A graduated routine is
    // "pinned" if the allowlist lets its tool run, and otherwise a "skill". Settings are read anew
    // on each call, so a changed rule shows in the next list.
    if (!graduated) return "candidate";
    const { allowlist } = services.settings();
    return toolRuleAllowed(toolName, allowlist, tools.current().describe(toolName)) ? "pinned" : "skill";
  };
  /** In an order that stays. A run moves its routine in the store, and a second press would run the next one. */
  const routinesListView = (): { routines: ListedRoutine[] } => ({
    routines: (engine?.list() ?? [])
      .map((routine) => ({ ...routine, ladderState: routineLadderState(routine) }))
      .sort((one, other) => one.createdAt - other.createdAt),
  });
  // The names the user already has go to `sharedRoutineOffers`, so the offers depend on the
  // present list and have to be made again after a change. Without an engine the catalog is still
  // shown, but lacks `derived`, which needs the engine's facts.
  const routineCatalogView = (): { catalog: CatalogRoutine[] } => ({
    catalog: shared
      .sharedRoutineOffers((engine?.list() ?? []).map(({ name }) => name))
      .map(({ id, title, summary, provenance, routine, requires, delivered }) => ({
        id,
        title,
        summary,
        provenance,
        name: routine.name,
        steps: routine.steps.length,
        requires,
        delivered,
        ...(engine && { derived: deriveRoutineCaution(routine, engine.facts) }),
      })),
  });
  /** The answer after a change that may have made or taken a tool. */
  const changed = <Result extends object>(result: Result) => {
    // Comes before the list is made, because `routineLadderState` looks up each graduated
    // routine's tool in the current registry and would otherwise see the old one.
    tools.rebuildToolRegistry();
    return { ok: true as const, ...result, ...routinesListView() };
  };
  const refuse = <More extends object>(error: string, more?: More) => ({
    ok: false as const,
    error,
    ...more,
  });

  /** Steps run as they would in a chat, but for the approvals: the user started them one by one. */
  function stepContext(defaultCwd: string): ToolContext {
    // Read at each start of a run, so that a change to the sandbox settings holds for the next
    // one.
    const { commandSandboxEnabled, commandSandboxExcludedCommands } = services.settings();
    return {
      ...services.capabilities,
      home: services.home,
      defaultCwd,
      commandSandboxEnabled,
      commandSandboxExcludedCommands,
      signal: quit.signal,
    };
  }
  function chatFolder(draft?: string): string {
    // A draft text can influence which folder is found. One that isn't usable counts as none.
    const { path, usable } = workingDirectoryView(options, draft);
    return (usable && path) || "";
  }

  // Reads a bundle, saves it as a new routine and rebuilds the tools. Tools that the routine names
  // but this program lacks don't prevent the import: they come back in `missing`, so that the page
  // can tell the user.
  function handleRoutineImport(bundle: unknown): RoutineReply<ImportedRoutine> {
    if (!engine) return unavailable;
    const read = readRoutineBundle(bundle, engine.facts, { now: Date.now() });
    if (!read.routine) return refuse(read.reason);
    const { derived, missing } = read;
    // The user may have one of this name that has nothing to do with it.
    const routine = engine.saveNew(read.routine);
    if (!routine) return refuse("the imported routine could not be saved");
    return changed({ routine, derived, missing });
  }

  function installSharedRoutine(id: string) {
    const found = shared.findSharedRoutine(id);
    const answer = found ? handleRoutineImport(found.bundle) : refuse("no such routine in the catalog");
    // The catalog is made after the import, so it already takes the new routine's name into
    // account. It goes along with a refusal, too.
    return { ...answer, ...routineCatalogView() };
  }

  // Turns the tool calls of a stored chat into a routine. The trace decides which calls become
  // steps, and `notes` tells what was left out, such as a call that didn't succeed.
  async function draftRoutineFromSession(request: unknown) {
    if (!engine) return unavailable;
    const { sessionId, name, description } = textsOf(request, "sessionId", "name", "description");
    let rows: readonly unknown[];
    // A session that can't be read becomes a refusal with its reason, not a rejected call.
    try {
      rows = await services.sessions.read(sessionId);
    } catch (error) {
      return refuse(`that session could not be read: ${errorText(error)}`);
    }
    const { routine: draft, notes } = draftRoutineFromTrace(traceDigest(rows), {
      name,
      description,
      now: Date.now(),
      // Looked up in the present registry, not in that of the chat: a tool that has gone since
      // then has no category and so doesn't count as elsewhere.
      isElsewhere: (tool) => tools.current().get(tool)?.category === "Connector",
    });
    // No draft and a draft without steps are refused alike. The notes go along, since they may say
    // why nothing was left.
    if (!draft?.steps.length) return refuse("that session holds no reproducible steps", { notes });
    // Its name comes from the chat's title, which others may have, too.
    const routine = engine.saveNew(draft);
    return routine ? changed({ routine, notes }) : refuse("the draft could not be saved", { notes });
  }

  pages.handle("listRoutines", () => ({ ...routinesListView(), ...routineCatalogView() }));
  pages.handle("routineCatalog", routineCatalogView);
  pages.handle("installCatalogRoutine", (_, id) => installSharedRoutine(textOf(id)));
  pages.handle("importRoutine", (_, bundle) => handleRoutineImport(bundle));
  pages.handle("exportRoutine", (_, id) => {
    if (!engine) return unavailable;
    const routine = engine.get(textOf(id));
    if (!routine) return refuse("no such routine");
    // Nothing changes here, so the tools aren't rebuilt and no list is sent.
    return { ok: true, bundle: writeRoutineBundle(routine) } as const;
  });

  pages.handle("saveRoutine", (_, input, id) => {
    if (!engine) return unavailable;
    // Goes through `save` with the page's id, where import and drafts use `saveNew` to keep from
    // replacing a routine of the same name.
    const routine = engine.save(input, { id: textOf(id) });
    return routine ? changed({ routine }) : refuse("that is not a usable routine");
  });
  pages.handle("deleteRoutine", (_, id) => {
    // Without an engine, or without such a routine, `ok` is false and the registry stays as it is.
    // The list is sent in both cases, so a page with an outdated one catches up.
    const ok = engine?.delete(textOf(id)) ?? false;
    if (ok) tools.rebuildToolRegistry();
    return { ok, ...routinesListView() };
  });

  pages.handle("attemptRoutine", async (_, request) => {
    if (!engine) return unavailable;
    // Spreading turns null or undefined into an empty object, so a request without content ends as
    // "no such routine" or a dry run and doesn't throw here.
    const { id, params, dryRun: given, argumentOverrides }: UnknownRecord = { ...request };
    // A real run takes an explicit `false`. Left out, null, 0 or the text "false" all mean a dry
    // run.
    const dryRun = given !== false;
    const attempt = await engine.attempt(textOf(id), {
      params: recordOf(params),
      dryRun,
      argumentOverrides: overridesOf(argumentOverrides),
      ctx: stepContext(chatFolder()),
    });
    if (!attempt) return refuse("no such routine");
    // A real run can give or take a tool: the third clean run graduates a routine, and a failure
    // sends it back. A dry run counts for neither, so it needs no rebuild. `ok` says that the
    // attempt took place; whether its steps succeeded stands in `outcome`.
    return dryRun ? { ok: true as const, ...attempt, ...routinesListView() } : changed(attempt);
  });
  pages.handle("patchRoutine", (_, request) => {
    if (!engine) return unavailable;
    const { id, stepId, candidateId } = textsOf(request, "id", "stepId", "candidateId");
    if (!engine.get(id)) return refuse("no such routine");
    // The page sends an id, and the patch itself comes from what the engine offers now. An offer
    // that went away after an earlier patch is therefore refused, and a page can't bring a patch
    // of its own.
    const chosen = engine.patchesFor(id, stepId).find((patch) => patch.id === candidateId);
    if (!chosen) return refuse("that patch is not on offer");
    const routine = engine.patch(id, stepId, chosen);
    return routine ? changed({ routine }) : refuse("the patch could not be applied");
  });

  pages.handle("draftRoutine", (_, request) => draftRoutineFromSession(request));
  pages.handle("draftRoutineFromSentence", async (_, request) => {
    if (!engine) return unavailable;
    const given = textsOf(request, "sentence", "name", "description", "cwd");
    const folder = chatFolder(given.sentence);
    // Suppose the chat's folder is `/work`: no `cwd`, or `/work` itself, gives `/work`, while
    // `/other` gives none. A page thus can't name a folder that the chat doesn't have.
    const cwd = !given.cwd || given.cwd === folder ? folder : "";
    // The same folder goes to the author and to the steps, so that a relative path means the same
    // when the plan is written and when it is tried.
    const draft = await engine.draftFromSentence({ ...given, cwd }, stepContext(cwd));
    return draft ? changed(draft) : refuse("the sentence did not produce a runnable routine");
  });
  return { tellCatalog: () => tell("routineCatalogChanged", routineCatalogView()) };
}

/** Fields that name things; empty where they are missing. */
function textsOf<Name extends string>(value: unknown, ...names: Name[]): Record<Name, string> {
  // Anything that isn't a record counts as one without fields, so each name asked for is there in
  // the result and callers needn't check.
  const given = recordOf(value);
  return Object.fromEntries(names.map((name) => [name, textOf(given[name])])) as Record<Name, string>;
}

/**
 * Keeps the arguments of steps that are given as records and drops the rest: `{ s1: { path: "a" },
 * s2: "x" }` becomes `{ s1: { path: "a" } }`.
 */
function overridesOf(value: unknown): Record<string, UnknownRecord> {
  return Object.fromEntries(Object.entries(recordOf(value)).filter(([, args]) => isRecord(args))) as Record<
    string,
    UnknownRecord
  >;
}
