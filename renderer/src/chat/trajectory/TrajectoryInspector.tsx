/** All that a session did, as evidence: each step with who did it and with whose permission. */
import { useCallback, useEffect, useState } from "react";
import { recordOf, textOf } from "../../../../common/records.ts";
import type { Trajectory, TrajectoryEntry, TrajectoryRun } from "../../../../common/sessions/trajectory.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { RefreshCw } from "../../../shared/controls/icons.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { useCallLinks } from "./callLinks.ts";
import styles from "./Trajectory.module.css";
import { TrajectoryEntryCard } from "./TrajectoryEntryCard.tsx";

/**
 * Events that come within one such pause share a single refresh.
 */
const refreshPauseMs = 750;

export function TrajectoryInspector({ sessionId }: { sessionId: string }) {
  const api = usePageApi();
  // Null before the first answer and also after a read that failed; the loading flag tells the two
  // apart in the empty text.
  const [trajectory, setTrajectory] = useState<Trajectory | null>(null);
  const [trajectoryLoading, setLoading] = useState(true);
  const [trajectoryExporting, setExporting] = useState(false);
  const [withPixels, setWithPixels] = useState(false);
  const [trajectoryExportMessage, setMessage] = useState("");

  // The former trajectory stays on the page while a new one is read. A failed read replaces it
  // with null.
  const loadTrajectory = useCallback(async () => {
    setLoading(true);
    setTrajectory(await api.inspectSession(sessionId).catch(() => null));
    setLoading(false);
  }, [api, sessionId]);

  useEffect(() => {
    void loadTrajectory();
    let pause: ReturnType<typeof setTimeout> | undefined;
    const scheduleTrajectoryRefresh = () => {
      // The timer starts if none is running and isn't pushed back by later events, so a busy
      // session still refreshes. Events at 0, 200 and 700 ms lead to one read at 750 ms; one at
      // 800 ms leads to the next at 1550 ms.
      pause ??= setTimeout(() => {
        // Emptied before the read, so an event that comes while it runs can plan another one.
        pause = undefined;
        void loadTrajectory();
      }, refreshPauseMs);
    };
    const end = api.onEvent((told) => {
      // Events of other sessions come through the same channel and are passed over.
      if (told.sessionId === sessionId) scheduleTrajectoryRefresh();
    });
    // Runs when the page goes or the session changes. Without clearing the timer, a read for the
    // former session could still start.
    return () => {
      end();
      clearTimeout(pause);
    };
  }, [api, loadTrajectory, sessionId]);

  async function exportShownTrajectory() {
    setExporting(true);
    setMessage("");
    // A rejected call becomes null instead of throwing, so the exporting flag below is reset in
    // that case too.
    const answer = recordOf(await api.exportSessionTrajectory(sessionId, withPixels).catch(() => null));
    setExporting(false);
    // When the user cancels, the message stays empty: it is neither a success nor a failure.
    if (answer.canceled !== true) setMessage(exportText(answer));
  }

  // Export needs at least one entry, so it is disabled before the first answer and after a failed
  // read.
  const isEmpty = !trajectory || trajectory.entries.length === 0;
  const wanted = useWantedEntry(trajectory);
  return (
    <section className={styles.inspector} aria-label="Run trajectory" aria-busy={trajectoryLoading}>
      <header className={styles.head}>
        <div>
          <h2>Run trajectory</h2>
          <p>Sensitive values are redacted and each detail is size-capped.</p>
        </div>
        <label>
          <input
            type="checkbox"
            checked={withPixels}
            disabled={trajectoryExporting || trajectoryLoading}
            onChange={({ target }) => setWithPixels(target.checked)}
          />
          Include local screenshot pixels
        </label>
        <Button
          disabled={trajectoryExporting || trajectoryLoading || isEmpty}
          onClick={() => void exportShownTrajectory()}
        >
          {trajectoryExporting ? "Exporting…" : "Export"}
        </Button>
        <Button disabled={trajectoryLoading} onClick={() => void loadTrajectory()}>
          <RefreshCw size={14} /> Refresh
        </Button>
      </header>
      {trajectoryExportMessage && <p role="status">{trajectoryExportMessage}</p>}
      {trajectory &&
        noticesOf(trajectory).map((notice) => (
          <p key={notice} className={styles.notice}>
            {notice}
          </p>
        ))}
      {trajectory?.runs.map((run) => (
        <RunSection
          key={run.id}
          run={run}
          entries={trajectory.entries.filter(({ runId }) => runId === run.id)}
          wanted={wanted}
        />
      ))}
      {!trajectory?.runs.length && (
        <p className={styles.empty}>
          {trajectoryLoading && !trajectory ? "Loading trajectory…" : "No inspectable run events yet."}
        </p>
      )}
    </section>
  );
}

