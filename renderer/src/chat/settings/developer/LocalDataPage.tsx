/** What the program has recorded here, and at a press what the makers' services have gathered. */
import { useCallback, useEffect, useState } from "react";
import type { DevDataReport, GlobalDevDataReport } from "../../../../../common/devData.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { usePageApi } from "../../../../shared/state/pageApi.ts";
import { useSettingsInView } from "../rows/panelContext.ts";
import { SettingsSection } from "../rows/SettingRows.tsx";
import { DataTable, FindingList, numberOrDash, numberText, StatTile, timeText } from "./DataPieces.tsx";
import styles from "./DeveloperPages.module.css";
import { GlobalData } from "./GlobalData.tsx";

/**
 * The order here is the order of the buttons. The keys serve as tab ids: "health" also carries the
 * badge, and "global" decides which component is drawn and what Refresh reads.
 */
const devDataTabs = {
  health: "Collection health",
  usage: "Turn usage",
  sessions: "Sessions",
  observations: "Observations",
  global: "Global (AWS)",
} as const;
/**
 * Derived from the table, so a new tab is added in one place. Object.entries widens the keys to
 * string, hence the cast where a button sets the tab.
 */
type Tab = keyof typeof devDataTabs;

/**
 * A report or one of three words in its place. It suits only reports that are not strings
 * themselves, because the readers of this type narrow it with typeof.
 */
export type Loaded<Report> = Report | "idle" | "loading" | "unavailable";

/**
 * Holds both reports, so switching between tabs keeps what was read. The four local tabs are views
 * of one report; the global one has its own state and its own read.
 */
export function LocalDataPage() {
  const api = usePageApi();
  // True while the section is in view by page or search. The read below waits for it, so the local
  // stores are not read for a section that nobody sees.
  const isShown = useSettingsInView().shown("dev:data");
  const [tab, setTab] = useState<Tab>("health");
  // Starts as "loading", not "idle", because the effect below reads without being asked once the
  // section is shown.
  const [local, setLocal] = useState<Loaded<DevDataReport>>("loading");
  // Stays "idle" until the user presses a button, since no effect reads the global data.
  const [global, setGlobal] = useState<Loaded<GlobalDevDataReport>>("idle");
  // A rejected call is turned into null, and null, whether made here or answered, becomes
  // "unavailable". The promise therefore doesn't reject when the read fails, which lets callers
  // drop it with void. The callback changes only with api, so the effect that depends on it isn't
  // run again by an ordinary render.
  const readLocal = useCallback(async () => {
    setLocal("loading");
    setLocal((await api.devData().catch(() => null)) ?? "unavailable");
  }, [api]);
  // Ends in the same ways as readLocal. It is reached from the button in GlobalData and from
  // Refresh while the global tab is open.
  const readGlobal = useCallback(async () => {
    setGlobal("loading");
    setGlobal((await api.devGlobalData().catch(() => null)) ?? "unavailable");
  }, [api]);
  // Reads anew each time isShown turns from false to true, so coming back to the section brings
  // fresh figures. Changing the tab does not read.
  useEffect(() => {
    if (isShown) void readLocal();
  }, [isShown, readLocal]);
  // Counts only findings of severity "gap": one "ok", two "gap" and one "unknown" give 2. Without
  // a report it is 0, and at 0 the badge is left out.
  const gaps =
    typeof local === "string" ? 0 : local.health.filter(({ severity }) => severity === "gap").length;
  // Refresh on a local tab reads the whole local report again, not just the part in view. Testing
  // for "global" in the body also narrows the tab to what LocalData accepts.
  return (
    <SettingsSection
      id="dev:data"
      bare
      subtitle="Everything Mivo has recorded on this computer, read-only. This page exists in local dev builds only."
    >
      <div className={styles.page}>
        <div className={styles.bar}>
          {Object.entries(devDataTabs).map(([id, label]) => (
            <Button key={id} aria-pressed={id === tab} onClick={() => setTab(id as Tab)}>
              {label}
              {id === "health" && gaps > 0 && <b className={styles.badge}>{gaps}</b>}
            </Button>
          ))}
          <Button onClick={() => void (tab === "global" ? readGlobal() : readLocal())}>Refresh</Button>
        </div>
        {tab === "global" ? (
          <GlobalData report={global} onRead={() => void readGlobal()} />
        ) : (
          <LocalData report={local} tab={tab} />
        )}
      </div>
    </SettingsSection>
  );
}

