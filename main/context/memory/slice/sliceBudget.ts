/** Fits what memory has to tell into the room it has in a prompt. */
import { joinPromptParts } from "../../../../common/text/text.ts";

const sectionIds = ["cwd", "destinations", "precedents", "facts", "affinity", "vocabulary"] as const;
export type SectionId = (typeof sectionIds)[number];

export interface SliceSection {
  id: SectionId;
  /** From the longest form to the shortest; none when there is nothing to say. */
  variants: readonly string[];
}

export type Served = Record<SectionId, number>;

const defaultBudget = 1200;

export interface FitOptions {
  /** In characters. */
  budget?: number;
  /** Gets one text for each section. */
  assemble?: (texts: readonly string[]) => string;
}

/** Later sections shrink first, and all of them before any is left out. */
export function fitSectionsToBudget(
  sections: readonly SliceSection[],
  { budget = defaultBudget, assemble = (texts) => joinPromptParts(...texts) }: FitOptions = {},
): { text: string; served: Served } {
  /** The index of the variant in use; -1: left out. */
  const used: number[] = sections.map(({ variants }) => (variants.length > 0 ? 0 : -1));
  const assembled = () => assemble(sections.map(({ variants }, index) => variants[used[index] ?? -1] ?? ""));

  function shrink(): boolean {
    const shrinkable = sections.findLastIndex(
      ({ variants }, index) => used[index] !== -1 && (used[index] ?? 0) < variants.length - 1,
    );
    if (shrinkable >= 0) {
      used[shrinkable] = (used[shrinkable] ?? 0) + 1;
      return true;
    }
    if (used.filter((index) => index >= 0).length < 2) return false;
    used[used.findLastIndex((index) => index >= 0)] = -1;
    return true;
  }

  let text = assembled();
  while (text.length > budget && shrink()) text = assembled();
  const served = Object.fromEntries(sectionIds.map((id) => [id, 0])) as Served;
  for (const [index, { id, variants }] of sections.entries()) {
    const variant = used[index] ?? -1;
    if (variant >= 0) served[id] = variants.length - variant;
  }
  return { text: hardTrimSlice(text, budget), served };
}

/** Keeps whole lines from the start, behind a note of how much is missing. */
export function hardTrimSlice(text: string, budget: number): string {
  if (text.length <= budget) return text;
  const note = (elided: number) => `[memory slice truncated: ${elided} chars elided]`;
  const room = Math.max(0, budget - note(text.length).length - 1);
  const lineEnd = text.lastIndexOf("\n", room);
  const kept = text.slice(0, lineEnd > 0 ? lineEnd : room);
  const head = note(text.length - kept.length);
  if (head.length > budget) return "";
  return kept ? `${head}\n${kept}` : head;
}
