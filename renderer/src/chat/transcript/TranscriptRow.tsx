/** One event of the conversation, drawn by its kind. Kinds that nobody needs to see draw nothing. */
import { memo, type ReactNode, useState } from "react";
import type { Rating } from "../../../../common/feedback.ts";
import { isCount, isRecord, textOf } from "../../../../common/records.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import { joinLabel } from "../../../../common/text/labels.ts";
import { countOf } from "../../../../common/text/text.ts";
import { Markdown } from "../../../markdown/Markdown.tsx";
import { Button, IconButton } from "../../../shared/controls/controls.tsx";
import {
  Folder,
  ImageIcon,
  Lightbulb,
  ListChecks,
  RotateCcw,
  TriangleAlert,
  X,
} from "../../../shared/controls/icons.ts";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { frontAppLabel } from "../../../shared/text/frontAppLabel.ts";
import { ResponseRating } from "../feedback/RatingWidget.tsx";
import { useCallInView } from "../trajectory/callLinks.ts";
import { CallBlock } from "./calls/CallBlock.tsx";
import { FileChangesRow, FileRewindRow } from "./calls/FileChanges.tsx";
import { ToolCallRow, ToolStepLabel } from "./calls/ToolCallRow.tsx";
import { OutcomeBadge, ToolResultBody } from "./calls/ToolOutput.tsx";
import { useDebugToggle } from "./debug/DebugPanel.tsx";
import { MessageMeta } from "./MessageMeta.tsx";
import { callDisplay } from "./model/callDisplay.ts";
import { latestWorkingFolder, sessionStartLabel } from "./model/sessionLabels.ts";
import {
  type AnswerCredit,
  emptyReplyNotice,
  isTranscriptKind,
  type TranscriptKind,
} from "./model/transcriptModel.ts";
import type { TurnLatency } from "./model/turnLatency.ts";
import { Disclosure } from "./rowParts/Disclosure.tsx";
import { RemoteBadge } from "./rowParts/RemoteBadge.tsx";
import styles from "./rowParts/Transcript.module.css";
import { ScreenshotViewer } from "./ScreenshotViewer.tsx";

/**
 * What a row may need, whatever its kind. TranscriptTurnRows fills the optional fields only where
 * they apply, so a missing one is normal and each drawing function takes just the fields of its
 * kind.
 */
export interface TranscriptRowProps {
  event: StoredEvent;
  sessionId: string | null;
  /** A later prompt has made suggestions pointless. */
  isPast: boolean;
  onPickReading: (text: string) => void;
  /**
   * The event that ended this call, found by pairToolResults. It is set for tool_call rows alone,
   * which then draw the result's body below the call.
   */
  result?: StoredEvent;
  /**
   * What the call has printed so far, handed over only while it has no result.
   */
  output?: string;
  /**
   * The latest progress of the call; like the output, it is left out once there is a result.
   */
  status?: StoredEvent;
  /** The run that the call belongs to has ended. */
  isOver?: boolean;
  /** The result is drawn with its call. */
  hoisted?: boolean;
  /**
   * Comes together with credit: an answer without credit gets no times.
   */
  latency?: TurnLatency;
  /** Whose work an answer was. */
  credit?: AnswerCredit;
  /** What the user said of the call or answer before. */
  rating?: Rating;
  /**
   * Set for file_changes rows alone, from the turnId of the event.
   */
  rewound?: boolean;
}

/**
 * The memo compares prop by prop, so a row is skipped when its event, result, rating and the rest
 * are the same objects as before. Parents must therefore pass on stored objects and not fresh
 * copies. The kind is checked before the lookup, because rowsByKind has no entry for other kinds
 * and calling a missing one would throw.
 */
export const TranscriptRow = memo(function TranscriptRow(props: TranscriptRowProps) {
  const { type } = props.event;
  return isTranscriptKind(type) ? rowsByKind[type](props) : null;
});

