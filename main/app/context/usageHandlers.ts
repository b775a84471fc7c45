/** How the user's work with the program goes. It is added up on this machine and stays there. */
import { recordOf } from "../../../common/records.ts";
import type { MemoryEpisode } from "../../context/memory/asks/memoryEpisode.ts";
import { toolUsageStats } from "../../context/memory/slice/toolStats.ts";
import { clampUsageDays, summarizeUsage } from "../../context/usage/usageSummary.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";

const turnsAddedUp = 2000;
const turnsOfTools = 500;

export function registerUsageHandlers(
  pages: PageHandlers,
  readRecentEpisodes: (limit: number) => readonly MemoryEpisode[],
): void {
  pages.handle("usageSummary", (_, range) =>
    summarizeUsage(readRecentEpisodes(turnsAddedUp), {
      now: Date.now(),
      days: clampUsageDays(recordOf(range).days),
    }),
  );
  pages.handle("toolUsage", () => toolUsageStats(readRecentEpisodes(turnsOfTools)));
}
