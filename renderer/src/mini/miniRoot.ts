/** The small window: what it knows of the current chat, and what is done with the line that is written in it. */
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import type { MiniBootstrap, PrefillMessage } from "../../../common/pages/pageRecords.ts";
import { createStore, type Store } from "../../shared/state/store.ts";
import { type DraftError, isDraftError } from "../../shared/text/draftErrors.ts";

export interface MiniState extends Pick<MiniBootstrap, "configured" | "busy" | "state" | "needsApproval"> {
  /** About the last message. */
  note: string;
  /** Why the task failed. */
  error: string;
}

/** The line that the user writes in. */
export interface MiniComposer {
  read(): string;
  write(text: string): void;
  focus(): void;
  select(start: number, end: number): void;
}

export interface MiniRoot {
  store: Store<MiniState>;
  send(options: { separately: boolean }): Promise<void>;
  close(): void;
  /** What the user has written outlives the window. */
  keepLine(): void;
  /** Asks anew how things stand. */
  refresh(): Promise<void>;
  start(): () => void;
}

const failure = "Task failed";
const busyNote = "Current task is working · Shift+Enter runs this separately";

const draftNotes: Record<DraftError, string> = {
  "input-required": "Add the required one-line input before sending",
  "draft-mismatch": "Keep the Trigger text and add input in its slot",
  "token-mismatch": "Trigger draft expired — pull it again",
  expired: "Trigger draft expired — pull it again",
};

export function createMiniRoot(api: PageApi, composer: MiniComposer): MiniRoot {
  const store = createStore<MiniState>({
    configured: true,
    busy: false,
    state: "idle",
    needsApproval: false,
    note: "",
    error: "",
  });
  /** Of the trigger's draft in the line; empty for what the user wrote. */
  let draftKey = "";
  /** The trigger's text as it came; the main process has that. */
  let preparedText = "";
  let sendingKey = "";
  /** Drafts that came or went: an answer from before is out of date. */
  let prefillGeneration = 0;
  let refreshes = 0;
  let heardBusy = false;
  let heardOfApprovals = false;

  function keepLine(): void {
    const text = composer.read();
    const isPrepared = draftKey !== "" && text === preparedText;
    void api.keepMiniLine(isPrepared ? "" : text).catch(() => {});
  }

  function write(text: string): void {
    composer.write(text);
    keepLine();
  }

  function applyPrefill({ text, prefillKey, inputRange }: Omit<PrefillMessage, "triggerId">): void {
    if (!prefillKey || prefillKey === draftKey) return;
    prefillGeneration++;
    draftKey = prefillKey;
    preparedText = text;
    write(text);
    composer.focus();
    const { start, end } = inputRange ?? { start: text.length, end: text.length };
    composer.select(start, end);
  }

  async function refresh(): Promise<void> {
    const own = ++refreshes;
    const before = prefillGeneration;
    // Not after the answer: the user may type already.
    composer.focus();
    const { configured, busy, state, needsApproval, prefill, ...draft } = await api.miniBootstrap();
    store.set({
      configured,
      ...(!heardBusy && { busy, state }),
      ...(!heardBusy && !heardOfApprovals && needsApproval && { needsApproval }),
    });
    if (own === refreshes && before === prefillGeneration && prefill)
      applyPrefill({ ...draft, text: prefill });
  }

  /** The line is emptied when it still holds what was sent, and the draft's key goes with it. */
  function sent(text: string, key: string, note: string): void {
    if (draftKey && draftKey !== key) return;
    if (composer.read() === text) write("");
    store.set({ note });
    if (draftKey === key) draftKey = "";
  }

  async function send({ separately }: { separately: boolean }): Promise<void> {
    const typed = composer.read();
    const key = draftKey;
    const { configured, busy } = store.get();
    if (!typed.trim() || !configured) return;
    store.set({ error: "" });
    if (busy && !separately) return store.set({ note: busyNote });
    if (key && key === sendingKey) return;
    sendingKey = key;
    const text = key ? typed : typed.trim();
    try {
      const answer = separately
        ? await api.startBackground(text, key || undefined)
        : await api.miniSubmit(text, key || undefined);
      if (answer.ok) return sent(typed, key, separately ? "Running separately in the background" : "");
      // A newer draft has taken its place.
      if (draftKey && draftKey !== key) return;
      const error = "error" in answer ? answer.error : undefined;
      if (error) return store.set({ note: isDraftError(error) ? draftNotes[error] : error });
      const isBusy = "busy" in answer && answer.busy;
      store.set({ busy: isBusy, ...(isBusy && { state: "running" }), note: busyNote });
    } catch {
      store.set({ error: failure });
    } finally {
      if (sendingKey === key) sendingKey = "";
    }
  }

  return {
    store,
    send,
    refresh,
    keepLine,
    close: () => void api.closeMini(draftKey || undefined),
    start() {
      const ends = [
        api.onBusy(({ busy, state }) => {
          heardBusy = true;
          store.set({ busy, state, note: "", ...(busy && { error: "" }) });
        }),
        api.onApproval(() => {
          heardOfApprovals = true;
          store.set({ needsApproval: true });
        }),
        api.onApprovalResolved(({ pending }) => {
          heardOfApprovals = true;
          store.set({ needsApproval: pending > 0 });
        }),
        api.onMiniError(({ text }) => store.set({ error: text || failure })),
        api.onMiniPrefill(applyPrefill),
        api.onTriggerDraftResolved(({ token, status }) => {
          prefillGeneration++;
          if (token !== draftKey) return;
          draftKey = "";
          // What the user has typed isn't lost because they took their time.
          if (status !== "expired") write("");
        }),
      ];
      void refresh().catch(() => {});
      return () => {
        for (const end of ends) end();
      };
    },
  };
}

export function statusLine({ configured, needsApproval, error, state, note, busy }: MiniState): string {
  if (!configured) return "Connect your account in Mivo";
  if (needsApproval) return "Approval needed in full view";
  if (error) return error;
  if (state === "stopping") return "Stopping…";
  return note || (busy ? "Working… · Shift+Enter starts another task" : "Ready");
}
