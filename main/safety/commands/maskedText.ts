/** What the patterns for dangerous commands read: a line without the quoted text that nothing acts on. */
import { commandText, isWrapperWord } from "./commandText.ts";

const pieces = /\\[\s\S]?|[;&|(\n]|"(?:[^"\\]|\\[\s\S]?)*(?:"|$)|'[^']*(?:'|$)/g;
/** More isn't looked at to understand a quote; else each would read the whole line again. */
const maxContextCharacters = 256;

/**
 * The text that patterns are matched with. "program-name" blanks only messages that people wrote, "shell-syntax" all
 * that is quoted. What `sh -c` is given stays visible in both, and so does a substitution inside double quotes.
 */
export function maskQuotedText(command: unknown, mode: "program-name" | "shell-syntax"): string {
  /** Behind the last separator: where the command of a quote begins. */
  let segment = 0;
  return commandText(command).replace(pieces, (piece, at: number, text: string) => {
    const [quote] = piece;
    const start = segment;
    const [ended] = quote === "\\" ? [] : (/^(?:\n$|.*[;&|(])/s.exec(piece) ?? []);
    if (ended) segment = at + ended.length;
    if (quote !== '"' && quote !== "'") return piece;
    const isValue = /\s-\S+\s*$/.test(text.slice(Math.max(0, at - 64), at));
    if (isValue && precedesShellPayload(text.slice(Math.max(0, at - maxContextCharacters), at))) {
      const end = piece.length > 1 && piece.endsWith(quote) ? quote : "";
      return quote + maskQuotedText(piece.slice(1, end ? -1 : undefined), mode) + end;
    }
    if (quote === '"' && /\$\(|`/.test(piece)) return piece;
    const head = text.slice(start, Math.min(at, start + maxContextCharacters));
    const isIdle =
      mode === "shell-syntax" ||
      (isValue && precedesMessageValue(`${head} ${text.slice(Math.max(start, at - 64), at)}`));
    return isIdle ? " ".repeat(piece.length) : piece;
  });
}

const shells = new Set(["sh", "bash", "zsh", "dash", "ksh", "ash", "csh", "tcsh", "fish"]);
const messageOptions = new Set(
  "-m --message -t --title --body -d --description --notes --summary --comment --reason --subject".split(" "),
);
const messagePrograms = new Set(["git", "gh", "glab", "hg", "svn", "jj", "bd"]);

/** Whether a shell is told to run the text that begins here. */
export function precedesShellPayload(before: string): boolean {
  if (!/\s-[A-Za-z]*c[A-Za-z]*\s*$/.test(before)) return false;
  const words = before.trim().split(/\s+/).slice(0, -1);
  const isPassed = (word: string) => /^-[A-Za-z-]+$/.test(word) || isWrapperWord(word);
  return shells.has(baseName(words.findLast((word, at) => at === 0 || !isPassed(word))));
}

/** Whether the text that begins here is a message such as that of a commit. */
export function precedesMessageValue(before: string): boolean {
  const words =
    before
      .split(/[;&|(]/)
      .at(-1)
      ?.split(/\s+/)
      .filter(Boolean) ?? [];
  const option = words.pop()?.replace(/=$/, "") ?? "";
  return (
    messageOptions.has(option) && messagePrograms.has(baseName(words.find((word) => !isWrapperWord(word))))
  );
}

function baseName(word = ""): string {
  return word.replace(/^.*[/\\]/s, "").toLowerCase();
}
