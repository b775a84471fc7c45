/** Cuts a long text into parts that look the same drawn one by one. */

export interface MarkdownPiece {
  text: string;
  /** "plain" is shown as it was written; "rows" goes on with the table of the piece before it. */
  kind: "markdown" | "plain" | "rows";
}

export interface MarkdownPieces {
  pieces: MarkdownPiece[];
  /** The number of each footnote in the whole text, by its label. */
  notes: ReadonlyMap<string, number>;
}

const mostWeight = 2000;
/** The first piece is drawn in the same frame as all else that an answer changes. */
const firstWeight = 500;
/** To draw a formula takes as long as this many letters. */
const formulaWeight = 200;
/** Nobody writes a longer paragraph: it is data, and looking for marks in it would take seconds. */
const longestParagraph = 8000;
/** So many letters of data take the browser some ten milliseconds. */
const plainLength = 20_000;

const fencePattern = /^ {0,3}(`{3,}|~{3,}|\${2,}(?=\s*$))/;
const definitionPattern = /^ {0,3}\[(\^?[^\]]+)\]:/;
const listPattern = /^ {0,3}(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
const blockPattern = /^\s*(?:[-*+]\s|\d+[.)]\s|#{1,6}\s|[>|])/;
const tableRulePattern = /^ {0,3}\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?\s*$/;

export function markdownPieces(text: string): MarkdownPieces {
  if (weightOf(text) <= mostWeight) return { pieces: [{ text, kind: "markdown" }], notes: new Map() };
  const { blocks, definitions } = blocksOf(text);
  const pieces: MarkdownPiece[] = [];
  let current = "";
  let weight = 0;
  const endPiece = () => {
    if (current) pieces.push({ text: current, kind: "markdown" });
    current = "";
    weight = 0;
  };
  for (const block of blocks) {
    const table = tablePieces(block);
    if (table) {
      endPiece();
      pieces.push(...table);
    } else if (hasEndlessParagraph(block)) {
      endPiece();
      pieces.push(...plainPieces(block));
    } else {
      const own = weightOf(block);
      if (weight + own > (pieces.length === 0 ? firstWeight : mostWeight)) endPiece();
      current += block;
      weight += own;
    }
  }
  endPiece();
  return withDefinitions(pieces, definitions);
}

function weightOf(text: string): number {
  let dollars = 0;
  for (let at = text.indexOf("$"); at >= 0; at = text.indexOf("$", at + 1)) dollars++;
  return text.length + (dollars >> 1) * formulaWeight;
}

/** The parts between blank lines, but for those that go on with what stands above them. */
function blocksOf(text: string): { blocks: string[]; definitions: Map<string, string> } {
  const blocks: string[] = [];
  const definitions = new Map<string, string>();
  let block = "";
  let fence = "";
  let afterBlank = true;
  /** A list or a note, which what is indented below it belongs to. */
  let holds = false;
  /** The definition that the lines belong to. */
  let defined: string | null = null;
  for (const line of text.match(/[^\n]*\n|[^\n]+$/g) ?? []) {
    const isBlank = line.trim() === "";
    const isList = listPattern.test(line);
    const continues = holds && (isList || /^\s/.test(line));
    if (afterBlank && !isBlank && !fence && !continues) {
      if (block) blocks.push(block);
      block = "";
      holds = false;
      defined = null;
    }
    if (!fence) {
      // It stands by itself or below another one, and never inside a paragraph.
      const label = afterBlank || defined !== null ? definitionPattern.exec(line)?.[1] : undefined;
      if (label !== undefined) {
        const key = labelKey(label);
        defined = definitions.has(key) ? "" : key;
        if (defined) definitions.set(defined, "");
      }
      holds ||= isList || label?.startsWith("^") === true;
    }
    if (defined) definitions.set(defined, definitions.get(defined) + line);
    const mark = fencePattern.exec(line)?.[1] ?? "";
    if (!fence) fence = mark;
    else if (mark.startsWith(fence) && line.trim() === mark) fence = "";
    afterBlank = isBlank;
    block += line;
  }
  if (block) blocks.push(block);
  return { blocks, definitions };
}

/** A long table in steps of rows, each with the head again, which says how the columns stand. */
function tablePieces(block: string): MarkdownPiece[] | null {
  const [head = "", rule = "", ...rows] = block.trimEnd().split("\n");
  if (
    block.length < mostWeight ||
    !head.includes("|") ||
    !rule.includes("|") ||
    !tableRulePattern.test(rule)
  ) {
    return null;
  }
  if (rows.some((row) => !row.includes("|") || /^\s*(?:[-*+>#]|```|~~~)/.test(row))) return null;
  const pieces: MarkdownPiece[] = [];
  let step: string[] = [];
  let weight = 0;
  const endStep = () => {
    const text = `${[head, rule, ...step].join("\n")}\n\n`;
    pieces.push({ text, kind: pieces.length === 0 ? "markdown" : "rows" });
    step = [];
    weight = 0;
  };
  for (const row of rows) {
    const own = weightOf(row);
    if (step.length > 0 && weight + own > mostWeight / 2) endStep();
    step.push(row);
    weight += own;
  }
  endStep();
  return pieces;
}

/** Data in steps of lines. Between two pieces, a line ends by itself. */
function plainPieces(block: string): MarkdownPiece[] {
  const pieces: MarkdownPiece[] = [];
  let start = 0;
  for (let end = 0; end >= 0; start = end + 1) {
    end = start + plainLength < block.length ? block.indexOf("\n", start + plainLength) : -1;
    pieces.push({ text: block.slice(start, end < 0 ? undefined : end), kind: "plain" });
  }
  return pieces;
}

function hasEndlessParagraph(block: string): boolean {
  if (block.length <= longestParagraph) return false;
  let length = 0;
  let fence = "";
  for (const line of block.split("\n")) {
    const mark = fencePattern.exec(line)?.[1] ?? "";
    if (fence) {
      if (mark.startsWith(fence) && line.trim() === mark) fence = "";
      continue;
    }
    fence = mark;
    length = fence || line.trim() === "" ? 0 : (blockPattern.test(line) ? 0 : length) + line.length;
    if (length > longestParagraph) return true;
  }
  return false;
}

/** What a link or note is defined as holds for the whole text: each piece gets those that it speaks of. */
function withDefinitions(pieces: MarkdownPiece[], definitions: ReadonlyMap<string, string>): MarkdownPieces {
  const notes = new Map<string, number>();
  if (definitions.size === 0) return { pieces, notes };
  const complete = pieces.map((piece) => {
    if (piece.kind === "plain") return piece;
    const used = new Set<string>();
    for (const [, label = ""] of piece.text.matchAll(/\[(\^?[^[\]]+)\](?!:)/g)) {
      const key = labelKey(label);
      if (!definitions.has(key)) continue;
      used.add(key);
      if (key.startsWith("^") && !notes.has(key.slice(1))) notes.set(key.slice(1), notes.size + 1);
    }
    if (used.size === 0) return piece;
    const added = [...used].map((key) => definitions.get(key)?.trimEnd());
    return { ...piece, text: `${piece.text.trimEnd()}\n\n${added.join("\n\n")}\n` };
  });
  return { pieces: complete, notes };
}

function labelKey(label: string): string {
  return label.trim().replace(/\s+/g, " ").toLowerCase();
}
