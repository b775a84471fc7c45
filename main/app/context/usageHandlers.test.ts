/*
 * Asks for a month's usage after one attended turn from 20 days ago and 2000 newer unattended
 * ones. The first read of 2000 turns is full and reaches back less than 30 days, so the handler
 * has to read again with the larger limit to find the old turn.
 */
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { dayMs } from "../../context/memory/asks/scores.ts";
import { CrossSessionMemory } from "../../context/memory/crossSessionMemory.ts";
import { JsonMemoryStore } from "../../context/memory/store/jsonMemoryStore.ts";
import type { ShellChannels } from "../../platform/desktopShell.ts";
import { createPageHandlers } from "../process/pageHandlers.ts";
import { registerUsageHandlers } from "./usageHandlers.ts";

test("hooks that run often push no day out of the month's figures", async () => {
  const home = temporaryFolder();
  const store = new JsonMemoryStore(home);
  const pages = createPageHandlers({ handle: () => () => {} } as unknown as ShellChannels);
  const memory = new CrossSessionMemory({ store, home });
  registerUsageHandlers(pages, (limit) => memory.recentEpisodes(limit));
  const turn = { coarseKey: "", fullKey: "", keywords: [], intent: "", outcome: "completed", cwd: null };
  store.appendEpisode({ ...turn, ts: Date.now() - 20 * dayMs, tools: ["write_file"], unattended: false });
  for (let run = 0; run < 2000; run++) store.appendEpisode({ ...turn, tools: ["glob"], unattended: true });
  // The old turn and 2000 runs make 2001. Stopping after the first read would give 2000.
  expect((await pages.ask("usageSummary", { days: 30 })).turns).toMatchObject({ total: 2001 });
});
