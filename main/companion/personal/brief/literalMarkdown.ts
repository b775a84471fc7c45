/** Addresses, which the page makes links as they are, and what would change how the text around it looks. */
const marks = /(?:https?:\/\/|www\.)[^\s\\`*[\]<]+|[\\`*_~[\]<$]|&(?=#?\w+;)/g;

/**
 * Markdown that shows a text as it stands. Titles and outputs come from others: file names would lose their underscores,
 * and a link could pose as the brief's own.
 */
export function literalMarkdown(text: string): string {
  return text
    .replace(marks, (found) => (found.length > 1 ? found : `\\${found}`))
    .replace(/^(\d*)([#>+=|:.)-])/gm, "$1\\$2")
    .replace(/^[ \t]+/gm, (indent) => indent.replaceAll("\t", "    ").replaceAll(" ", "\u00a0"));
}
