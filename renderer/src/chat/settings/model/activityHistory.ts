/** How the record of front windows is doing, and what the user does with it. */
import type { PageApi } from "../../../../../common/pages/channels/pageChannels.ts";
import { isRecord } from "../../../../../common/records.ts";
import {
  type ActivityHistoryStatus,
  defaultActivityHistoryStatus,
} from "../../../../../common/settings/activityHistory.ts";
import { createStore, type Store } from "../../../../shared/state/store.ts";

export interface ActivityHistoryState {
  /**
   * The last status received; a failed read or action leaves it as it was.
   */
  status: ActivityHistoryStatus;
  /**
   * Belongs to read alone, and busy to the actions, so a refresh of the status doesn't look like
   * an action under way.
   */
  loading: boolean;
  busy: boolean;
  /**
   * Tells of a success. An action empties it together with the error when it starts; read leaves
   * it alone.
   */
  notice: string;
  error: string;
}

export interface ActivityHistoryView {
  store: Store<ActivityHistoryState>;
  read(): Promise<void>;
  onActivityHistoryAction(action: "pause" | "resume"): Promise<void>;
  onClearActivityHistory(): Promise<void>;
}

export function createActivityHistoryView(
  api: PageApi,
  ask: (question: string) => Promise<boolean>,
): ActivityHistoryView {
  // Creating the view reads nothing. The state says "loading" from the start and goes on saying so
  // until the first read ends.
  const store = createStore<ActivityHistoryState>({
    status: { ...defaultActivityHistoryStatus, reason: "Loading…" },
    loading: true,
    busy: false,
    notice: "",
    error: "",
  });

  /** What the call gives becomes the state; its failure is told. */
  async function act(call: () => Promise<Partial<ActivityHistoryState>>, failure: string): Promise<void> {
    // Messages of an earlier action go first, so that they can't be taken for the result of this
    // one.
    store.set({ busy: true, notice: "", error: "" });
    // A rejected call becomes a change that holds only an error. Both outcomes then pass through
    // the same set below, and busy is always cleared.
    const change = await call().catch(() => ({ error: failure }));
    store.set({ ...change, busy: false });
  }

  return {
    store,
    // Doesn't reject when the call fails: the failure goes into the state. The last line of the
    // method runs either way, so loading ends after a failure too.
    async read() {
      store.set({ loading: true });
      try {
        store.set({ status: statusOf(await api.activityHistoryStatus()), error: "" });
      } catch {
        store.set({ error: "Couldn't read Activity History status." });
      }
      store.set({ loading: false });
    },
    onActivityHistoryAction(action) {
      // The method is taken off api and called on its own, so pause and resume have to work
      // without "this".
      const call = action === "pause" ? api.activityHistoryPause : api.activityHistoryResume;
      return act(async () => ({ status: statusOf(await call()) }), `Couldn't ${action} Activity History.`);
    },
    // The question comes before act, so a refusal leaves busy and the earlier messages untouched.
    async onClearActivityHistory() {
      if (!(await ask("Clear all Activity History from this device? This cannot be undone."))) return;
      const failure = "Couldn't clear Activity History.";
      await act(async () => {
        // A clear can fail without throwing: ok is then false, and the status is still taken over
        // along with the error, or with the general text if the error is empty. A call that throws
        // gives the general text and no new status.
        const { ok, status, error } = await api.activityHistoryClear();
        const told = ok ? { notice: "Activity History cleared." } : { error: error || failure };
        return { status: statusOf(status), ...told };
      }, failure);
    },
  };
}

/**
 * Looks only at whether the answer is a record, not at its fields. Anything else, such as null,
 * counts as the default status.
 */
function statusOf(answer: unknown): ActivityHistoryStatus {
  return isRecord(answer) ? (answer as unknown as ActivityHistoryStatus) : defaultActivityHistoryStatus;
}

/** The state in a word, then what there is of it. */
export function activityHistoryText(
  { status, loading }: Pick<ActivityHistoryState, "status" | "loading">,
  enabled: boolean,
): string {
  if (loading) return "Loading…";
  const { available, paused, running, spanCount, rowCount, newestTs } = status;
  // The first match wins, so the order matters: a history that is switched off reads "Off" even if
  // it is also paused, and "Starting…" is left for one that is available, enabled and not paused
  // but not yet running.
  const word = !available
    ? "Unavailable on this device"
    : !enabled
      ? "Off"
      : paused
        ? "Paused"
        : running
          ? "Running"
          : "Starting…";
  const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? "" : "s"}`;
  // Spans are told even at 0; observations and the latest time are left out when there are none.
  // Running with one span and nothing else gives "Running · 1 activity span", and with 0 spans
  // "Running · 0 activity spans".
  return [
    word,
    counted(spanCount, "activity span"),
    ...(rowCount > 0 ? [counted(rowCount, "recent observation")] : []),
    ...(newestTs ? [`latest ${new Date(newestTs).toLocaleString()}`] : []),
  ].join(" · ");
}
