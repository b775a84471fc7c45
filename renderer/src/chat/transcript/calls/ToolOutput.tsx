/*
 * Draws what a tool call printed, both once its result is in and while it still runs. A stored
 * result goes through toolResultView, which settles the body and whether it failed; the body then
 * sits in a fold that starts open for failures. A running call has no fold: its status line and
 * the text so far are drawn directly. Both paths clean the text with terminalText, and only
 * finished output is also laid out as JSON or as a diff. The badge is worked out separately, by
 * toolOutcome from the same result.
 */
import { useMemo } from "react";
import { clamp, textOf } from "../../../../../common/records.ts";
import type { StoredEvent } from "../../../../../common/sessions/sessionEvent.ts";
import { CopyButton } from "../../../../shared/controls/controls.tsx";
import { LoaderCircle, TriangleAlert } from "../../../../shared/controls/icons.ts";
import { ScrollBox } from "../../../../shared/controls/ScrollBox.tsx";
import { terminalText } from "../model/terminalText.ts";
import { prettyJson, toolOutcome, toolResultView } from "../model/toolResults.ts";
import styles from "../rowParts/CallOutput.module.css";
import { Disclosure } from "../rowParts/Disclosure.tsx";
import { DiffText } from "./DiffText.tsx";
import { useKeepGroupOpen } from "./ToolGroup.tsx";

/** What a finished call printed. */
export function ToolResultBody({ result }: { result: StoredEvent }) {
  const { body, failed } = toolResultView(result);
  const notice = textOf(result.notice) && <p className={styles.muted}>{textOf(result.notice)}</p>;
  if (!body) {
    // Without a body, a call that neither failed nor has a notice draws nothing. A plain refusal
    // ends here too: toolResultView empties "Denied by user." and reports it as not failed.
    return failed || notice ? (
      <div className={styles.indented}>
        {notice}
        <ExitCode code={result.exitCode} />
        {failed && <p className={styles.muted}>no output or error text was captured</p>}
      </div>
    ) : null;
  }
  return (
    <div className={styles.indented}>
      {notice}
      <ToolOutputView
        body={body}
        isDiff={!failed && editingTools.includes(textOf(result.tool))}
        defaultOpen={failed}
        exitCode={result.exitCode}
      />
    </div>
  );
}

/** Their output is a diff. */
const editingTools = ["edit_file", "multi_edit"];

function ToolOutputView(props: { body: string; isDiff: boolean; defaultOpen: boolean; exitCode: unknown }) {
  const { body, isDiff, defaultOpen, exitCode } = props;
  const keepGroupOpen = useKeepGroupOpen();
  return (
    <Disclosure closed="Show output" opened="Hide output" defaultOpen={defaultOpen} onOpen={keepGroupOpen}>
      <ExitCode code={exitCode} />
      <OutputBox body={body} isDiff={isDiff} />
    </Disclosure>
  );
}

function ExitCode({ code }: { code: unknown }) {
  // The code comes unchecked from the log. Zero and whatever isn't a number, such as the null of a
  // call that never ran, draw nothing; 2 reads "exit code 2".
  if (typeof code !== "number" || code === 0) return null;
  return <p className={styles.exitCode}>exit code {code}</p>;
}

function OutputBox({ body, isDiff }: { body: string; isDiff: boolean }) {
  // The terminal's codes have to go first, since an escape character would make JSON.parse fail
  // and leave the text in one piece. The copy button gets this same text, not the raw output.
  const text = useMemo(() => prettyJson(terminalText(body)), [body]);
  return (
    <div className={styles.outputBox}>
      <ScrollBox as="pre" className={styles.output} label="Output">
        {isDiff ? <DiffText text={text} /> : text}
      </ScrollBox>
      <span className={styles.corner}>
        <CopyButton text={text} label="Copy output" copiedLabel="Output copied" />
      </span>
    </div>
  );
}

export function OutcomeBadge({ result }: { result: StoredEvent }) {
  const { text, tone } = toolOutcome(result);
  // The text is empty just for exit code 0 without a denied, reported or aborted flag, so a plain
  // success has no badge.
  if (!text) return null;
  return (
    <span className={styles.outcome} data-tone={tone}>
      <TriangleAlert size={13} />
      {text}
    </span>
  );
}

/** A call that still runs. */
export function LiveToolOutput({ status, output = "" }: { status?: StoredEvent; output?: string }) {
  const { text, progress, total }: Partial<StoredEvent> = status ?? {};
  // A total of 0 counts as not measured, which keeps the division below from giving Infinity or
  // NaN.
  const isMeasured = typeof progress === "number" && typeof total === "number" && total > 0;
  // 1 of 3 gives 33; 12 of 10 would give 120 and is held at 100.
  const percent = isMeasured ? clamp(Math.round((progress / total) * 100), 0, 100) : null;
  return (
    <div className={styles.indented}>
      {/* What is printed isn't read out: it would be, whole, with each line. */}
      <p className={styles.live} role="status">
        <LoaderCircle size={13} className={styles.turning} />
        <span>{(typeof text === "string" && text.trim()) || "Live output"}</span>
        {percent !== null && <span className={styles.percent}>{percent}%</span>}
      </p>
      {output && <PrintedSoFar output={output} className={styles.newest} />}
    </div>
  );
}

/** What a call printed that has no result. */
export function PrintedSoFar({ output, className = "" }: { output: string; className?: string }) {
  // No prettyJson here: the output may stop in the middle of a value. A colour code that is cut
  // off at the end is dropped as well, so "done" followed by half a code reads "done".
  const text = useMemo(() => terminalText(output), [output]);
  return (
    <ScrollBox as="pre" className={`${styles.output} ${className}`} label="Output">
      <span>{text}</span>
    </ScrollBox>
  );
}
