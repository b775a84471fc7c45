import { linesOf } from "./markdownBlocks.ts";

const itemPattern = /^( {0,3})([-*+]|\d{1,9}[.)])([ \t]+|$)/m;
const rulePattern = /^ {0,3}([-*_])(?:[ \t]*\1){2,}\s*$/;
const endPattern = /^ {0,3}(?:[|<>]|```|~~~|\$\$)/;
const noWordsPattern = /^\s*(?:$|#{1,6}\s|```|~~~|\$\$)/;

/**
 * The items of each list in a block of nothing but lists, null for another one. A list ends where the marks change.
 * Looks for no more than `most` lists.
 */
export function listsOf(block: string, most: number): string[][] | null {
  const lists: string[][] = [];
  let items: string[] = [];
  let listMark = "";
  /** Where the words of the item begin: what is indented as far belongs to it. */
  let inset = 0;
  let last = "";
  for (const line of linesOf(block)) {
    const isRule = rulePattern.test(line);
    const [, before = "", mark = "", after = ""] = (!isRule && itemPattern.exec(line)) || [];
    if (mark && (items.length === 0 || before.length < inset)) {
      if (mark.slice(-1) !== listMark) {
        if (lists.length === most) break;
        items = [];
        lists.push(items);
      }
      items.push(line);
      listMark = mark.slice(-1);
      const end = before.length + mark.length;
      const gap = columnAfter(after, end) - end;
      inset = end + (gap > 0 && gap < 5 ? gap : 1);
    } else if (items.length === 0) return null;
    else {
      const isInside = line.trim() === "" || columnAfter(line) >= inset;
      // More words of an item may begin further left, but only right below others.
      if (!isInside && (isRule || endPattern.test(line) || noWordsPattern.test(last))) return null;
      items[items.length - 1] += line;
    }
    last = line;
  }
  return lists;
}

/** The column behind a text's first blanks: a tab goes on to the next fourth one. */
function columnAfter(text: string, start = 0): number {
  let column = start;
  for (const letter of text) {
    if (letter === "\t") column += 4 - (column % 4);
    else if (letter === " ") column++;
    else break;
  }
  return column;
}
