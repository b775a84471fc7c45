/** Where a session began and where it works, in a few words. */

import { isRecord, textOf } from "../../../../../common/records.ts";
import type { StoredEvent } from "../../../../../common/sessions/sessionEvent.ts";
import type { WorkingFolderSource, WorkingFolderView } from "../../../../../common/sessions/workingFolder.ts";
import { joinLabel } from "../../../../../common/text/labels.ts";
import { frontAppLabel } from "../../../../shared/text/frontAppLabel.ts";

/**
 * The sources that are recognised in a stored event. Another value, or none, is read as "unset".
 */
const sources: readonly WorkingFolderSource[] = ["chosen", "stated", "remembered", "window", "home", "unset"];
const tones = ["neutral", "invite", "warn"] as const;

export function sessionStartLabel(event: StoredEvent): string {
  const { remote, screenshot } = event;
  let provenance = "";
  // A remote record settles the matter: with a peer there is no word for the origin, and the
  // screenshot isn't looked at. Without a peer the label starts with "remote · ", provided a front
  // app's label follows.
  if (isRecord(remote)) provenance = remote.peer ? "" : "remote";
  else if (screenshot) provenance = "capture";
  return [provenance, frontAppLabel(event)].filter(Boolean).join(" · ");
}

/**
 * The newest working_directory event wins as a whole; nothing is filled in from earlier ones. Its
 * fields are of unknown type, so each is checked or given a fallback here.
 */
export function latestWorkingFolder(events: readonly StoredEvent[]): WorkingFolderView | null {
  const event = events.findLast(({ type }) => type === "working_directory");
  if (!event) return null;
  const source = sources.find((known) => known === event.source) ?? "unset";
  // An event that doesn't say counts as usable; only an explicit false doesn't.
  const usable = event.usable !== false;
  // Used when the event brings no known tone of its own. A usable "remembered" folder then gets
  // "warn", a usable "chosen" one "neutral", and an unusable one "invite" whatever its source.
  const asked = source === "chosen" || source === "stated" ? "neutral" : "warn";
  return {
    path: typeof event.path === "string" ? event.path : null,
    source,
    usable,
    label: textOf(event.label),
    reason: textOf(event.reason),
    tone: tones.find((tone) => tone === event.tone) ?? (usable ? asked : "invite"),
    text: textOf(event.text),
  };
}

/** A path is told apart from the program's own words by its quotes. */
export function workingFolderCaption({ label, reason, usable }: WorkingFolderView): string {
  // The label of an unusable folder is passed as the program's own words, like the reason, and not
  // as a path.
  return joinLabel([usable ? { theirs: label } : { mivo: label }, { mivo: reason }]);
}

/** While something is typed, the folder that it would run in. */
export function pickWorkingFolder(
  composerFolder: WorkingFolderView | null,
  sessionFolder: WorkingFolderView | null,
  composerText: string,
): WorkingFolderView | null {
  // Blanks alone don't count as typed, so the session's folder stays on show for them.
  if (composerText.trim() && composerFolder) return composerFolder;
  return sessionFolder ?? composerFolder;
}
