/** The state of the hooks page, and all that can be done on it. */
import type {
  HookApprovalKey,
  HookDetail,
  HookInvocationView,
  HookSummary,
  HooksSettings,
} from "../../../../../common/hooks/hookViews.ts";
import type { PageApi } from "../../../../../common/pages/channels/pageChannels.ts";
import type { HookDeletionDisposition } from "../../../../../common/settings/settings.ts";
import { createStore, type Store } from "../../../../shared/state/store.ts";
import { type HookForm, hookFormOf, hookInputOf, newHookForm } from "./hookForm.ts";

/**
 * A deletion always carries a decided choice, while the saved setting may still be "ask";
 * askDeletion turns that into a concrete value.
 */
export type Disposition = Exclude<HookDeletionDisposition, "ask">;

export interface HooksPanelState {
  /** Null until they have been read. */
  hooks: readonly HookSummary[] | null;
  settings: HooksSettings;
  view: "list" | "detail" | "create" | "edit";
  /** The open one; null also while it is read. */
  hook: HookDetail | null;
  /**
   * These belong to the open hook and mean nothing without it: showList and create set the hook to
   * null but leave this list as it was, and open empties it.
   */
  invocations: readonly HookInvocationView[];
  form: HookForm;
  /**
   * Goes back to 0 whenever an editor is opened, left or saved. goToStep stores the number it gets
   * without checking a range.
   */
  step: number;
  /** What is under way, or empty. One thing at a time. */
  busy: string;
  notice: string;
  /**
   * Set by act when an action throws, and also by save and switchHook when the action worked but
   * the hook came back paused.
   */
  error: string;
  /** Null while nobody asks for it. */
  deletion: { disposition: Disposition } | null;
  /** "Don't ask me again", as it was last left. */
  remembers: boolean;
}

export interface HooksPanel {
  store: Store<HooksPanelState>;
  /** Reads all, and again at each change. */
  start(): () => void;
  open(id: string): Promise<void>;
  showList(): void;
  create(): void;
  edit(): void;
  leaveEditor(): void;
  changeForm(patch: Partial<HookForm>): void;
  goToStep(step: number): void;
  save(): Promise<void>;
  switchHook(hook: HookSummary): Promise<void>;
  test(): Promise<void>;
  setVisible(visible: boolean): Promise<void>;
  /** Also for the form, once the user has said so. */
  shareApprovals(share: boolean): Promise<void>;
  approve(key: HookApprovalKey): Promise<void>;
  revoke(key: HookApprovalKey): Promise<void>;
  saveSettings(patch: Partial<HooksSettings>): Promise<void>;
  askDeletion(): void;
  chooseDeletion(disposition: Disposition): void;
  setRemembers(remembers: boolean): void;
  cancelDeletion(): void;
  delete(): Promise<void>;
}

/**
 * Stands in until the settings have been read, and again whenever reading them fails.
 */
const usualSettings: HooksSettings = { showHooksInHistory: true, deletionDisposition: "ask" };

