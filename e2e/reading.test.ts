/*
 * Drives the chat window as a reader would: looking at answers, pasting, switching chats, opening
 * menus, scrolling and following a call. Each test gets a fresh program through the hook, which
 * stores it in the shared variable before the test body runs. Answers are queued at the model
 * service before the question is typed, since the question is what uses them up. Most checks look
 * at the real layout or at events in the page, not at the program's inner state.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { SessionStore } from "../main/core/sessions/sessionStore.ts";
import { until } from "../testing/browserWindows.ts";
import { callsTools, says } from "../testing/services/modelService.ts";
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
    // The formula's box is lowered by 4em, out of its own line. If the topmost element at the
    // box's centre lies within the formula, the box covers what is below. A centre outside the
    // viewport finds no element, which gives undefined, differs from null and so fails the test
    // too.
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
        // atob returns one character per byte, so the character codes are the bytes of the
        // picture.
        const bytes = Uint8Array.from(atob(png), (letter) => letter.charCodeAt(0));
        clipboardData.items.add(new File([bytes], name, { type: "image/png" }));
        // dispatchEvent returns false once a listener has called preventDefault. True therefore
        // means that the page left the paste to the browser, false that it took the paste over.
        return box.dispatchEvent(
          new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
        );
      },
      text,
      name,
    );
  await chat.waitForSelector("textarea");
  // A paste that nobody takes over goes its usual way.
  expect(await paste("Milk\t2\nEggs\t6", "image.png")).toBe(true);
  // The text is only the address of the picture that comes with it: decoded, my%20cat.png is the
  // file's name. So the picture is what counts, and the page takes the paste over.
  expect(await paste("file:///home/me/my%20cat.png", "my cat.png")).toBe(false);
  await chat.waitForSelector("img");
  expect(await paste("", "image.png")).toBe(false);
  // Three pastes each carried a picture, but two are shown: the one that came with the cells was
  // left out.
  await until(async () => (await chat.$$("img")).length === 2, "both pictures");
  await chat.locator("textarea").fill("What are *these*? Use @tool:read_file there");
  await chat.keyboard.press("Enter");
  const message = await chat.waitForSelector("article[aria-label=You]");
  expect(await message?.evaluate(({ textContent }) => textContent)).toContain(
    "What are *these*? Use @tool:read_file there 2 images",
  );
});

test("a chat that answers out of sight is marked until it is looked at, one before the user's eyes isn't", async () => {
  const { chat, service } = program;
  let answerLate = () => {};
  const late = new Promise<void>((resolve) => {
    // A promise's executor runs at once, so answerLate is the real resolver before anything can
    // call it.
    answerLate = resolve;
  });
  const ask = async (text: string) => {
    await chat.locator("textarea").fill(text);
    await chat.keyboard.press("Enter");
  };
  const marks = () => chat.$$eval("nav li i", (dots) => dots.map((dot) => dot.getAttribute("data-status")));
  // Queued in order: the first question waits for answerLate, the second is answered straight
  // away.
  service.answer(() => late.then(() => says("Here you are.")), says("Of course."));
  await ask("Take your time");
  await until(async () => (await marks())[0] === "working", "the chat to work");
  // The chat has to be left before the answer is released, or the answer would arrive in view and
  // get no mark.
  await chat.locator("aria/Home[role='button']").click();
  answerLate();
  await until(async () => (await marks())[0] === "unread", "the mark of the answer");
  await chat.locator("nav ::-p-text(Take your time)").click();
  await until(async () => (await marks())[0] === "idle", "the mark to go");
  await ask("Thanks");
  await chat.waitForSelector("article ::-p-text(Of course.)");
  await until(async () => (await marks())[0] === "idle", "the chat to have ended without a mark");
});

test("the browser's menu comes only over marked text, links and text fields", async () => {
  const { chat, service } = program;
  service.answer(says("Some **words** and [a link](https://example.com)."));
  await chat.locator("textarea").fill("Hello");
  await chat.keyboard.press("Enter");
  const word = await chat.waitForSelector("[data-answer] p strong");
  /** Whether the page lets the menu come; the press itself would open it over the test's window. */
  const comes = (selector: string) =>
    chat.$eval(selector, (element) => {
      const { left, top, width, height } = element.getBoundingClientRect();
      const at = { clientX: left + width / 2, clientY: top + height / 2 };
      // True means that no listener cancelled the event, so the browser would go on to show its
      // menu. The event is made by script, and so opens nothing itself.
      return element.dispatchEvent(new MouseEvent("contextmenu", { ...at, bubbles: true, cancelable: true }));
    });
  const places = ["[data-answer] p strong", "[data-answer] p a", "textarea", "main", "nav li button"];
  const all = async () => {
    const answers: boolean[] = [];
    // Asked one after the other, so that the answers stand in the order of the places they are
    // compared by.
    for (const place of places) answers.push(await comes(place));
    return answers;
  };
  expect(await all()).toEqual([false, true, true, false, false]);
  // A double click selects the word. Only the first place changes with it, from false to true; the
  // others answer as before.
  await word?.click({ count: 2 });
  expect(await all()).toEqual([true, true, true, false, false]);
});

