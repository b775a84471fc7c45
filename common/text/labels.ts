/** Texts on a page that mix the program's own words with words from outside. */
import { fenceThirdPartyText, type ThirdPartyFence } from "./fences.ts";
import {
  isInvisibleControl as isControlOrInvisible,
  isWhitespaceLike as isSpaceLike,
  compositeKey as labelKey,
  cleanText as neutraliseLabel,
  quoteText as quoteLabel,
} from "./text.ts";

export { isControlOrInvisible, isSpaceLike, labelKey, neutraliseLabel, quoteLabel };

export const provenanceNote = (lead: string, options?: ThirdPartyFence): string =>
  fenceThirdPartyText(lead, options);

export const labelSeparator = " · ";

/** Own words stand as they are; outside words are always quoted, so that a reader can tell them apart. */
export type LabelPart = { mivo: string } | { theirs: unknown };

/** Joins the parts that aren't empty. */
export function joinLabel(parts: readonly LabelPart[], separator = labelSeparator): string {
  return parts
    .map((part) =>
      "mivo" in part ? part.mivo.trim() : neutraliseLabel(part.theirs) && quoteLabel(part.theirs),
    )
    .filter((text) => text !== "")
    .join(separator);
}
