/** The parts of a Markdown text that stand by themselves, and what is defined for all of them. */
export const fencePattern = /^ {0,3}(`{3,}(?![^\n]*`)|~{3,}|\${2,}(?=\s*$))/;
const definitionPattern = /^ {0,3}\[(\^?[^\]]+)\]:/;
const listPattern = /^ {0,3}(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
const headingPattern = /^#{1,6}\s/;
const maxEmptyLines = 100;

export interface MarkdownBlocks {
  blocks: string[];
  /** The lines that define a link or note, by `labelKey` of its label. */
  definitions: ReadonlyMap<string, string>;
}

/** The parts between blank lines, but for those that go on with what stands above them. */
export function markdownBlocks(text: string): MarkdownBlocks {
  const blocks: string[] = [];
  const definitions = new Map<string, string>();
  let block = "";
  let fence = "";
  let afterBlank = true;
  let afterCode = false;
  /** A list or a note, which what is indented below it belongs to. */
  let holds = false;
  /** The definition that the lines belong to. */
  let defined: string | null = null;
  for (const line of linesOf(text)) {
    // Tells of most lines that they need no closer look.
    const first = line.trimStart().charAt(0);
    const isBlank = first === "";
    const isList = "-*+0123456789".includes(first) && listPattern.test(line);
    const mark = ("`~$".includes(first) && fencePattern.exec(line)?.[1]) || "";
    const continues = holds && (isList || !line.startsWith(first));
    const isBorder = (mark !== "" && isCodeFence(line)) || (first === "#" && headingPattern.test(line));
    if (!fence && !isBlank && (isBorder || afterCode || (afterBlank && !continues))) {
      if (block) blocks.push(block);
      block = "";
      holds = false;
      defined = null;
    }
    if (!fence) {
      // It stands by itself or below another one, and never inside a paragraph.
      const canDefine = first === "[" && (afterBlank || defined !== null);
      const label = canDefine ? definitionPattern.exec(line)?.[1] : undefined;
      if (label !== undefined) {
        const key = labelKey(label);
        defined = definitions.has(key) ? "" : key;
        if (defined) definitions.set(defined, "");
      }
      holds ||= isList || label?.startsWith("^") === true;
    }
    if (defined) definitions.set(defined, definitions.get(defined) + line);
    afterCode = false;
    if (!fence) fence = mark;
    else if (mark.startsWith(fence) && line.trim() === mark) {
      afterCode = isCodeFence(block);
      fence = "";
    }
    afterBlank = isBlank;
    block += isBlank && !fence ? line.slice(0, maxEmptyLines) : line;
  }
  if (block) blocks.push(block);
  return { blocks, definitions };
}

/** Each line with its end; empty ones below one another come as one. */
export function* linesOf(text: string): Generator<string> {
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = text.indexOf("\n", start) + 1 || text.length;
    if (end === start + 1) while (text[end] === "\n") end++;
    yield text.slice(start, end);
  }
}

export function labelKey(label: string): string {
  return label.trim().replace(/\s+/g, " ").toLowerCase();
}

/** Of no list and no note. */
function isCodeFence(text: string): boolean {
  return text.startsWith("```") || text.startsWith("~~~");
}
