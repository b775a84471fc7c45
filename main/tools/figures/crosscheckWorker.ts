/** Compares claims with a table in a thread of its own, as a long table takes half a second. */
import { parentPort, workerData } from "node:worker_threads";
import { checkClaims, type Tolerance } from "./claimChecks.ts";
import { type AggregateOptions, aggregateSourceRows, parseTable, type TruthFormat } from "./truthTable.ts";

export interface CrosscheckQuestion {
  claims: readonly unknown[];
  /** The truth as its file has it. */
  text: string;
  format: TruthFormat | undefined;
  /** What the table doesn't tell itself. */
  options: Partial<AggregateOptions>;
  tolerance: Tolerance;
}

const { claims, text, format, options, tolerance } = workerData as CrosscheckQuestion;
const table = parseTable(text, format);
const truth = aggregateSourceRows(table.rows, { ...table, ...options });
parentPort?.postMessage(checkClaims(claims, truth, tolerance));