test("what is read stays in place while earlier turns are drawn above it", async () => {
  const store = new SessionStore(join(program.folder, "data/sessions"));
  const id = store.create();
  // Makes 600 turns of two rows each, written straight into the program's data folder. The first
  // prompt is the text by which the chat is found in the list and its oldest row is recognised.
  for (let n = 0; n < 600; n++) {
    store.append(id, { type: "user_prompt", text: n === 0 ? "A long chat" : `Then ${n}` });
    store.append(id, { type: "assistant_done", text: `Answer ${n}` });
  }
  // The chat was stored behind the running program's back, so the program is started again on it.
  // The page is taken from the program only afterwards, as a restart replaces it.
  await program.restart();
  const { chat } = program;
  // It looks from the first frame on, as all is drawn after a second.
  const moved = chat.evaluate(`new Promise((resolve) => {
    const rows = document.getElementsByTagName("article");
    const tops = [];
    let read;
    requestAnimationFrame(function look() {
      if (tops.length > 0 || read?.getBoundingClientRect().top > 0) tops.push(read.getBoundingClientRect().top);
      // Between two frames, as when a user scrolls.
      else if (rows.length > 30) setTimeout(() => (read ??= rows[10]).scrollIntoView());
      if (rows[0]?.textContent.startsWith("A long chat")) resolve(Math.max(...tops) - Math.min(...tops));
      else requestAnimationFrame(look);
    });
  })`);
  // The watcher above was started without awaiting it, so it already looks at each frame when this
  // click opens the chat.
  await chat.locator("nav ::-p-text(A long chat)").click();
  // The real height of a row that comes into view may differ from the expected one by a line or two.
  const movedBy = await moved;
  // Without a single measured position, the largest minus the smallest is minus infinity. The
  // lower bound makes such a run fail instead of passing as no movement.
  expect(movedBy).toBeGreaterThanOrEqual(0);
  expect(movedBy).toBeLessThan(100);
});

test("in a narrow window, too, a call leads to its trajectory", async () => {
  const { chat, service, home } = program;
  const folder = join(home, "shop");
  mkdirSync(folder);
  // The file is never created, so the call has a failure to report.
  service.answer(callsTools(["read_file", { path: join(folder, "gone.txt") }]), says("It isn't there."));
  await chat.setViewport({ width: 560, height: 700 });
  await chat.locator("textarea").fill(`Look around in ${folder}`);
  await chat.keyboard.press("Enter");
  const call = await chat.waitForSelector("[data-call-id]");
  const height = () => call?.$eval("header", (head) => head.clientHeight);
  const before = await height();
  await call?.hover();
  // Whatever hovering reveals in the header must fit in without making it taller, or the rows
  // below would jump.
  expect(await height()).toBe(before);
  await chat.locator("[data-call-id] ::-p-aria(Show this call in trajectory)").click();
  await chat.waitForSelector("[role=tab][aria-selected=true]::-p-text(Trajectory)");
});
