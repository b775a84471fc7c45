/** What programs outside may use of this one: all that pages ask for, and what only they are offered. */
import type { SuggestionFeedItem } from "../../../common/pages/pageRecords.ts";
import type { ConnectorErrorContext } from "../../../common/tools/services.ts";
import type { Toolbelt } from "../../../common/tools/toolbelts.ts";
import type { PersonalAgent, PersonalBriefStatus } from "../../companion/personal/loop/personalAgent.ts";
import { clipModelName } from "../../core/sessions/sessionMetadata.ts";
import { createSkillLibrary, skillRoots } from "../../tools/skills/skillLibrary.ts";
import { listSkills, loadSkill } from "../../tools/skills/skillTexts.ts";
import { exportTrajectory } from "../chats/sessionHandlers.ts";
import type { ChatsArea } from "../chats/startChats.ts";
import type { ConnectorsArea } from "../connectors/startConnectors.ts";
import type { ContextArea } from "../context/startContext.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import { createGuardedOperations, type GuardedOperations } from "./guardedOperations.ts";

export interface McpOperations extends GuardedOperations {
  ask: PageHandlers["ask"];
  suggestions(): SuggestionFeedItem[];
  listToolbelts(): readonly Toolbelt[];
  listSkills(): Promise<object>;
  readSkill(name: string): Promise<object>;
  memories(limit: number): object;
  personalBrief(): PersonalBriefStatus;
  /** Answers when it has begun. */
  startSession(task: { prompt: string; background: boolean; model: string }): Promise<object>;
  describeConnectorError(id: string): Promise<ConnectorErrorContext>;
  exportSessionTrajectory(request: { id: string; includeArtifacts: boolean }): Promise<object>;
}

/** Null stands for an area that didn't start. */
export interface McpOperationsOptions {
  settings: SettingsArea;
  chats: ChatsArea;
  context: ContextArea;
  connectors: ConnectorsArea | null;
  toolbelts: { list(): readonly Toolbelt[] } | null;
  personalAgent: Pick<PersonalAgent, "personalBriefStatus"> | null;
}

const busyText =
  "Mivo is still working in the user's chat. Set `background` to true to run this beside it, or try again later.";

/**
 * Puts the operations together from the areas. The tools take members off the result by
 * destructuring, so each function here has to work without `this`. That goes for `feed` and
 * `memories` too, which are handed over detached from the objects they come from.
 */
export function createMcpOperations(
  { shell, home, windows, pages: { ask } }: Program,
  { settings, chats, context, connectors, toolbelts, personalAgent }: McpOperationsOptions,
): McpOperations {
  const skills = createSkillLibrary(home);

  /** Also those of the folder that the user chose to work in. */
  async function findSkills() {
    // Asked anew on each call, so a folder chosen later counts from the next call on. Its path is
    // passed only when the folder was chosen, is usable and has a path; a usable folder from
    // another source is left out.
    const { source, usable, path } = await ask("workingDirectory", {});
    return skillRoots(skills, source === "chosen" && usable && path ? path : "");
  }

  return {
    ask,
    ...createGuardedOperations({ ask, settings, windows, dialogs: shell.dialogs }),
    suggestions: context.suggestions.feed,
    // `started` runs inside the arrow, not while the operations are built: with a null area this
    // call throws, and operations that don't need the area go on working.
    listToolbelts: () => started(toolbelts).list(),
    async listSkills() {
      // The list's `text` goes out as `output`, the name that `readSkill` uses too; the other
      // fields keep their names.
      const { text: output, ...found } = listSkills(await findSkills(), skills.files);
      return { ...found, output };
    },
    async readSkill(name) {
      // What `loadSkill` reports as an error becomes an ordinary answer with `ok: false`, so the
      // tool call itself doesn't count as failed.
      const found = loadSkill(name, await findSkills(), skills.files);
      return "error" in found
        ? { ok: false, error: found.error }
        : { ok: true, skill: found.skill, output: found.text };
    },
    memories: context.memories,
    personalBrief: () => started(personalAgent).personalBriefStatus(),
    async startSession({ prompt: given, background, model }) {
      const prompt = given.trim();
      if (!prompt) return { ok: false, error: "prompt is required" };
      const task = { prompt, modelOverride: clipModelName(model) };
      if (background) {
        // Null is answered as a failure to store the task. Any other id stays here: the caller
        // learns only that the task has begun.
        const id = await chats.tasks.start(task);
        if (id === null) return { ok: false, error: "the task can't be stored" };
      } else {
        // Only a run in the chat is held up by a busy session; when there is no session, `?.`
        // gives undefined and the run goes ahead. Nothing is awaited between this check and
        // `startQuietly`, so no other call can slip in between.
        if (chats.currentSession()?.busy) return { ok: false, error: busyText };
        chats.startQuietly({ ...task, forceNew: true });
      }
      return { ok: true, background };
    },
    describeConnectorError: (id) => started(connectors).errorContext(id),
    exportSessionTrajectory: (request) =>
      exportTrajectory({ shell, store: chats.services.sessions }, request),
  };
}

function started<Area>(area: Area | null): Area {
  // The client gets to read this: `callTool` catches the error and answers with its text after the
  // tool's name and "failed:".
  if (!area) throw new Error("This part of Mivo couldn't be started.");
  return area;
}
