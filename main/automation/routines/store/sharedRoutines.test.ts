/*
 * Feeds one delivery of three documents through the handler, then looks at the offers and at one
 * entry found by its id. The documents mix good, duplicate and broken entries with a document of
 * an unknown format, and still no error comes back. A second delivery with nothing usable shows
 * that an error is told and the earlier offers are gone.
 */
import { expect, test } from "vitest";
import type { FeedItem } from "../../../connectors/feeds/feedIndex.ts";
import { createSharedRoutines } from "./sharedRoutines.ts";

test("the newest of each shared routine is on offer, unless one with its name is installed", () => {
  const shared = createSharedRoutines();
  const item = {} as FeedItem;
  const apply = (...documents: unknown[]) =>
    shared.routinesFeedHandler.apply(
      documents.map((document) => ({ item, document })),
      { appVersion: "1" },
    );
  // Each entry claims to be graduated with 9 clean runs, which must come back as false and 0.
  const entry = (id: string, tool: string, more = {}) => ({
    id,
    routine: { name: `n_${id}`, steps: [{ tool }], graduated: true, cleanRuns: 9 },
    ...more,
  });
  const provenance = { author: "Ann\n", url: "http://example.org", registries: ["", "npm"] };
  // The upper-case id and the routine that is only in a bundle must end up as an offer with the id
  // "c".
  const inBundle = { id: "C", bundle: { routine: { name: "wrapped", steps: [{ tool: "x" }] } } };
  const documents = [
    {
      format: 1,
      routines: [entry("a", "new", { provenance }), inBundle, { id: "?" }, { id: "d", routine: {} }],
    },
    { format: 2 },
    { format: 1, routines: [entry("a", "old"), entry("b", "old")] },
  ];
  expect(apply(...documents)).toBe("");
  // The older "a" gives way to the one delivered first, and "b" is left out because its name `n_b`
  // is installed.
  expect(shared.sharedRoutineOffers(["n_b"]).map(({ id }) => id)).toEqual(["a", "c"]);
  expect(shared.findSharedRoutine("a")).toMatchObject({
    title: "n_a",
    requires: ["new"],
    routine: { cleanRuns: 0, graduated: false },
    provenance: { author: "Ann", url: "", registries: ["npm"] },
  });
  expect(apply({ format: 2 }, null)).toBe("unsupported routines format 2");
  expect(shared.sharedRoutineOffers([])).toEqual([]);
});
