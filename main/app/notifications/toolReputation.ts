/** Tells when other users' acceptance of a tool has changed a lot. */
import { isRecord } from "../../../common/records.ts";
import { clipText } from "../../../common/text/text.ts";
import type { NewNotification } from "./notificationCenter.ts";

/**
 * Compares two lists by tool name. A tool gives a notice only if it is in both, has enough
 * decisions in both and its rate moved by at least `minDelta`.
 */
export function toolReputationNotices(
  previous: readonly unknown[],
  next: readonly unknown[],
  { minDecisions = 25, minDelta = 0.15 } = {},
): NewNotification[] {
  // If a tool is listed twice, its last entry counts.
  const known = new Map(rated(previous).map((entry) => [entry.tool, entry]));
  return rated(next).flatMap(({ tool, acceptRate, decisions }) => {
    const before = known.get(tool);
    if (!before || before.decisions < minDecisions || decisions < minDecisions) return [];
    // A difference of shares, not a ratio: from 0.5 to 0.66 is 0.16, which passes 0.15.
    const change = acceptRate - before.acceptRate;
    if (Math.abs(change) < minDelta) return [];
    const percent = Math.round(acceptRate * 100);
    const name = clipText(tool, 80);
    return {
      kind: "TOOL_REPUTATION_CHANGED" as const,
      title: `${name}: acceptance ${change > 0 ? "rose" : "fell"} to ${percent}%`,
      detail: `Across other users, ${name} is now ${percent}% accepted (${decisions.toLocaleString()} decisions).`,
      link: "home",
    };
  });
}

/**
 * Drops entries without a name or a rate. A missing number of decisions becomes 0, which is below
 * the usual minimum, so such an entry gives no notice.
 */
function rated(entries: readonly unknown[]): { tool: string; acceptRate: number; decisions: number }[] {
  return entries.flatMap((entry) => {
    const { tool, acceptRate, decisions } = isRecord(entry) ? entry : {};
    if (typeof tool !== "string" || typeof acceptRate !== "number") return [];
    return { tool, acceptRate, decisions: typeof decisions === "number" ? decisions : 0 };
  });
}
