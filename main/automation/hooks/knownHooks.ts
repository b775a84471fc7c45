import type { HookAction, HookChangeEvent } from "../../../common/hooks/hookViews.ts";
import type { ApprovalRequest } from "../../../common/pages/pageRecords.ts";
import { HookStore } from "./hookStore.ts";
import { createHookViews, type HookViews, type HookViewsOptions } from "./hookViews.ts";

export interface KnownHooks {
  hookStore: HookStore;
  hookViews: HookViews;
  /** Something about a hook, or about one of its runs, is new. */
  notifyHookChanged(hookId: string, action: HookAction, invocationId?: string): void;
  /** The user has opened a chat, which may be that of a run. */
  markViewed(sessionId: string): void;
  /** The user's "always" for a call of a hook's run. */
  approveForGood(request: ApprovalRequest): void;
}

export interface KnownHooksOptions extends Omit<HookViewsOptions, "store"> {
  file: string;
  onChange(change: HookChangeEvent): void;
}

/** All that is known of hooks, which chats show also while nothing runs them. */
export function openKnownHooks({ file, onChange, ...options }: KnownHooksOptions): KnownHooks {
  const hookStore = new HookStore(file);
  hookStore.stopLeftInvocations();

  const notifyHookChanged: KnownHooks["notifyHookChanged"] = (hookId, action, invocationId) =>
    onChange({
      kind: invocationId ? "invocation" : "hook",
      hookId,
      ...(invocationId && { invocationId }),
      action,
    });

  return {
    hookStore,
    hookViews: createHookViews({ ...options, store: hookStore }),
    notifyHookChanged,
    markViewed(sessionId) {
      const run = hookStore.markInvocationViewed(sessionId);
      if (run) notifyHookChanged(run.hookId, "changed", run.id);
    },
    approveForGood({ hookId, hookApprovalKey, hookInvocationId }) {
      if (!hookId || !hookApprovalKey) return;
      hookStore.alwaysApprove(hookId, hookApprovalKey);
      notifyHookChanged(hookId, "changed", hookInvocationId);
    },
  };
}
