/** What probes found, as the model reads it, and whether what it concludes rests on that. */
import { clipText, indentText } from "../../../common/text/text.ts";
import type { ProbeResult, Refusal } from "./probes.ts";

/**
 * Takes failures and refusals apart, since neither shows that something is absent. With four
 * answers, one failure and one refusal the head reads "5 probe(s): 4 answered, 1 failed, 1
 * refused": refused ones are not in the total, because they never ran.
 */
export function probeEvidence(results: readonly ProbeResult[], refused: readonly Refusal[]): string {
  const answered = results.filter(({ ok }) => ok).length;
  const counts = [
    `${answered} answered`,
    `${results.length - answered} failed`,
    ...(refused.length > 0 ? [`${refused.length} refused`] : []),
  ];
  return [
    `${results.length} probe(s): ${counts.join(", ")}`,
    ...results.flatMap((result) => ["", probeHead(result), indentText(probeBody(result))]),
    ...(refused.length > 0
      ? ["", "Refused (not run, so not evidence either way):", refusalsText(refused)]
      : []),
  ].join("\n");
}

export function refusalsText(refused: readonly Refusal[]): string {
  return indentText(refused.map(({ id, reason }) => `[${id}] ${reason}`).join("\n"));
}

/**
 * For AWS only service and operation are shown, not the options. An empty reason also drops its
 * dash.
 */
function probeHead(result: ProbeResult): string {
  const { id, why, ms } = result;
  const what = result.kind === "aws" ? `aws ${result.argv.slice(0, 2).join(" ")}` : result.command;
  return clipText(`[${id}] ${what}${why && ` — ${why}`} (${ms}ms)`, 400);
}

function probeBody({ ok, output, error }: ProbeResult): string {
  // An answer without text is spelled out as "(no rows)", so it can't be mistaken for a failure or
  // a lost output.
  return ok ? output.trimEnd() || "(no rows)" : `FAILED — ${error}`;
}

export interface CitationCheck {
  /** Probes that answered. */
  supported: string[];
  /** Ids that nobody gave. */
  invented: string[];
  /** Probes that failed. */
  unsupported: string[];
  /**
   * True for a text that has words but cites nothing in any of the three lists; an empty text is
   * not uncited.
   */
  uncited: boolean;
}

/**
 * Sorts each id cited in brackets once, however often it occurs. If p1 answered and p2 failed,
 * "[p1] after a deploy [p2][p9]" gives p1 as supported, p2 as unsupported and p9 as invented.
 */
export function checkCitations(synthesis: string, results: readonly ProbeResult[]): CitationCheck {
  // Only 1 to 64 letters, digits, underscores, dots, colons or hyphens count as an id, so a
  // bracket with a space in it is ordinary prose.
  const cited = [...new Set([...synthesis.matchAll(/\[([\w.:-]{1,64})\]/g)].map(([, id = ""]) => id))];
  const of = (ok: boolean) =>
    cited.filter((id) => results.some((result) => result.id === id && result.ok === ok));
  const supported = of(true);
  const unsupported = of(false);
  // What stands in brackets in an answer may be quoted.
  const invented = cited.filter(
    (id) => !results.some((result) => result.id === id || result.output.includes(`[${id}]`)),
  );
  // A text whose only brackets are quoted from an answer leaves all three lists empty, and so
  // counts as uncited.
  const uncited =
    synthesis.trim() !== "" && [supported, unsupported, invented].every((ids) => ids.length === 0);
  return { supported, invented, unsupported, uncited };
}
