// @vitest-environment happy-dom
import { act, createRef } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WorkingFolderView } from "../../../../common/sessions/workingFolder.ts";
import type { SettingsSnapshot } from "../../../../common/settings/settingsSnapshot.ts";
import type { ToolRow } from "../../../../common/tools/toolRow.ts";
import { type Answers, fakeMain } from "../../../../testing/fakeMain.ts";
import { type ChatRoot, createChatRoot } from "../state/chatRoot.ts";
import { draftOf } from "../state/chatState.ts";
import { Composer } from "./Composer.tsx";

// Vitest hoists this above the imports, so the composer is loaded with the fake microphone. It
// hands out no sound, and what the user says comes from `hear` instead.
vi.mock("../../../shared/voice/microphone.ts", () => ({
  openMicrophone: async () => ({ sampleRate: 16_000, listen() {}, close() {} }),
}));

let root: ChatRoot;
let main: ReturnType<typeof fakeMain>;
/**
 * Kept apart from `main` so that a test can replace one answer after the page has been drawn, as
 * the last test does with `startChat`.
 */
let answers: Answers;
let page: ReturnType<typeof createRoot>;
const composerRef = createRef<HTMLTextAreaElement>();

// Builds the fake main process, the root and the page anew, so no draft or call count carries over
// between tests. The `schedule` given to the root drops its callback: nothing put off through it
// ever runs here.
beforeEach(async () => {
  // Without this global React warns about each use of `act`.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  document.body.innerHTML = "<main></main>";
  answers = {
    dictationPrepare: () => ({ ok: true }),
    dictationStart: () => ({ ok: true, session: 1, autoSend: true, voiceReplies: true }),
    startChat: () => ({ ok: true }),
  };
  main = fakeMain(answers);
  root = createChatRoot({ api: main.api, schedule: () => () => {} });
  root.store.set({ tools: [{ name: "grep", description: "Finds text", enabled: true } as ToolRow] });
  page = createRoot(document.querySelector("main") as HTMLElement);
  await act(async () => page.render(<Composer root={root} composerRef={composerRef} />));
});
afterEach(() => act(() => page.unmount()));

const draft = () => draftOf(root.store.get());
const box = () => composerRef.current as HTMLTextAreaElement;
/**
 * Gives undefined while no menu is in the page, which is what the tests compare with to see that
 * it has closed.
 */
const menu = () => document.querySelector('[role="listbox"]')?.textContent;
const png = (name: string) => new File([new Uint8Array(3)], name, { type: "image/png" });

/** Whether the page left the event to the browser. */
async function happens(type: string, fields: object): Promise<boolean> {
  // The fields are laid over a plain event, so one helper serves keys, pastes and drops. It has to
  // be cancelable, or `defaultPrevented` would stay false and `happens` would report true whatever
  // the composer did.
  const event = Object.assign(new Event(type, { bubbles: true, cancelable: true }), fields);
  await act(async () => void box().dispatchEvent(event));
  return !event.defaultPrevented;
}

/**
 * Puts text into the draft from outside and the caret behind it. Changing the draft doesn't look
 * for a menu, so the click is what makes the composer read the word at the caret.
 */
async function type(text: string): Promise<void> {
  act(() => root.changeDraft({ text }));
  box().setSelectionRange(text.length, text.length);
  await happens("click", {});
}

test("messages that wait can be read in their own chat, and taken back", () => {
  act(() => root.changeDraft({ queue: [{ text: "next", images: [] }] }, "a"));
  const show = (shownSession: string) => {
    act(() => root.store.set({ view: "session", shownSession }));
    return document.querySelector('[aria-label="Waiting messages"]')?.textContent;
  };
  // The message was queued under chat "a", so the list is missing while "b" is shown and appears
  // once "a" is.
  expect([show("b"), show("a")]).toEqual([undefined, "next"]);
  act(() => document.querySelector<HTMLElement>('[aria-label="Take this message back"]')?.click());
  expect(draft()).toMatchObject({ text: "next", queue: [] });
});

test("the menu takes the keys for what is chosen there, and leaves the others alone", async () => {
  await type("/gr");
  expect(menu()).toContain("grep");
  // Shift+Enter is left to the browser for a new line, even with an entry chosen in the open menu.
  expect(await happens("keydown", { key: "Enter", shiftKey: true })).toBe(true);
  // The spy inserts nothing, so the box still holds "/gr" afterwards. The selection from 0 to 3 is
  // therefore the piece that the insertion would have replaced.
  const typeInto = vi.fn();
  document.execCommand = typeInto;
  expect(await happens("keydown", { key: "Enter" })).toBe(false);
  expect(typeInto).toHaveBeenCalledWith("insertText", false, "@tool:grep ");
  expect([box().selectionStart, box().selectionEnd]).toEqual([0, 3]);
  expect(menu()).toBeUndefined();
  // With the menu closed by the pick, Escape is no longer the composer's to take.
  expect(await happens("keydown", { key: "Escape" })).toBe(true);
});

test("Enter sends a message as it was typed, also while the menu offers something", async () => {
  // The "5" after the dollar sign finds the tool by its description, "5 files". Such a match is
  // enough to offer the tool but not to choose it, so Enter sends the message instead of inserting
  // a mention.
  const message = "Why does lunch cost $5";
  act(() =>
    root.store.set({ tools: [{ name: "read_file", description: "5 files", enabled: true } as ToolRow] }),
  );
  await type(message);
  expect(menu()).toContain("read_file");
  await happens("keydown", { key: "Enter" });
  expect(main.called("startChat").map(([text]) => text)).toEqual([message]);
  expect(menu()).toBeUndefined();
  await type("/");
  // Going up from the start of the list wraps round to the last entry, the one with no sibling
  // after it.
  await happens("keydown", { key: "ArrowUp" });
  expect(document.querySelector('[aria-selected="true"]')?.nextElementSibling).toBeNull();
});

