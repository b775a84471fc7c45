/** Whether people who see little, or use no mouse, can work with each view. */
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { callsTools, says } from "../testing/services/modelService.ts";
import { programForEachTest } from "./programForEachTest.ts";
import type { StartedProgram } from "./startedProgram.ts";

/**
 * Read as text, because it has to run inside the page and not in the test's own process.
 */
const axe = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8");
/**
 * Brings together what is hard to present well: right-to-left words, a code line of 400 letters
 * that can't fit the window, a ticked task and a table with a formula.
 */
const answer = `שלום **לכולם**

\`\`\`
${"wide ".repeat(80)}
\`\`\`

- [x] done

| A | B |
|---|---|
| $x^2$ | 2 |
`;

let program: StartedProgram;

programForEachTest((started) => {
  program = started;
});

/** What is wrong in the window as it stands, but for small matters. */
async function faults(): Promise<unknown> {
  // Defines the global `axe` that the script below calls. It lives in the page and would be gone
  // after a reload, so each check puts it in again.
  await program.chat.evaluate(axe);
  // What still fades in would count as too pale. Endless animations can't be finished.
  return program.chat.evaluate(`
    for (const animation of document.getAnimations())
      if (animation.effect.getComputedTiming().endTime !== Infinity) animation.finish();
    axe.run().then(({ violations }) =>
      violations
        .filter(({ impact }) => impact === "serious" || impact === "critical")
        .map(({ id, nodes }) => [id, ...nodes.map(({ html }) => html)]))`);
}

test("no view has a serious fault, and at four times its size the text box has room", async () => {
  const { chat, service, home } = program;
  await chat.waitForSelector("textarea");
  expect(await faults()).toEqual([]);

  // Sixty lines make the approval card taller than the low window set below.
  const file = { path: `${home}/x`, content: "A line.\n".repeat(60) };
  // The first answer asks for a tool and so brings up the card; the second is given once the tool
  // has run.
  service.answer(callsTools(["write_file", file]), says(answer));
  // The card never has room for all of it, and can be answered all the same.
  await chat.setViewport({ width: 980, height: 300 });
  await chat.locator("textarea").fill("Hello");
  await chat.keyboard.press("Enter");
  await chat.waitForSelector('article[data-ready="true"]');
  await chat.setViewport({ width: 980, height: 720 });
  expect(await faults()).toEqual([]);

  // The card is answered only after it was checked, since running the tool brings on the next
  // answer.
  await chat.locator('aria/Run[role="button"]').click();
  // Joins what all live status regions hold, which is what a screen reader would announce.
  const spoken = `[...document.querySelectorAll("[role=status]")].map((status) => status.textContent).join()`;
  await until(async () => String(await chat.evaluate(spoken)).includes("שלום"), "the answer to be read out");
  // The wide code line overflows its block, and without a place in the tab order the block
  // couldn't be scrolled by keyboard.
  await chat.waitForSelector("pre[tabindex='0']");
  expect(await chat.$eval("main p strong", (word) => getComputedStyle(word).direction)).toBe("rtl");
  expect(await faults()).toEqual([]);

  // At four times the size, 1280 by 1024 leaves as much room as 320 by 256 would at normal size.
  await chat.setViewport({ width: 1280, height: 1024 });
  await chat.locator("textarea").click();
  await chat.keyboard.type("What fills a line here needs several of them where there is less room.");
  await chat.evaluate(`document.documentElement.style.zoom = "4"`);
  const width = () => chat.$eval("textarea", (box) => (box as { clientWidth: number }).clientWidth);
  await until(async () => (await width()) > 180, "the text box to have room");
  // Opening the sidebar must not squeeze the text box, so its width is measured again with the
  // sidebar there.
  await chat.locator("aria/Show sidebar").click();
  await chat.waitForSelector("nav");
  expect(await width()).toBeGreaterThan(180);
  // How many pixels of the text are scrolled out of sight; it reaches 0 once the box has grown to
  // hold every line.
  const hidden = () => chat.$eval("textarea", (box) => box.scrollHeight - box.clientHeight);
  await until(async () => (await hidden()) <= 0, "all lines of the text to be seen");
  expect(await faults()).toEqual([]);
});

test("enlarged, a menu opens where it was asked for, and a dialog keeps its ends within the window", async () => {
  const { chat } = program;
  await chat.waitForSelector("textarea");
  await chat.evaluate(`mivo.startChat("Hello")`);
  await chat.evaluate(`document.documentElement.style.zoom = "1.5"`);
  const row = await chat.waitForSelector("nav[aria-label='Chats'] li button");
  // The very point that is clicked is kept, because the menu's corner is compared with it.
  const { x = 0, y = 0 } = (await row?.clickablePoint()) ?? {};
  await chat.mouse.click(x, y, { button: "right" });
  const menu = await (await chat.waitForSelector("[role=menu]"))?.boundingBox();
  // A precision of -1 allows a difference of less than 5 pixels. A menu placed without regard to
  // the zoom of 1.5 would be off by far more, unless the point lay near the window's edge.
  expect(menu?.x).toBeCloseTo(x, -1);
  expect(menu?.y).toBeCloseTo(y, -1);
  await chat.keyboard.press("Escape");

  await chat.keyboard.down("Alt");
  await chat.keyboard.down("Shift");
  await chat.keyboard.press("KeyF");
  const dialog = await (await chat.waitForSelector("dialog[open]"))?.boundingBox();
  expect(dialog?.y).toBeGreaterThan(0);
  // The lower end is the top plus the height; together with the check above, neither end may leave
  // the window.
  expect((dialog?.y ?? 0) + (dialog?.height ?? 0)).toBeLessThan(await chat.evaluate(() => innerHeight));
});

test("no page of the settings has a serious fault, and each opens by key", async () => {
  const { chat } = program;
  await chat.waitForSelector("textarea");
  await chat.keyboard.down("Control");
  await chat.keyboard.press(",");
  await chat.keyboard.up("Control");
  const pages = await chat.waitForSelector("nav[aria-label='Settings navigation']");
  // Focus and Enter stand in for a click, so a page that opens only by mouse would fail here.
  for (const button of (await pages?.$$("button")) ?? []) {
    await button.focus();
    await chat.keyboard.press("Enter");
    // Contrast isn't checked on disabled controls, so a look before the fieldset is enabled could
    // miss faults.
    await chat.waitForSelector("fieldset:not(:disabled)");
    expect(await faults()).toEqual([]);
  }
});
