/** What a search may know of a pattern before it runs: how to match many lines at once, and what to look for first. */

/** What a class of characters outside of brackets becomes, so that it holds no line ending. */
const boundClasses: Record<string, string> = { s: "[^\\S\\r\\n]", W: "[^\\w\\r\\n]", D: "[^\\d\\r\\n]" };
/** All white space but for line endings, as brackets can hold it. */
const blanks = "\\t\\v\\f \\u00a0\\u1680\\u2000-\\u200a\\u2028\\u2029\\u202f\\u205f\\u3000\\ufeff";

const maxBranches = 4;

/**
 * The same regular expression without a way across a line ending, to be used with the flag "m". Null where that isn't
 * certain: the lines are then to be matched one by one.
 */
export function boundToLines(source: string): string | null {
  let bound = "";
  for (let at = 0; at < source.length; at++) {
    const character = source[at] ?? "";
    const next = source[at + 1] ?? "";
    if (character === "\\") {
      // Properties, references and code points are more than one letter long, and may hold a line ending.
      if (/[pPkcux0-9]/.test(next)) return null;
      bound += boundClasses[next] ?? character + next;
      at++;
    } else if (character === "[") {
      const end = classEnd(source, at);
      const inner = end < 0 ? null : boundClass(source.slice(at + 1, end));
      if (inner === null) return null;
      bound += inner;
      at = end;
    } else bound += character;
  }
  return bound;
}

function classEnd(source: string, start: number): number {
  for (let at = start + 1; at < source.length; at++) {
    if (source[at] === "\\") at++;
    else if (source[at] === "]") return at;
  }
  return -1;
}

function boundClass(inner: string): string | null {
  if (inner === "^") return "[^\\r\\n]";
  // What a range or a class of the other sign takes in isn't looked into.
  if (/\\[WDSpPkcux0-9bB]/.test(inner)) return null;
  const isNegated = inner.startsWith("^");
  if (isNegated) return `[${inner}\\r\\n]`;
  if (/[\0-\x1f]|\\[tvfnr]-|-\\/.test(inner)) return null;
  // "!" and up, or "a-z": a range that begins below them could hold a line ending only from a control character on.
  return `[${inner.replace(/\\s/g, blanks)}]`;
}

/**
 * For each branch of a pattern, the texts that stand in every line which it matches: what holds those of no branch needn't
 * be taken apart.
 */
export function requiredTexts(source: string): string[][] {
  // What is written in several characters after a backslash isn't the text itself.
  if (/\\[\dcukpPx]/.test(source)) return [[]];
  const branches: string[][] = [[]];
  let text = "";
  let depth = 0;
  const end = () => {
    if (text) branches.at(-1)?.push(text);
    text = "";
  };
  for (const [token] of source.matchAll(/\\.|\[(?:\\.|[^\]\\])*\]|[*+?]|\{\d+(?:,\d*)?\}|[\s\S]/g)) {
    const [character = "", escaped = ""] = token;
    // A group may hold a choice, be left out or stand for what must not be there.
    if (token === "(" && depth++ === 0) end();
    if (token === ")") depth--;
    if (depth > 0 || token === ")") continue;
    if (token === "|") {
      end();
      branches.push([]);
    } else if (character === "\\" && /[^\w\s]/.test(escaped)) text += escaped;
    else if (/^[*?{]/.test(token)) {
      // What stands before it may be left out.
      text = text.slice(0, -1);
      end();
    } else if (/^[+.^$[\\]/.test(token) || /[\ud800-\udfff\ufffd]/.test(token)) end();
    else text += token;
  }
  end();
  // To look for many texts takes longer than to match.
  return branches.length > maxBranches ? [[]] : branches;
}
