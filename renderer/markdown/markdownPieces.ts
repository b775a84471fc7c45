/** Cuts a long text into parts that look the same drawn one by one. */
import { listsOf } from "./longLists.ts";
import { fencePattern, labelKey, markdownBlocks } from "./markdownBlocks.ts";

export interface MarkdownPiece {
  text: string;
  /**
   * "plain" is shown as it was written, "code" as the lines of a fence; "rows" goes on with the table or list and
   * "lines" with the code of the piece before it. Of "notes" only the footnotes are shown, and of the others none.
   */
  kind: "markdown" | "rows" | "plain" | "code" | "lines" | "notes";
}

export interface MarkdownPieces {
  pieces: MarkdownPiece[];
  /** The number of each footnote in the whole text, by its label. */
  notes: ReadonlyMap<string, number>;
}

const maxWeight = 2000;
/** The first piece is drawn in the same frame as all else that an answer changes. */
const firstWeight = 500;
/** To draw a formula takes as long as this many letters. */
const formulaWeight = 200;
/** Nobody writes a longer paragraph: it is data, and looking for marks in it would take seconds. */
const maxParagraphLength = 8000;
/** Nobody writes more lists right below one another: their marks are those of a diff. */
const maxLists = 20;
/** The same for whatever can't be cut. */
const maxBlockLength = 10_000;
/** As much data or code as the browser draws in a few milliseconds. */
const plainLength = 5000;

const blockPattern = /^\s*(?:[-*+]\s|\d+[.)]\s|#{1,6}\s|[>|])/;
const innerCodePattern = /^ *(```|~~~)[^`\n]*\n(?:.*\n)*? *\1/gm;
const tableRulePattern = /^ {0,3}\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?\s*$/;

export function markdownPieces(text: string): MarkdownPieces {
  if (weightOf(text) <= maxWeight) return { pieces: [{ text, kind: "markdown" }], notes: new Map() };
  const { blocks, definitions } = markdownBlocks(text);
  const pieces: MarkdownPiece[] = [];
  let current = "";
  let weight = 0;
  const endPiece = () => {
    if (current) pieces.push({ text: current, kind: "markdown" });
    current = "";
    weight = 0;
  };
  for (const block of blocks) {
    const steps = block.length < maxWeight ? null : stepsOf(block);
    if (steps) {
      endPiece();
      pieces.push(...steps);
    } else {
      const own = weightOf(block);
      if (weight + own > (pieces.length === 0 ? firstWeight : maxWeight)) endPiece();
      current += block;
      weight += own;
    }
  }
  endPiece();
  return withDefinitions(pieces, definitions);
}

/** What somebody typed: code blocks, and all else as it was written. */
export function typedPieces(text: string): MarkdownPieces {
  const pieces: MarkdownPiece[] = [];
  let lines: string[] = [];
  let fence = "";
  const endPart = () => {
    const part = lines.join("\n");
    if (fence) pieces.push(...codeSteps(part));
    else if (part.trim()) pieces.push(...plainPieces(part.replace(/^\n+|\n+$/g, "")));
    lines = [];
  };
  for (const line of text.split("\n")) {
    const mark = /^ {0,3}(`{3,}(?!.*`)|~{3,})/.exec(line)?.[1] ?? "";
    const isEnd = fence !== "" && mark.startsWith(fence) && line.trim() === mark;
    if (fence ? isEnd : mark) {
      endPart();
      fence = isEnd ? "" : mark;
    } else lines.push(line);
  }
  endPart();
  return { pieces, notes: new Map() };
}

function weightOf(text: string): number {
  let dollars = 0;
  for (let at = text.indexOf("$"); at >= 0; at = text.indexOf("$", at + 1)) dollars++;
  return text.length + (dollars >> 1) * formulaWeight;
}

/** A long block in pieces of its own; null for one that is drawn as it is. */
function stepsOf(block: string): MarkdownPiece[] | null {
  const code = codePieces(block);
  if (code) return code;
  const steps = tablePieces(block) ?? listPieces(block);
  const longest = Math.max(...(steps ?? [{ text: block }]).map(({ text }) => lengthToRead(text)));
  return longest > maxBlockLength || (!steps && hasEndlessParagraph(block)) ? plainPieces(block) : steps;
}

