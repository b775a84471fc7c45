/*
 * Uses the chat window as a person would, with typed text, keys and clicks, and checks the outcome
 * on the screen, on disk and in the requests that reached the model service. A test that needs
 * particular answers queues them before it asks, and they are given in that order. The helpers
 * look up the shared program's window on every call, since a restart brings a new one; a window
 * kept in a local constant is good only until then.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { until } from "../testing/browserWindows.ts";
import { callsTools, says } from "../testing/services/modelService.ts";
import { programForEachTest } from "./programForEachTest.ts";
import type { StartedProgram } from "./startedProgram.ts";

let program: StartedProgram;

programForEachTest((started) => {
  program = started;
});

const press = (name: string) => program.chat.locator(`aria/${name}[role="button"]`).click();
/** Answers an approval once its card accepts clicks. */
async function decide(name: string): Promise<void> {
  await program.chat.waitForSelector('article[data-ready="true"]');
  await press(name);
}
/**
 * `innerText` holds the text as drawn, without Markdown signs, so "Cats purr." is found although
 * the model wrote "Cats **purr**."
 */
const isShown = async (text: string, within = "body") =>
  String(await program.chat.evaluate(`document.querySelector("${within}").innerText`)).includes(text);
const shows = (text: string) => until(() => isShown(text), `the window to show "${text}"`);

async function ask(text: string): Promise<void> {
  await program.chat.locator("textarea").fill(text);
  await program.chat.keyboard.press("Enter");
}

/**
 * The size of the window itself, unlike that of the page, is known only to the browser, so it is
 * asked for over the DevTools protocol.
 */
async function windowOfChat() {
  const session = await program.chat.createCDPSession();
  return { session, ...(await session.send("Browser.getWindowForTarget")) };
}

async function resize(bounds: { left: number; top: number; width: number; height: number }): Promise<void> {
  const { session, windowId } = await windowOfChat();
  await session.send("Browser.setWindowBounds", { windowId, bounds });
}

async function size() {
  const { width, height } = (await windowOfChat()).bounds;
  return { width, height };
}

test("a chat is answered, kept, found again and continued after a restart", async () => {
  const { service } = program;
  service.answer(says("Cats **purr**."), says("Dogs bark."));
  // What follows is typed to whatever has the focus, so the composer must have it by itself,
  // without a click.
  await program.chat.waitForSelector("textarea:focus");
  await program.chat.keyboard.type("Tell me about cats\n");
  await shows("Cats purr.");
  await press("New chat");
  await ask("Tell me about dogs");
  await shows("Dogs bark.");

  await resize({ left: 40, top: 30, width: 1100, height: 760 });
  const settings = join(program.folder, "data/settings.json");
  // Saving happens some time after the resize; a restart before the file holds the new width could
  // lose it.
  await until(() => readFileSync(settings, "utf8").includes("1100"), "the window's size to be kept");
  await program.restart();
  expect(await size()).toEqual({ width: 1100, height: 760 });
  await press("Search sessions");
  // The word occurs only in the answer about cats and not in the chat's title, so the search has
  // to look into what was said.
  await program.chat.keyboard.type("purr");
  await until(async () => !(await isShown("dogs", "nav")), "the search to leave one chat");
  await program.chat.locator("nav ::-p-text(Tell me about cats)").click();
  await shows("Cats purr.");
  service.answer(says("They also sleep."));
  await ask("And what else?");
  await shows("They also sleep.");
  // The first message is left out. The rest must hold the old question, the old answer with its
  // Markdown signs and the new question in that order, which shows that the restarted program
  // sends the whole chat on.
  expect(JSON.stringify(service.chats().at(-1)?.messages.slice(1))).toMatch(
    /Tell me about cats.*Cats \*\*purr.*And what else/,
  );
});

test("what changes something waits for the user's word, and can be undone", async () => {
  const { service, home, chat } = program;
  const project = join(home, "project");
  const notes = join(project, "notes.txt");
  mkdirSync(project);
  writeFileSync(notes, "one\ntwo\n");
  // Three tool calls that need approval, then the closing words. The result of one call, a refusal
  // included, leads to the request that fetches the next answer.
  service.answer(
    callsTools(["run_command", { command: "touch denied", cwd: project }]),
    callsTools(["run_command", { command: "touch allowed", cwd: project }]),
    callsTools(["edit_file", { path: notes, old_string: "two", new_string: "2" }]),
    says("All done."),
  );
  await ask(`Tidy up in ${project}`);
  await shows("touch denied");
  await decide("Deny");
  await shows("touch allowed");
  // The card is on the screen but unanswered, so the command must not have run yet.
  expect(existsSync(join(project, "allowed"))).toBe(false);
  await decide("Run");
  await shows("+ 2");
  // The card already shows the change as "+ 2" while the file still has its old content.
  expect(readFileSync(notes, "utf8")).toBe("one\ntwo\n");
  await decide("Run");
  await shows("All done.");
  // Comparing the whole listing also proves that "denied" was never created.
  expect(readdirSync(project)).toEqual(["allowed", "notes.txt"]);
  expect(readFileSync(notes, "utf8")).toBe("one\n2\n");
  await chat.locator("button ::-p-text(Undo these changes)").click();
  await until(() => readFileSync(notes, "utf8") === "one\ntwo\n", "the file to be as before");
});

