import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { SuggestionFeedItem } from "../../../common/pages/pageRecords.ts";
import { next, programForTests } from "../../../testing/runningProgram.ts";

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
