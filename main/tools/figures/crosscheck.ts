/*
 * Checks claimed figures against a table of true values, which comes from a file or from inline
 * text. The run validates the arguments, loads the text, picks its format and sends everything to
 * a worker as one question. The worker answers with a check per claim, from which the counts and
 * the printed report are made. Mismatches are findings and not failures: such a run still
 * succeeds, and its counts tell of the problems.
 */
import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import { errorText, oneOf, textOf, trimmed } from "../../../common/records.ts";
import { countOf } from "../../../common/text/text.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { askWorker } from "../../core/process/startWorker.ts";
import { callPath } from "../files/callFolder.ts";
import { decodeFileText } from "../files/fileText.ts";
import { nonTextProblem, probedBytes } from "../files/nonText.ts";
import { readingVerdict } from "../files/placeVerdicts.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "../files/toolResults.ts";
import { type ClaimCheck, type ClaimCounts, countClaims, renderClaimLines } from "./claimChecks.ts";
import type { CrosscheckQuestion } from "./crosscheckWorker.ts";
import { toleranceModes } from "./figure.ts";
import { aggregateNames, type TruthFormat, truthFormats } from "./truthTable.ts";

const name = "crosscheck";
/**
 * An extension that isn't listed gives no format, and the question is then sent without one.
 */
const formatsByExtension: Readonly<Record<string, TruthFormat>> = {
  ".csv": "csv",
  ".tsv": "tsv",
  ".tab": "tsv",
  ".json": "json",
};

/**
 * `path` is null when no truth file was named. It is also set on failed and cancelled results,
 * which carry no rows or counts.
 */
export interface CrosscheckFields {
  path: string | null;
  rows: ClaimCheck[];
  counts: ClaimCounts;
}

/** Compares the figures of a chart, slide or table with the data that they should come from. */
export function createCrosscheckTool({
  readFile: read = readRegularFile,
}: {
  /**
   * Lets a caller supply the text of a file in another way. A replacement also takes over the
   * checks that `readRegularFile` makes.
   */
  readFile?: (path: string) => Promise<string>;
} = {}): ToolDefinition<CrosscheckFields> {
  return {
    name,
    effect: "read",
    description:
      "Verify claimed figures against a ground-truth source. Given the values an artifact claims (a chart, slide, or table) and a truth file (CSV/TSV/JSON), it aligns them by label and reports a per-row match/mismatch with both figures, the delta, and where each actual value came from. Read-only. Handles $4.2M vs 4,200,000 and sums multiple rows per label.",
    parameters,
    tier: "safe",
    stop: "cancel",
    surface: "desktop",
    effects: [],
    cost: "cheap",
    category: "Verify",
    // Inline data needs no file access. A named file is judged even if inline data is given beside
    // it.
    classify: (args, context) =>
      trimmed(args.truth_source)
        ? readingVerdict({ ...args, path: args.truth_source }, context, "Comparing against it")
        : "safe",
    summarize({ claims, truth_source, truth_data }) {
      // Mirrors the two sources of the run, but a file name is shown first if both are given.
      const source = textOf(truth_source) || (truth_data ? "inline data" : "(source)");
      return `crosscheck ${countOf(Array.isArray(claims) ? claims.length : 0, "figure")} against ${source}`;
    },
    async run(args, context) {
      const { claims, truth_source, truth_data, truth_format, has_header, tolerance_value } = args;
      // Resolved before the check for cancellation, so that a cancelled result can name its file
      // too.
      const path = trimmed(truth_source) ? callPath({ ...args, path: truth_source }, context) : null;
      const cancelled = cancelledResult(name, context);
      if (cancelled) return { ...cancelled, path };
      const fail = (message: string) => failedResult(name, message, { path });
      // Inline data goes before a file when both are given, and even an empty text counts as
      // given.
      const isInline = typeof truth_data === "string";
      if (!isInline && !path) {
        return fail("provide truth_source (a file path) or truth_data (inline CSV/TSV/JSON)");
      }
      // An empty list is refused, because a report without any claims would have no problems and
      // read like a success.
      if (!Array.isArray(claims) || claims.length === 0) {
        return fail("claims must be a non-empty array of { label, value }");
      }
      let text = isInline ? truth_data : "";
      if (!isInline && path) {
        // Errors of the reader, such as the one for a folder, become the message of a failed
        // result.
        try {
          text = await read(path);
        } catch (error) {
          return fail(errorText(error));
        }
      }
      // `truth_format` applies to inline data only; for a file its extension decides. An unknown
      // format name becomes `undefined` instead of an error.
      const format = isInline
        ? oneOf(truth_format, truthFormats, undefined)
        : formatsByExtension[extname(path ?? "").toLowerCase()];
      // Carries what the caller gave, with unknown option names and mistyped values dropped. A
      // `has_header` that is no boolean is left out entirely, so that it can't pass for an
      // explicit choice. A `tolerance_value` must be a number; the text "0.5" is ignored.
      const question: CrosscheckQuestion = {
        claims,
        text,
        format,
        options: {
          ...(typeof has_header === "boolean" && { hasHeader: has_header }),
          labelColumn: args.label_column,
          valueColumn: args.value_column,
          aggregate: oneOf(args.aggregate, aggregateNames, undefined),
        },
        tolerance: {
          mode: oneOf(args.tolerance_mode, toleranceModes, undefined),
          value: typeof tolerance_value === "number" ? tolerance_value : undefined,
        },
      };
      let rows: ClaimCheck[];
      try {
        // The answer arrives without a type, and the cast checks nothing. What the worker returns
        // must therefore be kept in step with `ClaimCheck`.
        rows = (await askWorker(
          "crosscheckWorker",
          import.meta.url,
          question,
          context.signal,
        )) as ClaimCheck[];
      } catch (error) {
        // An abort makes the question fail as well, so the context is asked again to tell a
        // cancelled run from a real error.
        const stopped = cancelledResult(name, context);
        return stopped ? { ...stopped, path } : fail(errorText(error));
      }
      // Counted once and used for both the text and the fields, so that the two agree.
      const counts = countClaims(rows);
      return succeededResult(name, renderClaimLines(rows, counts), { path, aborted: false, rows, counts });
    },
    render: (result) => renderUnfinished(result, name) ?? result.output,
  };
}

