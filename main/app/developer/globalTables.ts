/** Sums over the makers' tables, as the AWS client prints their items. */
import type { FeedbackInbox, FeedbackRow, ReputationCounters } from "../../../common/devData.ts";
import { isRecord, parseJson, recordOf, textOf, type UnknownRecord } from "../../../common/records.ts";
import { Counter, finite, Period } from "./counting.ts";

/**
 * The items are still in the typed form the client prints, and truncated says that the table held
 * more than was read.
 */
export interface TableScan {
  table: string | null;
  items: readonly unknown[];
  truncated: boolean;
}

/**
 * Stands in where no scan succeeded, so the summaries come out with zero totals and a null table.
 */
export const noScan: TableScan = { table: null, items: [], truncated: false };

function textAt(item: UnknownRecord, key: string): string {
  // DynamoDB wraps each value in its type, so text arrives as { "S": "open" }. A missing attribute
  // or one of another type gives empty text.
  const { S } = recordOf(item[key]);
  return typeof S === "string" ? S : "";
}

function numberAt(item: UnknownRecord, key: string): number | null {
  const { N } = recordOf(item[key]);
  // DynamoDB sends numbers as text, as in { "N": "12" }. Blank text is ruled out first because
  // Number would turn it into 0, and an unknown would pass for a real zero.
  return typeof N === "string" && N.trim() ? finite(Number(N)) : null;
}

/**
 * Rows are made first and all figures are taken from them, so totals, counts and the listed rows
 * agree. With truncated set, they cover only the items that were scanned.
 */
export function summarizeFeedbackTable({ table, items, truncated }: TableScan): FeedbackInbox {
  // The mere presence of archivedAt counts, whatever its value.
  const kept = items.filter(isRecord).filter((item) => !("archivedAt" in item));
  // The newest come first; a row without a time sorts as 0 and so lands after the dated ones.
  const rows = kept.map(summarizeFeedbackRow).sort((a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0));
  const period = new Period();
  const counters = {
    category: new Counter(),
    status: new Counter(),
    source: new Counter(),
    origin: new Counter(),
  };
  for (const row of rows) {
    // Undated rows count in the totals but leave the oldest and newest times alone.
    period.add(row.createdAt);
    for (const key of ["category", "status", "source", "origin"] as const) counters[key].add(row[key]);
  }
  const count = (isMeant: (row: FeedbackRow) => boolean) => rows.filter(isMeant).length;
  return {
    table,
    total: rows.length,
    truncated,
    withScreenshot: count((row) => row.hasScreenshot),
    withMessage: count((row) => row.hasMessage),
    withAttachments: count((row) => row.attachments.length > 0),
    crashes: count((row) => row.source === "crash"),
    untriaged: count((row) => !row.beadId && row.status !== "tracked" && row.status !== "dismissed"),
    oldestAt: period.first,
    newestAt: period.last,
    byCategory: counters.category.as("category"),
    byStatus: counters.status.as("status"),
    bySource: counters.source.as("source"),
    byOrigin: counters.origin.as("origin"),
    rows,
  };
}

/**
 * The report is JSON stored as text inside the item. For source, origin and description the item's
 * own attribute wins, then the report's, then a default where there is one. Text that doesn't
 * yield a record counts as an empty report, so the row is still made from the item's attributes.
 */
export function summarizeFeedbackRow(item: UnknownRecord): FeedbackRow {
  const report = recordOf(parseJson(textAt(item, "report")));
  const diagnostics = recordOf(report.diagnostics);
  // An attachment needs a key to be kept, and one without a kind is called "file". The screenshot
  // and attachment counts see only those kept.
  const attachments = (Array.isArray(report.attachments) ? report.attachments : [])
    .filter(isRecord)
    .filter(({ key }) => textOf(key))
    .map(({ key, kind, contentType, bytes, name }) => ({
      key: textOf(key),
      kind: textOf(kind) || "file",
      contentType: textOf(contentType),
      bytes: finite(bytes),
      name: textOf(name),
    }));
  const { crash } = report;
  return {
    id: textAt(item, "id") || textAt(item, "pk"),
    createdAt: numberAt(item, "createdAt"),
    status: textAt(item, "status") || "(none)",
    category: textAt(item, "category") || "(none)",
    source: textAt(item, "source") || textOf(report.source) || "user",
    origin: textAt(item, "origin") || textOf(report.origin) || "unknown",
    description: (textAt(item, "description") || textOf(report.description)).slice(0, 2000),
    beadId: textAt(item, "beadId"),
    dismissedReason: textAt(item, "dismissedReason"),
    diagnostics: Object.keys(diagnostics)
      .filter((key) => key !== "screenshot")
      .sort(),
    environment: {
      appVersion: textOf(diagnostics.appVersion),
      platform: textOf(diagnostics.platform),
      arch: textOf(diagnostics.arch),
    },
    attachments,
    hasScreenshot: attachments.some(({ kind }) => kind === "image") || textOf(diagnostics.screenshot) !== "",
    hasMessage: isRecord(report.message),
    crash: isRecord(crash)
      ? { name: textOf(crash.name), message: textOf(crash.message), process: textOf(crash.process) }
      : null,
  };
}

/**
 * Each item is one cell of counters for a tool in a bucket. Missing counters count as 0, so a cell
 * with only some of them still adds up.
 */
export function summarizeReputationTable({ table, items, truncated }: TableScan): ReputationCounters {
  const rows = items.filter(isRecord).map((item) => {
    const count = (key: string) => numberAt(item, key) ?? 0;
    const [accepts, rejects, edits] = [count("accepts"), count("rejects"), count("edits")];
    // Autos are kept out of the decisions and so out of the rate: 3 accepts, 1 reject and 20 autos
    // make 4 decisions and a rate of 0.75. Without decisions the rate is null, which keeps it
    // apart from a rate of 0.
    const decisions = accepts + rejects + edits;
    return {
      tool: textAt(item, "tool") || textAt(item, "pk") || "(unnamed)",
      bucket: textAt(item, "bucket") || "*",
      accepts,
      rejects,
      edits,
      autos: count("autos"),
      decisions,
      acceptRate: decisions > 0 ? accepts / decisions : null,
      updatedAt: numberAt(item, "updatedAt"),
    };
  });
  // Most decisions first, then most autos, then the tool's name.
  rows.sort((a, b) => b.decisions - a.decisions || b.autos - a.autos || (a.tool < b.tool ? -1 : 1));
  // A cell without a bucket was given "*" above, so it counts as global here; the rest are per
  // context.
  const globalCells = rows.filter(({ bucket }) => bucket === "*").length;
  return {
    table,
    total: rows.length,
    truncated,
    globalCells,
    contextCells: rows.length - globalCells,
    decisions: rows.reduce((sum, row) => sum + row.decisions, 0),
    autos: rows.reduce((sum, row) => sum + row.autos, 0),
    rows,
  };
}
