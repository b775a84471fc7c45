/** The conversation: its rows, what waits for the user's word, and how the turn is doing. */
import { memo, type RefObject, useMemo } from "react";
import type { ApprovalRequest } from "../../../../common/pages/pageRecords.ts";
import { textOf } from "../../../../common/records.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import { LinkButton } from "../../../shared/controls/controls.tsx";
import { ApprovalCard, type ApprovalCardProps, revealDecisionCard } from "../approvals/ApprovalCard.tsx";
import { ToolGroup } from "./calls/ToolGroup.tsx";
import { pairToolResults, toolOutputByCall, toolStatusByCall } from "./model/toolResults.ts";
import { groupTranscript, toolRunSummaryText } from "./model/transcriptModel.ts";
import { answerLatency, type TurnLatency } from "./model/turnLatency.ts";
import type { TurnStatus } from "./model/turnStatus.ts";
import styles from "./rowParts/Transcript.module.css";
import { TranscriptRow, type TranscriptRowProps } from "./TranscriptRow.tsx";

export interface TranscriptListProps {
  events: readonly StoredEvent[];
  sessionId: string | null;
  /** A turn of this session runs. */
  liveTurn: boolean;
  approvals: readonly ApprovalRequest[];
  status: TurnStatus | null;
  onPick: (text: string) => void;
  onResolve: ApprovalCardProps["onResolve"];
  firstCard: RefObject<HTMLElement | null>;
}

export function TranscriptList(props: TranscriptListProps) {
  const { events, sessionId, liveTurn, approvals, status, onPick, onResolve, firstCard } = props;
  return (
    <div className={styles.list}>
      <TranscriptRows {...{ events, sessionId, liveTurn, onPick }} />
      {approvals.map((request, index) => (
        <ApprovalCard
          key={request.id}
          request={request}
          takesFocus={index === 0}
          onResolve={onResolve}
          cardRef={index === 0 ? firstCard : undefined}
        />
      ))}
      {status && (
        <p className={styles.working} data-blocked={status.blocked} role="status">
          <i title={status.blocked ? "Waiting for you" : "Working…"} />
          {status.text}
          {status.blocked && (
            <LinkButton onClick={() => revealDecisionCard(firstCard.current)}>Show me</LinkButton>
          )}
        </p>
      )}
    </div>
  );
}

type RowsProps = Pick<TranscriptListProps, "events" | "sessionId" | "liveTurn" | "onPick">;

/** The times of finished answers never change, so that each is worked out once. */
const latencies = new WeakMap<StoredEvent, TurnLatency>();

const TranscriptRows = memo(function TranscriptRows({ events, sessionId, liveTurn, onPick }: RowsProps) {
  const rowProps = useMemo(() => {
    const { resultForCall, hoistedResults } = pairToolResults(events);
    const outputs = toolOutputByCall(events);
    const statuses = toolStatusByCall(events);
    const lastPrompt = events.findLastIndex(({ type }) => type === "user_prompt");
    const rewound = new Set(
      events.filter(({ type, ok }) => type === "file_rewind" && ok === true).map(({ turnId }) => turnId),
    );
    return (index: number): TranscriptRowProps => {
      const event = events[index] as StoredEvent;
      const { type } = event;
      const isCall = type === "tool_call";
      const callId = isCall ? textOf(event.callId) : "";
      const result = isCall ? resultForCall.get(index) : undefined;
      return {
        event,
        sessionId,
        onPick,
        isPast: index < lastPrompt,
        result,
        hoisted: hoistedResults.has(index),
        ...(isCall && !result && { output: outputs.get(callId), status: statuses.get(callId) }),
        ...(type === "assistant_done" && { latency: latencyOf(events, index) }),
        ...(type === "file_changes" && { rewound: rewound.has(event.turnId) }),
      };
    };
  }, [events, sessionId, onPick]);
  const items = useMemo(() => groupTranscript(events, liveTurn), [events, liveTurn]);

  return items.map((item) => {
    const [first] = item.indexes as [number];
    if (item.kind === "event") return <TranscriptRow key={first} {...rowProps(first)} />;
    const { run, indexes } = item;
    return (
      <ToolGroup
        key={`row-${first}`}
        summary={toolRunSummaryText(run)}
        showToggle={run.ended}
        defaultOpen={!run.ended || !run.clean}
      >
        {indexes.map((index) => (
          <TranscriptRow key={index} {...rowProps(index)} isOver={run.ended} />
        ))}
      </ToolGroup>
    );
  });
});

function latencyOf(events: readonly StoredEvent[], index: number): TurnLatency {
  const answer = events[index] as StoredEvent;
  const latency = latencies.get(answer) ?? answerLatency(events, index);
  latencies.set(answer, latency);
  return latency;
}
