/** What the patterns for dangerous commands read: a line without the quoted text that nothing acts on. */
import { commandText, isWrapperWord } from "./commandText.ts";

/**
 * The text that patterns are matched with. "program-name" blanks only messages that people wrote, "shell-syntax" all
 * that is quoted. What `sh -c` is given stays visible in both, and so does a substitution inside double quotes.
 */
export function maskQuotedText(command: unknown, mode: "program-name" | "shell-syntax"): string {
  const text = commandText(command);
  let masked = "";
  /** Where the text began of which nothing has been copied yet. */
  let copied = 0;
  /** Behind the last separator: where the command of a quote begins. */
  let segment = 0;
  for (let at = 0; at < text.length; at++) {
    const character = text[at] as string;
    if (character === "\\") at++;
    else if (";&|(\n".includes(character)) segment = at + 1;
    else if (character === "'" || character === '"') {
      const end = endOfQuote(text, at);
      const body = text.slice(at + 1, end);
      const stretch = text.slice(at, end + 1);
      let shown = stretch;
      if (endsInShellOption(text, at)) {
        shown = character + maskQuotedText(body, mode) + text.slice(end, end + 1);
      } else if (character === '"' && /\$\(|`/.test(body)) shown = stretch;
      else if (mode === "shell-syntax" || endsInMessageOption(text, at, segment))
        shown = " ".repeat(stretch.length);
      masked += text.slice(copied, at) + shown;
      const separator = Math.max(...[";", "&", "|", "("].map((mark) => stretch.lastIndexOf(mark)));
      if (separator >= 0) segment = at + separator + 1;
      copied = end + 1;
      at = end;
    }
  }
  return masked + text.slice(copied);
}

export function precedesShellPayload(before: string): boolean {
  return endsInShellOption(before, before.length);
}

export function precedesMessageValue(before: string): boolean {
  const separator = Math.max(...[";", "&", "|", "("].map((mark) => before.lastIndexOf(mark)));
  return endsInMessageOption(before, before.length, separator + 1);
}

/** The index of the closing quote, or the end of the text. */
function endOfQuote(text: string, start: number): number {
  const quote = text[start];
  for (let at = start + 1; at < text.length; at++) {
    if (text[at] === "\\" && quote === '"') at++;
    else if (text[at] === quote) return at;
  }
  return text.length;
}

const shells = new Set(["sh", "bash", "zsh", "dash", "ksh", "ash", "csh", "tcsh", "fish"]);
const messageOptions = new Set(
  "-m --message -t --title --body -d --description --notes --summary --comment --reason --subject".split(" "),
);
const messagePrograms = new Set(["git", "gh", "glab", "hg", "svn", "jj", "bd"]);

/** Longer words are none that matter; without a bound, every quote would read the whole text again. */
const longestOption = 64;
const longestProgram = 4096;

/** Whether a shell is told to run the text that begins here. */
function endsInShellOption(text: string, end: number): boolean {
  let word = wordBefore(text, end, longestOption);
  if (!word || !/^-[A-Za-z]*c[A-Za-z]*$/.test(word.text)) return false;
  for (word = wordBefore(text, word.start, longestProgram); word; ) {
    const previous: ReturnType<typeof wordBefore> = wordBefore(text, word.start, longestProgram);
    const isPassed = /^-[A-Za-z-]+$/.test(word.text) || isWrapperWord(word.text);
    if (!previous || !isPassed) return shells.has(baseName(word.text));
    word = previous;
  }
  return false;
}

/** Whether the text that begins here is a message such as that of a commit. */
function endsInMessageOption(text: string, end: number, segment: number): boolean {
  const option = wordBefore(text, end, longestOption);
  if (!option || option.start <= segment || !messageOptions.has(option.text.replace(/=$/, ""))) return false;
  const words = /\S+/g;
  words.lastIndex = segment;
  for (let found = words.exec(text); found && found.index < option.start; found = words.exec(text)) {
    if (!isWrapperWord(found[0])) return messagePrograms.has(baseName(found[0]));
  }
  return false;
}

/** The word that ends before a place; null when there is none, or one longer than any that matters. */
function wordBefore(text: string, end: number, longest: number): { text: string; start: number } | null {
  let last = end;
  while (last > 0 && isBlank(text, last - 1)) last--;
  let start = last;
  while (start > 0 && last - start <= longest && !isBlank(text, start - 1)) start--;
  return start < last && last - start <= longest ? { text: text.slice(start, last), start } : null;
}

function isBlank(text: string, at: number): boolean {
  const unit = text.charCodeAt(at);
  return unit === 0x20 || (unit >= 0x09 && unit <= 0x0d) || (unit > 0x7f && /\s/.test(text[at] as string));
}

function baseName(word: string): string {
  return word.slice(Math.max(word.lastIndexOf("/"), word.lastIndexOf("\\")) + 1).toLowerCase();
}