/** A pipe or a device might never end. */
async function readRegularFile(path: string): Promise<string> {
  // Must come before the read, which is what could hang. `stat` follows links, so a link to a
  // regular file is accepted.
  if (!(await stat(path)).isFile()) throw new Error(`not a regular file: ${path}`);
  const bytes = await readFile(path);
  // The start of the file is enough to recognise content that isn't text, and the full size is
  // passed along with it.
  const problem = nonTextProblem(bytes.subarray(0, probedBytes), { path, size: bytes.length });
  if (problem) throw new Error(`${problem}; a CSV, TSV or JSON file is needed`);
  // Decodes the whole file, not just the part that was probed.
  return decodeFileText(bytes);
}

/**
 * The enums are the same lists that the run checks against, so a new format, aggregate or mode
 * shows up here by itself. Only `claims` is required, because either source of truth will do; the
 * run refuses a call that has neither.
 */
const parameters = {
  type: "object",
  properties: {
    claims: {
      type: "array",
      description:
        'The values the artifact claims. Each item is { label, value } — value is the amount as it appears, e.g. "$4.2M", "12.5%" or "1,200".',
      items: {
        type: "object",
        properties: {
          label: { type: "string", description: 'The row/series label, e.g. "EMEA".' },
          value: { type: "string", description: "The claimed amount as written on the artifact." },
        },
        required: ["label", "value"],
      },
    },
    truth_source: {
      type: "string",
      description:
        "Path to the ground-truth file (CSV/TSV/JSON), absolute or relative to the working directory. Provide this OR truth_data.",
    },
    truth_data: {
      type: "string",
      description:
        "Inline ground-truth table as text (CSV/TSV/JSON) — e.g. the stdout of a connector read-op (a psql --csv query, an API response). Use instead of truth_source when the truth isn't a file.",
    },
    truth_format: {
      type: "string",
      enum: truthFormats,
      description: "Format of truth_data: csv | tsv | json (inferred when omitted).",
    },
    label_column: {
      type: "string",
      description:
        "Header name or 0-based index of the column holding labels in the truth file. Defaults to the first column.",
    },
    value_column: {
      type: "string",
      description:
        "Header name or 0-based index of the column holding values. Defaults to the second column.",
    },
    has_header: {
      type: "boolean",
      description: "Whether the truth file's first row is a header (default true for CSV/TSV).",
    },
    aggregate: {
      type: "string",
      enum: aggregateNames,
      description: `How to combine several truth rows sharing a label: ${aggregateNames.join(" | ")} (default sum).`,
    },
    tolerance_mode: {
      type: "string",
      enum: toleranceModes,
      description:
        "exact | absolute | relative | rounding | auto (default auto: rounding-aware for approximate claims like $4.2M, exact for full numbers).",
    },
    tolerance_value: {
      type: "number",
      description: "Threshold for absolute/relative tolerance modes (ignored by exact/rounding/auto).",
    },
  },
  required: ["claims"],
};
