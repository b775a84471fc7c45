import { joinLabel } from "../../../common/text/labels.ts";

export interface SuggestionText {
  intent: unknown;
  destination?: { label?: unknown } | null;
}

/** What a suggestion proposes, and where when it has a place. */
export function suggestionLabel({ intent, destination }: SuggestionText): string {
  const label = destination?.label;
  if (!label) return joinLabel([{ theirs: intent }]);
  return joinLabel([{ theirs: intent }, { mivo: "in" }, { theirs: label }], " ");
}
