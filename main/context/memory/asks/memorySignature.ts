/** What an ask is about and where it was made, in the form by which memory finds it again. */
import { redactForMemory } from "../../../../common/text/redaction.ts";
import { foldLower } from "../../../../common/text/text.ts";
import type { MemorySignature } from "../../../turn/runners/turnMemory.ts";

export interface AskedIn {
  frontApp?: string;
  windowTitle?: string;
  intent?: string;
  home?: string;
}

const memoryStopWords = new Set(
  "the a an of to in on for and or my me i this that it is please can you".split(" "),
);
const keySeparator = "\u0001";
/** In characters: what is kept of each end of a long ask, and what is read there, so that no secret is cut in two. */
const [keptOfEnd, readOfEnd] = [1000, 20_000];

export function makeMemorySignature({
  frontApp = "",
  windowTitle = "",
  intent = "",
  home = "",
}: AskedIn): MemorySignature {
  const app = foldLower(frontApp);
  const foldedHome = foldLower(home);
  const title = foldedWithoutSecrets(windowTitle);
  const titlePattern = foldedHome ? title.replaceAll(foldedHome, "~") : title;
  const ask = foldedWithoutSecrets(intent);
  const bare = ask.replace(/(?<![.!?:])[.!?:]+$/, "").trimEnd();
  const keywords = textKeywords(bare);
  const questions = ask.split(/(?<=[.!?])\s/).filter((sentence) => sentence.trim().endsWith("?"));
  const coarseKey = app + keySeparator + titlePattern;
  return {
    app,
    titlePattern,
    intent: bare,
    keywords,
    questionKeywords: questions.length > 0 ? textKeywords(questions.join(" ")) : keywords,
    coarseKey,
    fullKey: coarseKey + keySeparator + bare,
  };
}

/**
 * Folding first could break a secret into pieces that nothing recognises, and only folding brings one together with its
 * name on the line above.
 */
function foldedWithoutSecrets(text: string): string {
  return redactForMemory(foldLower(withoutSecrets(text))).clean;
}

/** A long ask is mostly pasted text, with what is wanted before or behind it: memory would drown in the middle. */
function withoutSecrets(ask: string): string {
  if (ask.length <= 2 * keptOfEnd) return redactForMemory(ask).clean;
  const begin = redactForMemory(ask.slice(0, readOfEnd)).clean.slice(0, keptOfEnd);
  const end = redactForMemory(ask.slice(-readOfEnd)).clean.slice(-keptOfEnd);
  return `${begin} … ${end}`;
}

/** The words that tell something, each once; what stands for a secret tells nothing. */
export function textKeywords(text: string): string[] {
  const words = text
    .toLowerCase()
    .replace(/\[redacted:[a-z]+\]/g, " ")
    .split(/[^a-z0-9]+/)
    .filter((word) => word.length > 1 && !memoryStopWords.has(word));
  return [...new Set(words)];
}

/** The same for two asks with the same words in another order. */
export function keywordSetKey({ keywords }: { keywords: readonly string[] }): string {
  const words = keywords.map((word) => word.trim().toLowerCase()).filter(Boolean);
  return [...new Set(words)].sort().join(" ");
}
