/** The room that the user's own instructions have in every prompt. */
import { customInstructionsLimit } from "../../../../../common/settings/settingDefaults.ts";
import { clippingMarker } from "../../../../../common/text/text.ts";

const byteLength = (text: string) => new TextEncoder().encode(text).length;

export interface InstructionsBudget {
  used: number;
  limit: number;
  remaining: number;
  /** The part that is used, 0 to 1. */
  ratio: number;
  nearLimit: boolean;
  full: boolean;
}

export function customInstructionsBudget(text: string, limit = customInstructionsLimit): InstructionsBudget {
  const used = byteLength(text);
  const remaining = Math.max(0, limit - used);
  return {
    used,
    limit,
    remaining,
    ratio: limit === 0 ? 1 : Math.min(1, used / limit),
    nearLimit: remaining <= limit / 10,
    full: used >= limit,
  };
}

/** As many whole characters as fit. */
export function utf8Prefix(text: string, budget: number): string {
  let used = 0;
  let end = 0;
  for (const character of text) {
    used += byteLength(character);
    if (used > budget) break;
    end += character.length;
  }
  return text.slice(0, end);
}

export function clipCustomInstructions(
  text: string,
  limit = customInstructionsLimit,
): { text: string; clipped: boolean } {
  return byteLength(text) <= limit
    ? { text, clipped: false }
    : { text: utf8Prefix(text, limit), clipped: true };
}

/** Without the mark of the main process that it had to cut the text. Only a text that was cut is as long as that. */
export function stripClipMarker(text: string, limit = customInstructionsLimit): string {
  const isCut = text.endsWith(clippingMarker) && byteLength(text) > limit - 4;
  return isCut ? text.slice(0, -clippingMarker.length) : text;
}
