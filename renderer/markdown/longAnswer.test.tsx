// @vitest-environment happy-dom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import MarkdownView from "./MarkdownView.tsx";

/**
 * The repeat counts here, 200, 400 and 1000, are those that the last test expects to find again.
 */
const list = "- item\n  1. inner\n".repeat(200);
const table = `| A |\n|---|\n${"| cell |\n".repeat(400)}`;
const code = `\`\`\`\n${"some code\n".repeat(1000)}\`\`\``;

let page: Root;
beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  document.body.innerHTML = "<div></div>";
  page = createRoot(document.body.firstElementChild as Element);
});
afterEach(() => act(() => page.unmount()));

const draw = (text: string) => act(() => page.render(<MarkdownView text={text} />));

test("the footnotes of a long answer stand at its end, in their order", async () => {
  // "ä" is referred to first but defined second, so numbers must follow the references, across
  // pieces of text far apart.
  const text = `One[^ä]\n\n${"words ".repeat(500)}\n\n- two[^a]\n\n${"words ".repeat(500)}\n\n`;
  draw(`${text}[^a]: Note A\n[^ä]: Note B\n\nThe end.`);
  const texts = (selector: string) => [...document.querySelectorAll(selector)].map((one) => one.textContent);
  await act(() => vi.waitFor(() => expect(texts("section")).toHaveLength(1)));
  expect(texts("sup")).toEqual(["1", "2"]);
  // Six letters are just "Note B", without the link back that follows.
  expect(texts("section p").map((note) => note?.slice(0, 6))).toEqual(["Note B", "Note A"]);
  // Nothing may come after the notes, though "The end." does in the source.
  expect(texts("section ~ *, section section")).toEqual([]);
  const shown: string[] = [];
  // Records where `goToNote` leads instead of scrolling.
  Element.prototype.scrollIntoView = function () {
    shown.push(this.id);
  };
  // The reference to "a" sits directly in a list item, so only that to "ä" and the first note's
  // link back are clicked.
  for (const link of document.querySelectorAll<HTMLElement>("p > sup a, section li:first-child a"))
    link.click();
  expect(shown).toEqual(["user-content-fn-%C3%A4", "user-content-fnref-%C3%A4"]);
});

test("a long list, table or code comes in steps, and is one all the same", async () => {
  draw(`${list}\n${table}\n${code}`);
  const count = (selector: string) => document.querySelectorAll(selector).length;
  const codeLines = () => document.querySelector("pre")?.textContent?.match(/some code/g)?.length;
  // Pieces are drawn in order and the code is last, so list and table are complete once all its
  // lines are there.
  await act(() => vi.waitFor(() => expect(codeLines()).toBe(1000)));
  expect([count("div > ul"), count("div > ul > li"), count("ul > li > ol > li")]).toEqual([1, 200, 200]);
  expect([count("table"), count("tbody > tr"), count("pre")]).toEqual([1, 400, 1]);
});
