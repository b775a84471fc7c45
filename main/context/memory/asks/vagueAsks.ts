/** Asks that say too little alone, and what they may mean. */

import type { MemorySignature } from "../../../turn/runners/turnMemory.ts";
import type { MemoryEpisode } from "./memoryEpisode.ts";
import { textKeywords } from "./memorySignature.ts";
import type { ScoredPrecedent } from "./precedents.ts";
import { dominantReading, type ReadingUse, weighReadings } from "./readings.ts";

export const vagueAskPhrases: ReadonlySet<string> = new Set([
  "sort this out",
  "deal with this",
  "take care of this",
  "clean this up",
  "look into this",
  "handle this",
  "fix this up",
]);

export interface AmbiguityCheck {
  mode: "propose" | "proceed";
  candidates: ReadingCandidate[];
  reason: string;
}

export interface ReadingCandidate {
  reading: string;
  tools: string[];
  weight: number;
}

/** What no keyword is made of and says something all the same: letters of other scripts, and the 7 in "fix #7". */
const unkeyed = /[^\P{L}a-z]|\b[b-hj-z\d]\b/iu;

export function isVagueAsk(intent: string, keywords: readonly string[]): boolean {
  return vagueAskPhrases.has(intent) || (keywords.length < 2 && !unkeyed.test(intent));
}

/** Earlier asks that differ from this one, the most fitting first. */
export function distinctReadings(
  precedents: readonly ScoredPrecedent[],
  { max = 3, exclude = "" } = {},
): ReadingCandidate[] {
  const candidates = new Map<string, ReadingCandidate>();
  const folded = (text: string) => text.trim().toLowerCase();
  for (const { episode, score } of precedents) {
    if (candidates.size >= max) break;
    const { intent, tools } = episode;
    if (!intent || folded(intent) === folded(exclude) || !(score > 0) || candidates.has(intent)) continue;
    candidates.set(intent, { reading: intent, tools, weight: score });
  }
  return [...candidates.values()];
}

export function checkIntentAmbiguity({
  intent,
  keywords,
  precedents,
  max = 3,
}: {
  intent: string;
  keywords: readonly string[];
  precedents: readonly ScoredPrecedent[];
  max?: number;
}): AmbiguityCheck {
  const proceed = (reason: string): AmbiguityCheck => ({ mode: "proceed", candidates: [], reason });
  if (!isVagueAsk(intent, keywords)) return proceed("intent is specific enough");
  const candidates = distinctReadings(precedents, { max, exclude: intent });
  if (candidates.length < 2) return proceed("no competing readings to offer");
  return {
    mode: "propose",
    candidates,
    reason: "ambiguous intent with multiple known readings in this context",
  };
}

/**
 * Whether an ask may be what a later one means. What was answered without a tool was talk, and nothing can be done anew
 * with a secret that memory didn't keep.
 */
export function isReading({ intent, tools }: MemoryEpisode): boolean {
  return tools.length > 0 && !intent.includes("[redacted:") && !isSmallTalk(intent);
}

const smallTalk = new Set(
  `hello hi hey yo there mivo good morning afternoon evening how are thanks thank you thx so very much a lot great
  perfect nice cool cheers bye yes yeah yep no nope ok okay sure please hallo danke ja nein bonjour merci oui non hola
  gracias si`.split(/\s+/),
);

/** Nothing but greetings, thanks, yes or no: such an ask is no task, and stands for none. */
export function isSmallTalk(intent: string): boolean {
  return intent.split(/[^\p{L}']+/u).every((word) => !word || smallTalk.has(word));
}

/** Nobody means a long text by a word. */
const maxReadingCharacters = 500;

/**
 * Whether an earlier ask may stand for a vague one. "Sort this out" may mean anything; "deploy" only what has to do with
 * deploying, and "thanks" nothing that was done before.
 */
export function mayMean({ intent, keywords }: MemorySignature, reading: string): boolean {
  if (reading.length > maxReadingCharacters || isSmallTalk(intent)) return false;
  if (vagueAskPhrases.has(intent)) return true;
  const words = textKeywords(reading);
  return keywords.length > 0 && keywords.every((word) => words.includes(word));
}

/** "Deploy" is short for "deploy the shop", but whoever says "test" doesn't ask to "fix the test" again. */
function isShortFor({ intent, keywords }: MemorySignature, reading: string): boolean {
  return (
    vagueAskPhrases.has(intent) || textKeywords(reading).find((word) => !smallTalk.has(word)) === keywords[0]
  );
}

/** What a vague ask has nearly always meant; null when that isn't clear, or when it meant just what it says. */
export function usualReading(
  signature: MemorySignature,
  occasions: readonly ReadingUse[],
  now: number,
): string | null {
  const fitting = occasions.filter(
    ({ reading }) => mayMean(signature, reading) && isShortFor(signature, reading),
  );
  const reading = dominantReading(weighReadings(fitting, { now }), { totalCount: fitting.length });
  return reading === signature.intent ? null : reading;
}
