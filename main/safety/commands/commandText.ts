/** Reads a command line the way a shell would cut it: into sub-commands, and those into words. */

export interface ShellWord {
  /** Without its quotes. */
  value: string;
  /** The word as the shell sees it: every quoted or escaped character is a "_", so what is left has a meaning. */
  bare: string;
  /** Whether it can be written back into a rule and mean the same. */
  safe: boolean;
  /** The variables that the shell puts into it; an empty name stands for any other expansion. */
  variables: string[];
}

/** What isn't text is read as none. */
export function commandText(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** Only spaces, tabs and line breaks separate words for a shell; any other blank is a letter to it. */
export function hasOddBlanks(line: string): boolean {
  return /[^\S \t\n]/.test(line);
}

const plainCharacter = /[A-Za-z0-9@._:=+,%/^-]/;

export interface Subcommand {
  text: string;
  /** The mark behind it that ends it; empty at the end of the line. */
  separator: string;
}

export function splitSubcommands(line: unknown): string[] {
  return readSubcommands(line).map(({ text }) => text);
}

export function readSubcommands(line: unknown): Subcommand[] {
  const text = commandText(line);
  const pieces: Subcommand[] = [];
  let start = 0;
  let quote = "";
  let escaped: number | null = null;
  const cut = (end: number, width: number) => {
    pieces.push({ text: text.slice(start, end).trim(), separator: text.slice(end, end + width) });
    start = end + width;
  };
  for (let at = 0; at < text.length; at++) {
    const character = text[at] as string;
    if (character === "\\" && quote !== "'") escaped = ++at;
    else if (quote) quote = character === quote ? "" : quote;
    else if (character === "'" || character === '"') quote = character;
    else if (character === "\n" || character === ";") cut(at, 1);
    else if (character === "|" || character === "&") {
      if (text[at + 1] === character) cut(at++, 2);
      else if (character === "|" || escaped === at - 1 || !isRedirection(text, at)) cut(at, 1);
    }
  }
  cut(text.length, 0);
  return pieces.filter((piece) => piece.text);
}

/** An "&" that belongs to a redirection, as in `2>&1` or `&>`. */
function isRedirection(text: string, at: number): boolean {
  return text[at - 1] === ">" || text[at - 1] === "<" || text[at + 1] === ">";
}

/** The words of a sub-command; null when a quote never closes. */
export function readShellWords(command: unknown): ShellWord[] | null {
  const text = commandText(command);
  const words: ShellWord[] = [];
  let word: ShellWord | null = null;
  let quote = "";
  for (let at = 0; at < text.length; at++) {
    const character = text[at] as string;
    // The shell joins lines before it looks for words.
    if (character === "\\" && text[at + 1] === "\n" && quote !== "'") {
      at++;
      if (word) {
        word.safe = false;
        // What stands around it may only together be an expansion.
        word.variables.push("");
      }
      continue;
    }
    if (!quote && /\s/.test(character)) {
      if (word) words.push(word);
      word = null;
      continue;
    }
    word ??= { value: "", bare: "", safe: true, variables: [] };
    if (quote !== "'") word.variables.push(...expansionAt(text, at, quote));
    if (character === "\\" && quote !== "'") {
      word.value += text[++at] ?? "";
      word.bare += "_";
      word.safe = false;
    } else if (quote) {
      if (character === quote) quote = "";
      else {
        word.value += character;
        word.bare += "_";
        if (quote === '"' && (character === "$" || character === "`")) word.safe = false;
      }
    } else if (character === "'" || character === '"') {
      quote = character;
    } else {
      word.value += character;
      word.bare += character;
      if (!plainCharacter.test(character)) word.safe = false;
    }
  }
  if (quote) return null;
  if (word) words.push(word);
  return words;
}

const variable = /\$(?:\{(\w+)\}|(\w+|[-@*#?!$])|[[({])/y;

/** The name of a variable that is put in here; empty for `${x:-y}`, `$[1]`, `$'\n'` and whatever else is worked out. */
function expansionAt(text: string, at: number, quote: string): string[] {
  if (text[at] === "`") return [""];
  if (text[at] !== "$") return [];
  if (!quote && /['"]/.test(text[at + 1] ?? "")) return [""];
  variable.lastIndex = at;
  const found = variable.exec(text);
  return found ? [found[1] ?? found[2] ?? ""] : [];
}

export function splitShellWords(command: unknown): string[] {
  const text = commandText(command);
  const words = readShellWords(text) ?? readShellWords(`${text}'`) ?? readShellWords(`${text}"`) ?? [];
  return words.map(({ value }) => value);
}

/** One unsafe empty token stands for a command whose quotes don't close. */
export function shellTokens(text: unknown): { value: string; safe: boolean }[] {
  return readShellWords(text)?.map(({ value, safe }) => ({ value, safe })) ?? [{ value: "", safe: false }];
}

export function unbalancedQuotes(line: unknown): boolean {
  return readShellWords(line) === null;
}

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

const wrapperWords = new Set(["env", "command", "nice", "time", "nohup", "stdbuf"]);

/** A word that may stand before a program without being it. */
export function isWrapperWord(word: string): boolean {
  return wrapperWords.has(word) || isAssignment(word);
}

export function isAssignment(word: string): boolean {
  return /^[A-Za-z_]\w*=/.test(word);
}

function baseName(word: string): string {
  return word.slice(Math.max(word.lastIndexOf("/"), word.lastIndexOf("\\")) + 1).toLowerCase();
}