/**
 * The Record type asks for an entry for each TranscriptKind, so a new kind does not compile until
 * it is drawn here. TranscriptRow calls these as plain functions within its own render, so they
 * must not use hooks themselves; whatever needs state or a hook is a component of its own, such as
 * NextActionsRow.
 */
const rowsByKind: Record<TranscriptKind, (props: TranscriptRowProps) => ReactNode> = {
  session_started: ({ event, sessionId }) => <SessionStartRow event={event} sessionId={sessionId} />,
  user_prompt: ({ event, sessionId }) => <PromptRow event={event} sessionId={sessionId} />,
  assistant_done: ({ event, sessionId, latency, credit, rating }) => (
    <AnswerRow {...{ event, sessionId, latency, credit, rating }} />
  ),
  tool_call: ({ event, result, status, output, isOver, sessionId, rating }) => (
    <>
      <ToolCallRow {...{ event, result, status, output, isOver, sessionId, rating }} />
      {result && <ToolResultBody result={result} />}
    </>
  ),
  // Calls may run side by side: each keeps its output with it.
  tool_result: ({ event, hoisted }) => (hoisted ? null : <RefusedCallRow result={event} />),
  // The list holds only this event, so the tone is that of this very folder change and not of a
  // later one in the session.
  working_directory: ({ event }) => (
    <Notice
      icon={<Folder size={14} />}
      text={event.text}
      isWarning={latestWorkingFolder([event])?.tone === "warn"}
    />
  ),
  // Two different fields can make it a warning: an action that failed, or a state that blocks.
  // Other changes of the context appear as a plain notice.
  context_status: ({ event: { text, action, state } }) => (
    <Notice text={text} isWarning={action === "failed" || state === "blocking"} />
  ),
  model_retry: ({ event }) => <Notice icon={<RotateCcw size={14} />} text={event.text} />,
  error: ({ event }) => (
    <div className={styles.error} role="alert">
      <TriangleAlert size={16} />
      <span>{textOf(event.text)}</span>
    </div>
  ),
  plan: ({ event }) => <PlanRow steps={event.steps} />,
  file_changes: ({ event, sessionId, rewound = false }) => (
    <FileChangesRow event={event} sessionId={sessionId} rewound={rewound} />
  ),
  file_rewind: ({ event }) => <FileRewindRow event={event} />,
  // Once a later prompt has come the component is taken out altogether, which also drops its note
  // of having been dismissed.
  next_actions: ({ event, isPast, onPickReading }) =>
    isPast ? null : <NextActionsRow suggestions={event.suggestions} onPick={onPickReading} />,
  did_you_mean: ({ event, isPast, onPickReading }) =>
    isPast ? null : <DidYouMeanRow candidates={event.candidates} onPick={onPickReading} />,
};

/** A refused call has no other row that says what it was. */
function RefusedCallRow({ result }: { result: StoredEvent }) {
  // The id goes both to the hook and to data-call-id, as in ToolCallRow, so a refused call takes
  // part in the trajectory links like one that ran.
  const callId = textOf(result.callId);
  const row = useCallInView<HTMLDivElement>(callId);
  return (
    <div ref={row} className={styles.row} data-call-id={callId} tabIndex={-1}>
      <header className={styles.callHead}>
        <ToolStepLabel tool={result.tool} />
        <span className={styles.callEnd}>
          <OutcomeBadge result={result} />
        </span>
      </header>
      {textOf(result.command) && (
        <CallBlock call={callDisplay({ ...result, shell: result.tool === "run_command" })} />
      )}
      <ToolResultBody result={result} />
    </div>
  );
}

/**
 * Event fields come as unknown, so the text is read through textOf first. Without text nothing is
 * drawn, not even the icon, so an event with an empty text leaves no bare box behind.
 */
