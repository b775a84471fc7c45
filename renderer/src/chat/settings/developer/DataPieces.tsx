/** Tables, figures and findings of the data pages. */
import type { ReactNode } from "react";
import type { DataFinding, FindingSeverity } from "../../../../../common/devData.ts";
import { relativeTime } from "../../../../shared/text/relativeTime.ts";
import styles from "./DeveloperPages.module.css";

const severityWords: Record<FindingSeverity, string> = {
  ok: "OK",
  gap: "GAP",
  off: "OFF",
  unknown: "NO DATA",
};

export function FindingList({ findings }: { findings: readonly DataFinding[] }) {
  return (
    <ul className={styles.findings}>
      {findings.map(({ id, title, severity, detail }) => (
        <li key={id}>
          <b data-severity={severity}>{severityWords[severity]}</b> <strong>{title}</strong>
          <p>{detail}</p>
        </li>
      ))}
    </ul>
  );
}

export function StatTiles({
  tiles,
}: {
  tiles: readonly (readonly [label: string, value: string, hint?: string])[];
}) {
  return (
    <dl className={styles.tiles}>
      {tiles.map(([label, value, hint]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
          {hint && <dd>{hint}</dd>}
        </div>
      ))}
    </dl>
  );
}

export function DataTable({
  heads,
  rows,
}: {
  heads: readonly string[];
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

export const numberText = (value: number) => value.toLocaleString();

/** "—" for what was never measured. */
export const numberOrDash = (value: number | null, isMeasured = value !== null) =>
  isMeasured && value !== null ? value.toLocaleString(undefined, { maximumFractionDigits: 2 }) : "—";

export function timeText(time: number | null): string {
  return time === null ? "—" : `${relativeTime(time, Date.now())} (${new Date(time).toLocaleString()})`;
}
