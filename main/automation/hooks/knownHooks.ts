import type { HookAction, HookChange } from "../../../common/hooks/hookViews.ts";
import type { ApprovalRequest } from "../../../common/pages/pageRecords.ts";
import { HookStore } from "./hookStore.ts";
import { createHookViews, type HookViews, type HookViewsOptions } from "./hookViews.ts";

export interface KnownHooks {
  store: HookStore;
  views: HookViews;
  /** Something about a hook, or about one of its runs, is new. */
  notifyHookChanged(hookId: string, action: HookAction, invocationId?: string): void;
  /** The user has opened the chat of a run. */
  markViewed(hookId: string, invocationId: string): void;
  /** The user's "always" for a call of a hook's run. */
  approveForGood(request: ApprovalRequest): void;
}

export interface KnownHooksOptions extends Omit<HookViewsOptions, "store"> {
  file: string;
  onChange(change: HookChange): void;
}

/** All that is known of hooks, which chats show also while nothing runs them. */
export function openKnownHooks({ file, onChange, ...options }: KnownHooksOptions): KnownHooks {
  const store = new HookStore(file);
  store.stopLeftInvocations();

  const notifyHookChanged: KnownHooks["notifyHookChanged"] = (hookId, action, invocationId) =>
    onChange({
      kind: invocationId ? "invocation" : "hook",
      hookId,
      ...(invocationId && { invocationId }),
      action,
    });

  return {
    store,
    views: createHookViews({ ...options, store }),
    notifyHookChanged,
    markViewed(hookId, invocationId) {
      const isUnread = store.invocations(hookId).some(({ id, unread }) => id === invocationId && unread);
      if (!isUnread) return;
      store.markInvocationViewed(invocationId);
      notifyHookChanged(hookId, "changed", invocationId);
    },
    approveForGood({ hookId, hookApprovalKey, hookInvocationId }) {
      if (!hookId || !hookApprovalKey) return;
      store.alwaysApprove(hookId, hookApprovalKey);
      notifyHookChanged(hookId, "changed", hookInvocationId);
    },
  };
}
