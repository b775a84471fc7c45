/** The tool calls that wait for the user's word. Each is answered once; nothing waits forever but for the user. */
import type { ApprovalRequest, ApprovalResolvedMessage } from "../../../common/pages/pageRecords.ts";
import { tildePath } from "../../../common/sessions/workingFolder.ts";
import type { ReportAspectId } from "../../../common/tools/reportAspects.ts";
import type { ApprovalWaitNotifier } from "./approvalWaitNotifier.ts";

export interface ApprovalDecision {
  verdict: "run" | "deny" | "report";
  /** Such calls needn't be asked about again. */
  always?: boolean;
  aspect?: ReportAspectId | null;
  /** Only when a person said no. */
  source?: "human";
}

export type ApprovalFields = Omit<ApprovalRequest, "id" | "cwdLabel">;

export interface PendingApprovalsOptions {
  home: string;
  notifier: ApprovalWaitNotifier;
  /** Sends to the windows that are there. */
  send(message: { approval: ApprovalRequest } | { approvalResolved: ApprovalResolvedMessage }): void;
  /** Opens a window when there is none. */
  ensureWindow(): void;
  /** The session is the chat's own and its turn runs. */
  isForeground(sessionId: string): boolean;
  /** A hook's call is to be allowed from now on. */
  onHookAlways?(request: ApprovalRequest): void;
}

interface Pending {
  request: ApprovalRequest;
  settle(decision: ApprovalDecision): void;
  signal?: AbortSignal;
  abort(): void;
}

export class PendingApprovals {
  readonly #options: PendingApprovalsOptions;
  readonly #pending = new Map<string, Pending>();
  #approvalCounter = 0;

  constructor(options: PendingApprovalsOptions) {
    this.#options = options;
  }

  requestApproval(fields: ApprovalFields, signal?: AbortSignal): Promise<ApprovalDecision> {
    const { home, notifier, send, ensureWindow, isForeground } = this.#options;
    const id = `ap_${++this.#approvalCounter}`;
    const request: ApprovalRequest = { id, ...fields, cwdLabel: tildePath(fields.cwd, home) };
    return new Promise((settle) => {
      const abort = () => void this.resolveApproval(id, { verdict: "deny" });
      this.#pending.set(id, { request, settle, signal, abort });
      if (signal?.aborted) return abort();
      signal?.addEventListener("abort", abort, { once: true });
      ensureWindow();
      if (!this.#pending.has(id)) return;
      send({ approval: request });
      const { sessionId, hookId } = request;
      const foreground = !hookId && sessionId !== null && isForeground(sessionId);
      notifier.blocked({ id, foreground, what: approvalSubject(request) });
    });
  }

  /** False when nothing waits under that id; a second answer changes nothing. */
  resolveApproval(id: string, decision: ApprovalDecision): boolean {
    const pending = this.#pending.get(id);
    if (!pending) return false;
    const { request, settle, signal, abort } = pending;
    this.#pending.delete(id);
    this.#options.notifier.resolved(id);
    signal?.removeEventListener("abort", abort);
    const isStanding = decision.verdict === "run" && decision.always === true;
    if (isStanding && request.hookApprovalKey && request.curatable && !request.danger) {
      this.#options.onHookAlways?.(request);
    }
    const { sessionId } = request;
    this.#options.send({ approvalResolved: { id, sessionId, pending: this.#pending.size } });
    settle(decision);
    return true;
  }

  denySessionApprovals(sessionId: string): number {
    return this.#deny((request) => request.sessionId === sessionId);
  }

  denyAll(): number {
    return this.#deny(() => true);
  }

  list(): ApprovalRequest[] {
    return [...this.#pending.values()].filter(({ signal }) => !signal?.aborted).map(({ request }) => request);
  }

  #deny(isMeant: (request: ApprovalRequest) => boolean): number {
    const ids = [...this.#pending].filter(([, { request }]) => isMeant(request)).map(([id]) => id);
    for (const id of ids) this.resolveApproval(id, { verdict: "deny" });
    return ids.length;
  }
}

export function approvalSubject({
  summary,
  command,
  tool,
}: Pick<ApprovalRequest, "summary" | "command" | "tool">): string {
  return (summary || command || tool || "a tool call").trim();
}
