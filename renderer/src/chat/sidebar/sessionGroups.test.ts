/*
 * Checks how chats are sorted into groups and which status a chat shows. The grouping is tested
 * with one mixed list that holds a case for each rule of order and naming but hooks. The status is
 * tested with a table in which several signs are set at once, so that their ranking shows.
 */
import { expect, test } from "vitest";
import type { SessionListRow } from "../../../../common/sessions/sessionRecords.ts";
import { groupSessions, sessionStatus } from "./sessionGroups.ts";

/**
 * The day must have one digit, as it is put after a zero. The fields come last, so a test can
 * override the date.
 */
const row = (id: string, day: number, fields: Partial<SessionListRow> = {}) =>
  ({ id, title: id, started: `2026-03-0${day}T10:00:00Z`, projectPath: null, ...fields }) as SessionListRow;
const inProject = (projectPath: string) => ({
  projectPath,
  projectLabel: projectPath.replace("/home/me", "~"),
});

test("chats are grouped by project, newest first, and what can't be read comes last", () => {
  const groups = groupSessions([
    row("broken", 9, { kind: "unreadable" }),
    row("loose", 5),
    row("old", 1, inProject("/home/me/work/site")),
    row("new", 7, inProject("/home/me/work/site")),
    row("undated", 1, { ...inProject("/home/me/play/site"), started: "" }),
    row("windows", 3, inProject("C:\\code\\tool")),
  ]);
  // Groups stand by their newest chat: days 7, 5 and 3, then the undated one. The unreadable row
  // is last in spite of its day 9. Both projects named "site" stay apart, because their paths
  // differ.
  expect(groups.map(({ name, detail, sessions }) => [name, detail, sessions.map(({ id }) => id)])).toEqual([
    ["site", "~/work/site", ["new", "old"]],
    ["No project", "", ["loose"]],
    ["tool", "C:\\code\\tool", ["windows"]],
    ["site", "~/play/site", ["undated"]],
    ["Could not be read", "", ["broken"]],
  ]);
});

test.each([
  ["an approval counts most", { working: true, unread: true }, ["a"], [], "blocked"],
  ["a background task works", { working: false, unread: true }, [], ["a"], "working"],
  ["so does a turn", { working: true, unread: true }, [], [], "working"],
  ["news", { working: false, unread: true }, ["b"], ["b"], "unread"],
  ["nothing", { working: false, unread: false }, [], [], "idle"],
])("status: %s", (_, fields, approvals, running, expected) => {
  // The row under test is "a", so marks for "b" must not touch it.
  const marks = {
    pendingApprovalSessions: new Set<string>(approvals),
    runningJobs: new Set<string>(running),
  };
  expect(sessionStatus(row("a", 1, fields), marks)).toBe(expected);
});