test("a tall answer is shown from its first line; the end stays in view from when the user is there", async () => {
  const { service, chat } = program;
  // Tells whether the element with this text is at least partly within the window; an element that
  // can't be found counts as unseen.
  const isSeen = async (text: string) => {
    const shown = await chat.$(`main article ::-p-text(${text})`);
    // The element may have been drawn anew meanwhile; then it is looked up again.
    return shown?.isIntersectingViewport().catch(() => false) ?? false;
  };
  // Two hundred paragraphs between the first and the last line make sure that both can't be in
  // view at once.
  service.answer(says(`The start.\n\n${"More words.\n\n".repeat(200)}The end.`), says("Yes."));
  await ask("Write a lot");
  const lastWords = () => chat.$$eval("main article p", (paragraphs) => paragraphs.at(-1)?.textContent);
  // The position is judged only after the last paragraph is drawn; earlier, the end would be out
  // of view simply because it didn't exist.
  await until(async () => (await lastWords()) === "The end.", "all of the answer to be drawn");
  expect([await isSeen("The start."), await isSeen("The end.")]).toEqual([true, false]);
  await chat.locator("main").hover();
  await until(async () => {
    // Turned again on every try, since one turn may not reach the end.
    await chat.mouse.wheel({ deltaY: 5000 });
    return isSeen("The end.");
  }, "the user to come to the end");
  // Eight lines make the text box grow and take height from the chat. As the user was at the end,
  // the view has to follow.
  await chat.locator("textarea").fill("one\n\n\n\n\n\n\neight");
  await until(() => isSeen("The end."), "the end to stand above the grown text box");

  await chat.locator("main").hover();
  // Leaves the end on purpose: sending a message must bring the view back down even then.
  await chat.mouse.wheel({ deltaY: -2000 });
  await until(async () => !(await isSeen("The end.")), "the end to be left");
  await ask("Was that all?");
  await until(() => isSeen("Yes."), "the new answer to be seen");
});

test("what the user writes stays with its chat, also when the program starts anew", async () => {
  const { service, chat } = program;
  const written = () => program.chat.$eval("textarea", (box) => (box as { value: string }).value);
  service.answer(says("Cats purr."));
  await ask("Tell me about cats");
  await shows("Cats purr.");
  await chat.keyboard.type("Do they /gr");
  await chat.keyboard.press("Tab");
  // Tab turns the typed "/gr" into a mention of the tool, and Control+Z below has to restore the
  // letters as typed.
  expect(await written()).toBe("Do they @tool:grep ");
  await chat.keyboard.down("Control");
  await chat.keyboard.press("z");
  await chat.keyboard.up("Control");
  expect(await written()).toBe("Do they /gr");
  // The keyboard is in the composer after each of these.
  await press("Home");
  await chat.keyboard.type("Something new");
  // Two drafts exist now, one for the old chat and one for a chat not yet begun. Both must
  // survive, and neither may show up in the other's place.
  await program.restart();
  await program.chat.waitForSelector("textarea");
  await until(async () => (await written()) === "Something new", "the text for a new chat");
  await program.chat.locator("nav ::-p-text(Tell me about cats)").click();
  await until(async () => (await written()) === "Do they /gr", "the text for the old chat");
});

test("Escape stops the answer, and what waited comes back to the composer", async () => {
  // A minute is far longer than the test waits, so the turn can end only by being stopped.
  program.service.answer({ ...says("Too late."), delayMs: 60_000 });
  await ask("Take your time");
  await shows("Working…");
  // Sent while the first turn still runs, so it waits in line instead of being answered.
  await ask("And then this");
  await program.chat.keyboard.press("Escape");
  await until(
    async () =>
      (await program.chat.$eval("textarea", (box) => (box as { value: string }).value)) === "And then this",
    "the waiting message to come back",
  );
  await until(async () => !(await isShown("Working…")), "the turn to end");
});

test("the window comes back when the screen can't be captured for a suggestion", async () => {
  const { chat } = program;
  await chat.locator("aria/Home[role='button']").click();
  // Writes every change of visibility into the title. The window may be hidden too briefly for the
  // repeated check below to catch it, but the title keeps the trace.
  await chat.evaluate(() => {
    document.addEventListener("visibilitychange", () => {
      document.title += ` ${document.visibilityState}`;
    });
  });
  await chat.locator("::-p-text(Summarize this into a status update)").click();
  const stepped = () => chat.evaluate(() => document.title.includes("hidden") && !document.hidden);
  await until(stepped, "the window to step aside and be back");
});

test("nothing of the browser is left when the program dies", async () => {
  // The browser's processes carry the program's folder in their arguments, which tells them from
  // other browsers on the machine.
  const running = () =>
    execFileSync("ps", ["-eo", "args"], { encoding: "utf8" })
      .split("\n")
      .filter((line) => line.includes(program.folder));
  // Proves that the filter finds the processes while they run; otherwise an empty list afterwards
  // would mean nothing.
  expect(running()).not.toEqual([]);
  await program.kill();
  await until(() => running().length === 0, "the browser to end");
});
