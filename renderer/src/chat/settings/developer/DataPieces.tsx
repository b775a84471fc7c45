/** Tables, figures and findings of the data pages. */
import type { ReactNode } from "react";
import type { DataFinding, FindingSeverity } from "../../../../../common/devData.ts";
import { relativeTime } from "../../../../shared/text/relativeTime.ts";
import styles from "./DeveloperPages.module.css";

/**
 * Typed as a Record over FindingSeverity, so a severity added there fails to compile until it has
 * a badge here.
 */
const findingSeverityBadges: Record<FindingSeverity, string> = {
  ok: "OK",
  gap: "GAP",
  off: "OFF",
  unknown: "NO DATA",
};

/**
 * The order is the caller's, and each id must be unique in the list because it is the React key.
 * The severity is also put in a data attribute, where a style sheet can select on it.
 */
export function FindingList({ findings }: { findings: readonly DataFinding[] }) {
  return (
    <ul className={styles.findings}>
      {findings.map(({ id, title, severity, detail }) => (
        <li key={id}>
          <b data-severity={severity}>{findingSeverityBadges[severity]}</b> <strong>{title}</strong>
          <p>{detail}</p>
        </li>
      ))}
    </ul>
  );
}

/** One figure of a `dl` of them. */
export function StatTile({ label, value, hint }: { label: string; value: string; hint?: string }) {
  // A hint that is absent or empty adds no second dd.
  return (
    <div>
      <dt>{label}</dt>
      <dd>{value}</dd>
      {hint && <dd>{hint}</dd>}
    </div>
  );
}

export function DataTable({
  heads,
  rows,
}: {
  /**
   * The heads are also the React keys of the columns, in the head row and in every body row, so no
   * two may be equal and a row should have no more cells than there are heads.
   */
  heads: readonly string[];
  /**
   * The first cell of a row is set as code, the others as they come; callers put the name or
   * identifier first.
   */
  rows: readonly (readonly ReactNode[])[];
}) {
  return (
    <div className={styles.table}>
      <table>
        <thead>
          <tr>
            {heads.map((head) => (
              <th key={head} scope="col">
                {head}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((cells, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a report is replaced as a whole
            <tr key={index}>
              {cells.map((cell, column) => (
                <td key={heads[column]}>{column === 0 ? <code>{cell}</code> : cell}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/**
 * Groups digits by the reader's locale: 1234567 becomes "1,234,567" in American English.
 */
export const numberText = (value: number) => value.toLocaleString();

/** "—" for what was never measured. */
export const numberOrDash = (value: number | null, isMeasured = value !== null) =>
  isMeasured && value !== null ? value.toLocaleString(undefined, { maximumFractionDigits: 2 }) : "—";

/**
 * Only null gives the dash; 0 is a real time, the start of 1970. The relative part is worked out
 * while rendering, so it stands still until the next render.
 */
export function timeText(time: number | null): string {
  return time === null ? "—" : `${relativeTime(time, Date.now())} (${new Date(time).toLocaleString()})`;
}
