/** The routines that others publish for the user, as a feed delivers them. Nothing of them is installed or run here. */
import { isRecord, textOf } from "../../../../common/records.ts";
import type { CatalogRoutine, Routine, RoutineBundle } from "../../../../common/routines/routine.ts";
import { shortField } from "../../../../common/text/text.ts";
import type { FeedHandler } from "../../../connectors/feeds/deliveryFeeds.ts";
import { gather, provenanceOf } from "../../../connectors/feeds/feedFields.ts";
import { feedName } from "../../../connectors/feeds/feedIndex.ts";
import { normalizeRoutine } from "../plan/routineRecords.ts";
import { writeRoutineBundle } from "./routineBundle.ts";

export interface SharedRoutine {
  id: string;
  routine: Routine;
  title: string;
  summary: string;
  provenance: CatalogRoutine["provenance"];
  /** The tools that its steps call. */
  requires: string[];
  /**
   * Written anew from the normalized routine, so it can differ from a bundle that the document
   * brought along.
   */
  bundle: RoutineBundle;
  delivered: true;
}

/**
 * Counts the raw entries of one document, so broken ones and duplicates use up places too.
 */
const maxRoutines = 100;

/**
 * Only a wrong document as a whole gives an error. Broken entries are skipped silently, and a
 * `routines` that is missing or no list gives no entries and an empty error.
 */
export function parseSharedRoutinesDocument(value: unknown): { entries: SharedRoutine[]; error: string } {
  const refuse = (error: string) => ({ entries: [], error });
  if (!isRecord(value)) return refuse("routines document is not an object");
  if (value.format !== 1) return refuse(`unsupported routines format ${textOf(value.format)}`);
  const entries = new Map<string, SharedRoutine>();
  for (const given of Array.isArray(value.routines) ? value.routines.slice(0, maxRoutines) : []) {
    const entry = parseSharedRoutineEntry(given);
    // Within a document the first entry with an id wins, and later ones are dropped.
    if (entry && !entries.has(entry.id)) entries.set(entry.id, entry);
  }
  return { entries: [...entries.values()], error: "" };
}

/**
 * Returns null for an entry without a usable id or without steps, so that the caller can skip it
 * and go on.
 */
export function parseSharedRoutineEntry(value: unknown): SharedRoutine | null {
  if (!isRecord(value)) return null;
  // Lowered before the check and before duplicates are compared, so "C" and "c" are the same
  // routine.
  const id = shortField(value.id, 64).toLowerCase();
  if (!feedName.test(id)) return null;
  const inBundle = isRecord(value.bundle) ? value.bundle.routine : undefined;
  // A routine given directly goes before the one in a bundle, even if it is an empty object and
  // the bundled one would be complete.
  const plan = [value.routine, inBundle].find(isRecord);
  // The last two fields must stay behind the spread: they overwrite what the document claims, so a
  // delivered routine starts with no clean runs and not graduated.
  const routine = normalizeRoutine({ ...plan, cleanRuns: 0, graduated: false }, { id });
  if (!routine || routine.steps.length === 0) return null;
  const bundle = writeRoutineBundle(routine);
  return {
    id,
    routine,
    title: shortField(value.title, 120) || routine.name,
    summary: shortField(value.summary, 800) || routine.description,
    provenance: provenanceOf(value.provenance),
    requires: bundle.requires,
    bundle,
    delivered: true,
  };
}

export interface SharedRoutines {
  /** Takes in what the feed of routines delivers. */
  routinesFeedHandler: FeedHandler;
  /** Those whose routine isn't among these names. */
  sharedRoutineOffers(installed: readonly string[]): SharedRoutine[];
  /**
   * Looks through all current offers, also those that `sharedRoutineOffers` leaves out as
   * installed. The id must be in lower case, as the entries keep it.
   */
  findSharedRoutine(id: string): SharedRoutine | undefined;
}

export function createSharedRoutines(): SharedRoutines {
  // Shared by the handler and both lookups. A delivery replaces the whole list and doesn't add to
  // it.
  let offers: readonly SharedRoutine[] = [];
  return {
    routinesFeedHandler: {
      feed: "routines",
      title: "Shared routines",
      summary:
        "Routines your workspace publishes, offered on the Routines page. Nothing is installed or run until you take one.",
      apply: (installed) =>
        gather(installed, parseSharedRoutinesDocument, (entries) => {
          offers = entries;
        }),
    },
    // Compares the routine's name, not its id or title, and does so at each call, so the caller
    // has to pass the names as they are now.
    sharedRoutineOffers: (installed) => offers.filter(({ routine }) => !installed.includes(routine.name)),
    findSharedRoutine: (id) => offers.find((offer) => offer.id === id),
  };
}
