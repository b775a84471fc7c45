/** What a chat works with: its folder, its model and effort, and how much it asks. */
import type { SessionApprovalChange, SessionApprovalView } from "../../../common/pages/pageRecords.ts";
import { isRecord, textOf } from "../../../common/records.ts";
import type { SessionModelView } from "../../../common/sessions/sessionRecords.ts";
import { type WorkingFolderView, workingFolderView } from "../../../common/sessions/workingFolder.ts";
import {
  effortLevelFor,
  effortLevelsFor,
  hostedModels,
  mergeModelLists,
  usesReasoningLevels,
} from "../../../common/settings/modelLevels.ts";
import type { StoredSettings } from "../../../common/settings/settings.ts";
import { readGitContext } from "../../context/machine/gitContext.ts";
import { isFolder } from "../../core/files/paths.ts";
import { type Audience, registryModels } from "../../core/model/modelRegistry.ts";
import { availableCustomModelRoutes } from "../../core/model/modelRoutes.ts";
import { clipModelName } from "../../core/sessions/sessionMetadata.ts";
import { makeSessionApproval, sessionApprovalMode } from "../../turn/approval/sessionApproval.ts";
import { readChatAsk } from "../../turn/runners/chatAsk.ts";
import type { ChatState } from "../../turn/runners/chatSession.ts";
import { placePath, rememberSessionProject, sessionFolder } from "../../turn/runners/turnFolder.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsChanges } from "../settings/settingsChanges.ts";

export interface ChatChoiceOptions extends Pick<Program, "shell" | "windows" | "tell"> {
  services: TurnServices;
  chat: ChatState;
  isUnpackagedBuild: boolean;
  audience(): Audience;
  changeSettings: SettingsChanges["change"];
}

/**
 * The three groups work on the same chat.choices, where a choice is kept under a chat's id, or
 * under null for the next chat.
 */
export function registerChatChoiceHandlers(pages: PageHandlers, options: ChatChoiceOptions): void {
  registerFolderHandlers(pages, options);
  registerModelHandlers(pages, options);
  registerApprovalModeHandler(pages, options);
}

function registerFolderHandlers(pages: PageHandlers, options: ChatChoiceOptions): void {
  const { shell, windows, services, chat, tell } = options;

  pages.handle("workingDirectory", (_, request) => {
    // A request that isn't a record leaves sessionId undefined, which askedChat takes for the
    // current chat, not for the next one.
    const { draft, sessionId } = isRecord(request) ? request : {};
    return workingDirectoryView(options, textOf(draft), sessionId);
  });

  pages.handle("setWorkingDirectory", (_, path, choice) => handleSetWorkingDirectory(path, choice));

  // Answers with the view as it stands at the end. A cancelled dialog or a path that isn't a
  // folder changes nothing and gives the view from before.
  async function handleSetWorkingDirectory(path: unknown, choice: unknown): Promise<WorkingFolderView> {
    const { forNextChat, sessionId } = isRecord(choice) ? choice : {};
    // forNextChat goes before a given id: { forNextChat: true, sessionId: "a" } means the next
    // chat, not "a".
    const id = askedChat(chat, forNextChat === true ? null : textOf(sessionId));
    // A function, because the view has to be worked out again after the choice has changed.
    const view = () => workingDirectoryView(options, "", id);
    // A null path opens no dialog. It sets the choice of the next chat as well as that of the chat
    // meant, and the chat's remembered project becomes null.
    if (path === null) {
      chooseFolder(null, "");
      if (id) {
        chooseFolder(id, "");
        rememberSessionProject(services, id, null);
      }
      return view();
    }
    // The dialog starts where the chat would work now; without a path there, it is given no
    // starting folder.
    const question = { title: "Choose the folder to work in", startIn: view().path || undefined };
    // A path from the page spares the user the dialog. One of blanks only is trimmed away and
    // opens it.
    const chosen =
      textOf(path).trim() ||
      ((await shell.dialogs.chooseFolder(question, windows.get("chat") ?? undefined)) ?? "");
    if (!chosen || !isFolder(chosen)) return view();
    chooseFolder(id, chosen);
    services.record("working_directory_picked", {});
    const folder = view();
    // The view was worked out after the choice, so the new folder is what is remembered. The next
    // chat has no id yet to remember it under.
    if (id) rememberSessionProject(services, id, folder);
    return folder;
  }

  /** How much the next chat asks may depend on its folder. */
  function chooseFolder(id: string | null, folder: string): void {
    // Compared by reference below: the pages are told only if setting the folder has put another
    // approval object in place.
    const before = chat.choices.of(id).approval;
    const { approval } = chat.choices.set(id, { folder });
    if (approval !== before) tell("sessionApprovalChanged", { id: id ?? "", ...approval });
  }

  pages.handle("gitContext", async (_, folder) => {
    const view = workingDirectoryView(options);
    const isAsked = typeof folder === "string";
    // When the page names no folder, git is read only for a folder that was chosen and is usable;
    // one that the program merely falls back on gives null.
    if (!isAsked && (view.source !== "chosen" || !view.usable)) return null;
    // Text of blanks counts as asked, so it gets past the check above and ends at the view's path.
    const path = textOf(folder).trim() || view.path;
    return path && isFolder(path) ? readGitContext(path) : null;
  });
}

/** The chat that a page means: the given one, the next one for null, and the current one for anything else. */
export function askedChat({ currentSession }: ChatState, sessionId: unknown): string | null {
  // Without a current chat, a request that names no id ends at null as well and so means the next
  // chat.
  return sessionId === null ? null : textOf(sessionId) || currentSession?.id || null;
}

