/*
 * Draws a call as preformatted text: a shell call has its arguments above the prompt line, any
 * other has its directory and arguments below the text.
 */
import { ScrollBox } from "../../../../shared/controls/ScrollBox.tsx";
import type { CallLines } from "../model/callDisplay.ts";
import styles from "../rowParts/CallOutput.module.css";

/** The command or operation of a call. */
export function CallBlock({ call, tellsMore = false }: { call: CallLines; tellsMore?: boolean }) {
  const { kind, text, directory } = call;
  // Two spaces set arguments apart from the command. Without arguments this is empty, and neither
  // form adds a blank line.
  const lines = call.arguments.map((line) => `  ${line}`).join("\n");
  if (kind === "shell") {
    return (
      <ScrollBox as="pre" className={styles.call} label="Call" tellsMore={tellsMore}>
        {lines && `${lines}\n`}
        {directory && <span className={styles.muted}>{directory} </span>}
        <span className={styles.prompt}>$ </span>
        {text}
      </ScrollBox>
    );
  }
  return (
    <ScrollBox as="pre" className={styles.call} label="Call" tellsMore={tellsMore}>
      {text}
      {directory && <span className={styles.muted}>{`\n(in ${directory})`}</span>}
      {lines && `\n${lines}`}
    </ScrollBox>
  );
}
