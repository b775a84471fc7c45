/** What a chat works with: its folder, its model and effort, and how much it asks. */

import type { SessionApprovalChange, SessionApprovalView } from "../../../common/pages/pageRecords.ts";
import { isRecord, textOf, type UnknownRecord } from "../../../common/records.ts";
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
import { firstMentionedPath, resolveWorkingFolder } from "../../core/files/workingFolder.ts";
import { normalizeCustomModels } from "../../core/model/customModels.ts";
import { type Audience, registryModels } from "../../core/model/modelRegistry.ts";
import { customModelRoutes } from "../../core/model/modelRoutes.ts";
import { clipModelName, type SessionStore } from "../../core/sessions/sessionStore.ts";
import {
  defaultSessionApproval,
  makeSessionApproval,
  type SessionApproval,
  sessionApprovalMode,
} from "../../turn/approval/sessionApproval.ts";
import type { ChatState } from "../../turn/runners/chatSession.ts";
import { isFolder, sessionFolder } from "../../turn/runners/turnFolder.ts";
import { askSignature, remembered } from "../../turn/runners/turnRecall.ts";
import type { TurnServices } from "../../turn/runners/turnServices.ts";
import { readGitContext } from "../context/gitContext.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";
import type { Program } from "../process/programFrame.ts";

export interface ChatChoiceOptions extends Pick<Program, "shell" | "windows" | "tell"> {
  services: TurnServices;
  store: SessionStore;
  chat: ChatState;
  sessionApprovals: Map<string, SessionApproval>;
  allowsCustomModels: boolean;
  audience(): Audience;
  saveSettings(patch: UnknownRecord): void;
}

export function registerChatChoiceHandlers(pages: PageHandlers, options: ChatChoiceOptions): void {
  registerFolderHandlers(pages, options);
  registerModelHandlers(pages, options);
  registerApprovalModeHandler(pages, options);
}

function registerFolderHandlers(pages: PageHandlers, options: ChatChoiceOptions): void {
  const { shell, windows, services, store, chat } = options;

  pages.handle("workingDirectory", (_, request) => {
    const { draft, sessionId } = isRecord(request) ? request : {};
    return folderView(options, textOf(draft), sessionId);
  });

  pages.handle("setWorkingDirectory", async (_, path, choice) => {
    const { forNextChat, sessionId } = isRecord(choice) ? choice : {};
    const id = forNextChat === true ? null : textOf(sessionId) || chat.current?.id || null;
    const view = () => folderView(options, "", id);
    if (path === null) {
      choose(null, "");
      if (id) {
        choose(id, "");
        rememberProject(id, {});
      }
      return view();
    }
    const title = "Choose the folder to work in";
    const chosen =
      textOf(path).trim() ||
      ((await shell.dialogs.chooseFolder({ title }, windows.get("chat") ?? undefined)) ?? "");
    if (!chosen || !isFolder(chosen)) return view();
    choose(id, chosen);
    services.record("working_directory_picked", {});
    const { path: place, label, usable } = view();
    if (id && usable && place) rememberProject(id, { path: place, label });
    return view();
  });

  function rememberProject(id: string, project: Parameters<SessionStore["rememberProject"]>[1]): void {
    try {
      store.rememberProject(id, project);
    } catch {
      // The sidebar only misses the project's name.
    }
  }

  /** For a chat, or for the next one when there is none. */
  function choose(id: string | null, folder: string): void {
    if (id) {
      chat.chosenFolders.set(id, folder);
      if (id === chat.current?.id) chat.current.cwdOverride = folder || null;
    } else {
      chat.chosenFolder = folder;
      approvalFollowsFolder(options, folder);
    }
  }

  pages.handle("gitContext", async (_, folder) => {
    const view = folderView(options);
    const isAsked = typeof folder === "string";
    if (!isAsked && (view.source !== "chosen" || !view.usable)) return null;
    const path = textOf(folder).trim() || view.path;
    return path && isFolder(path) ? readGitContext(path) : null;
  });
}

/** Where a draft would run: in the given chat, in the next one for null, and in the current one for anything else. */
export function folderView(
  { services, chat }: Pick<ChatChoiceOptions, "services" | "chat">,
  draft = "",
  sessionId?: unknown,
): WorkingFolderView {
  const id = sessionId === null ? null : textOf(sessionId) || chat.current?.id || null;
  const { home } = services;
  const context = services.baseContext();
  const signature = askSignature(services, context, draft);
  const folder = resolveWorkingFolder(
    {
      chosen: chosenFolder(chat, id),
      stated: draft.trim() ? firstMentionedPath(draft, isFolder, home) : null,
      remembered:
        sessionFolder(services, id ?? "") ??
        (signature && remembered(services, (memory) => memory.resolveCwd(signature), null)),
      windowTitle: context.windowTitle,
      home,
    },
    isFolder,
  );
  return workingFolderView(folder, home);
}

