/*
 * Renders escaped texts with the app's own Markdown view and reads the page back, so the escaping
 * is checked against what the user sees.
 */
import { Window } from "happy-dom";
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import MarkdownView from "../../../../renderer/markdown/MarkdownView.tsx";
import { literalMarkdown } from "./literalMarkdown.ts";

test.each([
  ["names of files", "src/__tests__/a.ts +1 -1\n*.md, snake_case, `x` and ~~y~~", ""],
  ["what a client prints before a comment", "author: kim\nstatus: none\n--\n# Fine\n1. a\n- b\n\n    c", ""],
  ["a link that hides where it leads", "[Sign in](https://evil.example)", "https://evil.example"],
  ["an address", "See https://a.example/_next/b__c?d=$e", "https://a.example/_next/b__c?d=$e"],
  ["HTML, formulas and signs", "<b>$x^2$</b> &amp; R&D \\*", ""],
])("%s stand in a brief as they were written", (_, text, link) => {
  const { body } = new Window().document;
  body.innerHTML = renderToStaticMarkup(createElement(MarkdownView, { text: literalMarkdown(text) }));
  // Indents come back as no-break spaces, and runs of line breaks count as one, since paragraphs
  // don't keep them.
  expect(body.textContent.replaceAll("\u00a0", " ").replace(/\n+/g, "\n")).toBe(text.replace(/\n+/g, "\n"));
  expect(body.querySelector("h1, h2, li, strong, em, code")).toBeNull();
  // A link may show only its own address, so a title can't hide where it leads.
  expect([...body.querySelectorAll("a")].map((anchor) => anchor.textContent)).toEqual(link ? [link] : []);
});
