/** Stands in for the main process where a page's parts are tested without one. */
import type { PageApi } from "../common/pages/channels/pageChannels.ts";
import type { ApprovalRequest, BusyState, SessionEventMessage } from "../common/pages/pageRecords.ts";
import type { StoredEvent } from "../common/sessions/sessionEvent.ts";

/** What it answers, by the name of the operation. */
export type Answers = { -readonly [Name in keyof PageApi]?: (...args: never[]) => unknown };

/** A main process that answers what a test tells it to, and null to all else. */
export function fakeMain(answers: Answers) {
  const calls: unknown[][] = [];
  const listeners = new Map<string, Set<(payload: never) => void>>();
  const api = new Proxy({} as Record<string, unknown>, {
    get(_, name: string) {
      if (name === "platform") return "linux";
      if (/^on[A-Z]/.test(name)) {
        return (hear: (payload: never) => void) => {
          const heard = listeners.get(name) ?? new Set();
          listeners.set(name, heard.add(hear));
          return () => heard.delete(hear);
        };
      }
      return async (...args: never[]) => {
        calls.push([name, ...args]);
        return answers[name as keyof PageApi]?.(...args) ?? null;
      };
    },
  }) as unknown as PageApi;
  const send = (name: string, payload: unknown) => {
    for (const hear of listeners.get(name) ?? []) hear(payload as never);
  };
  return {
    api,
    /** An event by the name of its subscription, such as "onJobs". */
    send,
    called: (name: string) => calls.filter(([known]) => known === name).map(([, ...args]) => args),
    tell: send,
    event: (message: Omit<SessionEventMessage, "event"> & { event: StoredEvent }) => send("onEvent", message),
    busy: (sessionId: string, state: BusyState["state"]) =>
      send("onBusy", { sessionId, busy: state !== "idle", state, voice: false }),
    approval: (request: Partial<ApprovalRequest>) => send("onApproval", request),
    approvalResolved: (id: string) => send("onApprovalResolved", { id }),
  };
}