function Notice({ icon, text, isWarning = false }: { icon?: ReactNode; text: unknown; isWarning?: boolean }) {
  const shown = textOf(text);
  if (!shown) return null;
  return (
    <p className={styles.notice} data-tone={isWarning ? "warn" : "plain"} role="status">
      {icon}
      {shown}
    </p>
  );
}

function SessionStartRow({ event, sessionId }: { event: StoredEvent; sessionId: string | null }) {
  const label = sessionStartLabel(event);
  const screenshot = textOf(event.screenshot);
  // One of the three is enough for the row. A remote that is not a record does not count, so it
  // can't bring up an empty row by itself.
  if (!label && !screenshot && !isRecord(event.remote)) return null;
  return (
    <div className={styles.start}>
      {label && <span>{label}</span>}
      <RemoteBadge remote={event.remote} />
      {screenshot && (
        <ScreenshotViewer thumbnail={screenshot} label={frontAppLabel(event)} sessionId={sessionId} />
      )}
    </div>
  );
}

function PromptRow({ event, sessionId }: Pick<TranscriptRowProps, "event" | "sessionId">) {
  // What was typed comes before the event's text. As this is || and not ??, an empty typed text
  // falls back to the other one too.
  const text = textOf(event.typed) || textOf(event.text);
  // A value that is no proper count becomes 0, and the line about images is then left out.
  const images = isCount(event.images) ? event.images : 0;
  // MessageMeta gets a subject only if there is both a session and a text. A prompt of images
  // alone has an empty text, so it passes null here though its bubble is still drawn.
  const about = sessionId && text ? ({ sessionId, role: "user", text, ts: event.ts } as const) : null;
  return (
    <article aria-label="You" className={`${styles.row} ${styles.message} ${styles.promptRow}`}>
      <div className={styles.bubble}>
        <Markdown text={text} isTyped />
        {images > 0 && (
          <small className={styles.images}>
            <ImageIcon size={13} /> {countOf(images, "image")}
          </small>
        )}
      </div>
      <MessageMeta text={text} ts={event.ts} align="end" about={about} />
    </article>
  );
}

/**
 * Rating needs a session to store it under and a credit that tells whose answer it was; without
 * either the thumbs are missing. Asking for detail opens the feedback page with this answer's text
 * and time, as good_result for a thumb up and bad_result otherwise.
 */
function AnswerRow({
  event,
  sessionId,
  latency,
  credit,
  rating,
}: Pick<TranscriptRowProps, "event" | "sessionId" | "latency" | "credit" | "rating">) {
  const api = usePageApi();
  const { ts } = event;
  // The text may be the answer itself or a notice that stands in for an empty one; notice only
  // picks the style. The same text goes to the Markdown, the meta line and the feedback, so all
  // three agree with what the user sees.
  const { text, notice } = emptyReplyNotice(event);
  // The hook has to run in every render, so a missing session or time is told by null and not by
  // skipping the call. The event's time serves as the row's id.
  const debug = useDebugToggle(sessionId && ts ? { sessionId, kind: "response", row: ts } : null);
  return (
    <article aria-label="Mivo" className={`${styles.row} ${styles.message}`} data-answer="">
      <ReasoningDisclosure reasoning={textOf(event.reasoning)} />
      <div className={notice ? styles.answerNotice : styles.answer}>
        <Markdown text={text} />
      </div>
      <div className={styles.actions}>
        <MessageMeta text={text} ts={ts} latency={latency} />
        <span className={styles.callEnd}>
          {debug.button}
          {sessionId && credit && (
            <ResponseRating
              {...credit}
              sessionId={sessionId}
              stored={rating}
              onDetail={(thumb) =>
                void api.openFeedback({
                  sessionId,
                  role: "assistant",
                  text,
                  ts,
                  category: thumb === "up" ? "good_result" : "bad_result",
                  attachMivoShot: false,
                })
              }
            />
          )}
        </span>
      </div>
      {debug.panel}
    </article>
  );
}

