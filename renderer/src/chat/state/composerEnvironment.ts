/** Where and how the next message runs: folder, model, effort and how much is asked. */
import type { SessionModelView } from "../../../../common/sessions/sessionRecords.ts";
import { askMode, continuedSession, draftOf, newChat, pickedFolder } from "./chatState.ts";
import type { Drafts } from "./drafts.ts";
import type { RootContext } from "./rootContext.ts";

const draftDelayMs = 200;

export interface ComposerEnvironment {
  /** Asks where the text in the composer would run. */
  resolveDraftFolder(): Promise<void>;
  /** Without a path the user is asked; null clears the choice. */
  chooseWorkingDirectory(path?: string | null, options?: { forNextChat: boolean }): Promise<void>;
  chooseWorktree(path: string): void;
  refreshModel(): Promise<void>;
  chooseModel(model: string): Promise<void>;
  chooseEffort(effort: string): Promise<void>;
  refreshApproval(): Promise<void>;
  chooseSessionApproval(mode: string): Promise<void>;
  choosePermissionPolicy(autoApproveReads: boolean): Promise<void>;
  /** Asks for the branches of a folder; null for none. */
  readGitContext(folder: string | null): Promise<void>;
  /** Keeps the pickers in step with the chat that the next message goes to, and the branches with the chosen folder. */
  followTarget(): () => void;
}

export function createComposerEnvironment(
  context: RootContext,
  { changeDraft }: Pick<Drafts, "changeDraft">,
): ComposerEnvironment {
  const { api, store, schedule, focusComposer } = context;
  let cancelDraft = () => {};
  const draftFolderAsk = newestOnly();
  const gitContextAsk = newestOnly();
  const target = () => continuedSession(store.get());
  /** Answers about one chat are void once the next message goes to another one. A new chat has no id yet. */
  const forTarget = async <Answer>(
    request: (id: string) => Promise<Answer>,
    apply: (answer: Answer) => void,
    fail: () => void,
  ) => {
    const id = target();
    try {
      const answer = await request(id ?? "");
      if (id === target()) apply(answer);
    } catch {
      if (id === target()) fail();
    }
  };

  const showModel = (sessionModel: SessionModelView | null) => store.set({ sessionModel });

  const environment: ComposerEnvironment = {
    async resolveDraftFolder() {
      const isNewest = draftFolderAsk();
      const { text: draft } = draftOf(store.get());
      const draftFolder = await api.workingDirectory({ draft, sessionId: target() }).catch(() => null);
      if (isNewest()) store.set({ draftFolder });
    },
    async chooseWorkingDirectory(path, options) {
      const sessionId = target();
      try {
        const draftFolder = await api.setWorkingDirectory(path, {
          forNextChat: sessionId === null,
          sessionId,
          ...options,
        });
        if (sessionId !== target()) return;
        // What was asked before the choice is out of date.
        draftFolderAsk();
        // What couldn't be done without a folder can be tried again.
        const folder = draftFolder?.source === "chosen" ? (draftFolder.path ?? "") : "";
        if (sessionId === null) changeDraft({ folder }, newChat);
        if (path !== null) changeDraft({ error: "" });
        store.set({ draftFolder });
      } catch {
        await environment.resolveDraftFolder();
      } finally {
        if (path !== null) focusComposer();
      }
    },
    chooseWorktree(path) {
      const isKnown = store.get().gitContext?.worktrees.some((worktree) => worktree.path === path);
      if (isKnown) void environment.chooseWorkingDirectory(path);
    },
    refreshModel: () =>
      forTarget(
        (id) => api.sessionModel(id),
        showModel,
        () => showModel(null),
      ),
    chooseModel: (model) =>
      forTarget(
        (id) => api.setSessionModel(id, model),
        showModel,
        () => void environment.refreshModel(),
      ),
    chooseEffort: (effort) =>
      forTarget(
        (id) => api.setSessionEffort(id, effort),
        showModel,
        () => void environment.refreshModel(),
      ),
    refreshApproval: () =>
      forTarget(
        (id) => api.sessionApproval(id),
        (sessionApproval) => store.set({ sessionApproval }),
        () => store.set({ sessionApproval: askMode }),
      ),
    chooseSessionApproval: (mode) =>
      forTarget(
        (id) => api.setSessionApproval(id, mode),
        (answer) => {
          store.set({ sessionApproval: answer.view });
          changeDraft({ error: answer.ok ? "" : answer.error });
        },
        () => void environment.refreshApproval(),
      ),
    async choosePermissionPolicy(autoApproveReads) {
      const settings = await api
        .saveSettings({ autoApproveReads })
        .catch(() => api.getSettings())
        .catch(() => store.get().settings);
      store.set({ settings });
    },
    async readGitContext(folder) {
      const isNewest = gitContextAsk();
      const gitContext = folder ? await api.gitContext(folder).catch(() => null) : null;
      if (isNewest()) store.set({ gitContext });
    },
    followTarget() {
      let settledFor = target();
      let branchesOf: string | null = null;
      let { text } = draftOf(store.get());
      let { foregroundSession } = store.get();
      const onStateChange = () => {
        const hasOtherBegun = store.get().foregroundSession !== foregroundSession;
        ({ foregroundSession } = store.get());
        // What the user has just sent takes its folder along.
        if (hasOtherBegun && context.nextChat !== "takesDraft") void keepFolder();
        const isOther = target() !== settledFor;
        const isWritten = draftOf(store.get()).text !== text;
        ({ text } = draftOf(store.get()));
        if (isOther || isWritten) cancelDraft();
        if (isOther) {
          settledFor = target();
          refreshPickers();
        } else if (isWritten) {
          cancelDraft = schedule(() => void environment.resolveDraftFolder(), draftDelayMs);
        }
        const folder = pickedFolder(store.get());
        const chosen = folder?.source === "chosen" ? folder.path : null;
        if (!isOther && chosen === branchesOf) return;
        branchesOf = chosen;
        void environment.readGitContext(chosen);
      };
      const ends = [
        store.subscribe(onStateChange),
        api.onSettingsChanged(() => void environment.refreshModel()),
        api.onSessionApprovalChanged(({ id, mode, folder }) => {
          if (id === (target() ?? "")) store.set({ sessionApproval: { mode, folder } });
        }),
      ];
      void keepFolder();
      return () => {
        for (const end of ends) end();
      };
    },
  };
  /**
   * The main process forgets what was chosen for the next chat when the program starts anew, and when any chat begins. The
   * text that still waits for a new one is to run where the user said.
   */
  async function keepFolder(): Promise<void> {
    const { text, folder } = draftOf(store.get(), newChat);
    if (folder && !text.trim()) changeDraft({ folder: "" }, newChat);
    else if (folder) {
      await api.setWorkingDirectory(folder, { forNextChat: true, sessionId: null }).catch(() => {});
    }
    refreshPickers();
  }
  function refreshPickers(): void {
    void environment.resolveDraftFolder();
    void environment.refreshModel();
    void environment.refreshApproval();
  }
  return environment;
}

/** Marks a question; what it returns tells whether no newer one was asked since. */
function newestOnly(): () => () => boolean {
  let newest = 0;
  return () => {
    const own = ++newest;
    return () => own === newest;
  };
}
