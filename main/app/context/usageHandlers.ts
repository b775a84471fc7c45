/** How the user's work with the program goes. It is added up on this machine and stays there. */
import { recordOf } from "../../../common/records.ts";
import type { MemoryEpisode } from "../../context/memory/asks/memoryEpisode.ts";
import { dayMs } from "../../context/memory/asks/scores.ts";
import { toolUsageStats } from "../../context/memory/slice/toolStats.ts";
import { clampUsageDays, summarizeUsage } from "../../context/usage/usageSummary.ts";
import type { PageHandlers } from "../process/pageHandlers.ts";

/** Hooks that run often can fill the first number within days. Only then more turns are read. */
const [turnsAddedUp, maxTurnsAddedUp] = [2000, 20_000];
const turnsOfTools = 500;

export function registerUsageHandlers(
  pages: PageHandlers,
  readRecentEpisodes: (limit: number) => readonly MemoryEpisode[],
): void {
  pages.handle("usageSummary", (_, range) => {
    const now = Date.now();
    const days = clampUsageDays(recordOf(range).days);
    return summarizeUsage(turnsSince(now - days * dayMs), { now, days });
  });
  pages.handle("toolUsage", () => toolUsageStats(readRecentEpisodes(turnsOfTools)));

  function turnsSince(start: number): readonly MemoryEpisode[] {
    const turns = readRecentEpisodes(turnsAddedUp);
    const isAll = turns.length < turnsAddedUp || turns.some(({ ts }) => ts < start);
    return isAll ? turns : readRecentEpisodes(maxTurnsAddedUp);
  }
}
