/** Whether this installation records what it should: sums over its episodes, chats and activity history. */
import type {
  DataFinding,
  DevDataReport,
  EpisodeUsage,
  ObservationCounts,
  SessionCounts,
} from "../../../common/devData.ts";
import { isRecord, trimmed } from "../../../common/records.ts";
import { Counter, finite, Period } from "./counting.ts";

/** What the stores hold, line by line. */
export interface LocalRecords {
  /**
   * Rows come in as parsed JSON of any shape. The summaries test each field they read, so a
   * malformed row is passed over or lowers a figure instead of failing the whole report.
   */
  episodes: readonly unknown[];
  /**
   * A session without readable events still has its place here, and counts in the number of
   * sessions.
   */
  sessions: readonly { id: string; events: readonly unknown[] }[];
  observations: readonly unknown[];
}

/**
 * Works on its arguments alone: `now` is handed through and no clock or disk is touched. The
 * worker posts the result to another thread, so it has to stay plain data; a `Counter` or a
 * function in it wouldn't survive the copy.
 */
export function buildDevData(
  records: LocalRecords,
  settings: DevDataReport["settings"],
  now: number,
): DevDataReport {
  const episodes = summarizeEpisodeUsage(records.episodes);
  const sessions = summarizeSessionEvents(records.sessions);
  const observations = summarizeObservations(records.observations);
  // The checks judge the finished sums and not the raw rows, so they have to come after all three
  // summaries.
  const health = devDataHealthChecks({ episodes, sessions, observations, settings });
  return { now, episodes, sessions, observations, settings, health };
}

/**
 * Makes one pass in which two sums must hold: `measured + unmeasured = total` and `withTokens +
 * withoutTokens = measured`. Take three episodes, one without a usage record, one with usage but
 * no tokens, one with both: total 3, unmeasured 1, measured 2, withoutTokens 1, withTokens 1.
 */
export function summarizeEpisodeUsage(episodes: readonly unknown[]): EpisodeUsage {
  const sums = {
    total: 0,
    measured: 0,
    unmeasured: 0,
    withTokens: 0,
    withoutTokens: 0,
    withoutModel: 0,
    tokenTotal: 0,
    promptTotal: 0,
    completionTotal: 0,
    approvalWaits: 0,
    approvalMs: 0,
  };
  const period = new Period();
  const outcomes = new Counter();
  const models = new Counter();
  // Rows that aren't records are dropped before `total` grows, so they can't show up as unmeasured
  // episodes.
  for (const episode of episodes.filter(isRecord)) {
    sums.total++;
    // Time and outcome are taken before usage is looked at, so unmeasured episodes count in both.
    period.add(finite(episode.ts));
    outcomes.add(trimmed(episode.outcome) || "unrecorded");
    const { usage } = episode;
    if (!isRecord(usage)) {
      sums.unmeasured++;
      // Leaving here keeps unmeasured episodes out of the model, token and approval figures;
      // `withoutModel` therefore speaks of measured ones alone.
      continue;
    }
    sums.measured++;
    const model = trimmed(usage.model);
    if (model) models.add(model);
    else sums.withoutModel++;
    const { tokens } = usage;
    // The presence of the record decides, not its numbers: a figure in it that isn't finite adds 0
    // and the episode still counts as having tokens. The total is summed as reported, not worked
    // out from prompt and completion, so the three needn't agree.
    if (isRecord(tokens)) {
      sums.withTokens++;
      sums.tokenTotal += finite(tokens.total) ?? 0;
      sums.promptTotal += finite(tokens.prompt) ?? 0;
      sums.completionTotal += finite(tokens.completion) ?? 0;
    } else sums.withoutTokens++;
    // Stands outside the token branch, so waits for approval count for turns without tokens too.
    sums.approvalWaits += finite(usage.approvalWaits) ?? 0;
    sums.approvalMs += finite(usage.approvalMs) ?? 0;
  }
  return {
    ...sums,
    oldestTs: period.first,
    newestTs: period.last,
    byOutcome: outcomes.as("outcome"),
    byModel: models.as("model"),
  };
}

