import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { SuggestionFeedItem } from "../../../common/pages/pageRecords.ts";
import { next, programForTests } from "../../../testing/runningProgram.ts";
import { startConsoleService } from "../../../testing/services/consoleService.ts";

const program = programForTests();

test("a suggestion that the user takes is learned, and comes first from then on", async () => {
  const page = await program.start();
  const starters = await page.suggestionFeed();
  expect(starters).toHaveLength(4);
  expect(starters[0]).toMatchObject({ source: "starter" });

  const suggested = next(page.onSuggestions);
  await page.saveSettings({ speculation: true });
  expect((await suggested).feed).toHaveLength(4);

  const last = starters.at(-1) as SuggestionFeedItem;
  expect(await page.suggestionOutcome("starter:Nothing of the kind", true)).toBe(false);
  expect(await page.suggestionOutcome(last.id, true)).toBe(true);
  expect(await page.suggestionFeed()).toMatchObject([{ id: last.id }, {}, {}, {}]);
  const learned = readFileSync(join(program.folder, "data/learned-preferences.json"), "utf8");
  expect(learned).toContain(last.intent);
});

test("suggestions are made anew when others have come to judge tools otherwise", async () => {
  const makers = await startConsoleService();
  onTestFinished(makers.close);
  const sharing = { onboarded: true, telemetryPrompted: true, shareToolSafety: true };
  writeFileSync(join(program.folder, "data/settings.json"), JSON.stringify(sharing));
  const page = await program.start({ MORVANE_MIVO_TELEMETRY_URL: `${makers.url}/v1/usage` });
  expect(await page.trending()).toEqual([]);

  const suggested = next(page.onSuggestions);
  makers.answers["/v1/reputation"] = { body: { tools: [{ tool: "grep", acceptRate: 1, decisions: 3 }] } };
  expect(await page.trending()).toHaveLength(1);
  expect((await suggested).feed).toHaveLength(4);
});