test("what is to be filled in is marked in the new text", async () => {
  // Text and range arrive in one `act`, so this also checks the order of the effects: the new text
  // must be in the box before 5 to 9, the word NAME, is selected.
  act(() => {
    root.changeDraft({ text: "File NAME here" });
    root.store.set({ triggerInputRange: { start: 5, end: 9 } });
  });
  expect([box().value, box().selectionStart, box().selectionEnd]).toEqual(["File NAME here", 5, 9]);
});

test("Escape closes the notice that tools are off, and does nothing else", async () => {
  // With tools off the menu opens although it may have no entry, to say why. Escape is then used
  // up by closing it.
  act(() => root.store.set({ settings: { toolsEnabled: false } as SettingsSnapshot }));
  await type("$");
  expect(menu()).toContain("Tools are off");
  expect(await happens("keydown", { key: "Escape" })).toBe(false);
  expect(menu()).toBeUndefined();
});

test("pasted images are attached as far as there is room; text is left to the browser", async () => {
  // One more than there is room for: the first four are kept in order, and the fifth leads to the
  // message about the limit.
  const files = [1, 2, 3, 4, 5].map((n) => png(`${n}.png`));
  expect(await happens("paste", { clipboardData: { files, items: [], getData: () => "" } })).toBe(false);
  // The files are read asynchronously, after the paste event has long returned.
  await act(() => vi.waitFor(() => expect(draft().images).toHaveLength(4)));
  expect(draft().images.map(({ name }) => name)).toEqual(["1.png", "2.png", "3.png", "4.png"]);
  expect(document.body.textContent).toContain("You can attach up to 4 images per message.");
  expect(document.querySelector("img")?.alt).toBe("Attached image 1: 1.png");
  // A transfer without files must not be prevented, or the words would never reach the box.
  for (const type of ["drop", "paste"]) {
    const items = [{ kind: "string", type: "text/plain" }];
    const text = { files: [], items, types: ["text/plain"], getData: () => "words" };
    expect(await happens(type, { dataTransfer: text, clipboardData: text })).toBe(true);
  }
});

test("a folder that was just chosen is shown, whatever the conversation was in", async () => {
  const folder = { label: "/a", reason: "", usable: true, source: "chosen" } as WorkingFolderView;
  act(() =>
    root.store.set({
      view: "session",
      shownSession: "a",
      events: [{ type: "working_directory", usable: false, label: "None" }],
    }),
  );
  expect(document.body.textContent).toContain("None");
  // The events still say "None" here; the folder of the draft wins over them.
  act(() => root.store.set({ draftFolder: folder }));
  expect(document.body.textContent).toContain("/a");
});

/**
 * Speaks as the main process would. The session has to be the 1 that `dictationStart` answered
 * with, and a final transcript here also ends the speech.
 */
const hear = (text: string, isFinal: boolean) =>
  act(async () =>
    main.send("onDictation", { type: "transcript", session: 1, text, isFinal, speechFinal: isFinal }),
  );

async function dictate() {
  await act(async () => document.querySelector<HTMLElement>('[aria-label="Start dictation"]')?.click());
  // Transcripts may be sent only once dictation has started, which takes several asynchronous
  // steps after the click.
  await vi.waitFor(() => expect(main.called("dictationStart")).toHaveLength(1));
}

test("a double click that began on Stop doesn't open the microphone", async () => {
  // A `detail` of 2 marks the second click of a double click, which counts for nothing while
  // dictation is off.
  const second = new MouseEvent("click", { bubbles: true, detail: 2 });
  await act(async () => void document.querySelector('[aria-label="Start dictation"]')?.dispatchEvent(second));
  expect(main.called("dictationPrepare")).toEqual([]);
});

test("what was sent while the user still spoke isn't sent again", async () => {
  await dictate();
  await hear("what time", false);
  expect(draft().text).toBe("what time");
  // Sends the words while they are still provisional. The final "What time?" belongs to the same
  // speech and must be dropped, whereas "And where?" is new and goes out by itself, as `autoSend`
  // is on.
  await happens("keydown", { key: "Enter" });
  await hear("What time?", true);
  expect(draft().text).toBe("");
  await hear("And where?", true);
  expect(main.called("startChat").map(([text]) => text)).toEqual(["what time", "And where?"]);
});

test("what is given back or typed while the user speaks on stays", async () => {
  let answer = (_: unknown) => {};
  // The promise stays open until the test calls `answer`, so the user can speak on while the first
  // message is still on its way.
  answers.startChat = () => new Promise((resolve) => (answer = resolve));
  await dictate();
  await hear("What time?", true);
  await hear("and", false);
  await act(async () => answer({ ok: false, error: "expired" }));
  await hear("and where", false);
  // The refused message comes back in front of what is being said, set off by an empty line.
  expect(draft().text).toBe("What time?\n\nand where");
  act(() => root.changeDraft({ text: `${draft().text} exactly` }));
  await hear("And where is it", false);
  // Only the spoken part is rewritten: "and where" becomes "And where is it", and the " exactly"
  // typed after it stays.
  expect(draft().text).toBe("What time?\n\nAnd where is it exactly");
  act(() => root.changeDraft({ text: "Where?" }));
  await hear("And where is it?", true);
  // Once the user has replaced the spoken words, the final transcript has no place left to go. It
  // neither changes the text nor sends it, so the count stays at the one refused call.
  expect([draft().text, main.called("startChat").length]).toEqual(["Where?", 1]);
});
