import fs from "node:fs";
import { attemptQuietly } from "../../../common/records.ts";
import type { SessionRow } from "../../../common/sessions/sessionEvent.ts";
import type { LogWriter } from "./logWriter.ts";

type EnvelopeRow = SessionRow<"trace_model_request" | "trace_model_response">;

export interface ModelTraceOptions {
  modelTraceEnabled?: () => unknown;
  /** How large a log may grow by envelopes of the model service. */
  modelTraceBudgetBytes?: unknown;
}

const defaultBudgetBytes = 2_097_152;

/** Adds to the logs of sessions what was asked of the model service and what it answered, while there is room. */
export class ModelTraceWriter {
  readonly #logs: LogWriter;
  readonly #enabled: () => unknown;
  readonly #budgetBytes: number;
  readonly #fullLogs = new Set<string>();

  constructor(
    logs: LogWriter,
    { modelTraceEnabled = () => true, modelTraceBudgetBytes = defaultBudgetBytes }: ModelTraceOptions,
  ) {
    const budget = Number(modelTraceBudgetBytes);
    this.#logs = logs;
    this.#enabled = modelTraceEnabled;
    this.#budgetBytes = Number.isFinite(budget) ? Math.max(budget, 0) : 0;
  }

  /** Past the budget, one row tells that the envelopes end here: later ones build on those that are missing. */
  append(path: string, row: EnvelopeRow): void {
    if (!this.#isEnabled() || this.#fullLogs.has(path)) return;
    const size = fs.statSync(path, { throwIfNoEntry: false })?.size ?? 0;
    if (size + Buffer.byteLength(JSON.stringify(row)) + 1 <= this.#budgetBytes) {
      this.#logs.append(path, row);
      return;
    }
    this.#fullLogs.add(path);
    const { ts, traceVersion = 1 } = row;
    this.#logs.append(path, {
      ts,
      type: "trace_model_limit",
      traceVersion,
      maxBytes: this.#budgetBytes,
    });
  }

  #isEnabled(): boolean {
    return attemptQuietly(() => this.#enabled() !== false, false);
  }
}
