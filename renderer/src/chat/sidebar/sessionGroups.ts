/** Puts past chats in groups by the project they worked in. */
import { newestFirst } from "../../../../common/sessions/newestFirst.ts";
import type { HistoryRow, SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import { folderName } from "../../../../common/sessions/workingFolder.ts";

export interface SessionGroup {
  /**
   * The path of a project, or one of the constants below. Folding and paging remember a group by
   * it, so it must stay the same from one grouping to the next.
   */
  key: string;
  kind: "project" | "none" | "hook" | "unreadable";
  /** Of projects only. */
  path: string;
  name: string;
  /**
   * The label of the project, or its path if it has none; empty for the other kinds.
   */
  detail: string;
  sessions: HistoryRow[];
}

/** They begin with a blank, which no path does. */
const noProjectKey = " no-project";
/**
 * All hooks share this one group, whatever they belong to.
 */
const hooksKey = " hooks";
const unreadableKey = " unreadable";

/**
 * Chats that a group shows at first, and how many each further page adds.
 */
export const sessionPageSize = 10;

/** Newest first, as are the chats in them; what can't be read comes last. */
export function groupSessions(rows: readonly HistoryRow[]): SessionGroup[] {
  // A Map keeps the order in which keys were added. As the rows come newest first, each group gets
  // its place from its newest chat.
  const groups = new Map<string, SessionGroup>();
  for (const row of newestFirst(rows)) {
    const key = groupKey(row);
    const group = groups.get(key) ?? openGroup(key, row);
    groups.set(key, group);
    group.sessions.push(row);
  }
  const isLast = ({ kind }: SessionGroup) => Number(kind === "unreadable");
  // The sort is stable and compares only 0 with 1, so the unreadable group moves to the end and
  // the others keep their order.
  return [...groups.values()].sort((one, other) => isLast(one) - isLast(other));
}

function groupKey(row: HistoryRow): string {
  if (row.kind === "hook") return hooksKey;
  // An empty path counts as no project too, not just null.
  return row.kind === "unreadable" ? unreadableKey : row.projectPath || noProjectKey;
}

function openGroup(key: string, row: HistoryRow): SessionGroup {
  // Built anew at each call, since the caller pushes rows into the array; a shared one would mix
  // the groups.
  const empty = { key, path: "", detail: "", sessions: [] };
  if (row.kind === "hook") return { ...empty, kind: row.kind, name: "Hooks" };
  const { kind, projectPath, projectLabel } = row;
  if (kind === "unreadable") return { ...empty, kind, name: "Could not be read" };
  if (!projectPath) return { ...empty, kind: "none", name: "No project" };
  const detail = projectLabel || projectPath;
  // The name is taken from the label where there is one, so "~/work/site" gives "site".
  return { ...empty, kind: "project", path: projectPath, name: folderName(detail), detail };
}

export type SessionStatus = "blocked" | "working" | "unread" | "idle";

export const sessionStatusWords: Record<SessionStatus, { title: string; spoken: string }> = {
  blocked: { title: "Waiting for you — approval required", spoken: "Approval required" },
  working: { title: "Working…", spoken: "Working…" },
  unread: { title: "Unread responses", spoken: "Unread responses" },
  idle: { title: "No unread responses", spoken: "" },
};

/**
 * The first sign that holds wins. A chat that works, has news and waits for an approval is
 * "blocked", because only the user can move it on.
 */
export function sessionStatus(
  { id, working, unread }: SessionListRow,
  {
    pendingApprovalSessions,
    runningJobs,
  }: { pendingApprovalSessions: ReadonlySet<string>; runningJobs: ReadonlySet<string> },
): SessionStatus {
  if (pendingApprovalSessions.has(id)) return "blocked";
  // A job may still run when the turn is over, so either is enough.
  if (runningJobs.has(id) || working) return "working";
  return unread ? "unread" : "idle";
}