/**
 * Adds each typed event to two counters, one for its session and one for all, so the totals of the
 * rows add up to the overall total.
 */
export function summarizeSessionEvents(sessions: LocalRecords["sessions"]): SessionCounts {
  const all = new Counter();
  const rows = sessions.map(({ id, events }) => {
    const own = new Counter();
    for (const event of events) {
      // An event without a type counts nowhere. Two `tool_call` events and a bare number give an
      // `eventTotal` of 2.
      const type = isRecord(event) ? trimmed(event.type) : "";
      if (!type) continue;
      own.add(type);
      all.add(type);
    }
    return { id: id.trim() || "(unnamed)", ...countsOf(own) };
  });
  // Descending by id, which puts the newest first as long as ids begin with a time. It sorts the
  // array that `map` made, so the caller's order stays.
  rows.sort((a, b) => (a.id < b.id ? 1 : -1));
  return { count: rows.length, ...countsOf(all), rows };
}

/**
 * Its result is spread into each row and into the whole, so these property names are part of
 * `SessionCounts`.
 */
function countsOf(counter: Counter) {
  const entries = counter.entries();
  return {
    eventTotal: entries.reduce((sum, [, count]) => sum + count, 0),
    eventCounts: Object.fromEntries(entries),
  };
}

/**
 * Only rows that name an app count. Each of them lands in either `titled` or `missing`. Four rows,
 * one with a title, one "denied", one "unavailable" and one without a reason, give total 4 and 1
 * for each of the three title figures.
 */
export function summarizeObservations(observations: readonly unknown[]): ObservationCounts {
  const period = new Period();
  const apps = new Counter();
  const titled = new Counter();
  const missing = new Counter();
  for (const observation of observations) {
    const app = isRecord(observation) ? trimmed(observation.app) : "";
    // The second `isRecord` is for the type checker: a non-empty `app` doesn't narrow
    // `observation` for the lines below.
    if (!isRecord(observation) || !app) continue;
    apps.add(app);
    period.add(finite(observation.ts));
    // The two counters have different keys: `titled` goes by app, to be joined to `byApp` below,
    // and `missing` by the reason given.
    if (trimmed(observation.title)) titled.add(app);
    else missing.add(trimmed(observation.titleUnavailable));
  }
  const total = (counter: Counter) => countsOf(counter).eventTotal;
  return {
    total: total(apps),
    withTitle: total(titled),
    titleDenied: missing.counts.get("denied") ?? 0,
    titleUnavailable: missing.counts.get("unavailable") ?? 0,
    oldestTs: period.first,
    newestTs: period.last,
    byApp: apps.as("app").map((row) => ({ ...row, withTitle: titled.counts.get(row.app) ?? 0 })),
  };
}

/**
 * "off" means that a setting forbids the records, "unknown" that there is nothing to judge by, and
 * "gap" that records which should exist don't.
 */
type Verdict = [severity: DataFinding["severity"], detail: string];

export function devDataHealthChecks(
  data: Pick<DevDataReport, "episodes" | "sessions" | "observations" | "settings">,
): DataFinding[] {
  // Each check gives one finding, also when its feature is off, and the findings keep this order.
  const checks: [id: string, title: string, verdict: Verdict][] = [
    ["model-trace", "Detailed model trace", modelTrace(data)],
    ["trace-tool-decisions", "Tool decision trace", toolDecisions(data.sessions)],
    ["turn-usage", "Turn usage instrumentation", turnUsage(data.episodes)],
    ["token-reporting", "Service token reporting", tokenReporting(data.episodes)],
    ["observation-rows", "Activity history rows", observationRows(data)],
    ["observation-titles", "Activity history window titles", observationTitles(data)],
  ];
  return checks.map(([id, title, [severity, detail]]) => ({ id, title, severity, detail }));
}

/**
 * The setting is asked first, so envelopes left from a time when it was on don't count as "ok"
 * once it is off.
 */
