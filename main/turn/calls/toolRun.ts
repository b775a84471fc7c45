/** Runs one tool so that whatever goes wrong is a result, and tells of the authority it used. */
import { errorText, isRecord } from "../../../common/records.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import type {
  ToolArguments,
  ToolContext,
  ToolDefinition,
  ToolResult,
} from "../../../common/tools/toolDefinition.ts";
import {
  traceCapabilityContractRow,
  traceCapabilityDeniedRow,
  traceCapabilityExercisedRow,
} from "../../core/sessions/trace/traceRows.ts";

/**
 * Both runners below share this shape, so the guarded one can stand wherever the plain one is
 * expected.
 */
export type RunTool = (
  tool: ToolDefinition,
  name: string,
  args: ToolArguments,
  context: ToolContext,
) => Promise<ToolResult>;

/** Never throws. */
const runToolSafely: RunTool = async (tool, name, args, context) => {
  try {
    // The await matters: returning the bare promise would let a rejection slip past this catch.
    return await tool.run(args, context);
  } catch (error) {
    const message = errorText(error);
    const result: ToolResult = { tool: name, exitCode: 1, error: true, output: `error: ${message}` };
    // Anything can be thrown, even a string; then all three stay undefined and the plain error
    // result is returned.
    const { name: kind, code, capabilityTraced } = isRecord(error) ? error : {};
    if (kind !== "CapabilityContractError" || capabilityTraced) return result;
    const requested = args.contract;
    // A refused capability is told as one contract with nothing effective and one denial, the
    // fields that emitCapabilityTraces turns into rows.
    return {
      ...result,
      capabilityContracts: [
        { requested, effective: null, mode: name === "dispatch_agent" ? "async" : "inline" },
      ],
      capabilityDenials: [
        {
          contractId: context.capabilityContract?.id ?? null,
          use: { operation: name, requested },
          code: String(code),
          reason: message,
        },
      ],
    };
  }
};

/** How long a tool may take to end by itself after a stop. */
const lastWordMs = 1000;

/**
 * Never throws. A tool that only reads is left behind when it hangs after the user's stop, as on a network disk that is
 * gone: whatever it still does changes nothing.
 */
export const runUntilStopped: RunTool = async (tool, name, args, context) => {
  const run = runToolSafely(tool, name, args, context);
  const { signal } = context;
  // Any other tool may still be changing something, so its real end is waited for, however long
  // that takes.
  if (!signal || tool.effect !== "read") return run;
  let timer: NodeJS.Timeout | undefined;
  const given = new Promise<ToolResult>((resolve) => {
    // The stop only starts a clock. A tool that ends 400 ms later still gives its own result; one
    // that needs 3000 ms is answered for after 1000.
    const leave = () => {
      const result: ToolResult = { tool: name, exitCode: null, aborted: true, output: "(cancelled)" };
      timer = setTimeout(() => resolve(result), lastWordMs);
    };
    // A signal that is already aborted fires no further event, so a listener alone would wait in
    // vain.
    if (signal.aborted) leave();
    else signal.addEventListener("abort", leave, { once: true });
    // The run never rejects, so no catch is needed here. Taking the listener off keeps a stop
    // after the tool's end from starting a timer.
    void run.then(() => signal.removeEventListener("abort", leave));
  });
  // Whichever side wins, no timer is left pending.
  return Promise.race([run, given]).finally(() => clearTimeout(timer));
};

const textOrNothing = (value: unknown) => (typeof value === "string" && value ? value : undefined);

/**
 * Contracts are told first, then exercises, then denials. A result already marked as emitted is
 * skipped, so its rows don't appear twice.
 */
export function emitCapabilityTraces(result: ToolResult, emit: (event: SessionEvent) => void): void {
  if (result.capabilityTraceEmitted === true) return;
  // Anything but an array counts as empty, and entries that aren't records are dropped.
  const records = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);
  // An entry's own job wins over that of the whole result.
  const jobId = (entry: Record<string, unknown>) => textOrNothing(entry.jobId) ?? textOrNothing(result.jobId);
  const single = isRecord(result.capabilityContract) ? [result.capabilityContract] : [];
  for (const entry of [...single, ...records(result.capabilityContracts)]) {
    const { requested, effective } = entry;
    emit(
      traceCapabilityContractRow({
        jobId: jobId(entry),
        mode: textOrNothing(entry.mode),
        requested,
        effective: isRecord(effective) ? effective : null,
      }),
    );
  }
  // An entry without a use of its own is passed on whole as the use.
  const used = (entry: Record<string, unknown>) => ({
    jobId: jobId(entry),
    contractId: textOrNothing(entry.contractId) ?? null,
    use: entry.use ?? entry,
  });
  for (const entry of records(result.capabilityExercises)) emit(traceCapabilityExercisedRow(used(entry)));
  for (const entry of records(result.capabilityDenials)) {
    const [code, reason] = [textOrNothing(entry.code), textOrNothing(entry.reason)];
    emit(traceCapabilityDeniedRow({ ...used(entry), code, reason }));
  }
}
