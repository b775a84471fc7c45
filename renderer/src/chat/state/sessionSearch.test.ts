/*
 * Checks how title matches and transcript matches are combined, and when a batch of results leaves
 * the search record untouched. The cases share three rows and one running search, "s2" for "cats".
 */
import { expect, test } from "vitest";
import type { SessionListRow, SessionMatch } from "../../../../common/sessions/sessionRecords.ts";
import { filterSessions, mergeSearchResults, noSearch } from "./sessionSearch.ts";

const rows = ["Red cats", "Dogs", "Birds and  CATS"].map((title) => ({ id: title, title }) as SessionListRow);
const running = { ...noSearch, requestId: "s2", query: "cats", scanning: true };
const said = (id: string): SessionMatch => ({ id, where: "transcript", snippet: `…${id}…` });
const batch = (matches: SessionMatch[], requestId = "s2", done = false) =>
  ({ requestId, query: "cats", where: "transcript", matches, done }) as const;
const found = (query: string, search = running) => filterSessions(rows, query, search).map(({ id }) => id);

test("titles are found at once, then what was said, each chat once", () => {
  expect(found(" cats ")).toEqual(["Red cats", "Birds and  CATS"]);
  // "Red cats" is already found by its title and "gone" has no row, so only "Dogs" is added, after
  // the titles.
  const merged = mergeSearchResults(running, batch([said("Dogs"), said("Red cats"), said("gone")]));
  expect(found("cats", merged)).toEqual(["Red cats", "Birds and  CATS", "Dogs"]);
  // The transcript matches belong to "cats"; for another query only titles count.
  expect(found("dog", merged)).toEqual(["Dogs"]);
  expect(found(" ", merged)).toHaveLength(3);
});

test("an older search and a batch without news change nothing", () => {
  expect(mergeSearchResults(running, batch([said("Dogs")], "s1"))).toBe(running);
  // Identity is compared, not content: a title match adds no snippet, and the search is still
  // scanning.
  expect(mergeSearchResults(running, batch([{ id: "Dogs", where: "title", snippet: "" }]))).toBe(running);
  expect(mergeSearchResults(running, batch([], "s2", true)).scanning).toBe(false);
});