/** Where a draft would run in the chat that is meant. */
export function workingDirectoryView(
  { services, chat }: Pick<ChatChoiceOptions, "services" | "chat">,
  draft = "",
  sessionId?: unknown,
): WorkingFolderView {
  const id = askedChat(chat, sessionId);
  const session = id ? chat.known(id) : null;
  // A chat counts as first when it has no id or is known to have no messages. For an id that
  // chat.known doesn't find, the length is undefined, not 0, so it isn't first.
  const { folder } = readChatAsk(services, {
    sessionId: id ?? "",
    context: session?.context ?? services.baseContext(),
    prompt: draft,
    chosen: placePath(chat.choices.of(id).folder, services.home),
    isFirst: !id || session?.messages.length === 0,
    before: session?.signature ?? null,
    hasOnlyGreeted: session?.hasOnlyGreeted === true,
    isDraft: true,
  });
  return workingFolderView(folder, services.home);
}

function registerModelHandlers(pages: PageHandlers, options: ChatChoiceOptions): void {
  const { services, chat, changeSettings } = options;

  pages.handle("sessionModel", (_, id) => sessionModelView(options, textOf(id)));

  pages.handle("setSessionModel", (_, request) => {
    const id = textOf(request.id);
    const model = clipModelName(request.model);
    // The choice belongs to this chat alone, or to the next one if no id is given. A name that
    // clips to nothing leaves the chat unpinned, and the view shows the client's default model.
    chat.choices.set(id || null, { model });
    services.record("session_model_chosen", { pinned: model ? 1 : 0 });
    return sessionModelView(options, id);
  });

  // Unlike the model, the effort is kept in the settings and so isn't bound to one chat. The id
  // only decides which model's levels the wish is fitted to.
  pages.handle("setSessionEffort", async (_, request) => {
    const id = textOf(request.id);
    const { effective } = sessionModelView(options, id);
    const effort = effortLevelFor(effective, request.effort);
    const isReasoning = usesReasoningLevels(effective);
    // A reasoning model has a switch in place of levels: "standard" stores false, any other effort
    // true. The wait matters, since the view below reads the settings again.
    await changeSettings(
      isReasoning ? { morvaneReasoning: effort !== "standard" } : { morvaneEffort: effort },
    );
    return sessionModelView(options, id);
  });
}

function sessionModelView(options: ChatChoiceOptions, id: string): SessionModelView {
  const { services, chat, isUnpackagedBuild, audience } = options;
  const settings: StoredSettings = services.settings();
  const client = services.client();
  const pinned = chat.choices.of(id || null).model;
  const effective = pinned || client.defaultModel();
  // Three sources besides the fixed list feed the models on offer: the user's own routes, the
  // registry's for this audience, and what the client says is served. The view also gives custom
  // and served apart.
  const custom = availableCustomModelRoutes(settings, isUnpackagedBuild).map((route) => route.id);
  const delivered = registryModels(audience(), hostedModels).map((model) => model.id);
  const served = client.servedModels();
  // Only a stored false means "standard"; a setting that was never made counts as "thinking".
  const effort = usesReasoningLevels(effective)
    ? settings.morvaneReasoning === false
      ? "standard"
      : "thinking"
    : effortLevelFor(effective, settings.morvaneEffort);
  return {
    pinned,
    effective,
    models: mergeModelLists([...hostedModels, ...custom, ...delivered], served),
    served,
    custom,
    efforts: effortLevelsFor(effective),
    effort,
  };
}

function registerApprovalModeHandler(pages: PageHandlers, options: ChatChoiceOptions): void {
  const { services, chat, tell } = options;

  const sessionApprovalView = (id: string) => chat.choices.of(id || null).approval;
  // Looks at the chosen folder first, then at the one where the current chat has worked, and last
  // at sessionFolder. The first two count only while they exist: if the chosen one has been
  // deleted, the second is taken.
  const sessionWorkingFolder = (id: string): string | null => {
    const { currentSession } = chat;
    const { folder } = chat.choices.of(id || null);
    const worked = id && id === currentSession?.id ? currentSession.workingDirectory?.path : null;
    return [folder, worked].find((path) => path && isFolder(path)) ?? sessionFolder(services, id);
  };

  /** Serves both the question and the change: a request with a mode changes it. */
  pages.handle("sessionApproval", (_, request): SessionApprovalView => {
    // Anything that isn't a record has no mode and so is a question; it can't change the approval.
    const { id: given, mode } = isRecord(request) ? request : { id: "", mode: undefined };
    const id = textOf(given);
    // A change is answered in another shape, with ok and view, than the declared one; the cast
    // lets it through. A page that sends a mode has to read the answer as a SessionApprovalChange.
    return mode === undefined
      ? sessionApprovalView(id)
      : (setSessionApprovalMode(id, mode) as unknown as SessionApprovalView);
  });

  function setSessionApprovalMode(id: string, wanted: unknown): SessionApprovalChange {
    // Carries the approval that still holds, so the page can go back to showing it.
    const refuse = (error: string) => ({ ok: false, error, view: sessionApprovalView(id) }) as const;
    const mode = sessionApprovalMode(wanted);
    if (!mode) return refuse("Unknown session approval mode.");
    // Only "accept-edits" is bound to a folder; with the other modes the approval is made with
    // null.
    const folder = mode === "accept-edits" ? sessionWorkingFolder(id) : null;
    if (mode === "accept-edits" && !folder) return refuse("Accept edits needs a selected working folder.");
    const approval = makeSessionApproval(mode, folder);
    // Stored before the pages are told, so one that asks back at once gets the new approval.
    chat.choices.set(id || null, { approval });
    services.record("session_approval_chosen", { mode });
    tell("sessionApprovalChanged", { id, ...approval });
    return { ok: true, view: approval };
  }
}
