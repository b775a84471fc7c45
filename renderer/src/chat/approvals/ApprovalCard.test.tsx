// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { ApprovalRequest } from "../../../../common/pages/pageRecords.ts";
import { ApprovalCard } from "./ApprovalCard.tsx";

/**
 * Shared by all tests; the calls are cleared before each one.
 */
const api = { approve: vi.fn(), deny: vi.fn(), report: vi.fn() };
const request = {
  id: "ap_1",
  command: "make",
  shell: true,
  danger: false,
  curatable: true,
} as ApprovalRequest;
let root: ReturnType<typeof createRoot>;
let look: (seen: boolean) => void;

beforeEach(() => {
  vi.useFakeTimers();
  // Tells React that updates are wrapped in act; without it, it warns.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      /**
       * Each new observer replaces the function, so a test speaks to the one created last.
       */
      constructor(hear: (entries: object[]) => void) {
        look = (seen) => act(() => hear([{ isIntersecting: seen, intersectionRatio: 1 }]));
      }
      observe() {}
      disconnect() {}
    },
  );
  // Forgets the calls but leaves the mocked return values, so the document still has the focus.
  vi.clearAllMocks();
  // The text box stands outside React's root and so outlives the card, as the focus tests need.
  document.body.innerHTML = "<textarea></textarea><main></main>";
  root = createRoot(document.querySelector("main") as HTMLElement);
});
afterEach(() => {
  // Unmounted while the timers are still fake, so that cleanups reach the timers they were started
  // with.
  act(() => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Draws the card and reports it as seen, which starts the time for reading. What the card sends
 * goes straight to the fake API.
 */
function draw(fields: Partial<ApprovalRequest> = {}): void {
  const send = (_: string, call: (api: PageApi) => unknown) => void call(api as unknown as PageApi);
  act(() => root.render(<ApprovalCard request={{ ...request, ...fields }} takesFocus onResolve={send} />));
  look(true);
}

const wait = (ms: number) => act(() => vi.advanceTimersByTime(ms));

const buttons = () => [...document.querySelectorAll("button")];
/**
 * The detail is the browser's click count: 1 for a single press, 2 for the second of a double
 * click, 0 for a key. A name without a button presses nothing.
 */
const press = (name: string, detail = 1) =>
  act(() => {
    const button = buttons().find(({ textContent }) => textContent === name);
    button?.dispatchEvent(new MouseEvent("click", { bubbles: true, detail }));
  });

// A risky call can't be allowed for good, and a hook has its own words for both ways to run.
test.each([
  ["a call", {}, ["Run", "Always allow", "Report & fix", "Deny"]],
  ["a risky call", { danger: true }, ["Run", "Report & fix", "Deny"]],
  [
    "a folder's call",
    { curateScope: "folder" },
    ["Run", "Always allow in this folder", "Report & fix", "Deny"],
  ],
  ["a hook", { hookId: "h" }, ["Run once", "Always approve for this hook", "Report & fix", "Deny"]],
] as const)("the choices for %s", (_, fields, names) => {
  draw(fields);
  expect(buttons().map(({ textContent }) => textContent)).toEqual(names);
});

test("a report says what is wrong", () => {
  draw();
  wait(1000);
  // The first press opens the list of aspects, the second one picks from it.
  press("Report & fix");
  press("The arguments");
  expect(api.report).toHaveBeenCalledExactlyOnceWith("ap_1", "arguments");
});

test("the second half of a double click on the card before approves nothing", () => {
  draw();
  wait(1000);
  // The second click is refused though the card has been readable for long enough; the single one
  // after it goes through.
  press("Run", 2);
  expect(api.approve).not.toHaveBeenCalled();
  press("Run");
  expect(api.approve).toHaveBeenCalledExactlyOnceWith("ap_1", false);
});

const byKey = 0;

// At 900 ms neither pointer nor key is accepted. The 100 ms that follow would complete the second,
// but the window's return starts the wait anew, and a card out of view refuses as well. After a
// full second in view the key works.
test("a press on what can't have been read yet runs nothing", () => {
  draw();
  wait(900);
  press("Run");
  press("Run", byKey);
  wait(100);
  // The window comes back to the front.
  vi.mocked(document.hasFocus).mockReturnValue(false);
  // The mocked answer is changed before each event, so that a listener that asks the document
  // finds both in agreement.
  act(() => window.dispatchEvent(new Event("blur")));
  vi.mocked(document.hasFocus).mockReturnValue(true);
  act(() => window.dispatchEvent(new Event("focus")));
  press("Run", byKey);
  look(false);
  press("Run");
  expect(api.approve).not.toHaveBeenCalled();
  look(true);
  wait(1000);
  press("Run", byKey);
  expect(api.approve).toHaveBeenCalledOnce();
});

// A blank becomes a dot, and a tab gets an arrow before it but stays in the text. The blank at the
// end, otherwise invisible, shows as a dot too.
test("texts that differ in blanks alone show them", () => {
  const texts = [
    { name: "old_string", text: "a b" },
    { name: "new_string", text: "a\tb " },
  ];
  draw({ texts });
  expect([...document.querySelectorAll("figure pre")].map(({ textContent }) => textContent)).toEqual([
    "a·b",
    "a→\tb·",
  ]);
});

test("an edit's changed blanks can be seen", () => {
  draw({ shell: false, command: null, diff: "- if a:\n- x\n+ if a:\n+   x\n+ y" });
  // Just the two blanks added before x are marked. The unchanged line and the new y keep their
  // plain look.
  expect([...document.querySelectorAll("pre")].at(-1)?.textContent).toBe("- if a:\n- x\n+ if a:\n+ ··x\n+ y");
});

test("nothing of a command is pushed out of sight without a word", () => {
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe: () => void;
      constructor(hear: () => void) {
        // Observing calls back at once, as no layout takes place here that could trigger it.
        this.observe = hear;
      }
      disconnect() {}
    },
  );
  // Without layout heights are zero; 900 makes the box overflow, so that it tells how many lines
  // there are. It is needed during drawing alone.
  const height = vi.spyOn(Element.prototype, "scrollHeight", "get").mockReturnValue(900);
  draw({ command: `npm --version\n${" \n".repeat(14)}node x.js\u2800;` });
  height.mockRestore();
  const box = document.querySelector("pre");
  expect(box?.textContent).toBe("$ npm --version\n(14 empty lines)\nnode x.js\\u2800;");
  expect(box?.nextElementSibling?.textContent).toBe("3 lines, scroll to read them all");
});

test("who begins to write as the card comes writes in the text box, and runs nothing", () => {
  const box = document.querySelector("textarea") as HTMLTextAreaElement;
  box.focus();
  draw();
  // The key goes to whatever has the focus at that moment. No text is inserted, so the box stays
  // empty.
  const type = (key: string) =>
    act(() => document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true })));
  // A space leaves the focus on Run, as it is the key that presses a button; a letter sends it
  // back to the box.
  type(" ");
  expect(document.activeElement?.textContent).toBe("Run");
  type("I");
  expect(document.activeElement).toBe(box);
});

test.each([
  ["takes the keyboard while it stands", "", "Run"],
  ["leaves it to somebody who writes", "Wait", ""],
])("the card %s", (_, typed, focused) => {
  const box = document.querySelector("textarea") as HTMLTextAreaElement;
  box.value = typed;
  box.focus();
  draw();
  // A text box has no text content, even with a value, so the empty string stands for the box that
  // kept the focus.
  expect(document.activeElement?.textContent).toBe(focused);
  // Removing the card must leave the focus in the box in both cases, whether it was taken or not.
  act(() => root.render(null));
  expect(document.activeElement).toBe(box);
});
