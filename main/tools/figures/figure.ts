/** Amounts the way people write them: "$4.2M", "(1,500)", "12.5%". */
import { textOf } from "../../../common/records.ts";

/** What stands before the fraction; the other one may group the digits before it. */
export type DecimalMark = "." | ",";

export interface Figure {
  /** With its sign and magnitude. */
  value: number;
  magnitude: number;
  /** Digits written after the decimal mark. */
  decimals: number;
  /** Null where the figure's own form doesn't tell: "1,234" can be either. */
  decimalMark: DecimalMark | null;
  /** The step that it was written to. */
  precision: number;
  percent: boolean;
  unit: "%" | "currency" | null;
  /** Written shorter than it may be. */
  approximate: boolean;
  raw: string;
}

export const toleranceModes = ["exact", "absolute", "relative", "rounding", "auto"] as const;
export type ToleranceMode = (typeof toleranceModes)[number];

/** Powers of ten of the words that follow a number. */
const magnitudes = new Map(
  Object.entries({
    k: 3,
    thousand: 3,
    thousands: 3,
    m: 6,
    mm: 6,
    million: 6,
    millions: 6,
    b: 9,
    bn: 9,
    billion: 9,
    billions: 9,
    t: 12,
    trillion: 12,
    trillions: 12,
  }),
);
const currencies = /[$€£¥₹]/g;

/** Null for whatever doesn't say one plain amount. `usualMark` is for figures that don't tell theirs. */
export function parseFigure(value: unknown, usualMark: DecimalMark = "."): Figure | null {
  if (typeof value === "number" && Number.isFinite(value)) {
    const plain = { magnitude: 1, decimals: 0, precision: 1, percent: false, unit: null, approximate: false };
    return { value, ...plain, decimalMark: null, raw: String(value) };
  }
  if (typeof value !== "string") return null;
  const raw = value.trim();
  const inside = /^\((.*)\)$/s.exec(raw)?.[1];
  const written = inside ?? raw;
  const bare = written.replace(currencies, "").trim();
  const hasCurrency = bare.length < written.trim().length;
  const [, sign = "", rest = ""] = /^([-+]?)\s*(.*)$/s.exec(bare) ?? [];
  const percent = rest.endsWith("%");
  const amount = percent ? rest.slice(0, -1).trim() : rest;
  const word = /\p{L}+$/u.exec(amount)?.[0] ?? "";
  const power = word === "" ? 0 : magnitudes.get(word.toLowerCase());
  if (power === undefined) return null;
  const number = amount.slice(0, amount.length - word.length).replace(/\s/g, "");
  const decimalMark = toldMark(number);
  const digits = plainDigits(number, decimalMark ?? usualMark);
  if (digits === null) return null;
  const decimals = digits.split(".")[1]?.length ?? 0;
  const isNegative = (inside !== undefined) !== (sign === "-");
  // Read in one piece: 4.1 times a million isn't 4,100,000 to a computer.
  const size = Number(`${digits}e${power}`);
  return {
    value: isNegative && size !== 0 ? -size : size,
    magnitude: 10 ** power,
    decimals,
    decimalMark,
    precision: Number(`1e${power - decimals}`),
    percent,
    unit: percent ? "%" : hasCurrency ? "currency" : null,
    approximate: power !== 0 || decimals > 0,
    raw,
  };
}

const otherMark = { ".": ",", ",": "." } as const;

function toldMark(written: string): DecimalMark | null {
  const marks = (written.match(/[.,]/g) ?? []) as DecimalMark[];
  const last = marks.at(-1);
  if (!last || /^[1-9]\d{0,2}[.,]\d{3}$/.test(written)) return null;
  // Only what groups digits stands there more than once.
  return marks.length > 1 && marks.every((mark) => mark === last) ? otherMark[last] : last;
}

/** The number without groups and with a point; null when it isn't one. */
function plainDigits(written: string, decimalMark: DecimalMark): string | null {
  const [whole = "", fraction, ...more] = written.split(decimalMark);
  // In India, all groups but the last have two digits.
  const isGrouped = (decimalMark === "." ? /^\d{1,3}(?:,\d{2,3})*,\d{3}$/ : /^\d{1,3}(?:\.\d{3})+$/).test(
    whole,
  );
  const digits = isGrouped ? whole.replace(/\D/g, "") : whole;
  const isNumber = /^\d*$/.test(digits + (fraction ?? "")) && digits + (fraction ?? "") !== "";
  if (more.length > 0 || !isNumber) return null;
  return fraction === undefined ? digits : `${digits}.${fraction}`;
}

export interface FigureComparison {
  matches: boolean;
  /** Actual minus claimed. */
  delta: number;
  /** In shares of the claim; infinite when only the claim is 0. */
  relDelta: number;
}

/** "auto" compares a figure as exactly as it was written. */
export function compareFigures(
  claimed: Figure,
  actual: number,
  mode: ToleranceMode = "auto",
  tolerance = 0,
): FigureComparison {
  const delta = actual - claimed.value;
  const relDelta = delta === 0 ? 0 : delta / Math.abs(claimed.value);
  const steps = (value: number) => (claimed.precision > 0 ? Math.round(value / claimed.precision) : value);
  const isExact = claimed.value === actual;
  const isRounded = steps(claimed.value) === steps(actual);
  const matches = {
    exact: isExact,
    absolute: Math.abs(delta) <= tolerance,
    relative: Math.abs(relDelta) <= tolerance,
    rounding: isRounded,
    auto: claimed.approximate ? isRounded : isExact,
  }[mode];
  return { matches, delta, relDelta };
}

/** With thousands separators and at most 6 decimals. */
export function formatFigure(value: number | null | undefined): string {
  if (typeof value !== "number" || !Number.isFinite(value)) return textOf(value);
  // The sum takes the sign off a zero.
  return (Number(value.toFixed(6)) + 0).toLocaleString("en-US", { maximumFractionDigits: 6 });
}
