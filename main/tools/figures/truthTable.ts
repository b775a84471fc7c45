/** Reads the table that claims are compared with, and puts its rows together by label. */
import { isRecord, parseJson, textOf } from "../../../common/records.ts";
import { normalizeText, quoteText } from "../../../common/text/text.ts";
import { type DecimalMark, parseFigure } from "./figure.ts";

export const truthFormats = ["csv", "tsv", "json"] as const;
export type TruthFormat = (typeof truthFormats)[number];

export interface TruthTable {
  format: TruthFormat;
  rows: string[][];
  /** Whether the first row names the columns. */
  hasHeader: boolean;
  /** Of figures in a column where none tells its own. */
  usualMark: DecimalMark;
}

/** How several rows with one label become one value, and how the report says it. */
const aggregates = {
  sum: { verb: "summed", of: (values: number[]) => values.reduce((sum, value) => sum + value, 0) },
  first: { verb: "(first)", of: (values: number[]) => values[0] },
  last: { verb: "(last)", of: (values: number[]) => values.at(-1) },
  max: { verb: "max of", of: (values: number[]) => values.reduce((most, value) => Math.max(most, value)) },
  min: { verb: "min of", of: (values: number[]) => values.reduce((least, value) => Math.min(least, value)) },
  mean: {
    verb: "mean of",
    of: (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length,
  },
  count: { verb: "count of", of: (values: number[]) => values.length },
} as const;
export type Aggregate = keyof typeof aggregates;
export const aggregateNames = Object.keys(aggregates) as Aggregate[];

export interface TruthGroup {
  /** As it was first written. */
  label: string;
  values: number[];
  /** Numbers of the rows that the values are from. */
  rows: number[];
  /** Rows whose value is no number. */
  skipped: number;
  value: number | null;
  aggregate: Aggregate;
  provenance: string;
}

/** A text that isn't JSON although it should be has no rows. */
export function parseTable(text: string, format?: TruthFormat): TruthTable {
  if (format === "json" || (!format && /^\s*[{[]/.test(text))) {
    const value = parseJson(text.trim());
    const hasHeader = Array.isArray(value) && isKeyed(value[0]);
    return { format: "json", rows: jsonRows(value), hasHeader, usualMark: "." };
  }
  const lines = text.split(/\r?\n/).filter((line) => line.trim() !== "");
  const [first = ""] = lines;
  const isTabbed = format ? format === "tsv" : first.split("\t").length > first.split(",").length;
  // As written where the comma is the decimal mark.
  const [commas, semicolons] = [",", ";"].map((mark) => cellsOf(first, mark).length - 1) as [number, number];
  const hasSemicolons = !isTabbed && semicolons > 0 && commas <= semicolons;
  const delimiter = isTabbed ? "\t" : hasSemicolons ? ";" : ",";
  return {
    format: isTabbed ? "tsv" : "csv",
    rows: lines.map((line) => cellsOf(line, delimiter)),
    hasHeader: true,
    usualMark: hasSemicolons ? "," : ".",
  };
}

/** A list of records begins with a row of their keys. */
export function jsonRows(value: unknown): string[][] {
  if (isRecord(value)) return Object.entries(value).map(([key, entry]) => [key, jsonCell(entry)]);
  if (!Array.isArray(value)) return [];
  if (!isKeyed(value[0])) return value.map((entry) => [jsonCell(entry)]);
  const records = value.map((entry) => new Map(isKeyed(entry) ? Object.entries(entry) : []));
  const keys = [...new Set(records.flatMap((record) => [...record.keys()]))];
  return [keys, ...records.map((record) => keys.map((key) => jsonCell(record.get(key))))];
}

/** Rows may also be lists, whose keys are their positions. */
function isKeyed(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}

function jsonCell(value: unknown): string {
  return isKeyed(value) ? JSON.stringify(value) : textOf(value);
}

function cellsOf(line: string, delimiter: string): string[] {
  const cells: string[] = [];
  let cell = "";
  let isQuoted = false;
  for (let at = 0; at < line.length; at++) {
    const character = line[at];
    if (character === '"') {
      if (isQuoted && line[at + 1] === '"') {
        cell += '"';
        at++;
      } else isQuoted = !isQuoted;
    } else if (character === delimiter && !isQuoted) {
      cells.push(cell.trim());
      cell = "";
    } else cell += character;
  }
  return [...cells, cell.trim()];
}

export interface AggregateOptions extends Pick<TruthTable, "hasHeader" | "usualMark"> {
  /** A position from 0 on or, with a header, a name. */
  labelColumn?: unknown;
  valueColumn?: unknown;
  aggregate?: Aggregate;
}

export interface Truth {
  /** By their normalised labels. */
  groups: Map<string, TruthGroup>;
  decimalMark: DecimalMark;
}

/** Throws when a column isn't there: figures of another one would pass for the truth. */
export function aggregateSourceRows(
  rows: readonly string[][],
  { hasHeader, usualMark, labelColumn, valueColumn, aggregate = "sum" }: AggregateOptions,
): Truth {
  const labelAt = columnOf(labelColumn, 0, rows, hasHeader);
  const valueAt = columnOf(valueColumn, 1, rows, hasHeader);
  const values = rows.slice(hasHeader ? 1 : 0).map((cells) => cells[valueAt]);
  const telling = values.find((cell) => parseFigure(cell)?.decimalMark);
  const decimalMark = parseFigure(telling)?.decimalMark ?? usualMark;
  const groups = new Map<string, ReturnType<typeof emptyGroup>>();
  rows.forEach((cells, index) => {
    const label = cells[labelAt]?.trim();
    if (!label || (hasHeader && index === 0)) return;
    const key = normalizeText(label);
    const group = groups.get(key) ?? emptyGroup(label, aggregate);
    groups.set(key, group);
    const figure = parseFigure(cells[valueAt], decimalMark);
    if (!figure) {
      group.skipped++;
      return;
    }
    group.values.push(figure.value);
    group.rows.push(index + 1);
    group.decimals = Math.max(group.decimals, Math.round(-Math.log10(figure.precision)));
  });
  for (const group of groups.values()) {
    const value = group.values.length > 0 ? (aggregates[aggregate].of(group.values) ?? null) : null;
    // Else 0.1 and 0.2 would sum up to a little more than 0.3.
    const isSum = aggregate === "sum" && value !== null;
    group.value = isSum ? Number(value.toFixed(Math.min(group.decimals, 100))) : value;
    group.provenance = provenanceOf(group);
  }
  return { groups, decimalMark };
}

function emptyGroup(label: string, aggregate: Aggregate): TruthGroup & { decimals: number } {
  return { label, values: [], rows: [], skipped: 0, value: null, aggregate, provenance: "", decimals: 0 };
}

function columnOf(column: unknown, fallback: number, rows: readonly string[][], hasHeader: boolean): number {
  const wanted = textOf(column).trim() || String(fallback);
  const width = rows.reduce((most, cells) => Math.max(most, cells.length), 0);
  if (width === 0 || (/^\d+$/.test(wanted) && Number(wanted) < width)) return Number(wanted);
  const header = hasHeader ? (rows[0] ?? []) : [];
  const found = header.findIndex((cell) => normalizeText(cell) === normalizeText(wanted));
  if (found >= 0) return found;
  const columns = hasHeader
    ? `the columns are ${header.map((cell) => quoteText(cell)).join(", ")}`
    : `the columns have no names, only positions from 0 to ${width - 1}`;
  throw new Error(`the truth source has no column ${quoteText(wanted)}; ${columns}`);
}

function provenanceOf({ rows, skipped, aggregate }: TruthGroup): string {
  const source = rows.length > 1 ? `${aggregates[aggregate].verb} rows ${rows.join(", ")}` : `row ${rows[0]}`;
  const left = skipped > 0 ? ` (${skipped} non-numeric skipped)` : "";
  return (rows.length > 0 ? source : "no numeric rows") + left;
}
