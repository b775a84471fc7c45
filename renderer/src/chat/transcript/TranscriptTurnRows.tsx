/** The rows of one turn; only the turn that something came to is folded and drawn again. */
import { memo, useMemo } from "react";
import type { Rating } from "../../../../common/feedback.ts";
import { textOf } from "../../../../common/records.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import { useCallLinks } from "../trajectory/callLinks.ts";
import { ToolGroup } from "./calls/ToolGroup.tsx";
import { pairToolResults, toolOutputByCall, toolStatusByCall } from "./model/toolResults.ts";
import { groupTranscript, responsesByAnswer, toolRunSummaryText } from "./model/transcriptModel.ts";
import { answerLatency, type TurnLatency } from "./model/turnLatency.ts";
import type { TranscriptTurn } from "./model/turns.ts";
import { TranscriptRow, type TranscriptRowProps } from "./TranscriptRow.tsx";

/**
 * The memo below compares these by identity, so turn, rewound and ratings have to stay the same
 * objects while nothing in them changes. TranscriptList sees to that for the rewinds and the
 * ratings by memoizing them.
 */
export interface TranscriptTurnRowsProps {
  turn: TranscriptTurn;
  sessionId: string | null;
  /** It is still going on. */
  isLive: boolean;
  /** A later prompt has come. */
  isPast: boolean;
  /** The turns whose changes were taken back. */
  rewound: ReadonlySet<unknown>;
  /**
   * Covers the whole session; each row looks up its own entry.
   */
  ratings: TranscriptRatings;
  onPickReading: (text: string) => void;
}

/** What the user said of calls and answers before. */
export interface TranscriptRatings {
  /**
   * By callId.
   */
  tools: ReadonlyMap<string, Rating>;
  /**
   * By responseId, which a row takes from its credit.
   */
  responses: ReadonlyMap<string, Rating>;
}

/** The times of finished answers never change, so that each is worked out once. */
const latencies = new WeakMap<StoredEvent, TurnLatency>();

export const TranscriptTurnRows = memo(function TranscriptTurnRows({
  turn: { start, events },
  sessionId,
  isLive,
  isPast,
  rewound,
  ratings,
  onPickReading,
}: TranscriptTurnRowsProps) {
  // Prepares the lookups once per change of the turn and returns a function that puts together the
  // props of one row. The fresh object it returns does no harm, as it is spread and
  // TranscriptRow's memo compares the values in it.
  const rowProps = useMemo(() => {
    // Both speak of positions within this turn's events, not within the session.
    const { resultForCall, hoistedResults } = pairToolResults(events);
    const outputs = toolOutputByCall(events);
    const statuses = toolStatusByCall(events);
    const credits = responsesByAnswer(events, start);
    return (index: number): TranscriptRowProps => {
      const event = events[index] as StoredEvent;
      const { type } = event;
      const isCall = type === "tool_call";
      // Blank for other kinds, so that a result, which may carry the same callId, does not show
      // the rating of its call.
      const callId = isCall ? textOf(event.callId) : "";
      const result = isCall ? resultForCall.get(index) : undefined;
      // A credit marks the event as a rated answer: it decides which of the two rating maps is
      // asked, and whether times are worked out.
      const credit = credits.get(index);
      return {
        event,
        sessionId,
        onPickReading,
        isPast,
        result,
        hoisted: hoistedResults.has(index),
        ...(isCall && !result && { output: outputs.get(callId), status: statuses.get(callId) }),
        rating: credit ? ratings.responses.get(credit.responseId) : ratings.tools.get(callId),
        ...(credit && { credit, latency: latencyOf(events, index) }),
        ...(type === "file_changes" && { rewound: rewound.has(event.turnId) }),
      };
    };
  }, [start, events, sessionId, isPast, rewound, ratings, onPickReading]);
  // Read outside the memo above, so a new target changes isWanted without building the lookups
  // again.
  const { trajectoryTargetCallId } = useCallLinks();
  const items = useMemo(() => groupTranscript(events, isLive), [events, isLive]);

  return items.map((item) => {
    // Each item is taken to hold at least one index. Adding start makes the key unique across
    // turns: index 5 in a turn that starts at 200 gives 205.
    const [first] = item.indexes as [number];
    if (item.kind === "event") return <TranscriptRow key={start + first} {...rowProps(first)} />;
    // A run still going has no toggle and stands open. Once ended it can be folded, and it starts
    // folded only if it was clean.
    const { run, indexes } = item;
    return (
      <ToolGroup
        key={`row-${start + first}`}
        summary={toolRunSummaryText(run)}
        showToggle={run.ended}
        defaultOpen={!run.ended || !run.clean}
        isWanted={
          trajectoryTargetCallId !== "" &&
          indexes.some((index) => events[index]?.callId === trajectoryTargetCallId)
        }
      >
        {indexes.map((index) => (
          <TranscriptRow key={start + index} {...rowProps(index)} isOver={run.ended} />
        ))}
      </ToolGroup>
    );
  });
});

/**
 * Keyed by the event object itself, so the stored times serve as long as that object is kept, and
 * go with it. An equal event that arrives as a new object is worked out again.
 */
function latencyOf(events: readonly StoredEvent[], index: number): TurnLatency {
  const answer = events[index] as StoredEvent;
  const latency = latencies.get(answer) ?? answerLatency(events, index);
  latencies.set(answer, latency);
  return latency;
}
