/*
 * Renders short Markdown texts to static markup and matches each against a pattern. The markup is
 * parsed again so that KaTeX's many spans can give way to the formula's source, which tells
 * "[x^2]" from dollars that stayed text.
 */
import { Window } from "happy-dom";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import MarkdownView from "./MarkdownView.tsx";

/** As HTML, each formula as its source in brackets. */
function drawn(text: string): string {
  const { body } = new Window().document;
  body.innerHTML = renderToStaticMarkup(<MarkdownView text={text} />);
  for (const formula of body.querySelectorAll("[role=math]")) {
    // Only the inner element is overwritten, so the `katex-display` around it is still there to
    // match.
    const drawn = formula.querySelector(".katex");
    if (drawn) drawn.textContent = `[${formula.getAttribute("aria-label")}]`;
  }
  return body.innerHTML;
}

// The 600 emphases are 2400 letters, past the 1000 from which MarkdownView adds `markLimit`: the
// first is drawn, the last keep their asterisks.
test.each([
  ["prices", "**$5** or [**$10**](#a), $20k-$30k", /<strong>\$5<\/strong> or <a .*\$10.*, \$20k-\$30k/],
  ["formulas", "$x^2$ for $2y = 4$, not $5", /\[x\^2\].* for .*\[2y = 4\].*, not \$5</],
  ["a formula block", "$$\nx\n$$\n\nrest", /katex-display.*\[x\].*<p.*>rest/s],
  ["one on its own line", "$$x$$", /katex-display.*\[x\]/],
  [
    "one that begins beside its dollars",
    "$$\\begin{aligned}\nx\n\\end{aligned}$$\n\nrest",
    /\[.*x.*\].*<p.*>rest/s,
  ],
  [
    "a safe link",
    "[a]( HTTPS://x.y )",
    /<a href="HTTPS:\/\/x.y" target="_blank" rel="noopener noreferrer nofollow">/,
  ],
  ["an unsafe link", "[a](javascript:x)", /<p.*>a<\/p>/],
  ["HTML", "<b>a</b>", /&lt;b&gt;a/],
  ["more emphasis than anybody writes", "*a* ".repeat(600), /<p.*><em>a<\/em> .* \*a\* \*a\*<\/p>/],
  ["ranges", "5~10 or 20~30, ~~not 40~~", /5~10 or 20~30, <del>not 40<\/del>/],
  ["a remote image", "![a](https://x.y/z.png)", /<span[^>]*>a<\/span>/],
])("Markdown with %s", (_, text, expected) => {
  expect(drawn(text)).toMatch(expected);
});
