/** What pages ask about hooks. */
import type { HookDetail, HooksSettings } from "../../../common/hooks/hookViews.ts";
import { isRecord, recordOf, textOf, type UnknownRecord } from "../../../common/records.ts";
import type { HookDeletionDisposition } from "../../../common/settings/settings.ts";
import type { HookDispatcher } from "../../automation/hooks/hookDispatcher.ts";
import { deletionDispositions, type HookRecord } from "../../automation/hooks/hookRecords.ts";
import type { HookSources } from "../../automation/hooks/hookSources.ts";
import type { KnownHooks } from "../../automation/hooks/knownHooks.ts";
import type { ChatsArea } from "../chats/startChats.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";

export interface HookHandlersOptions {
  hooks: KnownHooks;
  dispatcher: HookDispatcher;
  sources: HookSources;
  settings: Pick<SettingsArea, "store" | "changes">;
  chats: Pick<ChatsArea, "services" | "removal" | "sessionListRows">;
}

/**
 * Most changes go the same way: the store changes the hook, the pages are notified, the sources
 * follow, and the answer is read from the store afterwards. The reading comes last because
 * following a change may alter the hook again.
 */
export function registerHookIpc({ pages, env }: Program, options: HookHandlersOptions): void {
  const { hooks, dispatcher, sources, settings, chats } = options;
  const { hookStore, hookViews, notifyHookChanged } = hooks;
  const { sessions } = chats.services;
  // Both variables must be "1" before a page may fill in a test event itself. Otherwise its fields
  // are dropped and the defaults of testEvent stand.
  const allowInjectedTestEvent =
    env.MORVANE_MIVO_HOOKS_TEST === "1" && env.MORVANE_MIVO_TEST_NO_KEYCHAIN === "1";

  /** As it stands after the sources have followed a change, which may have paused it. */
  const detailOf = (id: string): HookDetail => hookViews.detail(found(hookStore.get(id)));

  pages.handle("listHooks", hookViews.listSummaries);
  pages.handle("getHook", (_, id) => detailOf(id));
  pages.handle("hookInvocations", (_, id) => hookViews.invocationRows(id));
  // An unknown hook gives an empty list here, while getHook throws for it.
  pages.handle("hookApprovals", (_, id) => hookStore.get(id)?.approvals ?? []);

  pages.handle("createHook", async (_, input) => {
    // execution is taken out because only its sharing flag is used; the rest of it isn't passed to
    // the store.
    const { execution, policy, ...fields } = recordOf(input);
    // execution goes before policy, and an explicit false counts as an answer: false in execution
    // with true in policy gives false. With nothing said in either, approvals aren't shared.
    const share = sharingOf(execution) ?? sharingOf(policy) ?? false;
    const { id } = hookStore.create({
      ...fields,
      policy: { ...recordOf(policy), shareGlobalApprovals: share },
    });
    notifyHookChanged(id, "created");
    // Awaited before the detail is read, or the answer could show the hook as it was before the
    // sources reacted.
    await sources.syncHookSources();
    return detailOf(id);
  });

  pages.handle("updateHook", async (_, input) => {
    // The id only picks the hook and isn't among the changes.
    const { id, execution, ...changes } = recordOf(input);
    // Where execution says nothing of sharing, the flag is handed on as undefined, not as false as
    // in createHook. An unknown id ends here with "hook not found", before any page is notified.
    const { id: hookId } = found(
      hookStore.update(textOf(id), { ...changes, shareGlobalApprovals: sharingOf(execution) }),
    );
    notifyHookChanged(hookId, "updated");
    await sources.syncHookSources();
    return detailOf(hookId);
  });

  pages.handle("pauseHook", async (_, id) => {
    // Throws for an unknown id before the dispatcher or the sources are touched.
    found(hookStore.pause(id));
    // What runs may end; what waits is dropped.
    dispatcher.stop(id, { abort: false });
    await sources.syncHookSources();
    notifyHookChanged(id, "paused");
    return detailOf(id);
  });

  pages.handle("resumeHook", async (_, id) => {
    found(hookStore.resume(id));
    notifyHookChanged(id, "resumed");
    await sources.syncHookSources();
    return detailOf(id);
  });

  pages.handle("setHookVisibility", (_, { id, visible }) => {
    // The value comes from a page, so its type is checked at run time; text such as "false" would
    // otherwise count as true.
    if (typeof visible !== "boolean") throw new Error("hook visibility must be true or false");
    found(hookStore.setHistoryVisible(id, visible));
    notifyHookChanged(id, "changed");
    return detailOf(id);
  });

  // Everything beside the id is the key of the approval. If the store gives none back, nothing has
  // changed and no page is notified.
  pages.handle("alwaysApproveHook", (_, { id, ...key }) => {
    const approval = hookStore.alwaysApprove(id, key);
    if (approval) notifyHookChanged(id, "changed");
    return approval;
  });
  pages.handle("revokeHookApproval", (_, { id, ...key }) => {
    const approval = hookStore.revokeApproval(id, key);
    if (approval) notifyHookChanged(id, "changed");
    return approval;
  });

  // Pages know the setting as deletionDisposition, the store as hookDeletionDisposition.
  const hooksSettings = (): HooksSettings => {
    const { showHooksInHistory, hookDeletionDisposition } = settings.store.load();
    return { showHooksInHistory, deletionDisposition: hookDeletionDisposition };
  };
  pages.handle("getHooksSettings", hooksSettings);
  pages.handle("saveHooksSettings", async (_, patch) => {
    const {
      showHooksInHistory: shows,
      deletionDisposition,
      hookDeletionDisposition,
    }: UnknownRecord = {
      ...patch,
    };
    // Either name is taken. The store's name goes first, but only with a known value: an unknown
    // one there falls back to the other.
    const disposition = dispositionOf(hookDeletionDisposition) ?? dispositionOf(deletionDisposition);
    // A field that is missing or of the wrong kind adds nothing to the change, so the saved value
    // stays as it is.
    await settings.changes.change({
      ...(typeof shows === "boolean" && { showHooksInHistory: shows }),
      ...(disposition && { hookDeletionDisposition: disposition }),
    });
    return hooksSettings();
  });

  /** Answers the chats that stay, since the user went on with them. */
  async function putAwayRuns(id: string, disposition: HookDeletionDisposition): Promise<Set<string>> {
    const kept = new Set<string>();
    // With "keep" no chat is looked at, and the empty set says only that none was singled out.
    if (disposition === "keep") return kept;
    for (const { sessionId } of hookStore.invocations(id)) {
      // The chat may have become too old to be kept.
      if (!sessions.isEphemeral(sessionId) && !sessions.transcriptPath(sessionId)) continue;
      // A chat in which the user took part stays, even where the others are archived or removed.
      if (await sessions.hasAttendedTurn(sessionId)) kept.add(sessionId);
      else if (disposition === "archive") chats.removal.archive(sessionId);
      else chats.removal.remove(sessionId);
    }
    return kept;
  }

  pages.handle("deleteHook", async (_, { id, sessionDisposition, rememberDisposition }) => {
    // A choice made for this deletion goes before the saved one. If the result is "ask", nothing
    // has been touched yet, and the page can call again with a sessionDisposition.
    const disposition = dispositionOf(sessionDisposition) ?? hooksSettings().deletionDisposition;
    if (disposition === "ask") return { ok: false, needsDisposition: true } as const;
    // Stands before the sources are closed, so an unknown id changes nothing.
    found(hookStore.get(id));
    // Looking through its chats takes a moment, in which nothing new may begin.
    sources.close(id);
    // Called without the abort: false that pauseHook gives, as the hook is going away for good.
    dispatcher.stop(id);
    try {
      // putAwayRuns is an argument, so it has finished before disposeInvocations begins. It needs
      // that order, since it finds the chats through the hook's invocations.
      hookStore.disposeInvocations(id, disposition, await putAwayRuns(id, disposition));
      hookStore.delete(id);
      // Comes after the deletion, so a choice isn't remembered when deleting failed.
      if (rememberDisposition === true) {
        await settings.changes.change({ hookDeletionDisposition: disposition });
      }
    } finally {
      // The source was closed above, so the sync must run even if the deletion broke off halfway.
      await sources.syncHookSources();
    }
    notifyHookChanged(id, "deleted");
    // detailOf throws for a hook that the store can't find, so this needs the store to give the
    // record even after delete.
    const hook = detailOf(id);
    return { ok: true, hook, hooks: hookViews.listSummaries(), sessions: chats.sessionListRows() } as const;
  });

  pages.handle("testHookEvent", (_, id, given) => {
    const result = dispatcher.dispatch(id, testEvent(allowInjectedTestEvent ? recordOf(given) : {}));
    if (!result.accepted) return { ok: false, reason: result.reason } as const;
    return { ok: true, invocationId: result.invocation.id } as const;
  });
}