function chosenFolder({ current, chosenFolder, chosenFolders }: ChatState, id: string | null): string | null {
  if (!id) return chosenFolder;
  return id === current?.id ? current.cwdOverride : (chosenFolders.get(id) ?? null);
}

/** Accepted edits of the next chat are those in its folder. */
function approvalFollowsFolder({ chat, tell }: ChatChoiceOptions, folder: string): void {
  if (chat.draftApproval.mode !== "accept-edits") return;
  chat.draftApproval = folder ? makeSessionApproval("accept-edits", folder) : defaultSessionApproval;
  tell("sessionApprovalChanged", { id: "", ...chat.draftApproval });
}

function registerModelHandlers(pages: PageHandlers, options: ChatChoiceOptions): void {
  const { services, store, chat, saveSettings } = options;

  pages.handle("sessionModel", (_, id) => modelView(options, textOf(id)));

  pages.handle("setSessionModel", (_, request) => {
    const id = textOf(request.id);
    const model = clipModelName(request.model);
    if (id === chat.current?.id) chat.current.modelOverride = model;
    if (id) store.setModel(id, model);
    else chat.nextModel = model;
    services.record("session_model_chosen", { pinned: model ? 1 : 0 });
    return modelView(options, id);
  });

  pages.handle("setSessionEffort", (_, request) => {
    const id = textOf(request.id);
    const { effective } = modelView(options, id);
    const effort = effortLevelFor(effective, request.effort);
    const isReasoning = usesReasoningLevels(effective);
    saveSettings(isReasoning ? { morvaneReasoning: effort !== "standard" } : { morvaneEffort: effort });
    return modelView(options, id);
  });
}

function modelView(options: ChatChoiceOptions, id: string): SessionModelView {
  const { services, store, chat, allowsCustomModels, audience } = options;
  const settings: StoredSettings = services.settings();
  const client = services.client();
  const stored = id ? store.model(id) : chat.nextModel;
  const pinned = id && id === chat.current?.id ? chat.current.modelOverride : stored;
  const effective = pinned || client.defaultModel();
  const custom = allowsCustomModels
    ? customModelRoutes(normalizeCustomModels(settings.customModels)).map((route) => route.id)
    : [];
  const delivered = registryModels(audience(), hostedModels).map((model) => model.id);
  const served = client.servedModels();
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
  const { services, store, chat, sessionApprovals, tell } = options;

  const approvalOf = (id: string): SessionApproval => {
    if (!id) return chat.draftApproval;
    if (id === chat.current?.id) return chat.current.sessionApproval;
    return sessionApprovals.get(id) ?? defaultSessionApproval;
  };
  const folderOf = (id: string): string | undefined => {
    const { current } = chat;
    let folders: unknown[] = [chat.chosenFolder];
    if (id === current?.id) folders = [current.cwdOverride, current.workingDirectory?.path];
    else if (id) folders = [store.metadata(id).project?.path];
    return folders.find((folder): folder is string => typeof folder === "string" && isFolder(folder));
  };

  /** Serves both the question and the change: a request with a mode changes it. */
  pages.handle("sessionApproval", (_, request): SessionApprovalView => {
    const { id: given, mode: wanted } = isRecord(request) ? request : { id: "", mode: undefined };
    const id = textOf(given);
    if (wanted === undefined) return approvalOf(id);
    const answer = (change: SessionApprovalChange) => change as unknown as SessionApprovalView;
    const refuse = (error: string) => answer({ ok: false, error, view: approvalOf(id) });
    const mode = sessionApprovalMode(wanted);
    if (!mode) return refuse("Unknown session approval mode.");
    const folder = mode === "accept-edits" ? folderOf(id) : undefined;
    if (mode === "accept-edits" && !folder) return refuse("Accept edits needs a selected working folder.");
    const approval = makeSessionApproval(mode, folder);
    if (id) {
      sessionApprovals.set(id, approval);
      if (id === chat.current?.id) chat.current.sessionApproval = approval;
    } else chat.draftApproval = approval;
    services.record("session_approval_chosen", { mode });
    tell("sessionApprovalChanged", { id, ...approval });
    return answer({ ok: true, view: approval });
  });
}
