/** What the model was sent and answered for one row. */
import { type ReactNode, useEffect, useState } from "react";
import { isRecord, textOf } from "../../../../../common/records.ts";
import type { TurnDebugView } from "../../../../../common/sessions/sessionRecords.ts";
import { countOf } from "../../../../../common/text/text.ts";
import { IconButton } from "../../../../shared/controls/controls.tsx";
import { Brain } from "../../../../shared/controls/icons.ts";
import { usePageApi } from "../../../../shared/state/pageApi.ts";
import { formatMs, type LatencyKind, latencyKinds } from "../model/turnLatency.ts";
import outputStyles from "../rowParts/CallOutput.module.css";
import rowStyles from "../rowParts/Transcript.module.css";
import styles from "./DebugPanel.module.css";

/**
 * The Record type asks for a text for each reason that TurnDebugView can give, so a new reason
 * there doesn't compile until it has one here.
 */
const reasons: Record<NonNullable<TurnDebugView["unavailable"]>, string> = {
  off: "The prompt for this turn is not shown because detailed local model traces are off. Turn on Settings → Privacy → “Keep detailed local model traces” to record them for future turns.",
  limit:
    "This session reached its local model-trace budget, so the envelope for this turn was not written to disk.",
  missing:
    "No model envelope was recorded for this turn — it ran before traces were enabled, or the round never completed.",
  "not-found": "This row could not be found in the session log.",
};

/**
 * Pairs a field of the view's latency with the kind whose label and description explain it. The
 * order here is the order of the lines in the panel. modelMs is left out because DebugView writes
 * it on a line of its own, as a separate measurement that isn't to be added to these.
 */
const measured: readonly (readonly [field: string, kind: LatencyKind])[] = [
  ["networkMs", "network"],
  ["modelProcessingMs", "model"],
  ["serverMs", "server"],
  ["downloadMs", "download"],
  ["retryMs", "retry"],
  ["durationMs", "tool"],
  ["approvalMs", "approval"],
];

/**
 * Names one row of one session. The three fields go to turnDebug as they are, and a change in one
 * of them makes DebugPanel read again.
 */
interface DebuggedRow {
  sessionId: string;
  kind: "tool" | "response";
  /** The call's id, or the answer's time. */
  row: string;
}

/** A button that shows what the model was sent for a row, and the panel that it opens. */
export function useDebugToggle(target: DebuggedRow | null) {
  /** Null until it is first opened; once read, the panel stays with the row. */
  const [open, setOpen] = useState<boolean | null>(null);
  // This has to stay below useState: hooks must run in the same order on each render, also when a
  // row's target comes or goes.
  if (!target) return { button: null, panel: null };
  return {
    button: (
      <IconButton
        label={open ? "Hide the debug panel" : "Show what the model was sent for this"}
        aria-expanded={open === true}
        className={open ? "" : rowStyles.onHover}
        onClick={() => setOpen(!open)}
      >
        <Brain size={14} />
      </IconButton>
    ),
    panel: open !== null && (
      <div hidden={!open}>
        <DebugPanel {...target} />
      </div>
    ),
  };
}

/**
 * Mounted at the first opening, so a row whose panel nobody opens costs no read of the log.
 * Closing merely hides it, which keeps the answer, and opening it again doesn't ask a second time.
 */
function DebugPanel({ sessionId, kind, row }: DebuggedRow) {
  const api = usePageApi();
  const [view, setView] = useState<TurnDebugView | "loading" | "failed">("loading");
  useEffect(() => {
    // Each run of the effect has its own flag. An answer that comes after the panel is gone, or
    // after it has moved on to another row, is dropped; otherwise a slow answer for the former row
    // could replace the newer one.
    let isGone = false;
    api.turnDebug(sessionId, kind, row).then(
      (answer) => !isGone && setView(answer),
      () => !isGone && setView("failed"),
    );
    return () => {
      isGone = true;
    };
  }, [api, sessionId, kind, row]);
  if (view === "loading") return <p className={outputStyles.muted}>Reading the session log…</p>;
  if (view === "failed") {
    return <p className={outputStyles.muted}>This row's debug information could not be read.</p>;
  }
  return <DebugView view={view} />;
}