function found(hook: HookRecord | null): HookRecord {
  if (!hook) throw new Error("hook not found");
  return hook;
}

/** Undefined where nothing is said of it. */
function sharingOf(value: unknown): boolean | undefined {
  // Undefined lets the callers fall back with ??, which a plain false would prevent.
  if (!isRecord(value) || value.shareGlobalApprovals === undefined) return undefined;
  // Only a real true shares approvals; "true" as text or 1 counts as false.
  return value.shareGlobalApprovals === true;
}

/**
 * Turns unchecked input into a known disposition. Anything not in the list, a missing value
 * included, gives undefined, so callers can fall back with ??.
 */
function dispositionOf(value: unknown): HookDeletionDisposition | undefined {
  return deletionDispositions.find((disposition) => disposition === value);
}

/**
 * Fills the gaps of a test event. With {} the id is "test:" and the present time, the type
 * "hook.test", the summary "Test hook event" and the payload the empty record itself.
 */
function testEvent(fields: UnknownRecord) {
  const { eventId, sourceEventId, type, eventType, summary, value, payload, data, occurredAt } = fields;
  const now = Date.now();
  // Text is parsed as a date and a number is taken as milliseconds. Text that is no date gives
  // NaN, which the check below replaces with the present time.
  const time = typeof occurredAt === "string" ? Date.parse(occurredAt) : occurredAt;
  // Empty texts fall through to the next name because of ||, while the payload uses ??, so a
  // payload of 0, false or "" is kept.
  return {
    eventId: textOf(eventId || sourceEventId || `test:${now}`),
    type: textOf(type || eventType || "hook.test"),
    occurredAt: typeof time === "number" && Number.isFinite(time) ? time : now,
    receivedAt: now,
    summary: textOf(summary || value || "Test hook event"),
    payload: payload ?? data ?? fields,
  };
}
