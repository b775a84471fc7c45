/** The conversation: its rows, what waits for the user's word, and how the turn is doing. */
import { type RefObject, useMemo, useRef, useState } from "react";
import type { ApprovalRequest } from "../../../../common/pages/pageRecords.ts";
import type { StoredEvent } from "../../../../common/sessions/sessionEvent.ts";
import { blinking } from "../../../shared/controls/blinking.ts";
import { LinkButton } from "../../../shared/controls/controls.tsx";
import { useSteps } from "../../../shared/state/steps.ts";
import { ApprovalCard, type ApprovalCardProps, revealDecisionCard } from "../approvals/ApprovalCard.tsx";
import { growingFilter } from "../state/growingFilter.ts";
import { useCallLinks } from "../trajectory/callLinks.ts";
import { EarlierRows } from "./EarlierRows.tsx";
import { latestRatings } from "./model/transcriptModel.ts";
import type { TurnStatus } from "./model/turnStatus.ts";
import { type TranscriptTurn, turnsOf } from "./model/turns.ts";
import styles from "./rowParts/Transcript.module.css";
import { type TranscriptRatings, TranscriptTurnRows } from "./TranscriptTurnRows.tsx";

export interface TranscriptListProps {
  events: readonly StoredEvent[];
  /** Null when the events are all that there are. */
  onReadEarlier: (() => void) | null;
  sessionId: string | null;
  /** A turn of this session runs. */
  liveTurn: boolean;
  approvals: readonly ApprovalRequest[];
  status: TurnStatus | null;
  onPickReading: (text: string) => void;
  onResolveApproval: ApprovalCardProps["onResolve"];
  onOpenAllowlist: () => void;
  firstCard: RefObject<HTMLElement | null>;
}

export function TranscriptList(props: TranscriptListProps) {
  const {
    events,
    onReadEarlier,
    sessionId,
    liveTurn,
    approvals,
    status,
    onPickReading,
    onResolveApproval,
    onOpenAllowlist,
    firstCard,
  } = props;
  return (
    <div className={styles.list}>
      <TranscriptRows {...{ events, onReadEarlier, sessionId, liveTurn, onPickReading }} />
      {approvals.map((request, index) => (
        <ApprovalCard
          key={request.id}
          request={request}
          takesFocus={index === 0}
          onResolve={onResolveApproval}
          onOpenAllowlist={onOpenAllowlist}
          cardRef={index === 0 ? firstCard : undefined}
        />
      ))}
      {status && (
        <p className={styles.working} data-blocked={status.blocked} role="status">
          <TurnMarker blocked={status.blocked} />
          {status.text}
          {status.blocked && (
            <LinkButton onClick={() => revealDecisionCard(firstCard.current)}>Show me</LinkButton>
          )}
        </p>
      )}
    </div>
  );
}

function TurnMarker({ blocked }: { blocked: boolean }) {
  return <i ref={blocked ? null : blinking} title={blocked ? "Waiting for you" : "Working…"} />;
}

type RowsProps = Pick<
  TranscriptListProps,
  "events" | "onReadEarlier" | "sessionId" | "liveTurn" | "onPickReading"
>;

const turnsAtFirst = 3;
/** How many rows make a block. As each is laid out by itself, rows that come above don't cost a look at all others. */
const blockRows = 100;

/** The last turns stand at once, the earlier ones come above them in the next frames. */
function TranscriptRows({ events, onReadEarlier, sessionId, liveTurn, onPickReading }: RowsProps) {
  const known = useRef<readonly TranscriptTurn[]>([]);
  const turns = useMemo(() => {
    known.current = turnsOf(events, known.current);
    return known.current;
  }, [events]);
  const rewound = useRewoundTurns(events);
  const ratings = useRatings(events);
  const drawn = useSteps(turns.length, { first: turnsAtFirst });
  const { trajectoryTargetCallId: sought } = useCallLinks();
  const isWanted = sought !== "" && !events.some(({ callId }) => callId === sought);
  const rows = inBlocks(turns.slice(-drawn)).map(([number, block]) => (
    <div key={number} className={styles.block}>
      {block.map((turn) => {
        const isLast = turn === turns.at(-1);
        return (
          <TranscriptTurnRows
            key={turn.start}
            {...{ turn, sessionId, rewound, ratings, onPickReading }}
            isLive={isLast && liveTurn}
            isPast={!isLast}
          />
        );
      })}
    </div>
  ));
  return (
    <>
      {onReadEarlier && drawn === turns.length && (
        <EarlierRows key={turns[0]?.start} {...{ isWanted, onReadEarlier }} />
      )}
      {rows}
    </>
  );
}

/** Each turn keeps its block, whatever comes before or after it. */
function inBlocks(turns: readonly TranscriptTurn[]): [number: number, block: TranscriptTurn[]][] {
  const blocks = new Map<number, TranscriptTurn[]>();
  for (const turn of turns) {
    const number = Math.floor(turn.start / blockRows);
    const block = blocks.get(number);
    if (block) block.push(turn);
    else blocks.set(number, [turn]);
  }
  return [...blocks];
}

/** The same maps until the ratings change. */
function useRatings(events: readonly StoredEvent[]): TranscriptRatings {
  const [ratingsIn] = useState(() =>
    growingFilter(({ type }: StoredEvent) => type === "tool_feedback" || type === "response_feedback"),
  );
  const rated = ratingsIn(events);
  return useMemo(
    () => ({
      tools: latestRatings(rated, "tool_feedback", "callId"),
      responses: latestRatings(rated, "response_feedback", "responseId"),
    }),
    [rated],
  );
}

/** The same set until another turn is taken back. */
function useRewoundTurns(events: readonly StoredEvent[]): ReadonlySet<unknown> {
  const [rewindsIn] = useState(() =>
    growingFilter(({ type, ok }: StoredEvent) => type === "file_rewind" && ok === true),
  );
  const rewinds = rewindsIn(events);
  return useMemo(() => new Set(rewinds.map(({ turnId }) => turnId)), [rewinds]);
}
