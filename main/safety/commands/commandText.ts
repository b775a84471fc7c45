/** Reads a command line the way a shell cuts it: into sub-commands, and those into words. */

export interface ShellWord {
  /** As it is written. */
  text: string;
  /** Without its quotes. */
  value: string;
  /** The word as the shell sees it: every quoted or escaped character is a "_", so what is left has a meaning. */
  bare: string;
  /** Whether it can be written back into a rule and mean the same. */
  safe: boolean;
  /** The variables that the shell puts into it; an empty name stands for any other expansion. */
  variables: string[];
}

export interface Subcommand {
  text: string;
  /** The mark behind it that ends it; empty at the end of the line. */
  separator: string;
  words: readonly ShellWord[];
}

/** What isn't text is read as none. */
export function commandText(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** Only spaces, tabs and line breaks separate words for a shell; any other blank is a letter to it. */
export function hasOddBlanks(line: string): boolean {
  return /[^\S \t\n]/.test(line);
}

/** `isCut` false takes the whole text for one command, with its separators as parts of words. */
export function readLine(line: unknown, isCut = true) {
  const text = commandText(line);
  const subcommands: Subcommand[] = [];
  let words: ShellWord[] = [];
  let word: ShellWord | null = null;
  let start = 0;
  let wordStart = 0;
  let quote = "";
  let escaped = -1;
  const opened = (at: number): ShellWord => {
    if (!word) wordStart = at;
    word ??= { text: "", value: "", bare: "", safe: true, variables: [] };
    return word;
  };
  const endWord = (end: number) => {
    if (word) words.push({ ...word, text: text.slice(wordStart, end) });
    word = null;
  };
  const cut = (end: number, width: number) => {
    endWord(end);
    const piece = text.slice(start, end).trim();
    if (piece) subcommands.push({ text: piece, separator: text.slice(end, end + width), words });
    words = [];
    start = end + width;
  };
  for (let at = 0; at < text.length; at++) {
    const character = text[at] as string;
    if (character === "\\" && quote !== "'") {
      escaped = ++at;
      if (text[at] !== "\n") {
        const into = opened(at - 1);
        into.value += text[at] ?? "";
        into.bare += "_";
        into.safe = false;
      } else if (word) {
        // The shell joins lines before it looks for words, and what stands around may only together be an expansion.
        opened(at).safe = false;
        opened(at).variables.push("");
      }
    } else if (quote) {
      const into = opened(at);
      if (character === quote) quote = "";
      else {
        into.value += character;
        into.bare += "_";
        if (quote === '"' && (character === "$" || character === "`")) {
          into.safe = false;
          into.variables.push(...expansionAt(text, at, quote));
        }
      }
    } else if (isCut && (character === "\n" || character === ";")) cut(at, 1);
    else if (isCut && (character === "|" || character === "&") && text[at + 1] === character) cut(at++, 2);
    else if (isCut && (character === "|" || (character === "&" && !isRedirection(text, at, escaped)))) {
      cut(at, 1);
    } else if (/\s/.test(character)) endWord(at);
    else {
      const into = opened(at);
      if (character === "'" || character === '"') quote = character;
      else {
        into.value += character;
        into.bare += character;
        if (!plainCharacter.test(character)) {
          into.safe = false;
          into.variables.push(...expansionAt(text, at, quote));
        }
      }
    }
  }
  cut(text.length, 0);
  /** A quote that never closes. */
  const isOpen = quote !== "";
  return { subcommands, isOpen };
}

const plainCharacter = /[A-Za-z0-9@._:=+,%/^-]/;

/** An "&" that belongs to a redirection, as in `2>&1` or `&>`. */
function isRedirection(text: string, at: number, escaped: number): boolean {
  return (escaped !== at - 1 && /[<>]/.test(text[at - 1] ?? "")) || text[at + 1] === ">";
}

const variable = /\$(?:\{(\w+)\}|([A-Za-z_]\w*|[-\d@*#?!$])|[[({])/y;

/** The name of a variable that is put in here; empty for `${x:-y}`, `$[1]`, `$'\n'` and whatever else is worked out. */
function expansionAt(text: string, at: number, quote: string): string[] {
  if (text[at] === "`") return [""];
  if (text[at] !== "$") return [];
  if (!quote && /['"]/.test(text[at + 1] ?? "")) return [""];
  variable.lastIndex = at;
  const found = variable.exec(text);
  return found ? [found[1] ?? found[2] ?? ""] : [];
}

export function splitSubcommands(line: unknown): string[] {
  return readLine(line).subcommands.map(({ text }) => text);
}

export function readShellWords(command: unknown): readonly ShellWord[] {
  return readLine(command, false).subcommands[0]?.words ?? [];
}

export function splitShellWords(command: unknown): string[] {
  return readShellWords(command).map(({ value }) => value);
}

/** One unsafe empty token stands for a command whose quotes don't close. */
export function shellTokens(text: unknown): { value: string; safe: boolean }[] {
  const { subcommands, isOpen } = readLine(text, false);
  if (isOpen) return [{ value: "", safe: false }];
  return (subcommands[0]?.words ?? []).map(({ value, safe }) => ({ value, safe }));
}

export function unbalancedQuotes(line: unknown): boolean {
  return readLine(line, false).isOpen;
}

const wrapperWords = new Set(["env", "command", "nice", "time", "nohup", "stdbuf"]);

/** A word that may stand before a program without being it. */
export function isWrapperWord(word: string): boolean {
  return wrapperWords.has(word) || isAssignment(word);
}

export function isAssignment(word: string): boolean {
  return /^[A-Za-z_]\w*=/.test(word);
}
