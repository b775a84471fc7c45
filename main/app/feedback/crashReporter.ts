/** Tells the makers of crashes, each once and only a few in one run of the program. */
import { errorText } from "../../../common/records.ts";
import {
  crashFingerprint,
  type ExceptionRecord,
  type FoldHome,
  toCrashRecord,
} from "../telemetry/crashRecord.ts";
import type { FeedbackReport } from "./feedbackReport.ts";

/** Why a process can end that count as crashes. */
export const crashKinds: ReadonlySet<string> = new Set([
  "abnormal-exit",
  "crashed",
  "oom",
  "launch-failed",
  "integrity-failure",
]);

export interface CrashReporterOptions {
  /** The user's consent, asked for at each report. */
  enabled(): boolean;
  diagnostics(): { appVersion: string; platform: string; arch: string };
  foldHome: FoldHome;
  submit(report: FeedbackReport): Promise<unknown>;
  /** Hears of the same failure for the statistics. */
  capture?(exception: ExceptionRecord): void;
  log?(text: string): void;
  max?: number;
}

/** Answers whether a report was sent, and never fails. `process` says which of the program's processes crashed. */
export type CrashReporter = (error: unknown, process: string) => Promise<boolean>;

export function createCrashReporter({
  enabled,
  diagnostics,
  foldHome,
  submit,
  capture,
  log = () => {},
  max = 5,
}: CrashReporterOptions): CrashReporter {
  const known = new Set<string>();
  return async (error, process) => {
    try {
      if (!enabled() || known.size >= max) return false;
      const crash = toCrashRecord(error, process, foldHome);
      const { name, message, stack } = crash;
      const fingerprint = crashFingerprint(crash);
      if ((!message && !stack) || known.has(fingerprint)) return false;
      known.add(fingerprint);
      capture?.({ ...crash, fingerprint });
      const description = `${process} crash: ${name}${message && `: ${message}`}`.slice(0, 6000);
      await submit({ source: "crash", category: "bug", description, crash, diagnostics: diagnostics() });
      return true;
    } catch (failure) {
      log(`crash report failed: ${errorText(failure)}`);
      return false;
    }
  };
}
