/** The tool calls that wait for the user's word, wherever a window shows them. */
import type { PageApi } from "../../../common/pages/channels/pageChannels.ts";
import type { ApprovalRequest } from "../../../common/pages/pageRecords.ts";
import type { Store } from "../state/store.ts";

export interface ApprovalsState {
  approvals: readonly ApprovalRequest[];
}

export interface Approvals {
  /** Takes the card away at once and sends the user's word. */
  resolveApproval(id: string, send: (api: PageApi) => Promise<unknown>): void;
  /** Shows calls, once what they belong to is in view. */
  showApprovals(requests: readonly ApprovalRequest[]): Promise<void>;
  followApprovals(): () => void;
}

export function createApprovals(
  api: PageApi,
  store: Store<ApprovalsState>,
  bringUp: (requests: readonly ApprovalRequest[]) => Promise<unknown> = async () => {},
): Approvals {
  /** Their view is still being opened; an answer that comes meanwhile takes them out. */
  const awaited = new Set<string>();
  const drop = (id: string) =>
    store.set(({ approvals }) => ({ approvals: approvals.filter((approval) => approval.id !== id) }));

  async function showApprovals(requests: readonly ApprovalRequest[]): Promise<void> {
    for (const { id } of requests) awaited.add(id);
    await bringUp(requests);
    const open = requests.filter(({ id }) => awaited.delete(id));
    store.set(({ approvals }) => {
      const known = new Map(approvals.map((approval) => [approval.id, approval]));
      for (const request of open) known.set(request.id, request);
      return { approvals: [...known.values()] };
    });
  }

  return {
    resolveApproval(id, send) {
      drop(id);
      void send(api).catch(() => {});
    },
    showApprovals,
    followApprovals() {
      const ends = [
        api.onApproval((request) => void showApprovals([request])),
        api.onApprovalResolved(({ id }) => {
          awaited.delete(id);
          drop(id);
        }),
        api.onBusy(({ busy, sessionId }) => {
          if (busy || !sessionId) return;
          store.set(({ approvals }) => ({
            approvals: approvals.filter((approval) => approval.sessionId !== sessionId),
          }));
        }),
      ];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
