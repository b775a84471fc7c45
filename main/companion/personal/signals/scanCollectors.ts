/** Looks at the user's pull requests, the issues that wait to be worked on, and how full the disk is. */
import { errorText, parseJson, recordOf, textOf, trimmed } from "../../../../common/records.ts";
import { onOneLine, type RunCommand, serviceName } from "../events/eventEnvelope.ts";
import type { Collected, ScanSignal } from "./scanSignals.ts";

export interface CollectorTools {
  run: RunCommand;
  now?: () => number;
}

const dayMs = 86_400_000;
/**
 * Counted in whole days: 13.9 days since the last update are 13 and still "open-pr", 14.0 are 14
 * and "stale-pr".
 */
const staleDays = 14;
const pullFields = "number,title,repository,updatedAt,url";

export async function collectOpenPrs({ run, now = Date.now }: CollectorTools): Promise<Collected> {
  const args = ["search", "prs", "--author=@me", "--state=open", "--json", pullFields, "--limit", "50"];
  const output = await attempt(run("gh", args));
  if ("failure" in output) {
    // Besides the note, the place is reported as unseen, so that an empty list isn't taken for "no
    // open pull requests".
    const unseen = [{ place: serviceName("github"), reason: output.failure }];
    return { ...onlyNote(`open-prs: gh search failed: ${output.failure}`), unseen };
  }
  const rows = parseJson(output.text);
  if (!Array.isArray(rows)) return onlyNote("open-prs: gh search output was not a JSON array");
  return collect(rows, (row) => {
    const { repository, number, title, updatedAt } = recordOf(row);
    const repo = trimmed(recordOf(repository).nameWithOwner);
    // A string in place of a signal becomes a note in collect, so one bad row doesn't cost the
    // others.
    if (!repo || typeof number !== "number") return "open-prs: skipped a row without repository/number";
    // A date that can't be parsed makes this NaN. NaN >= 14 is false, so such a pull request
    // counts as open and its detail says that the last update is unknown.
    const days = Math.floor((now() - Date.parse(textOf(updatedAt))) / dayMs);
    return {
      source: "open-prs",
      id: `pr:${repo}#${number}`,
      kind: days >= staleDays ? "stale-pr" : "open-pr",
      title: `${repo}#${number}: ${titleOf(title)}`,
      detail: Number.isNaN(days) ? "open, last update unknown" : `open, last updated ${days}d ago`,
      observedAt: now(),
      evidence: JSON.stringify(row),
    };
  });
}

/** "bd-12: Fix login", behind whatever marks the line. */
const issueLine = /^\W*([a-z][a-z0-9]*-[a-z0-9.]+)\b[:\s-]*(.*)$/;

export async function collectReadyIssues({ run, now = Date.now }: CollectorTools): Promise<Collected> {
  // The help text answers two questions at once: whether bd can be run, and whether its ready
  // command knows --json.
  const help = await attempt(run("bd", ["ready", "--help"]));
  if ("failure" in help) return onlyNote(`beads: bd unavailable: ${help.failure}`);
  const speaksJson = help.text.includes("--json");
  const output = await attempt(run("bd", speaksJson ? ["ready", "--json"] : ["ready"]));
  if ("failure" in output) return onlyNote(`beads: bd ready failed: ${output.failure}`);
  // Used for JSON rows and for plain lines, so an issue gets the same id either way.
  const issue = (id: string, title: unknown, detail: string, evidence: string): ScanSignal => ({
    source: "beads",
    id: `bead:${id}`,
    kind: "bead-ready",
    title: `${id}: ${titleOf(title)}`,
    detail,
    observedAt: now(),
    evidence,
  });
  if (speaksJson) {
    const rows = parseJson(output.text);
    if (!Array.isArray(rows)) return onlyNote("beads: bd ready --json output was not a JSON array");
    return collect(rows, (row) => {
      const { id, title, priority } = recordOf(row);
      const name = onOneLine(id);
      if (!name) return "beads: skipped a ready row without an id";
      // Tested by type, as a priority of 0 is valid and has to show as "(p0)".
      const urgency = typeof priority === "number" ? ` (p${priority})` : "";
      return issue(name, title, `ready to work${urgency}`, JSON.stringify(row));
    });
  }
  // A line such as "Ready work:" doesn't match, because it begins with a capital and holds no id.
  // The destructuring then leaves id undefined, and the line is skipped.
  const signals = output.text.split("\n").flatMap((line) => {
    const [, id, title] = issueLine.exec(line.trim()) ?? [];
    return id ? issue(id, title, "ready to work", line) : [];
  });
  // Empty output means that nothing is ready and needs no note. Text without a single readable
  // line gets one, as its format may be unknown here.
  const isUnread = signals.length === 0 && output.text.trim() !== "";
  return { signals, notes: isUnread ? ["beads: bd ready output had no recognizable issue lines"] : [] };
}

export async function collectDiskPressure({
  run,
  now = Date.now,
  thresholdPct = 90,
}: CollectorTools & { thresholdPct?: number }): Promise<Collected> {
  const output = await attempt(run("df", ["-k", "/"]));
  if ("failure" in output) return onlyNote(`disk: df failed: ${output.failure}`);
  const [header, data] = output.text.split("\n").filter((line) => line.trim());
  if (header === undefined || data === undefined) return onlyNote("disk: df output had no data row");
  const words = data.trim().split(/\s+/);
  // The column is found by its heading, "Capacity" or "Use%", as its place differs between
  // systems. With "Filesystem 1K-blocks Used Available Use% Mounted on" it is 4, and the fifth
  // word of the data row, say "92%", gives 92.
  const column = header
    .trim()
    .split(/\s+/)
    .findIndex((word) => /^(?:capacity|use%)$/i.test(word));
  // Without a known heading, the first word that looks like a percentage is taken.
  const value = column < 0 ? words.find((word) => /^\d+%$/.test(word)) : words[column];
  const percent = Number.parseInt((value ?? "").replace("%", ""), 10);
  if (Number.isNaN(percent)) return onlyNote("disk: could not read a use% from df output");
  // The threshold itself counts as pressure: with 90, a disk at 89% gives neither signal nor note,
  // and one at 90% gives a signal.
  if (percent < thresholdPct) return { signals: [], notes: [] };
  const signal: ScanSignal = {
    source: "disk",
    id: "disk:/",
    kind: "disk-pressure",
    title: `Root volume is ${percent}% full`,
    detail: `at or above the ${thresholdPct}% threshold`,
    observedAt: now(),
    evidence: data,
  };
  return { signals: [signal], notes: [] };
}

/**
 * Turns a rejection into a value, so each collector can answer a failed command with a note
 * instead of rejecting.
 */
function attempt(output: Promise<string>): Promise<{ text: string } | { failure: string }> {
  return output.then(
    (text) => ({ text }),
    (error) => ({ failure: errorText(error) }),
  );
}

function onlyNote(note: string): Collected {
  return { signals: [], notes: [note] };
}

/** A signal or a note for each row. */
function collect(rows: readonly unknown[], read: (row: unknown) => ScanSignal | string): Collected {
  // Each row is read once and yields either a signal or a string; the type of the result sorts
  // them, and both lists keep the order of the rows.
  const found = rows.map(read);
  return {
    signals: found.filter((signal) => typeof signal !== "string"),
    notes: found.filter((note) => typeof note === "string"),
  };
}

function titleOf(title: unknown): string {
  // Uses || so that an empty title is replaced as well as a missing one.
  return onOneLine(title) || "(untitled)";
}
