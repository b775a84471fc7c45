/** Puts the agent's input into a command that the user wrote, so that it stays one argument wherever it stands. */
import { shellQuote } from "./shellQuote.ts";

const placeholder = "{{input}}";

/**
 * What a POSIX shell reads as one piece, as far as it is plain in which quotes the piece ends. Not among them, since
 * quotes don't hold there or end elsewhere: comments, here-documents, $'…' and what is nested deeper.
 */
const posixPieces = new RegExp(
  [
    /\{\{input\}\}/,
    /\\(?!\{\{input\}\})[\s\S]/,
    /'[^']*'/,
    /"(?:[^"\\$`]|\\(?!\{\{input\}\})[\s\S]|\$\((?!\()(?:[^()"'`\\{}]|'[^'{}]*'|"[^"\\$`{}]*")*\)|\$\{[^{}"'`\\]*\}|\$(?![({]))*"/,
    /`[^`\\'"{}]*`/,
    /<<<|<(?!<)/,
    /(?<![\s;&|()]|^)#/,
    /\$\(\([^(){}'"`\\]*\)\)/,
    /\$(?!'|\{\{input\}\})/,
    /\((?!\()/,
    /[^\\'"`<#$(]/,
  ]
    .map(({ source }) => source)
    .join("|"),
  "y",
);
/** There only the double quote counts. */
const windowsPieces = /\{\{input\}\}|\^[\s\S]|"[^"]*"|[^"^]/y;

/** Throws for an input that can't be quoted, and for a template that has no safe place for it. */
export function userToolCommandLine(
  template: string,
  input: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const isWindows = platform === "win32";
  const quoted = shellQuote(isWindows ? input.replace(/\r?\n/g, " ") : input, { platform });
  if (!template.includes(placeholder)) {
    if (input === "") return template;
    // What follows the command could still be a comment, say.
    template = `${template} ${placeholder}`;
  }
  const pieces = new RegExp(isWindows ? windowsPieces : posixPieces);
  const end = template.lastIndexOf(placeholder);
  let line = "";
  let at = 0;
  while (at <= end) {
    pieces.lastIndex = at;
    const piece = pieces.exec(template)?.[0];
    if (!piece) throw new Error("this tool's command has no place where an input can be quoted safely");
    line += withInput(piece, quoted);
    at += piece.length;
  }
  return line + template.slice(at);
}

/** Inside quotes, these are closed before the input and opened again behind it, unless that would leave them empty. */
function withInput(piece: string, quoted: string): string {
  if (piece === placeholder) return quoted;
  const [quote = ""] = piece;
  if (quote !== '"' && quote !== "'") return piece;
  const start = piece.startsWith(quote + placeholder) ? 2 : 0;
  const end = piece.endsWith(placeholder + quote) ? -2 : undefined;
  return piece.replaceAll(placeholder, () => quote + quoted + quote).slice(start, end);
}
