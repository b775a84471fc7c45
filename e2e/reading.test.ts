import { expect, test } from "vitest";
import { says } from "../testing/services/modelService.ts";
import { programForEachTest } from "./programForEachTest.ts";
import type { StartedProgram } from "./startedProgram.ts";

let program: StartedProgram;

programForEachTest((started) => {
  program = started;
});

test("a formula paints over nothing but its answer, also while the pointer rests there", async () => {
  const { chat, service } = program;
  service.answer(says("Look: $\\mathrlap{\\smash{\\raisebox{-4em}{\\colorbox{white}{Approved}}}}$"));
  await chat.locator("textarea").fill("Show me");
  await chat.keyboard.press("Enter");
  const box = await chat.waitForSelector("[data-answer] .colorbox");
  await (await chat.$("[data-answer] p"))?.hover();
  const isOver = await box?.evaluate((element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    return document.elementFromPoint(left + width / 2, top + height / 2)?.closest(".katex") !== null;
  });
  expect(isOver).toBe(false);
});
