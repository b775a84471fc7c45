/** Reads the table that claims are held against, and puts its rows together by label. */
import { isRecord, parseJson, textOf } from "../../../common/records.ts";
import { normalizeText } from "../../../common/text/text.ts";
import { parseFigure } from "./figure.ts";

export const truthFormats = ["csv", "tsv", "json"] as const;
export type TruthFormat = (typeof truthFormats)[number];

export interface TruthTable {
  format: TruthFormat;
  rows: string[][];
  /** Whether the first row names the columns. */
  hasHeader: boolean;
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
    return { format: "json", rows: jsonRows(value), hasHeader: Array.isArray(value) && isKeyed(value[0]) };
  }
  const lines = text.split(/\r?\n/).filter((line) => line.trim() !== "");
  const [first = ""] = lines;
  const isTabbed = format ? format === "tsv" : first.split("\t").length > first.split(",").length;
  const delimiter = isTabbed ? "\t" : ",";
  return {
    format: isTabbed ? "tsv" : "csv",
    rows: lines.map((line) => cellsOf(line, delimiter)),
    hasHeader: true,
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

export interface AggregateOptions {
  hasHeader: boolean;
  /** A position from 0 on or, with a header, a name. */
  labelColumn?: unknown;
  valueColumn?: unknown;
  aggregate?: Aggregate;
}

/** The groups by their normalised labels. */
export function aggregateSourceRows(
  rows: readonly string[][],
  { hasHeader, labelColumn, valueColumn, aggregate = "sum" }: AggregateOptions,
): Map<string, TruthGroup> {
  const header = (hasHeader && rows[0]) || [];
  const labelAt = columnOf(labelColumn, header, 0);
  const valueAt = columnOf(valueColumn, header, 1);
  const groups = new Map<string, ReturnType<typeof emptyGroup>>();
  rows.forEach((cells, index) => {
    const label = cells[labelAt]?.trim();
    if (!label || (hasHeader && index === 0)) return;
    const key = normalizeText(label);
    const group = groups.get(key) ?? emptyGroup(label, aggregate);
    groups.set(key, group);
    const figure = parseFigure(cells[valueAt]);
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
  return groups;
}

function emptyGroup(label: string, aggregate: Aggregate): TruthGroup & { decimals: number } {
  return { label, values: [], rows: [], skipped: 0, value: null, aggregate, provenance: "", decimals: 0 };
}

function columnOf(column: unknown, header: readonly string[], fallback: number): number {
  if (Number.isInteger(column)) return column as number;
  if (typeof column !== "string") return fallback;
  if (/^\s*\d+\s*$/.test(column)) return Number(column);
  const found = header.findIndex((cell) => normalizeText(cell) === normalizeText(column));
  return found < 0 ? fallback : found;
}

function provenanceOf({ rows, skipped, aggregate }: TruthGroup): string {
  const source = rows.length > 1 ? `${aggregates[aggregate].verb} rows ${rows.join(", ")}` : `row ${rows[0]}`;
  const left = skipped > 0 ? ` (${skipped} non-numeric skipped)` : "";
  return (rows.length > 0 ? source : "no numeric rows") + left;
}
