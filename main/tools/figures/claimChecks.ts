/** Compares what an artifact claims with the truth, and reports it line by line. */
import { isRecord, textOf } from "../../../common/records.ts";
import { countOf, normalizeText, quoteText } from "../../../common/text/text.ts";
import { compareFigures, type Figure, formatFigure, parseFigure, type ToleranceMode } from "./figure.ts";
import type { Truth } from "./truthTable.ts";

/**
 * The order here is also the order of the amounts in the summary line, and the status type is
 * derived from the list.
 */
const claimStatuses = ["match", "mismatch", "missing", "unreadable"] as const;
export type ClaimStatus = (typeof claimStatuses)[number];

/**
 * One claim with its outcome. The nullable fields tell how far the comparison got: without a
 * readable claim or an actual value there are no differences.
 */
export interface ClaimCheck {
  label: string;
  /** As it was written. */
  claimed: string;
  claimedValue: number | null;
  actual: string | null;
  actualValue: number | null;
  /** Actual minus claimed. */
  delta: number | null;
  /** In shares of the claim; null when only the claim is 0. */
  relDelta: number | null;
  status: ClaimStatus;
  note?: string;
  /** The rows that the actual value is from. */
  provenance: string | null;
}

/**
 * `total` is the sum of the four statuses, and `problems` is all of them but the matches.
 */
export type ClaimCounts = Record<ClaimStatus | "total" | "problems", number>;

export interface Tolerance {
  mode?: ToleranceMode;
  value?: number;
}

/**
 * Gives one check per claim, in the order of the claims. Each label is looked up in the groups of
 * the truth, and the two figures are compared at the given tolerance.
 */
export function checkClaims(
  claims: readonly unknown[],
  { groups, decimalMark }: Truth,
  tolerance: Tolerance,
): ClaimCheck[] {
  return claims.map((claim) => {
    const { label, value } = isRecord(claim) ? claim : {};
    // Both sides must be normalized alike, or labels that differ in case or outer spaces would not
    // meet. A group may exist and still have no value, which is then reported as missing.
    const group = groups.get(normalizeText(label));
    const actualValue = group?.value ?? null;
    const compared = (figure: Figure, actual: number) =>
      compareFigures(figure, actual, tolerance.mode, tolerance.value);
    // Who writes "1,234" beside such a table may mean either.
    const other = decimalMark === "," ? parseFigure(value, ",") : null;
    // The decimal comma reading is kept only if it matches; otherwise the usual one is reported.
    // Beside an actual 1234, a claim of "1.234" is usually read as 1.234, but as 1234 with a
    // decimal comma, and so it matches.
    const isOther = other !== null && actualValue !== null && compared(other, actualValue).matches;
    const claimed = isOther ? other : parseFigure(value);
    const check = {
      label: textOf(label).trim(),
      claimed: claimed?.raw ?? textOf(value),
      claimedValue: claimed?.value ?? null,
      actual: actualValue === null ? null : formatFigure(actualValue),
      actualValue,
      delta: null,
      relDelta: null,
      provenance: group?.provenance ?? null,
    };
    // Comes before the missing label, so a claim that has both problems is reported as unreadable.
    if (!claimed) return { ...check, status: "unreadable", note: "claimed value is not a number" };
    if (actualValue === null) {
      return { ...check, status: "missing", note: "no matching label in the truth source" };
    }
    const { matches, delta, relDelta } = compared(claimed, actualValue);
    // For a claim of 4,200,000 and an actual 4,180,000 the delta is -20,000 and the share about
    // -0.0048. A share that isn't finite becomes null.
    return {
      ...check,
      delta,
      relDelta: Number.isFinite(relDelta) ? relDelta : null,
      status: matches ? "match" : "mismatch",
    };
  });
}

export function countClaims(checks: readonly ClaimCheck[]): ClaimCounts {
  const count = (status: ClaimStatus) => checks.filter((check) => check.status === status).length;
  const match = count("match");
  const total = checks.length;
  return {
    match,
    mismatch: count("mismatch"),
    missing: count("missing"),
    unreadable: count("unreadable"),
    total,
    problems: total - match,
  };
}

export function renderClaimLines(checks: readonly ClaimCheck[], counts: ClaimCounts): string {
  // Statuses that don't occur are left out of the summary.
  const found = claimStatuses.filter((status) => counts[status] > 0);
  const summary =
    counts.problems === 0 ? "all figures reconcile" : `${countOf(counts.problems, "problem")} found`;
  const amounts = found.map((status) => `${counts[status]} ${status}`).join(", ");
  return [`crosscheck: ${summary} (${amounts})`, ...checks.map(claimLine)].join("\n");
}

function claimLine({ status, label, claimed, actual, delta, relDelta, provenance }: ClaimCheck): string {
  const start = `${status === "match" ? "✓" : "✗"} ${quoteText(label)}: claimed ${quoteText(claimed)}`;
  // These two return early because they have no differences to print.
  if (status === "missing") return `${start}, no match in source`;
  if (status === "unreadable") return `${start} is not a number`;
  const difference = `${plusOf(delta)}${formatFigure(delta)}`;
  // The sign comes from the unrounded share, so 0.4 on a claim of 1,200 prints as +0.0%.
  const share = relDelta === null ? "" : ` (${plusOf(relDelta)}${(relDelta * 100).toFixed(1)}%)`;
  return `${start}, actual ${actual}, Δ ${difference}${share}${provenance ? ` [${provenance}]` : ""}`;
}

/**
 * Negative figures bring their own minus, and zero gets no sign.
 */
const plusOf = (value: number | null) => (value !== null && value > 0 ? "+" : "");
