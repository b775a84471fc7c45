/** The form in which the product-analytics service takes events. */
import type { AnalyticsEnvironment } from "./analyticsEnvironment.ts";
import type { SentException } from "./crashRecord.ts";
import type { BufferedEntry } from "./usageEvents.ts";

export interface AnalyticsBatch {
  api_key: string;
  historical_migration: false;
  batch: object[];
}

export interface AnalyticsContext {
  apiKey: string;
  installId: string;
  appVersion: string;
  analytics: AnalyticsEnvironment;
}

/**
 * Counts the stack lines looked at, including those that turn out not to be frames.
 */
const maxFrames = 100;

/**
 * Turns each buffered entry into one event, in the same order. Installations without an id all
 * share the name "anonymous".
 */
export function toAnalyticsBatch(
  entries: readonly BufferedEntry[],
  { apiKey, installId, appVersion, analytics }: AnalyticsContext,
): AnalyticsBatch {
  const { environment, exclusionReason } = analytics;
  // The event's own props come first, so that one named app_version, say, can't replace the value
  // set here.
  const batch = entries.map(({ name, props, ts, exception, person }) => ({
    event: name,
    distinct_id: installId || "anonymous",
    timestamp: new Date(ts).toISOString(),
    properties: {
      ...props,
      app_version: appVersion,
      $lib: "morvane-mivo",
      analytics_environment: environment,
      ...(exclusionReason && { analytics_exclusion_reason: exclusionReason }),
      ...(exception && exceptionProperties(exception)),
      ...(person && { $set: person, $geoip_disable: true }),
    },
  }));
  return { api_key: apiKey, historical_migration: false, batch };
}

function exceptionProperties({ type, value, stack, process, fingerprint }: SentException): object {
  // A stack without a readable frame leaves out only the stacktrace; type and value are still
  // sent.
  const frames = parseStackFrames(stack);
  return {
    $exception_list: [
      {
        type,
        value,
        mechanism: { handled: false, synthetic: false },
        ...(frames.length > 0 && { stacktrace: { type: "raw", frames } }),
      },
    ],
    $exception_level: "error",
    ...(fingerprint && { $exception_fingerprint: fingerprint }),
    ...(process && { process }),
  };
}

/** The outermost call first. */
export function parseStackFrames(stack: string): object[] {
  // The first line is the heading, not a call. Cutting before reversing keeps the innermost calls
  // of a very long stack.
  return stack
    .split("\n")
    .slice(1, maxFrames + 1)
    .flatMap((line) => {
      const match = /^\s*at (?:(.+?) \((.+):(\d+):(\d+)\)|(.+):(\d+):(\d+))\s*$/.exec(line);
      if (!match) return [];
      const [, name, file, lineno, colno, bareFile, bareLine, bareColumn] = match;
      return {
        platform: "node:javascript",
        lang: "javascript",
        function: name ?? "<anonymous>",
        filename: file ?? bareFile,
        lineno: Number(lineno ?? bareLine),
        colno: Number(colno ?? bareColumn),
        resolved: false,
        in_app: true,
      };
    })
    .reverse();
}