/** Without most of its code, in which nobody looks for marks. */
function lengthToRead(text: string): number {
  const prose = text.replace(innerCodePattern, "").length;
  return prose + (text.length - prose) / 5;
}

/** A long fence in steps of lines. */
function codePieces(block: string): MarkdownPiece[] | null {
  const [head = "", mark = "", info = ""] = /^(`{3,}|~{3,})([^\n]*)\n/.exec(block) ?? [];
  if (!mark || info.trim().startsWith("math") || block.length <= plainLength) return null;
  const end = block.trimEnd().lastIndexOf("\n");
  const code = block.slice(head.length, block.startsWith(mark, end + 1) ? end : undefined);
  return codeSteps(code);
}

function codeSteps(code: string): MarkdownPiece[] {
  return plainPieces(code).map(({ text }, index) => ({ text, kind: index === 0 ? "code" : "lines" }));
}

/** A long table in steps of rows, each with the head again, which says how the columns stand. */
function tablePieces(block: string): MarkdownPiece[] | null {
  const [head = "", rule = ""] = block.split("\n", 2);
  if (!head.includes("|") || !rule.includes("|") || !tableRulePattern.test(rule)) return null;
  const rows = block.trimEnd().split("\n").slice(2);
  if (rows.some((row) => !row.includes("|") || /^\s*(?:[-*+>#]|```|~~~)/.test(row))) return null;
  return inSteps(rows, (step) => `${[head, rule, ...step].join("\n")}\n\n`);
}

/** A long list in steps of items, each of two at least, which show whether there is room between them. */
function listPieces(block: string): MarkdownPiece[] | null {
  // The text of a note comes after all that speaks of it.
  const lists = block.includes("[^") ? null : listsOf(block, maxLists);
  if (!lists) return null;
  if (lists.length === maxLists) return plainPieces(block);
  return lists.flatMap((items) => {
    const isLoose = /\n\s*\n/.test(items.join("").trimEnd());
    const parts = isLoose ? items.map((item) => (item.endsWith("\n\n") ? item : `${item}\n`)) : items;
    return inSteps(parts, (step) => step.join(""), 2);
  });
}

function inSteps(parts: readonly string[], textOf: (step: string[]) => string, least = 1): MarkdownPiece[] {
  const pieces: MarkdownPiece[] = [];
  let step: string[] = [];
  let weight = 0;
  const endStep = () => {
    pieces.push({ text: textOf(step), kind: pieces.length === 0 ? "markdown" : "rows" });
    step = [];
    weight = 0;
  };
  parts.forEach((part, index) => {
    const own = weightOf(part);
    const canEnd = step.length >= least && index <= parts.length - least;
    if (canEnd && weight + own > maxWeight / 2) endStep();
    step.push(part);
    weight += own;
  });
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
  if (block.length <= maxParagraphLength) return false;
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
    if (length > maxParagraphLength) return true;
  }
  return false;
}

/**
 * What a link or note is defined as holds for the whole text: each piece gets those that it speaks of. The notes
 * themselves stand at the end.
 */
function withDefinitions(pieces: MarkdownPiece[], definitions: ReadonlyMap<string, string>): MarkdownPieces {
  const notes = new Map<string, number>();
  if (definitions.size === 0) return { pieces, notes };
  const complete = (piece: MarkdownPiece): MarkdownPiece => {
    if (["plain", "code", "lines"].includes(piece.kind)) return piece;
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
  };
  const text = pieces.map(complete);
  const defined = [...notes.keys()].map((label) => definitions.get(`^${label}`) ?? "");
  const marks = (step: string[]) => step.map((note) => note.slice(0, note.indexOf("]") + 1).trim()).join("");
  const steps = defined.length > 0 ? inSteps(defined, marks) : [];
  return { pieces: [...text, ...steps.map((step) => complete({ ...step, kind: "notes" }))], notes };
}
