/** Holds what a pulled trigger put into a composer until the user sends it, or it grows old. */
import type { InputRange } from "./triggerExpansion.ts";

/** How a draft ended. */
export type DraftEnd = "claimed" | "cancelled" | "replaced" | "expired";

export interface PromptDraft {
  prompt: string;
  /** The part that is the user's to change; null when all of it is. */
  inputRange: InputRange | null;
  /** It can't be sent while that part is empty. */
  requiresInput: boolean;
}

export type IssuedDraft<Draft> = Readonly<Draft & { token: string }>;

export type DraftClaim<Draft> =
  | { status: "claimed" | "input-required" | "draft-mismatch"; draft: IssuedDraft<Draft> }
  | { status: "token-mismatch" | "expired" };

export interface TriggerDraftStore<Draft extends PromptDraft> {
  /** Takes the place of the draft that waits. */
  issue(draft: Draft): IssuedDraft<Draft>;
  peek(): IssuedDraft<Draft> | null;
  /** Gives the draft out with the text as the user sends it; one that doesn't fit goes on waiting. */
  claim(token: string, text: string): DraftClaim<Draft>;
  cancel(token: string): { status: "cancelled" | "expired" | "token-mismatch" };
}

export interface TriggerDraftOptions {
  now?: () => number;
  ttlMs?: number;
  onResolved?: (end: { token: string; status: DraftEnd }) => void;
}

interface Slot<Draft> {
  draft: IssuedDraft<Draft>;
  issuedAt: number;
  /** What stands before and after the part that is the user's. */
  fixed: [before: string, after: string] | null;
}

export function createTriggerDraftStore<Draft extends PromptDraft>({
  now = Date.now,
  ttlMs = 600_000,
  onResolved = () => {},
}: TriggerDraftOptions = {}): TriggerDraftStore<Draft> {
  let slot: Slot<Draft> | null = null;
  let count = 0;

  function resolve(status: DraftEnd): void {
    const token = slot?.draft.token;
    slot = null;
    if (token) onResolved({ token, status });
  }

  /** The draft that waits; one that is too old ends here. */
  function waiting(): Slot<Draft> | null {
    if (slot && now() - slot.issuedAt >= ttlMs) resolve("expired");
    return slot;
  }

  /** Only the draft of that token. */
  function find(token: string): Slot<Draft> | { status: "token-mismatch" | "expired" } {
    if (slot?.draft.token !== token) return { status: "token-mismatch" };
    return waiting() ?? { status: "expired" };
  }

  return {
    issue(given) {
      const { prompt, inputRange, requiresInput } = given;
      if (requiresInput && !inputRange) throw new TypeError("a required-input draft must have an inputRange");
      if (slot) resolve("replaced");
      const issuedAt = now();
      const token = `td_${Math.trunc(issuedAt).toString(36)}_${(++count).toString(36)}`;
      const draft = Object.freeze({ ...given, token });
      const fixed: Slot<Draft>["fixed"] = inputRange && [
        prompt.slice(0, inputRange.start),
        prompt.slice(inputRange.end),
      ];
      slot = { draft, issuedAt, fixed };
      return draft;
    },
    peek: () => waiting()?.draft ?? null,
    claim(token, text) {
      const found = find(token);
      if ("status" in found) return found;
      const { draft, fixed } = found;
      if (draft.requiresInput && text.trim() === draft.prompt.trim())
        return { status: "input-required", draft };
      if (fixed) {
        const [before, after] = fixed;
        const holdsBoth = text.length >= before.length + after.length;
        if (!holdsBoth || !text.startsWith(before) || !text.endsWith(after))
          return { status: "draft-mismatch", draft };
        const input = text.slice(before.length, text.length - after.length);
        if (draft.requiresInput && !input.trim()) return { status: "input-required", draft };
      }
      resolve("claimed");
      return { status: "claimed", draft: Object.freeze({ ...draft, prompt: text }) };
    },
    cancel(token) {
      const found = find(token);
      if ("status" in found) return found;
      resolve("cancelled");
      return { status: "cancelled" };
    },
  };
}
