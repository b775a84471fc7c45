/** The readable form of each routine, of which the user may change some parts, and the overview of them all. */
import { createHash } from "node:crypto";
import type { Routine } from "../../../../common/routines/routine.ts";
import type { EffortClass } from "../../../../common/sessions/effortClass.ts";
import { isEffortClass } from "../../../turn/state/effortClasses.ts";
import { deriveRoutineCaution, type ToolFacts } from "../plan/routineCaution.ts";
import { graduationRuns } from "../plan/routineRecords.ts";
import { cleanRoutineProse } from "../plan/routineText.ts";

/** What of a skill file the user may change. */
export interface SkillFile {
  /**
   * Missing if the file has no such field, but an empty string if the field is there without a
   * value. The two can mean different things to the caller.
   */
  description?: string;
  /**
   * Missing also when the file names a class that isn't valid.
   */
  effortClass?: EffortClass;
  prose: string;
}

/** The files of routines by their ids. A name that an earlier one has gets an ending. */
export function skillFileNames(routines: readonly Routine[]): Map<string, string> {
  // Grows while the list is walked, so the order of the routines decides which of two equal names
  // stays without an ending.
  const taken = new Set<string>();
  return new Map(
    routines.map((routine) => {
      const file = skillFileName(routine, taken);
      taken.add(file);
      return [routine.id, file];
    }),
  );
}

/**
 * A first `sync_mail` becomes `sync-mail.md`. A second one with the id `r_1` becomes
 * `sync-mail-r1.md`, because the underscore is taken out of the id.
 */
function skillFileName({ id, name }: Routine, taken: ReadonlySet<string>): string {
  let stem = name.replaceAll("_", "-");
  if (taken.has(`${stem}.md`)) stem += `-${id.replace(/[^A-Za-z0-9-]/g, "").slice(0, 12) || "dup"}`;
  // Even the name with the id can be taken, so endings are added until one is free.
  while (taken.has(`${stem}.md`)) stem += "-dup";
  return `${stem}.md`;
}

/**
 * Writes the fields and then the prose. `parseSkillFile` takes back only the description, the
 * effort class and the prose, so changes to the other lines have no effect through it. Without
 * prose the text ends with the line break after the closing dashes.
 */
export function renderSkillFile(routine: Routine): string {
  const { name, description, effortClass, provenance, graduated, cleanRuns, version } = routine;
  const { createdAt, lastFiredAt, prose } = routine;
  return [
    "---",
    `name: ${name}`,
    `description: ${description}`,
    `effort_class: ${effortClass}`,
    `provenance: ${provenance}`,
    ...(graduated ? [`graduated_from: ${cleanRuns} clean runs (threshold ${graduationRuns})`] : []),
    `version: ${version}`,
    `created: ${utcDate(createdAt)}`,
    ...(lastFiredAt === undefined ? [] : [`last_fired: ${utcDate(lastFiredAt)}`]),
    "---",
    prose && `${prose}\n`,
  ].join("\n");
}

/**
 * Matches only at the very start, after an optional byte order mark, and takes either kind of line
 * ending. The lazy group stops at the first closing line of dashes, so later ones stay in the
 * prose. Two lines of dashes directly below each other don't match, as the group needs a line
 * break on both sides.
 */
const frontMatter = /^\ufeff?---\r?\n(.*?)\r?\n---(?:\r?\n|$)/s;

export function parseSkillFile(text: string): SkillFile {
  // Without front matter both parts are empty: no fields are found, and the whole text counts as
  // prose.
  const [whole = "", head = ""] = frontMatter.exec(text) ?? [];
  const fields = new Map(
    head.split(/\r?\n/).flatMap((line) => {
      // The key can't hold a colon, so the split is at the first one: `description: a: b` gives
      // `a: b`. Lines of another form are skipped, and of two lines with the same key the later
      // one counts.
      const [, key, value] = /^([a-z_]+)\s*:(.*)$/.exec(line.trim()) ?? [];
      return key === undefined || value === undefined ? [] : [[key, value.trim()] as const];
    }),
  );
  const description = fields.get("description");
  const effortClass = fields.get("effort_class");
  return {
    ...(description !== undefined && { description }),
    ...(isEffortClass(effortClass) && { effortClass }),
    prose: cleanRoutineProse(text.slice(whole.length)),
  };
}

/** All that somebody wrote below the fields, also what is more than a routine keeps. */
export function wholeProse(text: string): string {
  // The text's own length goes in as the limit, in place of the default that `parseSkillFile`
  // uses. Comparing the two results can thus show whether something was cut.
  return cleanRoutineProse(text.replace(frontMatter, ""), text.length);
}

/**
 * Depends on every character, so a changed line ending alone gives another hash.
 */
export function skillFileHash(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}

/** Nobody reads it back. */
export function renderSkillsProfile(routines: readonly Routine[], facts?: ToolFacts): string {
  const head = [
    "# Your skills",
    "",
    "A skill is a plan Mivo grew or you authored, over tools Mivo already has.",
    "This file is a projection of your skills, regenerated whenever they change.",
    "Edits made here are not read back — change a skill in Mivo itself.",
    "",
    "Record version: 1.",
    "",
  ];
  if (routines.length === 0) {
    const none =
      "No skills yet. Ask Mivo to make a session repeatable, or describe a task on the Skills page.";
    return [...head, none, ""].join("\n");
  }
  // Sorts a copy, so the caller's list keeps its order. The id decides between equal names and
  // keeps the output steady.
  const sorted = routines.toSorted(
    (one, other) => one.name.localeCompare(other.name) || one.id.localeCompare(other.id),
  );
  return [...head, ...sorted.flatMap((routine) => profileOf(routine, facts))].join("\n");
}

function profileOf(routine: Routine, facts: ToolFacts | undefined): string[] {
  const { name, description, effortClass, graduated, cleanRuns, provenance } = routine;
  // Without facts there is no caution: its line then shows a general text, and the line about
  // missing tools is left out.
  const caution = facts && deriveRoutineCaution(routine, facts);
  return [
    `## ${name}`,
    "",
    ...(description ? [description, ""] : []),
    `- Effort class: ${effortClass}`,
    `- Caution: ${caution ? `${caution.tier} · ${caution.effect}` : "derived from its steps when Mivo is running"}`,
    `- Status: ${graduated ? "graduated — callable as a tool" : `${cleanRuns} of ${graduationRuns} clean runs`}`,
    `- Provenance: ${provenance === "graduated" ? "graduated from your run log" : "authored"}`,
    "",
    ...(caution?.missing.length ? [`- Unavailable here: needs ${caution.missing.join(", ")}`, ""] : []),
  ];
}

function utcDate(time: number): string {
  const date = new Date(time);
  // `toISOString` throws for an invalid date, so one bad time would otherwise stop the whole file
  // from being written. The time 0 gives `1970-01-01`.
  return Number.isNaN(date.getTime()) ? "unknown" : date.toISOString().slice(0, 10);
}
