/*
 * Connects the parts that make hooks work: sources notice events, the dispatcher turns them into
 * invocations, and the runner carries these out as chats. They share one hook store, which
 * `openHooks` opens beforehand and `startHooks` gets in its options. Changes on the way are
 * reported through `notifyHookChanged`, which reaches the pages as `hookChanged`.
 */
import { join } from "node:path";
import { recordOf, textOf } from "../../../common/records.ts";
import { createHookDispatcher } from "../../automation/hooks/hookDispatcher.ts";
import { createHookRunner } from "../../automation/hooks/hookRun.ts";
import { createHookSources } from "../../automation/hooks/hookSources.ts";
import { type KnownHooks, openKnownHooks } from "../../automation/hooks/knownHooks.ts";
import type { SettingsStore } from "../../core/settings/settingsStore.ts";
import type { ChatsArea } from "../chats/startChats.ts";
import type { NotificationsArea } from "../notifications/startNotifications.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { ChatWindow } from "../windows/chatWindow.ts";
import { registerHookIpc } from "./hookHandlers.ts";

export interface HooksOptions {
  hooks: KnownHooks;
  settings: Pick<SettingsArea, "store" | "changes">;
  chats: ChatsArea;
  chatWindow: ChatWindow;
  notifications: Pick<NotificationsArea, "add">;
}

export function openHooks({ shell, env, userDataDir, tell }: Program, settings: SettingsStore): KnownHooks {
  return openKnownHooks({
    file: env.MORVANE_MIVO_HOOKS_FILE || join(userDataDir, "hooks.json"),
    // Loaded at each call, so hooks follow a changed setting without being opened again.
    settings: () => settings.load(),
    platform: shell.app.platform,
    onChange: (change) => tell("hookChanged", change),
  });
}

/** Standing instructions, which the agent carries out each time that a file appears or a time has come. */
export function startHooks(program: Program, options: HooksOptions): void {
  const { writeLog, home, atQuit } = program;
  const { hooks, settings, chats, notifications } = options;
  const { showChatWindow } = options.chatWindow;
  const { hookStore, notifyHookChanged } = hooks;
  const runner = createHookRunner({
    services: chats.services,
    store: hookStore,
    approvals: chats.approvals,
    // A run needs the chat window but mustn't push it in front of the user.
    prepareWindow: () => showChatWindow({ show: false }),
    onChange: (hookId, invocationId) => notifyHookChanged(hookId, "changed", invocationId),
  });
  const hookDispatcher = createHookDispatcher({
    store: hookStore,
    runInvocation: runner.runHookInvocation,
    // Names the first invocation of the hook's list, or none if the hook hasn't run yet.
    onChange: (hookId) => notifyHookChanged(hookId, "changed", hookStore.invocations(hookId)[0]?.id),
  });
  const sources = createHookSources({
    store: hookStore,
    home,
    onEvent(hookId, event) {
      const path = textOf(recordOf(event.payload).path);
      // A file that the hook's own run is writing must not count as an event. Otherwise a hook
      // that writes into its watched folder would start itself again and again.
      if (!runner.isWriting(hookId, path)) hookDispatcher.dispatch(hookId, event);
    },
    onPaused({ id, name }, reason) {
      // Stops the hook's dispatching without aborting what is under way; the pages and the user
      // hear of the pause afterwards.
      hookDispatcher.stop(id, { abort: false });
      notifyHookChanged(id, "paused");
      const title = `Hook paused: ${name}`;
      notifications.add({ kind: "HOOK_PAUSED", title, detail: reason, link: `hook:${id}` });
    },
    log: writeLog,
  });
  // Windows that are closing hear nothing of it.
  atQuit("hooks", () => {
    // The order matters: first no new events, then no more dispatching, and last the store is
    // written, so that it includes what the other two changed while they ended.
    sources.dispose();
    hookDispatcher.dispose();
    hookStore.flush();
  });
  // The change concerns no single hook, so it carries no id.
  settings.changes.on("hooks", () => notifyHookChanged("", "settings"));
  registerHookIpc(program, { hooks, dispatcher: hookDispatcher, sources, settings, chats });
  // Comes last, as events may follow from it and need everything above. Not awaited, so that the
  // program's start doesn't hang on it.
  void sources.syncHookSources();
}
