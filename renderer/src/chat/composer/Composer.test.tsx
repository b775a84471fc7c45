// @vitest-environment happy-dom
import { act, createRef } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WorkingFolderView } from "../../../../common/sessions/workingFolder.ts";
import type { SettingsSnapshot } from "../../../../common/settings/settingsSnapshot.ts";
import type { ToolRow } from "../../../../common/tools/toolRow.ts";
import { type Answers, fakeMain } from "../../../../testing/fakeMain.ts";
import { type ChatRoot, createChatRoot } from "../state/chatRoot.ts";
import { Composer } from "./Composer.tsx";

vi.mock("../../../shared/voice/microphone.ts", () => ({
  openMicrophone: async () => ({ sampleRate: 16_000, listen() {}, close() {} }),
}));

let root: ChatRoot;
let main: ReturnType<typeof fakeMain>;
let answers: Answers;
let page: ReturnType<typeof createRoot>;
const composerRef = createRef<HTMLTextAreaElement>();

beforeEach(async () => {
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

const box = () => composerRef.current as HTMLTextAreaElement;
const menu = () => document.querySelector('[role="listbox"]')?.textContent;
const png = (name: string) => new File([new Uint8Array(3)], name, { type: "image/png" });

/** Whether the page left the event to the browser. */
async function happens(type: string, fields: object): Promise<boolean> {
  const event = Object.assign(new Event(type, { bubbles: true, cancelable: true }), fields);
  await act(async () => void box().dispatchEvent(event));
  return !event.defaultPrevented;
}

async function type(text: string): Promise<void> {
  act(() => root.changeDraft(text));
  box().setSelectionRange(text.length, text.length);
  await happens("click", {});
}

test("messages that wait are told of in their own chat alone", () => {
  const queue = [{ text: "next", images: [] }];
  const shows = (shownSession: string) => {
    act(() => root.store.set({ view: "session", foregroundSession: "a", shownSession, queue }));
    return document.body.textContent?.includes("1 message waits");
  };
  expect([shows("a"), shows("b")]).toEqual([true, false]);
});

test("the menu takes the keys that it needs, and leaves the others alone", async () => {
  await type("/gr");
  expect(menu()).toContain("grep");
  expect(await happens("keydown", { key: "Enter" })).toBe(false);
  expect(root.store.get().draftText).toBe("@tool:grep ");
  expect(menu()).toBeUndefined();
  expect(await happens("keydown", { key: "Escape" })).toBe(true);
});

test("what is to be filled in is marked in the new text", async () => {
  act(() => root.store.set({ draftText: "File NAME here", triggerInputRange: { start: 5, end: 9 } }));
  expect([box().value, box().selectionStart, box().selectionEnd]).toEqual(["File NAME here", 5, 9]);
});

test("Escape closes the notice that tools are off, and does nothing else", async () => {
  act(() => root.store.set({ settings: { toolsEnabled: false } as SettingsSnapshot }));
  await type("$");
  expect(menu()).toContain("Tools are off");
  expect(await happens("keydown", { key: "Escape" })).toBe(false);
  expect(menu()).toBeUndefined();
});

test("pasted images are attached as far as there is room; text is left to the browser", async () => {
  const files = [1, 2, 3, 4, 5].map((n) => png(`${n}.png`));
  expect(await happens("paste", { clipboardData: { files, items: [], getData: () => "" } })).toBe(false);
  await act(() => vi.waitFor(() => expect(root.store.get().images).toHaveLength(4)));
  expect(root.store.get().images.map(({ name }) => name)).toEqual(["1.png", "2.png", "3.png", "4.png"]);
  expect(document.body.textContent).toContain("You can attach up to 4 images per message.");
  expect(document.querySelector("img")?.alt).toBe("Attached image 1: 1.png");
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
  act(() => root.store.set({ draftFolder: folder }));
  expect(document.body.textContent).toContain("/a");
});

const hear = (text: string, isFinal: boolean) =>
  act(async () =>
    main.send("onDictation", { type: "transcript", session: 1, text, isFinal, speechFinal: isFinal }),
  );

async function dictate() {
  await act(async () => document.querySelector<HTMLElement>('[aria-label="Start dictation"]')?.click());
  await vi.waitFor(() => expect(main.called("dictationStart")).toHaveLength(1));
}

test("what was sent while the user still spoke isn't sent again", async () => {
  await dictate();
  await hear("what time", false);
  expect(root.store.get().draftText).toBe("what time");
  await happens("keydown", { key: "Enter" });
  await hear("What time?", true);
  expect(root.store.get().draftText).toBe("");
  await hear("And where?", true);
  expect(main.called("startChat").map(([text]) => text)).toEqual(["what time", "And where?"]);
});

test("what is given back or typed while the user speaks on stays", async () => {
  const draft = () => root.store.get().draftText;
  let answer = (_: unknown) => {};
  answers.startChat = () => new Promise((resolve) => (answer = resolve));
  await dictate();
  await hear("What time?", true);
  await hear("and", false);
  await act(async () => answer({ ok: false, error: "expired" }));
  await hear("and where", false);
  expect(draft()).toBe("What time?\n\nand where");
  act(() => root.changeDraft(`${draft()} exactly`));
  await hear("And where is it", false);
  expect(draft()).toBe("What time?\n\nAnd where is it exactly");
  act(() => root.changeDraft("Where?"));
  await hear("And where is it?", true);
  expect([draft(), main.called("startChat").length]).toEqual(["Where?", 1]);
});
