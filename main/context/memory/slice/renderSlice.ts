/** Puts together what the model is told before a turn. */
import { cleanText } from "../../../../common/text/text.ts";
import type { MemoryEpisode } from "../asks/memoryEpisode.ts";
import type { ScoredPrecedent } from "../asks/precedents.ts";
import type { ChosenPassage } from "../passages/facts.ts";
import type { DestinationRecord } from "../places/destinations.ts";
import { fitSectionsToBudget, type Served } from "./sliceBudget.ts";
import {
  assembleSlice,
  factVariants,
  folderVariants,
  placesVariants,
  precedentVariants,
  renderToolAffinity,
  renderVocabulary,
  variants,
} from "./sliceTexts.ts";
import { toolAffinity, userVocabulary } from "./toolStats.ts";

/** Where an ask is usually done, as far as it is told to the model. */
export type PlaceChoice =
  | { mode: "none" }
  | { mode: "preselect"; locator: string }
  | { mode: "split"; candidates: readonly { locator: string; share: number }[] };

export interface Recalled {
  /** The folder in which work in this window is done. */
  cwd: string | null;
  choice: PlaceChoice | null;
  /** Best first. */
  places: readonly DestinationRecord[];
  allPlaces: readonly DestinationRecord[];
  precedents: readonly ScoredPrecedent[];
  facts: readonly ChosenPassage[];
  /** The work that habits are read from. */
  episodes: readonly MemoryEpisode[];
  /** Whether the turn has a tool. */
  offers?(tool: string): boolean;
  now: number;
  budget?: number;
}

export function renderSlice({ now, budget, ...recalled }: Recalled): { text: string; served: Served } {
  const { cwd, choice, places, allPlaces, precedents, facts, episodes, offers } = recalled;
  return fitSectionsToBudget(
    [
      { id: "cwd", variants: folderVariants(cwd, choiceLine(choice)) },
      { id: "destinations", variants: placesVariants(places, { now, all: allPlaces }) },
      { id: "precedents", variants: precedentVariants(precedents, now) },
      { id: "facts", variants: factVariants(facts, now) },
      { id: "affinity", variants: renderToolAffinity(toolAffinity(episodes, { offers })) },
      { id: "vocabulary", variants: variants(renderVocabulary(userVocabulary(episodes))) },
    ],
    { budget, assemble: assembleSlice },
  );
}

function choiceLine(choice: PlaceChoice | null): string {
  switch (choice?.mode) {
    case "preselect":
      return `- Working directory for this ask (you usually use it for this): ${cleanText(choice.locator)}`;
    case "split": {
      const places = choice.candidates.map(({ locator }) => cleanText(locator)).join(", ");
      return `- Competing places for this ask (your past use is split): ${places}`;
    }
    default:
      return "";
  }
}
