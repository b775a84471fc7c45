/** What the tool that looks for places found before. */
import type { LocateBindings } from "../../../../common/tools/services.ts";
import type { MemoryStore } from "../store/memoryStore.ts";
import {
  bumpDestination,
  type DestinationRecord,
  firstExisting,
  listDestinations,
  type Surroundings,
  upsertDestination,
} from "./destinations.ts";
import { fromHomeLocator, isPathLocator, locatorBaseName, toHomeLocator } from "./locators.ts";
import type { PathProbe } from "./pathProbe.ts";

/** Counted only where it found what a label stands for. */
export const locateTool = "locate";

export interface LocateBindingsOptions extends Surroundings {
  store: MemoryStore;
  probe: PathProbe;
  now: () => number;
}

export function createLocateBindings({ store, probe, home, now }: LocateBindingsOptions): LocateBindings {
  // A place counts only while its evidence names this tool and its confidence is above zero, so
  // places noted by other tools alone are never handed out.
  const found = () =>
    listDestinations(store).filter(
      ({ evidence, confidence }) => Object.hasOwn(evidence.tools, locateTool) && confidence > 0,
    );
  // Labels match exactly, case included. The highest confidence comes first, and the later update
  // breaks a tie.
  const candidates = (label: string): DestinationRecord[] =>
    found()
      .filter(({ locator, labels }) => isPathLocator(locator) && labels.includes(label))
      .sort((one, other) => other.confidence - one.confidence || other.updated - one.updated);

  return {
    get size() {
      return found().length;
    },
    get(label) {
      // The candidates come best first and one is wanted, so a place that is gone gives way to the
      // next.
      const [place] = firstExisting(store, candidates(label), { probe, home, now: now(), count: 1 });
      return place && { path: fromHomeLocator(place.locator, home), at: place.evidence.lastUsed };
    },
    set(label, { path }) {
      if (!path) return null;
      const { repo, dir } = probe(path);
      const locator = toHomeLocator(path, home);
      // A repository is a folder too, so it has to be asked for first.
      const kind = repo ? "repo" : dir ? "dir" : "file";
      // With the base name as a second label, "my shop" found at "~/code/shop" also answers to
      // "shop".
      const labels = [label, locatorBaseName(locator)];
      return upsertDestination(store, { locator, kind, provenance: "used", labels, tool: locateTool }, now());
    },
    delete: (label) =>
      store.together(() => {
        // Nothing is removed here: get passes over a place once its confidence is no longer above
        // zero.
        for (const { locator } of candidates(label)) bumpDestination(store, locator, -1, now());
      }),
  };
}
