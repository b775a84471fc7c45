/** What happens when the user pulls a trigger: what it asks for is captured, and it starts or waits in a composer. */
import { type PulledTrigger, triggerActionPlan } from "../../../common/triggers/trigger.ts";
import { expandTrigger, triggerPlaceholderNeeds } from "../../automation/triggers/triggerExpansion.ts";
import { normalizeContextLevel } from "../../context/desktop/frontWindow.ts";
import {
  collapseBlanks,
  templateVariables,
  triggerPromptText,
} from "../../context/desktop/templateVariables.ts";
import type { ChatTurnRequest } from "../../turn/runners/chatTurnPreparation.ts";
import type { DesktopSight } from "../captures/desktopSight.ts";
import { prefillOf, type TriggerDraft, type TriggerDrafts } from "../chats/triggerDrafts.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { MiniWindow } from "../windows/miniWindow.ts";
import type { TriggerStore } from "./triggerStore.ts";

/**
 * A longer model name is cut to this length, not refused.
 */
const maxModelCharacters = 200;

export interface PullTriggerOptions extends Pick<MiniWindow, "prefillMini" | "prefillComposer"> {
  settings: Pick<SettingsArea, "store">;
  triggers: Pick<TriggerStore, "currentTriggers">;
  triggerDraftStore: TriggerDrafts;
  sight: DesktopSight;
  /** Ends the draft that waits, and runs the request where it belongs. */
  start(request: ChatTurnRequest, display: "none" | "mini" | "full"): void;
}

/**
 * Resolves with `ok: false` for an unknown trigger or when the screen may not be captured.
 * Whatever else fails, such as reading the clipboard, rejects and is left to the caller.
 */
export async function pullTrigger(
  { settings, triggers, triggerDraftStore, sight, start, prefillMini, prefillComposer }: PullTriggerOptions,
  id: unknown,
): Promise<PulledTrigger> {
  const trigger = triggers.currentTriggers().find((one) => one.id === id);
  if (!trigger) return { ok: false, error: "unknown-trigger" };
  // A placeholder in the text or an entry in the trigger's `captures` is each enough to ask for
  // something. What neither asks for isn't read: the clipboard then counts as empty text and the
  // context is the base one.
  const needs = triggerPlaceholderNeeds(triggerPromptText(trigger));
  const level = normalizeContextLevel(settings.store.load().captureContextLevel);
  const looksAtApp = needs.activeApp || trigger.captures.includes("activeApp");
  const context = looksAtApp ? await sight.readContext(level) : sight.baseContext();
  const clipboardText =
    needs.clipboard || trigger.captures.includes("clipboard") ? await sight.readClipboard() : "";
  // Comes after context and clipboard, whose values it fills in, and before the screenshot,
  // because only the expansion tells whether one is needed.
  const expansion = expandTrigger(trigger, templateVariables({ context, clipboardText }));
  // Access is checked before the capture, and a refusal ends the pull before anything is started
  // or drafted.
  if (expansion.needsScreenshot && !(await sight.mayCapture())) return { ok: false, error: "screen-access" };
  const capture = expansion.needsScreenshot ? await sight.captureScreen(context) : null;

  const { cwd, model, contextSlice } = expansion;
  // Holds everything but the prompt: a start adds the expanded one, while a draft keeps its prompt
  // beside the request.
  const request: TriggerDraft["request"] = {
    capture,
    sessionContext: context,
    forceNew: true,
    contextExtra: contextSlice,
    ...(cwd && { cwdOverride: cwd }),
    ...(model && { modelOverride: model.slice(0, maxModelCharacters) }),
    sessionMeta: { trigger: { id: trigger.id, icon: trigger.icon } },
  };
  const { action, requiresInput, display } = triggerActionPlan(trigger);
  if (action === "start") {
    start({ ...request, prompt: expansion.prompt }, display);
    return { ok: true, action, display };
  }
  const isOpen = expansion.inputRange !== null;
  // Without a place for input, the user is to write on at the end. A prompt that collapses to "Fix
  // this" becomes "Fix this " with its blank, 9 characters long, and the range is 9 to 9. A prompt
  // with such a place stays untouched, since its range counts characters of that very text.
  const prompt = isOpen ? expansion.prompt : `${collapseBlanks(expansion.prompt)} `;
  const inputRange = expansion.inputRange ?? { start: prompt.length, end: prompt.length };
  const draft = triggerDraftStore.issue({
    prompt,
    inputRange,
    requiresInput,
    triggerId: trigger.id,
    request,
  });
  // Only "mini" goes to the mini window; another display fills the composer.
  (display === "mini" ? prefillMini : prefillComposer)(prefillOf(draft));
  return { ok: true, action, display };
}
