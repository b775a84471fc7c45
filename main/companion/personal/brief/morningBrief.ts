/** Writes down what a scan found, for the user to read. */
import { countOf } from "../../../../common/text/text.ts";
import type { Unseen } from "../events/eventEnvelope.ts";
import { rankSignals, type ScanSignal } from "../signals/scanSignals.ts";
import type { ScanTriage } from "../signals/scanTriage.ts";
import { literalMarkdown } from "./literalMarkdown.ts";

/** What the agent would do if it might. */
export interface ParkedAction {
  action: string;
  /**
   * In ranked order; the payload for other devices takes the first.
   */
  signalIds: string[];
}

/**
 * The order here is the order in the brief. A kind that isn't listed has no action.
 */
const actionsOfKinds: [kind: string, action: (count: number) => string][] = [
  ["stale-pr", (count) => `Close or revive ${countOf(count, "stale PR")}`],
  ["disk-pressure", () => "Free disk space (e.g. docker prune, clear old caches)"],
  ["stale-worktree", (count) => `Remove ${countOf(count, "stale agent worktree")}`],
];

/** As many as are told when nobody could judge. */
export const maxUnranked = 5;

export function parkedActions(signals: readonly ScanSignal[]): ParkedAction[] {
  const ranked = rankSignals(signals);
  // One action for each kind, however many signals it has: two stale PRs, a and b, give "Close or
  // revive 2 stale PRs" with both ids. A kind without signals gives none.
  return actionsOfKinds.flatMap(([kind, action]) => {
    const signalIds = ranked.filter((signal) => signal.kind === kind).map(({ id }) => id);
    return signalIds.length > 0 ? { action: action(signalIds.length), signalIds } : [];
  });
}

/** The signals that need attention, with the reasons, and the others. */
export function sortedByAttention(
  signals: readonly ScanSignal[],
  { verdict, salient }: ScanTriage,
): { salient: { signal: ScanSignal; reason: string }[]; quiet: ScanSignal[] } {
  const ranked = rankSignals(signals);
  // Without a verdict the ranking decides, and there are no reasons to tell. Otherwise the
  // triage's own order is kept.
  const attention =
    verdict === "fallback"
      ? ranked.slice(0, maxUnranked).map((signal) => ({ signal, reason: "" }))
      : salient.flatMap(({ id, reason }) => {
          // The triage may name an id that no signal has; such an entry is dropped.
          const signal = signals.find((known) => known.id === id);
          return signal ? { signal, reason } : [];
        });
  const told = new Set(attention.map(({ signal }) => signal.id));
  // What isn't told above lands here, so no signal is lost: of seven unjudged ones, five need
  // attention and two are quiet.
  return { salient: attention, quiet: ranked.filter(({ id }) => !told.has(id)) };
}

/** Where the user finds something that happened; empty for what has no address. */
export function addressOf({ source, evidence }: ScanSignal): string {
  // Only events carry an address as evidence, and the whole text must be one, without blanks.
  return source.startsWith("event:") && /^https?:\/\/\S+$/.test(evidence) ? evidence : "";
}

export const unseenText = ({ place, reason }: Unseen) => `Couldn't look at ${place}: ${reason}`;

export function renderMorningBrief(
  signals: readonly ScanSignal[],
  triage: ScanTriage,
  at: number,
  unseen: readonly Unseen[] = [],
): string {
  const { salient, quiet } = sortedByAttention(signals, triage);
  // Without signals the heading would stand over an empty list.
  const isUnranked = triage.verdict === "fallback" && signals.length > 0;
  const attention = salient.map(
    ({ signal, reason }) =>
      `- **${literalMarkdown(signal.title)}** — ${told(signal.detail, reason, addressOf(signal))}`,
  );
  // The action is worded in this file, but the ids come from the signals and must be escaped.
  const parked = parkedActions(signals).map(
    ({ action, signalIds }) => `- ${action} (${literalMarkdown(signalIds.join(", "))})`,
  );
  // The empty strings become the blank lines that set the heading and the next section apart.
  const section = (heading: string, lines: readonly string[]) => [`## ${heading}`, "", ...lines, ""];
  // Each section appears only if it has something to tell; places that couldn't be looked at come
  // after the quiet signals.
  const lines = [
    `# Morning brief — ${new Date(at).toISOString().slice(0, 10)}`,
    "",
    ...(triage.verdict === "salient" ? section("Needs your attention", attention) : []),
    ...(isUnranked ? section("Needs your attention (unranked — triage was unavailable)", attention) : []),
    ...(parked.length > 0 ? section("Parked actions — would need your approval", parked) : []),
    ...(quiet.length > 0
      ? section(
          "Quiet",
          quiet.map((signal) => `- ${told(signal.title, signal.detail, addressOf(signal))}`),
        )
      : []),
    ...unseen.flatMap((place) => [literalMarkdown(unseenText(place)), ""]),
    ...(signals.length + unseen.length === 0 ? ["Nothing observed — all quiet.", ""] : []),
  ];
  // The last section leaves blank lines behind; the text must end with exactly one line break.
  return `${lines.join("\n").trimEnd()}\n`;
}

function told(...parts: readonly string[]): string {
  // Empty parts go first, so a missing reason or address leaves no dash behind.
  return literalMarkdown(parts.filter(Boolean).join(" — "));
}
