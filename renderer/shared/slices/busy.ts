/** Whether the current chat works. */
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import type { BusyState } from "../../../common/pages/pageRecords.ts";
import type { Store } from "../state/store.ts";

export interface BusySlice {
  busy: boolean;
  escalation: BusyState["escalation"] | null;
  /** The session that the main process runs as its current chat. */
  foregroundSession: string | null;
}

export function followBusy(api: PageApi, store: Store<BusySlice>): () => void {
  return api.onBusy(({ sessionId, busy, escalation }) =>
    store.set({
      busy,
      escalation: busy ? (escalation ?? null) : null,
      ...(busy && sessionId && { foregroundSession: sessionId }),
    }),
  );
}
