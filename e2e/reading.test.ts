import { expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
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

test("copied cells are pasted as text, copied pictures go along and are counted", async () => {
  const { chat } = program;
  const paste = (text: string, name: string) =>
    chat.$eval(
      "textarea",
      (box, text, name) => {
        const clipboardData = new DataTransfer();
        clipboardData.setData("text/plain", text);
        const png =
          "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
        const bytes = Uint8Array.from(atob(png), (letter) => letter.charCodeAt(0));
        clipboardData.items.add(new File([bytes], name, { type: "image/png" }));
        return box.dispatchEvent(
          new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
        );
      },
      text,
      name,
    );
  // A paste that nobody takes over goes its usual way.
  expect(await paste("Milk\t2\nEggs\t6", "image.png")).toBe(true);
  expect(await paste("file:///home/me/my%20cat.png", "my cat.png")).toBe(false);
  await chat.waitForSelector("img");
  expect(await paste("", "image.png")).toBe(false);
  await until(async () => (await chat.$$("img")).length === 2, "both pictures");
  await chat.locator("textarea").fill("What are these?");
  await chat.keyboard.press("Enter");
  await chat.waitForSelector("article ::-p-text(2 images)");
});
