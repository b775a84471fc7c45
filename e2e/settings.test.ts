/*
 * Opens the settings by their keyboard shortcut and checks that what is entered there is kept,
 * reaches the model and can be scrolled to. The tests share one helper for opening them and one
 * variable for the program, which the hook fills before each test. Pages and fields are found by
 * their accessible names, so renaming a label breaks a test here.
 */
import { expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { says } from "../testing/services/modelService.ts";
import { programForEachTest } from "./programForEachTest.ts";
import type { StartedProgram } from "./startedProgram.ts";

let program: StartedProgram;

programForEachTest((started) => {
  program = started;
});

async function openSettings(): Promise<void> {
  // Waits until the chat is drawn, as a shortcut pressed on a page that is still loading could be
  // lost.
  await program.chat.waitForSelector("textarea");
  await program.chat.keyboard.down("Control");
  await program.chat.keyboard.press(",");
  await program.chat.keyboard.up("Control");
}

test("the user's instructions reach the model, also when the settings are closed at once", async () => {
  await openSettings();
  await program.chat.locator("aria/Customization[role='button']").click();
  await program.chat.locator("#setting-customInstructions").fill("Answer like a pirate.");
  // Nothing is awaited between typing, closing and restarting, so text that is stored only after a
  // delay would be missing after the restart.
  await program.chat.keyboard.press("Escape");
  await program.restart();
  await openSettings();
  await program.chat.locator("aria/Customization[role='button']").click();
  // Gives undefined while the field isn't drawn, so the wait goes on instead of failing.
  const text = () => program.chat.evaluate("document.querySelector('#setting-customInstructions')?.value");
  await until(async () => (await text()) === "Answer like a pirate.", "the instructions to be there again");
  await program.chat.keyboard.press("Escape");
  program.service.answer(says("Arr."));
  await program.chat.locator("textarea").fill("Hello");
  await program.chat.keyboard.press("Enter");
  await until(() => program.service.chats().length > 0, "the question to arrive");
  expect(JSON.stringify(program.service.chats()[0]?.messages)).toContain("Answer like a pirate.");
});

test("a developer's own model is stored by the base of its address, and what is not saved yet stays while other pages are looked at", async () => {
  await openSettings();
  const { chat } = program;
  await chat.locator("aria/Models[role='button']").click();
  await chat.locator("aria/Add model[role='button']").click();
  await chat.locator("aria/Label").fill("mine");
  await chat.locator("aria/URL").fill("https://models.example/mine/v1/chat/completions");
  // Leaves the half-filled model for two other pages and comes back before saving; the entries
  // must have survived.
  await chat.locator("aria/Local data[role='button']").click();
  await chat.locator("aria/Turn usage[role='button']").click();
  await chat.locator("aria/Models[role='button']").click();
  await chat.locator("aria/Save models[role='button']").click();
  // Of the address typed above, /v1/chat/completions is cut off and the path before it, /mine, is
  // kept.
  await chat.waitForSelector("input[value='https://models.example/mine']");
});

test("in a small window the last page is scrolled to", async () => {
  const { chat } = program;
  await chat.setViewport({ width: 720, height: 480 });
  await openSettings();
  await chat.locator("aria/Account[role='button']").hover();
  // The wheel scrolls what lies under the pointer, which is why the pointer is first put on the
  // list of pages.
  await chat.mouse.wheel({ deltaY: 2000 });
  const last = "document.querySelector(\"[aria-label='Local data']\").getBoundingClientRect().bottom";
  // The viewport is 480 high, so a bottom edge of at most 480 means the last entry isn't cut off
  // below.
  await until(async () => Number(await chat.evaluate(last)) <= 480, "the last page to be seen");
});
