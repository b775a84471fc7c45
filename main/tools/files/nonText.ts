/** Tells files that aren't text from those that are, and how their text can be had all the same. */
import { extname } from "node:path";
import { cleanText, lineBreakPattern } from "../../../common/text/text.ts";
import { wideEncoding } from "./fileText.ts";
import { formatBytes, inShellQuotes } from "./readVerdict.ts";

/** Of a file's beginning. A stray NUL further on, as in the log of a program that broke off, makes no other kind of it. */
export const probedBytes = 8192;

/** Where office documents keep their text. */
const officeTexts: Readonly<Record<string, string>> = {
  ".docx": "word/document.xml",
  ".xlsx": 'xl/sharedStrings.xml "xl/worksheets/*.xml"',
  ".pptx": '"ppt/slides/*.xml"',
  ".odt": "content.xml",
  ".ods": "content.xml",
  ".odp": "content.xml",
};
export const officeFormats: ReadonlySet<string> = new Set([".docx", ".xlsx", ".pptx"]);

export interface ProbedFile {
  path: string;
  size: number;
  /** Programs that may help. */
  hasBin?(program: string): boolean;
}

/** Why a file can't be read as text, and what could be done instead; null for text. */
export function nonTextProblem(
  start: Buffer,
  { path, size, hasBin = () => false }: ProbedFile,
): string | null {
  const isPdf = start.toString("latin1", 0, 5) === "%PDF-";
  if (!isPdf && (wideEncoding(start) || !start.includes(0))) return null;
  const ending = extname(path).toLowerCase();
  const kind = isPdf ? "PDF" : cleanText(ending.slice(1)).toUpperCase() || "binary";
  const problem = `this is a ${kind} file of ${formatBytes(size)}, not text`;
  const quoted = inShellQuotes(path);
  const texts = officeTexts[ending];
  const way =
    (isPdf && hasBin("pdftotext") && `pdftotext -layout ${quoted} -`) ||
    (texts && hasBin("unzip") && `unzip -p ${quoted} ${texts}`);
  return way && !lineBreakPattern.test(path)
    ? `${problem}. Its text can be had with run_command: \`${way}\``
    : problem;
}