/**
 * The type of tab leaves out "global", so the switch has a case for each value that can come in.
 */
function LocalData({ report, tab }: { report: Loaded<DevDataReport>; tab: Exclude<Tab, "global"> }) {
  // Has to come before the general test for a string, which would otherwise show an unavailable
  // report as one that is still being read.
  if (report === "unavailable") {
    return <p>The local data channel is not registered in this build, so there is nothing to read.</p>;
  }
  // Covers "loading" and would cover "idle" too; after this line the report is an object.
  if (typeof report === "string") return <p role="status">Reading local stores…</p>;
  const { health, episodes, sessions, observations } = report;
  switch (tab) {
    case "health":
      return <FindingList findings={health} />;
    // The token tile asks whether any episode had tokens, not whether the sum is above zero, so a
    // measured sum of 0 shows "0" and an unmeasured one "—". The approval wait turns milliseconds
    // into whole seconds: 12400 becomes "12s", and a wait of 400 shows "0s", while no waits at all
    // show "—".
    case "usage": {
      const prompt = numberText(episodes.promptTotal);
      const completion = numberText(episodes.completionTotal);
      const waits = numberText(episodes.approvalWaits);
      return (
        <>
          <dl className={styles.tiles}>
            <StatTile
              label="Episodes"
              value={numberText(episodes.total)}
              hint={`oldest ${timeText(episodes.oldestTs)}`}
            />
            <StatTile
              label="Measured"
              value={numberText(episodes.measured)}
              hint={`${numberText(episodes.unmeasured)} predate the instrumentation`}
            />
            <StatTile
              label="Tokens (prompt + completion)"
              value={numberOrDash(episodes.tokenTotal, episodes.withTokens > 0)}
              hint={`${prompt} prompt · ${completion} completion`}
            />
            <StatTile
              label="Approval wait"
              value={
                episodes.approvalWaits > 0 ? `${numberText(Math.round(episodes.approvalMs / 1000))}s` : "—"
              }
              hint={`${waits} waits · excluded from latency`}
            />
          </dl>
          <p>
            {numberText(episodes.unmeasured)} episodes carry no usage block,{" "}
            {numberText(episodes.withoutTokens)} measured turns reported no tokens, and{" "}
            {numberText(episodes.withoutModel)} named no model. None of those enter a total above.
          </p>
          <DataTable
            heads={["Outcome", "Episodes"]}
            rows={episodes.byOutcome.map(({ outcome, count }) => [outcome, numberText(count)])}
          />
          <DataTable
            heads={["Model", "Turns"]}
            rows={episodes.byModel.map(({ model, count }) => [model, numberText(count)])}
          />
        </>
      );
    }
    // The tile for event types and the table beneath it use the same pairs, so the number always
    // matches the rows. A session without events joins to an empty text, which is replaced by "—".
    case "sessions": {
      const types = Object.entries(sessions.eventCounts);
      return (
        <>
          <dl className={styles.tiles}>
            <StatTile label="Sessions" value={numberText(sessions.count)} />
            <StatTile label="Events" value={numberText(sessions.eventTotal)} />
            <StatTile label="Event types" value={numberText(types.length)} />
          </dl>
          <DataTable
            heads={["Event type", "Count"]}
            rows={types.map(([type, count]) => [type, numberText(count)])}
          />
          <details>
            <summary>Per session, newest first</summary>
            <DataTable
              heads={["Session", "Events", "Types"]}
              rows={sessions.rows.map(({ id, eventTotal, eventCounts }) => [
                id,
                numberText(eventTotal),
                Object.keys(eventCounts).join(", ") || "—",
              ])}
            />
          </details>
        </>
      );
    }
    // A count of titles means something only when there are rows: none in 12 observations shows
    // "0", none in 0 shows "—". The number of applications is the length of the table below.
    case "observations":
      return (
        <>
          <dl className={styles.tiles}>
            <StatTile
              label="Observations"
              value={numberText(observations.total)}
              hint={`newest ${timeText(observations.newestTs)}`}
            />
            <StatTile
              label="With a window title"
              value={numberOrDash(observations.withTitle, observations.total > 0)}
            />
            <StatTile label="Applications" value={numberText(observations.byApp.length)} />
          </dl>
          <DataTable
            heads={["Application", "Rows", "With title"]}
            rows={observations.byApp.map(({ app, count, withTitle }) => [
              app,
              numberText(count),
              numberText(withTitle),
            ])}
          />
        </>
      );
  }
}
