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

/** A character behind a backslash, or all between quotes, which may never close. */
const quoted = String.raw`(\\.?)|'([^']*)'?|"((?:[^"\\]+|\\.?)*)"?`;
/** With its "&", as in `2>&1` or `&>`. */
const redirection = "(?:&(?=>))?[<>]+(?:&(?!&))?";
const plain = "[A-Za-z0-9@._:=+,%/^-]+";
/** What a shell takes at once. */
const pieces = new RegExp(String.raw`${quoted}|${redirection}|&&|\|\||${plain}|.`, "gs");
const separators = new Set(["\n", ";", "&", "|", "&&", "||"]);

/** `isCut` false takes the whole text for one command, with its separators as parts of words. */
export function readLine(line: unknown, isCut = true): Subcommand[] {
  const text = commandText(line);
  const subcommands: Subcommand[] = [];
  let words: ShellWord[] = [];
  let word: ShellWord | undefined;
  let start = 0;
  const cut = (end: number, separator: string) => {
    const command = text.slice(start, end).trim();
    if (command) subcommands.push({ text: command, separator, words });
    words = [];
    word = undefined;
    start = end + separator.length;
  };
  for (const found of text.matchAll(pieces)) {
    const [piece] = found;
    if (isCut && separators.has(piece)) cut(found.index, piece);
    else if (piece.trim() === "") word = undefined;
    // The shell joins lines before it looks for words.
    else if (word || piece !== "\\\n") {
      if (!word) {
        word = { text: "", value: "", bare: "", safe: true, variables: [] };
        words.push(word);
      }
      addPiece(word, found);
    }
  }
  cut(text.length, "");
  return subcommands;
}

function addPiece(word: ShellWord, found: RegExpExecArray): void {
  // Between double quotes, a backslash is read as outside of them. No rule is made of either.
  const { 0: piece, 1: escaped, 2: single, 3: double = escaped, index, input } = found;
  const quoted = single ?? double?.replace(/\\(?:\n|(.?))/gs, "$1");
  word.text += piece;
  word.value += quoted ?? piece;
  word.bare += quoted === undefined ? piece : "_".repeat(quoted.length);
  if (single !== undefined) return;
  word.safe &&= double === undefined ? plainText.test(piece) : !/[\\$`]/.test(double);
  const start = piece.startsWith('"') ? index + 1 : index;
  for (const mark of (double ?? piece).matchAll(/\\.?|[$`]/gs)) {
    word.variables.push(...expansionAt(input, start + mark.index, double !== undefined));
  }
}

const plainText = new RegExp(`^${plain}$`);
const variable = /\$(?:\{(\w+)\}|([A-Za-z_]\w*|[-\d@*#?!$])|[[({])/y;

/** The name of a variable that is put in here; empty for `${x:-y}`, `$[1]`, `$'\n'` and whatever else is worked out. */
function expansionAt(text: string, at: number, isQuoted: boolean): string[] {
  // Where lines are joined, what stands around may only together be an expansion.
  if (text[at] === "`" || text.startsWith("\\\n", at)) return [""];
  if (!isQuoted && /^\$['"]/.test(text.slice(at, at + 2))) return [""];
  variable.lastIndex = at;
  const found = variable.exec(text);
  return found ? [found[1] ?? found[2] ?? ""] : [];
}

export function splitSubcommands(line: unknown): string[] {
  return readLine(line).map(({ text }) => text);
}

export function readShellWords(command: unknown): readonly ShellWord[] {
  return readLine(command, false)[0]?.words ?? [];
}

export function splitShellWords(command: unknown): string[] {
  return readShellWords(command).map(({ value }) => value);
}

/** One unsafe empty token stands for a command whose quotes don't close. */
export function shellTokens(text: unknown): { value: string; safe: boolean }[] {
  if (unbalancedQuotes(text)) return [{ value: "", safe: false }];
  return readShellWords(text).map(({ value, safe }) => ({ value, safe }));
}

/** Whether a quote never closes: one is left when all that close are taken out. */
export function unbalancedQuotes(line: unknown): boolean {
  return /['"]/.test(commandText(line).replace(/\\.?|'[^']*'|"(?:[^"\\]|\\.)*"/gs, ""));
}

const wrapperWords = new Set(["env", "command", "nice", "time", "nohup", "stdbuf"]);

/** A word that may stand before a program without being it. */
export function isWrapperWord(word: string): boolean {
  return wrapperWords.has(word) || isAssignment(word);
}

export function isAssignment(word: string): boolean {
  return /^[A-Za-z_]\w*=/.test(word);
}