/**
 * The sections don't depend on each other: latency is drawn in any case, and a raw call or
 * response also appears when the prompt is unavailable and its reason stands in its place.
 */
function DebugView({ view }: { view: TurnDebugView }) {
  const { latency, unavailable, prompt, availableTools, toolCall, response } = view;
  // Tests for the type and not for truth, so a span of 0 ms still gets its line while one that
  // wasn't measured gets none. After this filter the "?? 0" below only satisfies the type checker.
  const spans = measured.filter(([field]) => typeof latency[field] === "number");
  return (
    <div className={styles.debug}>
      <Section title="Latency">
        {spans.length === 0 && <p>Nothing was measured for this row.</p>}
        {spans.map(([field, kind]) => (
          <p key={field}>
            {latencyKinds[kind].label} <b>{formatMs(latency[field] ?? 0)}</b>
            <small>{latencyKinds[kind].description}</small>
          </p>
        ))}
        {latency.modelMs !== undefined && (
          <p>
            Whole model round (measured separately) <b>{formatMs(latency.modelMs)}</b>
          </p>
        )}
      </Section>
      {unavailable && <Section title="Prompt">{reasons[unavailable]}</Section>}
      {prompt && (
        <>
          <Section title="Harness">
            <p>{toolsText(availableTools, prompt.round)}</p>
            <p>{availableTools.join(", ")}</p>
            {prompt.toolChoice !== undefined && <p>Forced tool choice: {jsonText(prompt.toolChoice)}</p>}
          </Section>
          <Section title="Prompt">
            {!prompt.complete && (
              <p>
                Tracing started partway through this session, so this is the end of the prompt, not all of it.
              </p>
            )}
            {prompt.messages.map((message, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a message's place in the prompt is what it is
              <PromptMessage key={index} message={message} />
            ))}
          </Section>
          <Section title="Tool schemas">
            <Block value={prompt.tools} />
          </Section>
        </>
      )}
      {Boolean(toolCall) && (
        <Section title="Raw tool call">
          <Block value={toolCall} />
        </Section>
      )}
      {Boolean(response) && (
        <Section title="Raw response">
          <Block value={response} />
        </Section>
      )}
    </div>
  );
}

function PromptMessage({ message }: { message: unknown }) {
  // Messages are shown as they were recorded, whatever their shape. One that isn't a record
  // becomes an empty object, which leaves the heading "unknown" with no block below it. An answer
  // that consists of tool calls may have null content, so content and calls are checked
  // separately.
  const { role, content, tool_calls: calls } = isRecord(message) ? message : {};
  const isSystem = role === "system";
  return (
    <div>
      <h5>
        {textOf(role) || "unknown"}
        {isSystem && " · injected context, banners and reminders"}
      </h5>
      {content !== null && content !== undefined && content !== "" && <Block value={content} />}
      {Array.isArray(calls) && calls.length > 0 && <Block value={calls} />}
    </div>
  );
}

function toolsText(tools: readonly string[], round: number | null): string {
  if (tools.length === 0) return "No tools were offered on this round.";
  // Compared with null because rounds count from 0: three tools on round 0 read "3 tools available
  // on round 0."
  const where = round === null ? "" : ` on round ${round}`;
  return `${countOf(tools.length, "tool")} available${where}.`;
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h4>{title}</h4>
      {children}
    </section>
  );
}

function Block({ value }: { value: unknown }) {
  // A string is written as it is, so its line breaks stay line breaks; as JSON it would be one
  // quoted line full of \n.
  return <pre className={outputStyles.output}>{typeof value === "string" ? value : jsonText(value)}</pre>;
}

function jsonText(value: unknown): string {
  try {
    // JSON.stringify returns undefined, not a string, for undefined or a function, and String then
    // names the value. It throws on a BigInt or on an object that contains itself, and the catch
    // falls back to String, so drawing the panel goes on.
    return JSON.stringify(value, null, 2) ?? String(value);
  } catch {
    return String(value);
  }
}
