/** What a pulled trigger has prepared for the message that the user is still writing. */
import type { PrefillMessage } from "../../../common/pages/pageRecords.ts";
import type { IssuedDraft, PromptDraft, TriggerDraftStore } from "../../automation/triggers/triggerDrafts.ts";
import type { ChatTurnRequest } from "../../turn/runners/chatTurnPreparation.ts";

/** The turn that it becomes once it is sent. */
export interface TriggerDraft extends PromptDraft {
  triggerId: string;
  request: Omit<ChatTurnRequest, "prompt">;
}

export type TriggerDrafts = TriggerDraftStore<TriggerDraft>;

export function prefillOf({
  prompt,
  triggerId,
  token,
  inputRange,
}: IssuedDraft<TriggerDraft>): PrefillMessage {
  return { text: prompt, triggerId, prefillKey: token, inputRange };
}

export type DraftedTurn =
  { ok: true; request: ChatTurnRequest; isFromTrigger: boolean } | { ok: false; error: string };

/** The turn of a message. One without a key is only what it says. */
export function claimTriggerDraft(drafts: TriggerDrafts, prompt: string, key: unknown): DraftedTurn {
  if (typeof key !== "string" || !key) return { ok: true, request: { prompt }, isFromTrigger: false };
  const claim = drafts.claim(key, prompt);
  if (claim.status !== "claimed") return { ok: false, error: claim.status };
  return { ok: true, request: { ...claim.draft.request, prompt }, isFromTrigger: true };
}

/** The draft with a key, or the one that waits; false when there is none. */
export function cancelTriggerDraft(drafts: TriggerDrafts, key?: string): boolean {
  const token = key || drafts.peek()?.token;
  return token !== undefined && drafts.cancel(token).status === "cancelled";
}
