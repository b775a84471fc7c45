/** How the user's work with the program goes. It is added up on this machine and stays there. */
import { recordOf } from "../../../common/records.ts";
import type { CrossSessionMemory } from "../../context/memory/crossSessionMemory.ts";
import { toolUsageStats } from "../../context/memory/slice/toolStats.ts";
import { clampUsageDays, summarizeUsage } from "../../context/usage/usageSummary.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";

const turnsAddedUp = 2000;
const turnsOfTools = 500;

export function registerUsageHandlers(pages: PageHandlers, memory: CrossSessionMemory | null): void {
  const recent = (limit: number) => memory?.recentEpisodes(limit) ?? [];
  pages.handle("usageSummary", (_, range) =>
    summarizeUsage(recent(turnsAddedUp), { now: Date.now(), days: clampUsageDays(recordOf(range).days) }),
  );
  pages.handle("toolUsage", () => toolUsageStats(recent(turnsOfTools)));
}
