/** The document that a user exports to report a problem: what happened, how sure that is, and what was left out. */

import type { TraceIntegrity } from "../../../../common/sessions/traceIntegrity.ts";
import { redactValue } from "../../../../common/text/redactValue.ts";
import { buildTrajectory, clampDetailLength, clampMaxEntries, type TrajectoryOptions } from "./trajectory.ts";
import { clipSummary } from "./trajectoryEntries.ts";

export interface IncidentReportOptions extends TrajectoryOptions {
  sessionId?: string;
  /**
   * Defaults to the moment of the call as ISO text. The report cuts it to 100 characters and
   * `sessionId` to 200.
   */
  exportedAt?: string;
  /** What became of the session's screenshot. */
  screenshot?: unknown;
  /**
   * Travels with the other options into `buildTrajectory`. The report's own `integrity` is read
   * back from the trajectory, not from here.
   */
  integrity?: TraceIntegrity;
}

/**
 * Builds the trajectory once and reshapes it: the header repeats its totals, and its flat list of
 * entries is split up under the runs by `runId`. An entry whose run isn't among the trajectory's
 * runs therefore shows up nowhere. The limits under `safeguards` go through the clamp functions,
 * so they can differ from the numbers the caller passed.
 */
export function buildIncidentReport(
  rows: readonly unknown[],
  {
    sessionId = "",
    exportedAt = new Date().toISOString(),
    screenshot,
    ...options
  }: IncidentReportOptions = {},
) {
  const trajectory = buildTrajectory(rows, options);
  const { version, origin, totalRuns, omittedRuns, totalEntries, omittedEntries, limited, integrity } =
    trajectory;
  return {
    schemaVersion: 1,
    kind: "morvane_trajectory_incident_report",
    exportedAt: clipSummary(exportedAt, 100),
    session: {
      id: clipSummary(sessionId, 200),
      traceVersion: version,
      origin,
      totalRuns,
      omittedRuns,
      totalEntries,
      omittedEntries,
      traceLimited: limited,
    },
    safeguards: {
      redacted: true,
      maxEntries: clampMaxEntries(options.maxEntries),
      detailMaxChars: clampDetailLength(options.detailMaxLen),
    },
    integrity,
    screenshot: screenshot ? redactValue(screenshot, 1000) : { included: false, reason: "unavailable" },
    runs: trajectory.runs.map((run) => ({
      ...run,
      entries: trajectory.entries.filter(({ runId }) => runId === run.id),
    })),
  };
}
