import type { CallLines } from "../model/callDisplay.ts";
import styles from "../rowParts/Transcript.module.css";

/** The command or operation of a call. */
export function CallBlock({ call }: { call: CallLines }) {
  const { kind, text, directory } = call;
  const lines = call.arguments.map((line) => `  ${line}`).join("\n");
  if (kind === "shell") {
    return (
      <pre className={styles.call}>
        {lines && `${lines}\n`}
        {directory && <span className={styles.muted}>{directory} </span>}
        <span className={styles.prompt}>$ </span>
        {text}
      </pre>
    );
  }
  return (
    <pre className={styles.call}>
      {text}
      {directory && <span className={styles.muted}>{`\n(in ${directory})`}</span>}
      {lines && `\n${lines}`}
    </pre>
  );
}
