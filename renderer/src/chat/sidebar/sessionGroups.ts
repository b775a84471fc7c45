/** Puts past chats in groups by the project they worked in. */
import type { HistoryRow, SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import { folderName } from "../../../../common/sessions/workingFolder.ts";

export interface SessionGroup {
  key: string;
  kind: "project" | "none" | "hook" | "unreadable";
  /** Of projects only. */
  path: string;
  name: string;
  detail: string;
  sessions: HistoryRow[];
  latest: number;
}

/** They begin with a blank, which no path does. */
const noProjectKey = " no-project";
const hooksKey = " hooks";
const unreadableKey = " unreadable";

export const sessionPageSize = 10;

export function groupSessions(rows: readonly HistoryRow[]): SessionGroup[] {
  const groups = new Map<string, SessionGroup>();
  for (const row of rows) {
    const opened = groupOf(row);
    const group = groups.get(opened.key) ?? opened;
    groups.set(opened.key, group);
    group.sessions.push(row);
    group.latest = Math.max(group.latest, timeOf(row));
  }
  for (const { sessions } of groups.values()) sessions.sort((one, other) => compareTimes(other, one));
  return [...groups.values()].sort((one, other) => {
    const isLast = ({ kind }: SessionGroup) => Number(kind === "unreadable");
    return isLast(one) - isLast(other) || compare(other.latest, one.latest);
  });
}

function groupOf(row: HistoryRow): SessionGroup {
  const empty = { path: "", detail: "", sessions: [], latest: Number.NEGATIVE_INFINITY };
  if (row.kind === "hook") return { ...empty, key: hooksKey, kind: row.kind, name: "Hooks" };
  const { kind, projectPath, projectLabel } = row;
  if (kind === "unreadable") return { ...empty, key: unreadableKey, kind, name: "Could not be read" };
  if (!projectPath) return { ...empty, key: noProjectKey, kind: "none", name: "No project" };
  const detail = projectLabel || projectPath;
  const name = folderName(detail);
  return { ...empty, key: projectPath, kind: "project", path: projectPath, name, detail };
}

function timeOf({ started }: HistoryRow): number {
  const time = Date.parse(started);
  return Number.isNaN(time) ? Number.NEGATIVE_INFINITY : time;
}

function compareTimes(one: HistoryRow, other: HistoryRow): number {
  return compare(timeOf(one), timeOf(other));
}

/** A plain difference is no number where both are without a time. */
function compare(one: number, other: number): number {
  return one === other ? 0 : one - other;
}

export type SessionStatus = "blocked" | "working" | "unread" | "idle";

export const sessionStatusWords: Record<SessionStatus, { title: string; spoken: string }> = {
  blocked: { title: "Waiting for you — approval required", spoken: "Approval required" },
  working: { title: "Working…", spoken: "Working…" },
  unread: { title: "Unread responses", spoken: "Unread responses" },
  idle: { title: "No unread responses", spoken: "" },
};

export function sessionStatus(
  { id, working, unread }: SessionListRow,
  {
    pendingApprovalSessions,
    runningJobs,
  }: { pendingApprovalSessions: ReadonlySet<string>; runningJobs: ReadonlySet<string> },
): SessionStatus {
  if (pendingApprovalSessions.has(id)) return "blocked";
  if (runningJobs.has(id) || working) return "working";
  return unread ? "unread" : "idle";
}
