/** Finds the places that an ask names, and says in a few words what they are. */
import { cleanText, countOf } from "../../../../common/text/text.ts";
import { dayMs, recency } from "../asks/scores.ts";
import { type DestinationKind, type DestinationRecord, lastUseOf } from "./destinations.ts";
import { isPathLocator, locatorBaseName } from "./locators.ts";

/** In the form that `singularWord` gives them. */
const kindWords = new Map<string, DestinationKind>([
  ...["worktree", "repo", "repository", "branch", "pr", "commit"].map((word) => [word, "repo"] as const),
  ...["folder", "directory", "download"].map((word) => [word, "dir"] as const),
  ...["file", "doc", "deck"].map((word) => [word, "file"] as const),
  ...["page", "channel", "canva", "sheet", "space"].map((word) => [word, "target"] as const),
]);

export interface RankingOptions {
  now?: number;
  /** The most that are returned. */
  k?: number;
  halfLifeMs?: number;
}

/** Best first; a place that the words don't fit is never among them, however recent. */
export function rankDestinations(
  records: readonly DestinationRecord[],
  keywords: readonly string[],
  { now, k = 5, halfLifeMs = 14 * dayMs }: RankingOptions = {},
): DestinationRecord[] {
  const words = keywords.map(singularWord).filter(Boolean);
  const asked = words.map((word): AskedWord => ({ word, kind: kindWords.get(word) }));
  const roots = asked.some(({ kind }) => kind === "repo") ? repoRootFolders(records) : null;
  const best: Ranked[] = [];
  for (const record of records) {
    const fit = destinationFit(record, asked, roots);
    if (fit === 0) continue;
    const uses = Math.min(1, record.evidence.uses / 5);
    const confidence = Math.min(1, Math.max(0, record.confidence) / 3);
    const last = lastUseOf(record);
    const score = 3 * fit + recency(last, now, halfLifeMs) + uses + 0.5 * confidence;
    // Thousands may fit, of which a few are wanted.
    const ranked = { record, last, score };
    const worst = best[k - 1];
    if (worst && byRank(ranked, worst) > 0) continue;
    const place = best.findIndex((other) => byRank(ranked, other) < 0);
    best.splice(place < 0 ? best.length : place, 0, ranked);
    best.length = Math.min(k, best.length);
  }
  return best.map(({ record }) => record);
}

interface Ranked {
  record: DestinationRecord;
  last: number;
  score: number;
}

function byRank(one: Ranked, other: Ranked): number {
  return (
    other.score - one.score || other.last - one.last || (one.record.locator < other.record.locator ? -1 : 1)
  );
}

interface AskedWord {
  word: string;
  /** Of the places that the word stands for. */
  kind?: DestinationKind;
}

/** A word that is a label counts as that, also when it names a kind. */
function destinationFit(
  record: DestinationRecord,
  asked: readonly AskedWord[],
  repoRoots: ReadonlySet<string> | null,
): number {
  const labels = labelWords(record);
  let byLabel = 0;
  let byKind = 0;
  for (const { word, kind } of asked) {
    if (labels.has(word)) byLabel = 1;
    else if (kind === record.kind) byKind = 0.5;
    else if (kind === "repo" && repoRoots?.has(record.locator)) byKind ||= 0.4;
  }
  return byLabel + byKind;
}

/** Each record's words are needed again with every ask. */
const knownLabelWords = new WeakMap<DestinationRecord, ReadonlySet<string>>();

function labelWords(record: DestinationRecord): ReadonlySet<string> {
  let words = knownLabelWords.get(record);
  if (!words) {
    const split = record.labels.flatMap((label) => label.toLowerCase().split(/[^a-z0-9]+/));
    words = new Set(split.filter(Boolean).map(singularWord));
    knownLabelWords.set(record, words);
  }
  return words;
}

/** Folders with several known repositories directly inside. */
function repoRootFolders(records: readonly DestinationRecord[]): Set<string> {
  const counts = new Map<string, number>();
  for (const { kind, locator } of records) {
    if (kind !== "repo" || !locator.includes("/")) continue;
    const parent = locator.slice(0, locator.lastIndexOf("/"));
    counts.set(parent, (counts.get(parent) ?? 0) + 1);
  }
  const roots = records.filter(({ kind, locator }) => kind === "dir" && (counts.get(locator) ?? 0) > 1);
  return new Set(roots.map(({ locator }) => locator));
}

export function singularWord(word: string): string {
  const lower = word.toLowerCase();
  if (lower.length > 3 && /(?:ches|shes|sses|xes|zes)$/.test(lower)) return lower.slice(0, -2);
  return lower.length > 2 && /[^s]s$/.test(lower) ? lower.slice(0, -1) : lower;
}

/** What the model reads of a place beside its name. */
export function describeDestination(record: DestinationRecord, all: readonly DestinationRecord[]): string {
  const inside = `${record.locator}/`;
  const repos = () =>
    all.filter(
      ({ kind, locator, confidence }) => kind === "repo" && confidence >= 0 && locator.startsWith(inside),
    );
  switch (record.kind) {
    case "target":
      return `${cleanText(record.labels.at(-1))} target`.trim();
    case "file":
      return "file";
    case "repo": {
      if (record.labels.includes("worktree")) return "git worktree";
      const count = repos().filter(({ labels }) => labels.includes("worktree")).length;
      return count > 0 ? `git repo; ${countOf(count, "worktree")} known under it` : "git repo";
    }
    case "dir": {
      const count = repos().filter(({ locator }) => !locator.slice(inside.length).includes("/")).length;
      return count > 1 ? `directory; contains ${count} of your git repos` : "directory";
    }
  }
}

/** The name by which a place is shown. */
export function anchorLabel({ locator, labels }: Pick<DestinationRecord, "locator" | "labels">): string {
  return (isPathLocator(locator) ? locatorBaseName(locator) : labels[0]) || locator;
}
