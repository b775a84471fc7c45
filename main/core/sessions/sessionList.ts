/** The rows of the session list. */
import { isRecord, textOf } from "../../../common/records.ts";
import { newestFirst } from "../../../common/sessions/newestFirst.ts";
import type { SessionListRow } from "../../../common/sessions/sessionRecords.ts";
import type { LogHead } from "./sessionLog.ts";

/**
 * These fields come from a JSON file that is only checked to be an object, so the types here are a
 * hope. Code that reads them checks the type again where a wrong one would do harm.
 */
export interface SessionMeta {
  title?: string;
  unread?: boolean;
  archived?: boolean;
  project?: { path: string; label: string } | null;
  trigger?: { id: string; icon: string };
  model?: string;
  folder?: string;
  deniedApprovals?: string[];
  hookId?: string;
  hookInvocationId?: string;
  hookRevision?: number;
}

export interface SessionListFacts {
  id: string;
  head: LogHead;
  meta: SessionMeta;
  hasImage: boolean;
  working: boolean;
}

const maxTitleCharacters = 80;

/**
 * The log's first row wins over the notes for the hook's fields, and the notes fill in where it
 * has nothing. The title goes the other way: a noted title, then the clipped first prompt, then
 * "(no prompt)". A session that is still working never shows as unread, whatever its notes say.
 */
export function sessionListRow({ id, head, meta, hasImage, working }: SessionListFacts): SessionListRow {
  const first = head.first ?? { type: "" };
  // `||` rather than `??`, because `textOf` can answer empty text, and that must also fall through
  // to the notes.
  const hookId = textOf(first.hookId) || meta.hookId || "";
  const project = isRecord(meta.project) ? meta.project : null;
  const projectPath = typeof project?.path === "string" && project.path ? project.path : null;
  const prompt = clipTitle(textOf(head.prompt?.text), maxTitleCharacters);
  return {
    id,
    started: textOf(first.ts),
    title: (typeof meta.title === "string" && meta.title) || prompt || "(no prompt)",
    app: textOf(first.frontApp),
    live: first.live === true,
    conversationId: textOf(first.conversationId),
    hook: hookId !== "",
    hookId,
    hookInvocationId: textOf(first.hookInvocationId) || meta.hookInvocationId || "",
    hookRevision: (first.hookRevision as number | undefined) ?? meta.hookRevision ?? null,
    unattended: first.unattended === true,
    archived: meta.archived === true,
    hasImage,
    working,
    unread: !working && meta.unread === true,
    triggerIcon: isRecord(meta.trigger) && typeof meta.trigger.icon === "string" ? meta.trigger.icon : "",
    projectPath,
    projectLabel: projectPath ? textOf(project?.label) || projectPath : "",
  };
}

/** The first characters, without the half of one that was cut in two. */
export function clipTitle(text: string, maxCharacters: number): string {
  // `slice` counts UTF-16 units, so the cut can fall inside a surrogate pair; the lone first half
  // is then dropped. With a limit of 80 and an emoji in units 79 and 80, counted from 0, the
  // result has 79 units.
  return text.slice(0, maxCharacters).replace(/[\ud800-\udbff]$/, "");
}

/**
 * Fills the same fields as a normal row with neutral values, so that the list can show and sort it
 * like the others. `started` may be empty when even the folder's time is hidden.
 */
export function unreadableSessionRow(id: string, started: string, reason: string): SessionListRow {
  return {
    id,
    kind: "unreadable",
    started,
    title: "Session could not be read",
    reason,
    app: "",
    live: false,
    conversationId: "",
    hook: false,
    hookId: "",
    hookInvocationId: "",
    hookRevision: null,
    unattended: false,
    archived: false,
    hasImage: false,
    working: false,
    unread: false,
    triggerIcon: "",
    projectPath: null,
    projectLabel: "",
  };
}

/** Both lists in one, newest first. */
export function mergeSessionLists<Row extends { started: string }, Extra extends { started: string }>(
  rows: readonly Row[],
  extraRows: () => readonly Extra[],
): (Row | Extra)[] {
  let extra: readonly Extra[] = [];
  try {
    // Called in here rather than by the caller, so that a failure while the extra rows are made
    // costs only those rows.
    extra = extraRows();
  } catch {
    // The sessions are worth showing without them.
  }
  return newestFirst([...rows, ...extra]);
}
