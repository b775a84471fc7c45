/** Past and present sessions. */

import type { UnknownRecord } from "../../records.ts";
import type {
  FileRewindResult,
  HistoryRow,
  SessionListRow,
  SessionLoadView,
  SessionSearchBatch,
  SessionSearchSummary,
  SessionTriggerDraft,
  TurnDebugView,
} from "../../sessions/sessionRecords.ts";
import type { Trajectory } from "../../sessions/trajectory.ts";
import { event, eventToSender, request, shaped } from "./pageOperation.ts";

/**
 * No row states a channel, so each key is also the channel's name: `renameSession` uses
 * "mivo:rename-session". The shaped rows send one object, as `renameSession("s1", "Trip")` sends
 * `{ id: "s1", title: "Trip" }`. Leaving out `includeArtifacts` sends it as undefined, not as
 * false. `deleteSession` carries both lists in its reply even when `ok` is false.
 */
export const sessionRequests = {
  listSessions: request<[], HistoryRow[]>(),
  /** With a place in its log, which `earlier` gives, only the last turns before that. */
  loadSession: request<[id: string, upTo?: number | "end"], SessionLoadView>(),
  /** The user saw its last turn end. */
  markViewed: request<[id: string], void>(),
  rewindFileChanges: shaped<FileRewindResult>()((id: string, turnId: string) => [{ id, turnId }]),
  sessionScreenshot: request<[id: string], { dataUrl: string | null }>(),
  inspectSession: request<[id: string], Trajectory>(),
  exportSessionTrajectory: shaped<UnknownRecord>()((id: string, includeArtifacts?: boolean) => [
    { id, includeArtifacts },
  ]),
  turnDebug: shaped<TurnDebugView>()((id: string, kind: string, key: unknown) => [{ id, kind, key }]),
  renameSession: shaped<HistoryRow[]>()((id: string, title: string) => [{ id, title }]),
  archiveSession: request<[id: string], HistoryRow[]>(),
  unarchiveSession: request<[id: string], { sessions: HistoryRow[]; archived: SessionListRow[] }>(),
  listArchivedSessions: request<[], SessionListRow[]>(),
  searchSessions: request<
    [search: { query: string; requestId: string; limit?: number }],
    SessionSearchSummary
  >(),
  cancelSessionSearch: request<[requestId?: unknown], { ok: true }>(),
  deleteSession: request<
    [id: string],
    { ok: boolean; error?: string; sessions: HistoryRow[]; archived: SessionListRow[] }
  >(),
  triggerFromSession: request<
    [id: string],
    { ok: true; draft: SessionTriggerDraft } | { ok: false; error: string }
  >(),
};

/**
 * Every window hears of changed sessions, but batches of search results go only to the window that
 * asked, so a search in one window doesn't reach another. They come beside the reply of
 * `searchSessions`, which is a summary.
 */
export const sessionEvents = {
  sessionsChanged: event<{ sessions: HistoryRow[] }>(),
  sessionSearchResults: eventToSender<SessionSearchBatch>(),
};