function modelTrace({ sessions, settings }: Pick<DevDataReport, "sessions" | "settings">): Verdict {
  if (!settings.sessionModelTrace) {
    return ["off", "Settings → Privacy has detailed model traces off, so no provider envelopes are written."];
  }
  // `eventCounts` has keys only for types that occurred, hence the zeros.
  const { trace_model_request: requests = 0, trace_model_response: answers = 0 } = sessions.eventCounts;
  const envelopes = requests + answers;
  return envelopes > 0
    ? ["ok", `${envelopes} model request/response envelopes across ${sessions.count} sessions.`]
    : [
        "gap",
        `Detailed model traces are ON, but 0 trace_model_request/trace_model_response rows exist across ${sessions.count} sessions. Either the setting was turned on after the newest session, or the envelopes are not being written.`,
      ];
}

/**
 * One decision is enough for "ok": 10 calls with 1 decision pass, and the text gives both numbers
 * for the reader to compare.
 */
function toolDecisions({ eventCounts }: SessionCounts): Verdict {
  const { tool_call: calls = 0, trace_tool_decision: decisions = 0 } = eventCounts;
  if (calls === 0) return ["unknown", "No tool calls recorded yet, so there is nothing to decide about."];
  return decisions > 0
    ? ["ok", `${decisions} decisions recorded for ${calls} tool calls.`]
    : ["gap", `${calls} tool calls recorded, but no trace_tool_decision rows.`];
}

function turnUsage({ total, measured, unmeasured }: EpisodeUsage): Verdict {
  if (total === 0) return ["unknown", "No episodes recorded yet."];
  return measured > 0
    ? [
        "ok",
        `${measured} of ${total} episodes carry a usage block; ${unmeasured} predate the instrumentation and are excluded from every total.`,
      ]
    : ["gap", `None of the ${total} recorded episodes carry a usage block.`];
}

/**
 * Measures against `measured` and not `total`, as episodes without a usage block are the matter of
 * `turnUsage`.
 */
function tokenReporting({ measured, withTokens, withoutTokens }: EpisodeUsage): Verdict {
  if (measured === 0) return ["unknown", "No measured turns yet."];
  return withTokens > 0
    ? [
        "ok",
        `${withTokens} of ${measured} measured turns carry service-reported tokens; ${withoutTokens} reported none.`,
      ]
    : [
        "gap",
        `None of the ${measured} measured turns carry a service usage block, so no token count is available.`,
      ];
}

type Observed = Pick<DevDataReport, "observations" | "settings">;

function observationRows({ observations: { total, byApp }, settings }: Observed): Verdict {
  if (!settings.activityHistoryEnabled) {
    return ["off", "Activity history is off, so no observations are written."];
  }
  return total > 0
    ? ["ok", `${total} observations across ${byApp.length} applications.`]
    : ["gap", "Activity history is ON, but no observations have been written."];
}

/**
 * The order of the cases decides. A single denial outweighs titles: with 99 titled and 1 denied of
 * 100 the answer is "gap". Failed reads matter only when no row has a title.
 */
function observationTitles({ observations, settings }: Observed): Verdict {
  const { total, withTitle, titleDenied, titleUnavailable } = observations;
  if (!settings.activityHistoryEnabled) return ["off", "Activity history is off."];
  if (total === 0) return ["unknown", "No observations recorded, so there are no titles to judge."];
  if (titleDenied > 0) {
    return [
      "gap",
      `${titleDenied} of ${total} observations record that macOS refused the window-title read for want of assistive access. Grant Mivo Accessibility in System Settings → Privacy & Security → Accessibility; until then Mivo records the app and no title.`,
    ];
  }
  if (withTitle > 0) return ["ok", `${withTitle} of ${total} observations carry a window title.`];
  if (titleUnavailable > 0) {
    return [
      "unknown",
      `${titleUnavailable} of ${total} observations record a window-title read that failed for a reason a permission grant would not fix — most often a frontmost application with no window at all. Nothing to do.`,
    ];
  }
  return [
    "gap",
    `${total}/${total} observations have an empty window title while the application name is recorded, and none of them says the read failed — so this is a capture bug rather than a permission gap (mivo-bpdm).`,
  ];
}
