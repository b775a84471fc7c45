/** What the makers' services have gathered from all installations. Nothing is read before it is asked for. */
import type { GlobalDevDataReport } from "../../../../../common/devData.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { useSetting, useSettingsPanel } from "../rows/panelContext.ts";
import { DataTable, FindingList, numberOrDash, numberText, StatTile, timeText } from "./DataPieces.tsx";
import styles from "./DeveloperPages.module.css";

export interface GlobalDataProps {
  /**
   * One value holds either the report or the reason there is none. Since a report is an object,
   * typeof is enough to tell them apart.
   */
  report: GlobalDevDataReport | "idle" | "loading" | "unavailable";
  onRead(): void;
}

/**
 * The parent owns the report and does the reading; this component only asks for it through onRead.
 * The profile and the region go to the panel as soon as they change, and changing them starts no
 * read here.
 */
export function GlobalData({ report, onRead }: GlobalDataProps) {
  const panel = useSettingsPanel();
  // When "inactive" is defined the setting can't be changed here: the control is disabled and the
  // value of "inactive" is drawn beside it. The region below follows the same rule.
  const { value: profile, inactive: profileHeld } = useSetting("awsProfile");
  const { value: region, inactive: regionHeld } = useSetting("awsRegion");
  // The names of the profiles come with a report, so before the first read the list offers just
  // the saved one.
  const found = typeof report === "string" ? [] : report.profiles;
  // The saved profile is added so that the select has an option for its value even when the report
  // doesn't list it. The Set removes the double, and filter drops the empty name, which has its
  // own option. Found "prod" and "dev" with "dev" saved gives "dev", "prod". The spread makes a
  // new array, so sort leaves the report's own list in its order.
  const profiles = [...new Set([...found, profile])].filter(Boolean).sort();
  // A read replaces the report by "loading", so the old figures go away while it runs, and the
  // disabled button keeps a second read from being started here. "idle" and "unavailable" each
  // have their own sentence.
  return (
    <>
      <p>
        What the backend has collected from every install, read with your own AWS credentials through the{" "}
        <code>aws</code> CLI. Mivo stores no AWS credential: this is a profile name, and every call is a read.
      </p>
      <div className={styles.bar}>
        <label>
          AWS profile
          <select
            value={profile}
            disabled={profileHeld !== undefined}
            onChange={({ target }) => panel.onSetNow("awsProfile", target.value)}
          >
            <option value="">None — read nothing</option>
            {profiles.map((name) => (
              <option key={name}>{name}</option>
            ))}
          </select>
          {profileHeld}
        </label>
        <label>
          Region
          <input
            spellCheck={false}
            value={region}
            disabled={regionHeld !== undefined}
            onChange={({ target }) => panel.onSetNow("awsRegion", target.value)}
          />
          {regionHeld}
        </label>
        <Button kind="primary" disabled={report === "loading"} onClick={onRead}>
          {report === "loading" ? "Reading AWS…" : "Read global data"}
        </Button>
      </div>
      {report === "idle" && <p>Nothing has been read yet. This page never calls AWS until you ask it to.</p>}
      {report === "unavailable" && (
        <p>The global data channel is not registered in this build, so there is nothing to read.</p>
      )}
      {typeof report !== "string" && <GlobalReport report={report} />}
    </>
  );
}

/**
 * Draws a report that is already there. Apart from the findings and the tiles, the parts are
 * details elements, of which only the user reports start open.
 */
function GlobalReport({ report }: { report: GlobalDevDataReport }) {
  // The lists are drawn in the order they arrive, without sorting. The summaries promise "newest
  // first" and "most decided first", so that order has to be made where the report is built; the
  // tile for rollup days also relies on it when it takes rows[0] as the newest.
  const { health, account, identityArn, feedback, reputation, rollups } = report;
  // A total of 0 is passed as not measured and shows "—", while its hint still counts: no reports
  // give "—" with "0 with a screenshot". The accept rate is a fraction, so 0.847 becomes "85%";
  // null becomes "—", which keeps a tool without a rate apart from one that is at "0%".
  return (
    <>
      <FindingList findings={health} />
      <dl className={styles.tiles}>
        <StatTile label="Account" value={account ?? "—"} hint={identityArn ?? "not resolved"} />
        <StatTile
          label="Reports"
          value={numberOrDash(feedback.total, feedback.total > 0)}
          hint={`${numberText(feedback.withScreenshot)} with a screenshot`}
        />
        <StatTile
          label="Reputation cells"
          value={numberOrDash(reputation.total, reputation.total > 0)}
          hint={`${numberText(reputation.decisions)} prompted decisions`}
        />
        <StatTile
          label="Rollup days"
          value={numberOrDash(rollups.objects, rollups.objects > 0)}
          hint={rollups.rows[0] ? `newest ${rollups.rows[0].dt}` : "none written"}
        />
      </dl>
      <details open>
        <summary>User reports, newest first</summary>
        <DataTable
          heads={["Category", "Reports"]}
          rows={feedback.byCategory.map(({ category, count }) => [category, numberText(count)])}
        />
        <ul className={styles.reports}>
          {feedback.rows.map((row) => (
            <li key={row.id}>
              <small>
                <b>{row.category}</b> · {row.status} · {timeText(row.createdAt)}
                {row.hasScreenshot && (
                  <span title="A screenshot is attached; it is not rendered here."> · screenshot</span>
                )}
                {row.hasMessage && " · quoted message"}
                {row.diagnostics.length > 0 && ` · ${row.diagnostics.join(", ")}`}
              </small>
              <p dir="auto">{row.description}</p>
            </li>
          ))}
        </ul>
      </details>
      <details>
        <summary>Tool reputation, most decided first</summary>
        <DataTable
          heads={["Tool", "Context", "Accepts", "Rejects", "Edits", "Auto", "Accept rate"]}
          rows={reputation.rows.map((row) => [
            row.tool,
            row.bucket,
            numberText(row.accepts),
            numberText(row.rejects),
            numberText(row.edits),
            numberText(row.autos),
            row.acceptRate === null ? "—" : `${Math.round(row.acceptRate * 100)}%`,
          ])}
        />
      </details>
      <details>
        <summary>North-star rollups, newest first</summary>
        <DataTable
          heads={["Day", "Engaged installs", "Mean L7 days", "Median L7 days"]}
          rows={rollups.rows.map((row) => [
            row.dt,
            numberOrDash(row.activeInstalls),
            numberOrDash(row.meanL7),
            numberOrDash(row.medianL7),
          ])}
        />
      </details>
    </>
  );
}