export function createHooksPanel(api: PageApi, ask: (question: string) => Promise<boolean>): HooksPanel {
  const store = createStore<HooksPanelState>({
    hooks: null,
    settings: usualSettings,
    view: "list",
    hook: null,
    invocations: [],
    form: newHookForm,
    step: 0,
    busy: "",
    notice: "",
    error: "",
    deletion: null,
    remembers: false,
  });
  /** The hook that the page is about; answers for another one come too late. */
  let selected = "";

  // Reads the list and the settings side by side, then the open hook. Each read has its own
  // fallback, so this never rejects because of them, and hooks stops being null after the first
  // refresh even when the list could not be read.
  async function refresh(): Promise<void> {
    const [hooks, settings] = await Promise.all([
      api.listHooks().catch(() => []),
      api.getHooksSettings().catch(() => usualSettings),
    ]);
    store.set({ hooks, settings });
    // Taken after the wait, so it is the hook that is open now, not the one that was open when the
    // refresh began. While a hook is still loading there is no id here, and open brings the data
    // itself.
    const id = store.get().hook?.id;
    if (id) await reload(id);
  }

  /** A failure keeps what is shown. */
  async function reload(id: string): Promise<void> {
    const [hook, invocations] = await Promise.all([
      api.getHook(id).catch(() => null),
      api.hookInvocations(id).catch(() => null),
    ]);
    // The user may have moved on during the reads: with "a" asked for and "b" opened since, the
    // answer for "a" is dropped. Spreading null adds no keys, so if only the invocations fail, the
    // hook is still updated and the old invocations stay.
    if (selected === id) store.set({ ...(hook && { hook }), ...(invocations && { invocations }) });
  }

  // Frames every action that talks to the program. It clears the old messages before the run, so
  // whatever the run writes to notice or error survives, and it clears busy after success and
  // failure alike. Errors end here as the given text, so the returned promise doesn't tell the
  // caller whether the action worked.
  async function act(busy: string, failure: string, run: () => Promise<void>): Promise<void> {
    store.set({ busy, notice: "", error: "" });
    try {
      await run();
    } catch {
      store.set({ error: failure });
    }
    store.set({ busy: "" });
  }

  /** A hook that an action has changed. */
  function take(hook: HookDetail): void {
    // Replaces the hook in the list and, if it is the open one, in the detail view too. A list
    // that hasn't been read stays null, and a hook that isn't in the list isn't added; save relies
    // on refresh for that.
    store.set(({ hooks, hook: open }) => ({
      hooks: hooks?.map((one) => (one.id === hook.id ? hook : one)) ?? null,
      ...(open?.id === hook.id && { hook }),
    }));
  }

  async function confirmsSharing(name: string): Promise<boolean> {
    return ask(
      `Share your global approvals with the hook “${name.trim() || "without a name"}”?\n\nWhat you always allow in chats then runs there unasked, also while nobody watches.`,
    );
  }

  async function changeApproval(
    key: HookApprovalKey,
    change: PageApi["alwaysApproveHook"],
    texts: { notice: string; failure: string },
  ): Promise<void> {
    const { hook } = store.get();
    if (!hook) return;
    // The call shape serves as the busy mark, so a reader of the store can tell which approval is
    // being changed.
    await act(key.shape, texts.failure, async () => {
      await change(hook.id, key);
      // The answer of the change itself isn't used; the hook is read again so that its approvals
      // are shown as they are now stored.
      take(await api.getHook(hook.id));
      store.set({ notice: texts.notice });
    });
  }

  const panel: HooksPanel = {
    store,
    start() {
      void refresh();
      // The caller gets the function that ends the subscription, and has to call it when the page
      // goes.
      return api.onHookChanged(() => void refresh());
    },
    async open(id) {
      // Has to be set before the reads start, since their answers are compared with it.
      selected = id;
      store.set({ view: "detail", hook: null, invocations: [] });
      const failure = "This hook could not be loaded. Refresh and try again.";
      await act("open", failure, async () => {
        // Unlike in reload, one failed read fails the whole opening, because there is nothing
        // older to keep on show.
        const [hook, invocations] = await Promise.all([api.getHook(id), api.hookInvocations(id)]);
        if (selected === id) store.set({ hook, invocations });
      });
    },
    showList() {
      // With the selection cleared, answers still on their way for the hook just left no longer
      // match and are dropped.
      selected = "";
      store.set({ view: "list", hook: null, notice: "", error: "" });
    },
    create() {
      selected = "";
      store.set({ view: "create", hook: null, form: newHookForm, step: 0, notice: "", error: "" });
    },
    edit() {
      const { hook } = store.get();
      // The selection and the open hook stay, so leaving the editor can go back to the details.
      if (hook) store.set({ view: "edit", form: hookFormOf(hook), step: 0, notice: "", error: "" });
    },
    // Creating has set the hook to null, so this leads to the list; editing has kept it, so this
    // leads to its details.
    leaveEditor: () => store.set(({ hook }) => ({ view: hook ? "detail" : "list", step: 0, error: "" })),
    changeForm: (patch) => store.set(({ form }) => ({ form: { ...form, ...patch } })),
    goToStep: (step) => store.set({ step, error: "" }),
    async save() {
      const { view, hook: edited, form } = store.get();
      const failure = "Mivo could not save this hook. Check the event details and try again.";
      await act("save", failure, async () => {
        // Inside the action, so that a form that can't be turned into input shows the failure text
        // like a refused save.
        const input = hookInputOf(form);
        const isEdit = view === "edit" && edited !== null;
        const hook = isEdit ? await api.updateHook(edited.id, input) : await api.createHook(input);
        // A hook that was paused before the edit is expected to come back paused, so that needs no
        // warning. An active one that comes back paused does, and so does a new one.
        const wasPaused = isEdit && edited.status === "paused";
        const error = wasPaused ? "" : unheardText(hook);
        // Needed before the refresh below: a new hook's id isn't selected yet, and reload would
        // drop its answer.
        selected = hook.id;
        store.set({
          view: "detail",
          hook,
          step: 0,
          notice: isEdit ? "Hook updated." : error ? "Hook created." : "Hook created and enabled.",
          error,
          ...(!isEdit && { invocations: [] }),
        });
        // Brings a new hook into the list and reads the invocations of the saved one. Failed reads
        // are caught there, so they don't turn a finished save into an error.
        await refresh();
      });
    },
    async switchHook({ id, name, status }) {
      // Any status other than "active" is treated as one to resume from.
      const isActive = status === "active";
      await act(id, `Could not ${isActive ? "pause" : "resume"} ${name}.`, async () => {
        const hook = await (isActive ? api.pauseHook(id) : api.resumeHook(id));
        take(hook);
        // Resuming can succeed and still leave the hook paused; after pausing, that status is just
        // what was wanted.
        if (!isActive) store.set({ error: unheardText(hook) });
      });
    },
    async test() {
      const { hook } = store.get();
      if (!hook) return;
      await act("test", "The test event could not be sent.", async () => {
        const { ok } = await api.testHookEvent(hook.id);
        store.set({ notice: ok ? "Test event accepted." : "Test event was not accepted." });
        // Reads the hook and its invocations anew, so that what the test has changed is shown.
        await reload(hook.id);
      });
    },
    async setVisible(visible) {
      const { hook } = store.get();
      if (!hook) return;
      await act("visibility", "Could not update this hook's history visibility.", async () =>
        take(await api.setHookVisibility(hook.id, visible)),
      );
    },
    async shareApprovals(share) {
      const { view, hook, form } = store.get();
      // In the editor only the form changes, and nothing is sent until save. Sharing needs a yes
      // first in both places; ending it is never questioned.
      if (view !== "detail") {
        if (!share || (await confirmsSharing(form.name))) panel.changeForm({ shareGlobalApprovals: share });
        return;
      }
      // The hook was taken before the question, so the update goes to the one that the question
      // named, even if another has been opened meanwhile.
      if (!hook || (share && !(await confirmsSharing(hook.name)))) return;
      await act("boundary", "Could not update this hook's approval boundary.", async () => {
        take(
          await api.updateHook(hook.id, {
            execution: { shareGlobalApprovals: share, readOnlyAutoRun: true },
          }),
        );
        store.set({
          notice: share
            ? "Global approvals will be shared with this hook after confirmation."
            : "This hook now uses its separate approval boundary.",
        });
      });
    },
    approve: (key) =>
      changeApproval(key, api.alwaysApproveHook, {
        notice: "Approved for future calls from this hook.",
        failure: "Could not approve this call shape.",
      }),
    revoke: (key) =>
      changeApproval(key, api.revokeHookApproval, {
        notice: "Approval revoked for future calls.",
        failure: "Could not revoke this approval.",
      }),
    saveSettings: (patch) =>
      act("settings", "Could not save Hooks settings.", async () =>
        store.set({ settings: await api.saveHooksSettings(patch) }),
      ),
    askDeletion() {
      const { deletionDisposition: saved } = store.get().settings;
      // With "ask" saved, the dialog starts on "keep", the choice that deletes less; with "delete"
      // saved, it starts on "delete".
      store.set({ deletion: { disposition: saved === "ask" ? "keep" : saved } });
    },
    chooseDeletion: (disposition) => store.set({ deletion: { disposition } }),
    setRemembers: (remembers) => store.set({ remembers }),
    cancelDeletion: () => store.set({ deletion: null }),
    async delete() {
      const { hook, deletion, remembers } = store.get();
      // Nothing is deleted unless askDeletion has opened the question first.
      if (!hook || !deletion) return;
      const { disposition } = deletion;
      const failure = "The hook could not be deleted. Its event subscription is still intact.";
      await act("delete", failure, async () => {
        await api.deleteHook({
          id: hook.id,
          sessionDisposition: disposition,
          rememberDisposition: remembers,
        });
        // Must come before the notice is set, as showList clears it. When the deletion fails,
        // neither runs, so the hook and the question stay open for another try.
        panel.showList();
        const notice =
          disposition === "delete" ? "Hook and its invocation sessions were deleted." : "Hook deleted.";
        store.set({ deletion: null, notice });
        await refresh();
      });
    },
  };
  return panel;
}

/** For a hook that should be on: the program pauses it at once when it can't watch its folder. */
function unheardText({ name, status }: HookSummary): string {
  // The result goes straight into the error field, where an empty text means that there is nothing
  // to report.
  return status === "paused"
    ? `${name} is paused, as Mivo can't watch its folder. Make sure that the folder is there, then choose Resume.`
    : "";
}