function ReasoningDisclosure({ reasoning }: { reasoning: string }) {
  // Trimming is only for the test: reasoning of nothing but blanks draws no disclosure, while
  // other reasoning is shown untouched.
  if (!reasoning.trim()) return null;
  return (
    <Disclosure closed="How Mivo thought about this">
      <div className={styles.reasoning}>
        <Markdown text={reasoning} />
      </div>
    </Disclosure>
  );
}

/**
 * A status without a mark here, an empty one included, is drawn as "○" by PlanRow. The mark is
 * hidden from screen readers.
 */
const stepMarks: Record<string, string> = { done: "✓", active: "▸", dropped: "×" };

function PlanRow({ steps }: { steps: unknown }) {
  // Anything that is not a list counts as an empty one, and entries that are not records are
  // dropped before they are numbered. Of a record, a string and another record, two steps remain,
  // numbered 1 and 2.
  const shown = (Array.isArray(steps) ? steps : []).filter(isRecord);
  if (shown.length === 0) return null;
  return (
    <div className={styles.plan}>
      <strong>
        <ListChecks size={14} /> Plan
      </strong>
      <ol>
        {shown.map(({ step, status }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a step's number is its identity
          <li key={index} data-status={textOf(status)}>
            <span aria-hidden="true">{stepMarks[textOf(status)] ?? "○"}</span>
            <bdi>{textOf(step)}</bdi>
          </li>
        ))}
      </ol>
    </div>
  );
}

/**
 * The intent is at once the key, the label and the text that goes to onPick, while the reason
 * shows only in the tooltip. Pointing at a button already calls api.warm, before any click.
 */
function NextActionsRow({ suggestions, onPick }: { suggestions: unknown; onPick: (text: string) => void }) {
  const api = usePageApi();
  // Dismissal lives only in this component and is written nowhere, so a row that is mounted anew
  // shows its suggestions again.
  const [isDismissed, setDismissed] = useState(false);
  const shown = (Array.isArray(suggestions) ? suggestions : []).filter(isRecord);
  // This return must stay below the hooks above, as they have to run in the same order in each
  // render.
  if (isDismissed || shown.length === 0) return null;
  return (
    <div className={styles.chips}>
      <span className={styles.next}>
        <Lightbulb size={14} /> Next
      </span>
      {shown.map(({ intent, reason }) => (
        <Button
          key={textOf(intent)}
          onPointerEnter={() => void api.warm()}
          title={typeof reason === "string" ? `${textOf(intent)} — ${reason}` : textOf(intent)}
          onClick={() => onPick(textOf(intent))}
        >
          {textOf(intent)}
        </Button>
      ))}
      <IconButton label="Dismiss suggestions" onClick={() => setDismissed(true)}>
        <X size={14} />
      </IconButton>
    </div>
  );
}

function DidYouMeanRow({ candidates, onPick }: { candidates: unknown; onPick: (text: string) => void }) {
  // Same care as in PlanRow: no list, or a list without records, draws nothing at all, so no empty
  // disclosure appears.
  const shown = (Array.isArray(candidates) ? candidates : []).filter(isRecord);
  if (shown.length === 0) return null;
  return (
    <Disclosure closed="Did you mean?" opened="Did you mean…">
      <div className={styles.chips}>
        {shown.map(({ reading, tools }) => {
          // The tools are optional; without a list of them the button bears the reading alone.
          const names = Array.isArray(tools) ? tools : [];
          // The reading goes first and the tools follow, so a reading with two tools makes three
          // parts. They are only for the label: a click passes on the reading without the tools.
          const parts = [reading, ...names].map((theirs) => ({ theirs }));
          const label = names.length > 0 ? joinLabel(parts, "  ·  ") : textOf(reading);
          return (
            <Button key={textOf(reading)} onClick={() => onPick(textOf(reading))}>
              {label}
            </Button>
          );
        })}
      </div>
    </Disclosure>
  );
}