/** Of the steps of the call that is looked for, the one that the others follow from. */
function useWantedEntry(trajectory: Trajectory | null): TrajectoryEntry | undefined {
  const { trajectoryTargetCallId } = useCallLinks();
  // Without a target there are no steps, and no card is wanted. While the trajectory is still
  // loading the list is empty as well, and the target waits for the entries.
  const steps = trajectoryTargetCallId
    ? (trajectory?.entries.filter(({ callId }) => callId === trajectoryTargetCallId) ?? [])
    : [];
  // An approval may come before the call it belongs to. With approval 1 and tool call 2 of the
  // same call, entry 2 is taken; a call that has neither a tool call nor a delegation gives its
  // first step, and an unknown call gives undefined.
  return steps.find(({ kind }) => kind === "tool_call" || kind === "delegation") ?? steps[0];
}

interface RunSectionProps {
  run: TrajectoryRun;
  entries: readonly TrajectoryEntry[];
  /**
   * The very object from the trajectory's entries, since the cards are matched by identity. Each
   * run gets the same one, and it matches in the run that holds it.
   */
  wanted: TrajectoryEntry | undefined;
}

function RunSection({ run, entries, wanted }: RunSectionProps) {
  const { onFocusedCall, open } = useCallLinks();
  const { ordinal, prompt, origin, status, omittedEntries } = run;
  return (
    <section className={styles.run} aria-label={`Run ${ordinal}`}>
      <h3>Run {ordinal}</h3>
      <p dir="auto">{prompt || "Legacy run"}</p>
      <small>
        {textOf(recordOf(origin).surface) || "unknown"} · {status}
      </small>
      {omittedEntries > 0 && (
        <p className={styles.notice}>
          {omittedEntries} earlier event(s) in this run are omitted from this bounded view.
        </p>
      )}
      <ol>
        {entries.map((entry) => (
          <TrajectoryEntryCard
            key={entry.id}
            entry={entry}
            isWanted={entry === wanted}
            onReached={onFocusedCall}
            onOpenCall={open}
          />
        ))}
      </ol>
    </section>
  );
}

/** What the reader must know of the log before they rely on it. */
export function noticesOf({
  integrity,
  entries,
  modelEnvelopes,
  limited,
  totalEntries,
  omittedEntries,
  omittedRuns,
}: Trajectory): string[] {
  // The notices are independent and can add up. Their order here is the order on the page, and
  // their text serves as the React key there, so no two may read the same.
  const notices: string[] = [];
  if (integrity.status === "degraded") {
    // Each kind of fault is named once, however many findings there are: two of "seal_mismatch"
    // read "seal mismatch". With no findings the text falls back to "unknown fault".
    const kinds = [...new Set(integrity.findings.map(({ kind }) => kind.replaceAll("_", " ")))].join(", ");
    const { withheldRows } = integrity;
    const rest =
      withheldRows > 0
        ? `${withheldRows} row(s) after the break are withheld and not shown below.`
        : "Every row before the fault is shown.";
    notices.push(`This session log failed its append-integrity check (${kinds || "unknown fault"}). ${rest}`);
  }
  // A session without entries has no rows to doubt, so it gets no such notice.
  if (integrity.status === "unverifiable" && entries.length > 0) {
    notices.push(
      "This session log carries no append seals, so its rows cannot be verified. Sessions recorded before this build are shown as they are.",
    );
  }
  if (modelEnvelopes === 0) {
    notices.push(
      "Detailed model envelopes are unavailable for this session. Tool and outcome evidence is still shown.",
    );
  }
  if (limited) {
    notices.push(
      "This session reached its detailed-model trace budget; later model envelopes may be absent.",
    );
  }
  if (omittedEntries > 0) {
    // With 200 entries shown of 250, 50 omitted and 2 whole runs among them, this reads "Showing
    // the newest 200 of 250 events; 50 older events across 2 whole run(s) are retained in the
    // session log."
    const runs = omittedRuns > 0 ? ` across ${omittedRuns} whole run(s)` : "";
    notices.push(
      `Showing the newest ${entries.length} of ${totalEntries} events; ${omittedEntries} older events${runs} are retained in the session log.`,
    );
  }
  return notices;
}

/**
 * Anything but an explicit ok of true counts as a failure, which covers an answer without that
 * field.
 */
function exportText({ ok, screenshotIncluded, integrity }: Record<string, unknown>): string {
  if (ok !== true) return "Could not export the trajectory report.";
  const what = screenshotIncluded === true ? "bundle" : "report";
  // The integrity may come as a record with a status or as the bare status. It is mentioned when
  // it is neither empty nor "verified": a bundle with the status "degraded" reads "Trajectory
  // bundle exported. Integrity: degraded."
  const status = textOf(recordOf(integrity).status ?? integrity);
  return `Trajectory ${what} exported.${status && status !== "verified" ? ` Integrity: ${status}.` : ""}`;
}
