/*
 * Sets up the saved triggers: their store, the page requests to list, save, delete and pull them,
 * and the requests about failures. A pull from a page and one from the rest of the program take
 * the same guarded path, which captures what is needed and then either starts a chat or task or
 * leaves a draft. The draft store is the one that the chats own, so starting a trigger also ends a
 * draft that waits there.
 */
import type { PulledTrigger, Trigger } from "../../../common/triggers/trigger.ts";
import type { DesktopSight } from "../captures/desktopSight.ts";
import type { OverlayCaptures } from "../captures/overlayCaptures.ts";
import type { ChatsArea } from "../chats/startChats.ts";
import { cancelTriggerDraft, prefillOf } from "../chats/triggerDrafts.ts";
import type { Program } from "../process/programFrame.ts";
import { reservedAccelerators } from "../settings/hotkeys.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { ChatWindow } from "../windows/chatWindow.ts";
import type { MiniWindow } from "../windows/miniWindow.ts";
import { registerFailureAsks } from "./failureAsks.ts";
import { pullTrigger } from "./pullTrigger.ts";
import { createTriggerStore } from "./triggerStore.ts";

export interface TriggersArea {
  currentTriggers(): Trigger[];
  pullTrigger(id: string): Promise<PulledTrigger>;
}

export interface TriggersOptions {
  settings: SettingsArea;
  chats: ChatsArea;
  sight: DesktopSight;
  captures: OverlayCaptures;
  chatWindow: ChatWindow;
  miniWindow: MiniWindow;
}

/** Prompts that the user saved, and fires with a click or a key. */
export function startTriggers(program: Program, options: TriggersOptions): TriggersArea {
  const { shell, env, pages, tell } = program;
  const { settings, chats, miniWindow } = options;
  const { triggerDraftStore, tasks } = chats;
  const triggers = createTriggerStore({
    settings,
    // A function, so that each save is checked against the settings of that moment.
    reserved: () => reservedAccelerators(settings.store.load(), env),
    platform: shell.app.platform,
    onChange: (changed) => tell("triggersChanged", { triggers: changed }),
  });

  async function pull(id: unknown): Promise<PulledTrigger> {
    try {
      return await pullTrigger(
        {
          ...options,
          triggers,
          triggerDraftStore,
          ...miniWindow,
          // The display settles the window first, then where the request runs. "none" shows
          // nothing and runs as a task.
          start(request, display) {
            cancelTriggerDraft(triggerDraftStore);
            if (display === "mini") miniWindow.showMiniWindow();
            else if (display === "full") miniWindow.exitMiniMode();
            // While the current chat is busy, "mini" and "full" also become a task, with `tellWhy`
            // set, so the turn that runs isn't replaced.
            if (display === "none") void tasks.startAsking(request);
            else if (chats.currentSession()?.busy) void tasks.startAsking(request, { tellWhy: true });
            else chats.startIn(display === "mini" ? "mini" : "chat", request);
          },
        },
        id,
      );
    } catch (error) {
      // Catches whatever `pullTrigger` throws, so callers get a result and not a rejection.
      options.captures.tellFailure(error, "trigger");
      return { ok: false, error: "screen-access" };
    }
  }

  pages.handle("listTriggers", () => ({
    triggers: triggers.currentTriggers(),
    barHidden: settings.store.load().triggerBarHidden,
  }));
  pages.handle("saveTrigger", (_, definition) => triggers.save(definition));
  pages.handle("deleteTrigger", (_, id) => triggers.delete(id));
  pages.handle("pullTrigger", (_, id) => pull(id));
  // Gives the waiting draft in the same form as a prefill, or the empty value of `peek` when there
  // is none.
  pages.handle("triggerDraftBootstrap", () => {
    const draft = triggerDraftStore.peek();
    return draft && prefillOf(draft);
  });
  // A page passes the key of the draft it means; a trigger that starts cancels without one.
  pages.handle("clearTriggerOpener", (_, key) => cancelTriggerDraft(triggerDraftStore, key));
  registerFailureAsks(program, options);
  // Hands out the guarded `pull`, not the imported function of the same name.
  return { currentTriggers: triggers.currentTriggers, pullTrigger: pull };
}
