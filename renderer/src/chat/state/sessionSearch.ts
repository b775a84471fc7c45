/** Finds past chats: by their titles at once, by what was said in them as the main process tells it. */
import type { HistoryRow, SessionSearchBatch } from "../../../../common/sessions/sessionRecords.ts";
import { foldForMatch } from "../../../../common/text/text.ts";

export interface SessionSearchState {
  requestId: string;
  query: string;
  /** Sessions that were found by their transcripts, in the order of arrival. */
  ids: readonly string[];
  snippets: ReadonlyMap<string, string>;
  scanning: boolean;
}

export const noSearch: SessionSearchState = {
  requestId: "",
  query: "",
  ids: [],
  snippets: new Map(),
  scanning: false,
};

/** The same record when the batch says nothing new. */
export function mergeSearchResults(
  state: SessionSearchState,
  { requestId, matches, done }: SessionSearchBatch,
): SessionSearchState {
  if (!state.requestId || requestId !== state.requestId) return state;
  const snippets = new Map(state.snippets);
  for (const { id, where, snippet } of matches) {
    if (id && where === "transcript" && !snippets.has(id)) snippets.set(id, snippet);
  }
  const scanning = !done;
  if (snippets.size === state.snippets.size && scanning === state.scanning) return state;
  return { ...state, ids: [...snippets.keys()], snippets, scanning };
}

export function filterSessions(
  rows: readonly HistoryRow[],
  query: string,
  search: SessionSearchState,
): readonly HistoryRow[] {
  const folded = foldForMatch(query);
  if (!folded) return rows;
  const titled = rows.filter(({ title }) => foldForMatch(title).includes(folded));
  if (foldForMatch(search.query) !== folded) return titled;
  const shown = new Set(titled.map(({ id }) => id));
  const byId = new Map(rows.map((row) => [row.id, row]));
  const said = search.ids.flatMap((id) => (shown.has(id) ? [] : (byId.get(id) ?? [])));
  return [...titled, ...said];
}
