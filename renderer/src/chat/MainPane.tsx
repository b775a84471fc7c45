/** The conversation with the composer below it. */
import { type RefObject, useCallback, useEffect, useRef, useState } from "react";
import type { StoredEvent } from "../../../common/sessions/sessionEvent.ts";
import { clipText } from "../../../common/text/text.ts";
import { PairingCode } from "../../shared/account/PairingCode.tsx";
import { Button, IconButton } from "../../shared/controls/controls.tsx";
import { PanelLeftOpen, TriangleAlert } from "../../shared/controls/icons.ts";
import { useStore, useStorePerFrame } from "../../shared/state/store.ts";
import { revealDecisionCard } from "./approvals/ApprovalCard.tsx";
import { PendingDecisionBanner } from "./approvals/PendingDecisionBanner.tsx";
import { useWaitedTimer } from "./approvals/useWaitedTimer.ts";
import { Composer } from "./composer/Composer.tsx";
import { HomeScreen } from "./home/HomeScreen.tsx";
import { HookActivity } from "./hooks/HookActivity.tsx";
import styles from "./MainPane.module.css";
import { IncomingTasks } from "./remote/IncomingTasks.tsx";
import type { ChatRoot } from "./state/chatRoot.ts";
import {
  approvalsElsewhere,
  type ChatWindowState,
  isShownSessionLive,
  pickedFolder,
  shownApprovals,
} from "./state/chatState.ts";
import { CaptionButtons, hasOwnTitleBar } from "./titleBar/CaptionButtons.tsx";
import { SessionTabs } from "./trajectory/SessionTabs.tsx";
import { EmptyTranscript } from "./transcript/EmptyTranscript.tsx";
import { useFollowScroll } from "./transcript/followScroll.ts";
import { turnPhase, turnStatusLine } from "./transcript/model/turnStatus.ts";
import { TranscriptList } from "./transcript/TranscriptList.tsx";
import { TriggerBar } from "./triggers/TriggerBar.tsx";
import { UpdateBanner } from "./UpdateBanner.tsx";
import { VoiceArea } from "./voice/VoiceArea.tsx";

/**
 * The composer's ref is owned by the caller, which moves the focus there; this pane just passes it
 * on.
 */
export interface MainPaneProps {
  root: ChatRoot;
  composerRef: RefObject<HTMLTextAreaElement | null>;
}

export function MainPane({ root, composerRef }: MainPaneProps) {
  // Until the settings are loaded, the program counts as configured and the keyring as unlocked,
  // so no banner flashes up at the start. A locked keyring takes precedence over a missing
  // account: the two banners don't stand together.
  const { isCollapsed, configured, isLocked, recovery, view, hookId } = useStore(root.store, (state) => ({
    isCollapsed: state.sidebarCollapsed,
    configured: state.settings?.configured !== false,
    isLocked: state.settings?.keyringLocked === true,
    recovery: state.settings?.settingsRecovery,
    view: state.view,
    hookId: state.hookActivityId,
  }));
  // A hook's activity takes the conversation's place within the session view, and its key gives
  // every hook a fresh component. The foot stays the same in all views, so the composer keeps its
  // text and focus when the view changes.
  return (
    <main
      className={styles.pane}
      data-alone={isCollapsed}
      data-beside-system-buttons={isCollapsed && hasOwnTitleBar() && root.api.platform === "darwin"}
      tabIndex={-1}
    >
      {hasOwnTitleBar() && (
        <div className={styles.strip}>
          <CaptionButtons />
        </div>
      )}
      {isCollapsed && (
        <IconButton
          className={styles.show}
          label="Show sidebar"
          onClick={() => root.setSidebarCollapsed(false)}
        >
          <PanelLeftOpen size={16} />
        </IconButton>
      )}
      <IncomingTasks />
      <UpdateBanner />
      {!configured && !isLocked && <ConnectBanner root={root} />}
      {isLocked && (
        <p className={styles.banner} role="alert">
          <TriangleAlert size={15} />
          Your system's keyring is locked. Unlock it, and Mivo connects by itself.
        </p>
      )}
      {recovery && (
        <p className={styles.banner} role="alert">
          <TriangleAlert size={15} />
          Mivo could not read your saved settings, so it is using defaults.{" "}
          {recovery.backupPath
            ? `Your original file was not overwritten — it was moved to ${recovery.backupPath}.`
            : "The file is still where it was and has not been changed."}{" "}
          {recovery.detail}
        </p>
      )}
      {view === "home" && <HomeScreen root={root} />}
      {view === "session" && !hookId && <Conversation root={root} />}
      {view === "session" && hookId && (
        <div className={styles.scroller}>
          <HookActivity key={hookId} hookId={hookId} onOpenSession={root.showSession} onClose={root.goHome} />
        </div>
      )}
      <div className={styles.foot}>
        <VoiceArea voice={root.voice} onOpenVoiceSettings={() => root.openSettingsAt("voice")} />
        <DecisionsElsewhere root={root} />
        <TriggerBar root={root} />
        <Composer root={root} composerRef={composerRef} />
      </div>
    </main>
  );
}

/** Other chats that ask something don't take the place of the one that the user is in. */
function DecisionsElsewhere({ root }: { root: ChatRoot }) {
  // An approval without a session id falls back to the foreground session, so that the banner has
  // somewhere to lead. If neither is known, no banner is drawn.
  const { first, pending } = useStore(root.store, (state) => {
    const approvals = approvalsElsewhere(state);
    return { first: approvals[0]?.sessionId || state.foregroundSession, pending: approvals.length };
  });
  // Called before the early return, since hooks must run in the same order on every render.
  const waitedMs = useWaitedTimer(pending > 0);
  if (pending === 0 || !first) return null;
  return (
    <PendingDecisionBanner
      isElsewhere
      waitedMs={waitedMs}
      pending={pending}
      onReveal={() => void root.bringUp(first)}
    />
  );
}

function ConnectBanner({ root }: { root: ChatRoot }) {
  // The message is taken out here so that it isn't passed to PairingCode with the other fields.
  const { loginState, message: _, ...pairing } = useStore(root.signIn.store, (state) => state);
  // The sign-in state picks the content: "pending" shows the code and a way to cancel, while
  // "starting" and "error" keep the invitation, with the button disabled or a hint to try again.
  return (
    <div className={`${styles.banner} ${styles.connect}`} role="alert">
      {loginState === "pending" ? (
        <>
          <PairingCode {...pairing} compact />
          <Button onClick={root.signIn.cancel}>Cancel</Button>
        </>
      ) : (
        <>
          <TriangleAlert size={15} />
          <span>
            Connect your Morvane account to start running tasks.
            {loginState === "error" && " Sign-in didn't finish — try again."}
          </span>
          <div className={styles.buttons}>
            <Button kind="primary" disabled={loginState === "starting"} onClick={root.signIn.connect}>
              {loginState === "starting" ? "Opening browser…" : "Connect account"}
            </Button>
            <Button onClick={() => root.openSettingsAt()}>Settings</Button>
          </div>
        </>
      )}
    </div>
  );
}

/**
 * One shared empty list: a literal in the selector would be a new array each time the state is
 * read, and look like a change.
 */
const noSuggestions: ChatWindowState["suggestions"] = [];

/**
 * Chooses between the welcome and the transcript. An approval alone is enough for the transcript,
 * even without events, as its card is drawn there.
 */
function Conversation({ root }: { root: ChatRoot }) {
  // While a task runs the suggestions are held back, so that none is offered beside it.
  const { showEmpty, emptyText, workingDirectory, sessionId, waiting, suggestions } = useStore(
    root.store,
    (state) => ({
      suggestions: state.busy ? noSuggestions : state.suggestions,
      waiting: shownApprovals(state).length,
      showEmpty: state.events.length === 0 && shownApprovals(state).length === 0,
      emptyText: state.emptyText,
      workingDirectory: pickedFolder(state),
      sessionId: state.shownSession,
    }),
  );
  return showEmpty || !sessionId ? (
    <div className={styles.welcome}>
      {emptyText && (
        <EmptyTranscript
          text={emptyText}
          workingDirectory={workingDirectory}
          suggestions={suggestions}
          onSuggest={root.startTask}
          onChooseWorkingDirectory={() => void root.chooseWorkingDirectory()}
        />
      )}
    </div>
  ) : (
    // Each chat is followed from its own end.
    <SessionTabs key={sessionId} sessionId={sessionId} waiting={waiting}>
      <Transcript root={root} />
    </SessionTabs>
  );
}

/**
 * Shared for the same reason as the empty suggestions: the list's identity stays the same while
 * the settings cover the page.
 */
const noApprovals: ReturnType<typeof shownApprovals> = [];

/**
 * Draws the events and approval cards of the shown chat, follows its end, and puts up a reminder
 * when the card that blocks the turn is out of view.
 */
function Transcript({ root }: { root: ChatRoot }) {
  // Earlier events are offered only if they belong to the shown chat: what is left over from
  // another one has a different id. The approvals are taken as they are and filtered below, so
  // that the selector doesn't build a new list.
  const { events, hasEarlier, sessionId, liveTurn, approvals, escalation, isJob, promptsSent, isCovered } =
    useStorePerFrame(root.store, (state) => ({
      events: state.events,
      hasEarlier: state.earlier !== null && state.earlier.id === state.shownSession,
      sessionId: state.shownSession,
      liveTurn: isShownSessionLive(state),
      approvals: state.approvals,
      escalation: state.escalation,
      isJob: state.shownSession !== null && state.runningJobs.has(state.shownSession),
      promptsSent: state.promptsSent,
      isCovered: state.settingsOpening !== null,
    }));
  const shown = shownApprovals({ approvals, shownSession: sessionId });
  // Nobody can have read a card below the settings.
  const cards = isCovered ? noApprovals : shown;
  // Counts the approvals themselves and not the drawn cards: below the settings the turn is still
  // blocked, and the waiting time goes on.
  const isBlocked = turnPhase(liveTurn, shown.length) === "blocked";
  const waitedMs = useWaitedTimer(isBlocked);
  const scroller = useRef<HTMLDivElement>(null);
  const firstCard = useRef<HTMLElement>(null);
  // Without a card the id is empty and the hook answers true. So the reminder stays away while the
  // settings hide the cards, though the turn is blocked.
  const isCardSeen = useIsSeen(firstCard, scroller, cards[0]?.id ?? "");
  useFollowScroll(scroller, promptsSent, events);
  // Both callbacks keep their identity while the root is the same, so the list doesn't get new
  // props with every event. A failed read is dropped, and the user can ask again.
  const readEarlier = useCallback(() => void root.readEarlier().catch(() => {}), [root]);
  const onPickReading = useCallback((text: string) => root.pickReading(text), [root]);

  return (
    <>
      <div ref={scroller} className={styles.scroller}>
        <div className={styles.column}>
          {isJob && sessionId && (
            <p className={styles.job}>
              <i />
              Running in the background — you can keep working.
              <Button onClick={() => void root.api.stopJob(sessionId)}>Stop</Button>
            </p>
          )}
          <NewAnswer events={events} />
          <TranscriptList
            events={events}
            onReadEarlier={hasEarlier ? readEarlier : null}
            sessionId={sessionId}
            liveTurn={liveTurn}
            approvals={cards}
            status={turnStatusLine(liveTurn, shown.length, waitedMs, escalation)}
            onPickReading={onPickReading}
            onResolveApproval={root.resolveApproval}
            onOpenAllowlist={() => root.openSettingsAt("safety")}
            firstCard={firstCard}
          />
        </div>
      </div>
      {isBlocked && !isCardSeen && (
        <PendingDecisionBanner
          waitedMs={waitedMs}
          pending={shown.length}
          onReveal={() => revealDecisionCard(firstCard.current)}
        />
      )}
    </>
  );
}

/** Reads out an answer that comes while its chat is shown; those that were there are read as the user wants. */
function NewAnswer({ events }: { events: readonly StoredEvent[] }) {
  // Starts with the events that were there on mount, so an opened chat doesn't read out its old
  // answers.
  const before = useRef(events);
  const [text, setText] = useState("");
  useEffect(() => {
    const { current: known } = before;
    // Moved on before the checks, so that the next change is compared with this one even if
    // nothing is read out now.
    before.current = events;
    // Tells events added at the end from a list changed in another way. From [a, b] to [a, b, c],
    // the last known event b is still at index 1: the list has grown. With earlier events put
    // before it, [x, a, b] has a at index 1, and nothing is read out. An empty list counts as
    // grown, since both sides are undefined.
    const isGrown = known.length < events.length && known.at(-1) === events[known.length - 1];
    // If several answers arrive in one update, the last one is read out.
    const answer = isGrown && events.slice(known.length).findLast(({ type }) => type === "assistant_done");
    // Clipped, so that a long answer doesn't keep a screen reader busy.
    if (answer) setText(clipText(answer.text, 1000));
  }, [events]);
  // Otherwise a search of the page would find this copy, and not the answer itself.
  useEffect(() => {
    if (!text) return;
    // A new text cancels the timer of the one before, and so stands for its full time.
    const timer = setTimeout(() => setText(""), announcedMs);
    return () => clearTimeout(timer);
  }, [text]);
  // The element is there from the start and just its text changes: screen readers announce changes
  // in a status region more reliably than a region that comes with its text.
  return (
    <p className={styles.unseen} role="status">
      {text}
    </p>
  );
}

/**
 * May stand below its use, because the effect reads it after the module has been evaluated.
 */
const announcedMs = 5000;

/** Whether the first card stands in the visible part of the conversation. */
function useIsSeen(
  card: RefObject<HTMLElement | null>,
  scroller: RefObject<HTMLElement | null>,
  id: string,
): boolean {
  // A new card counts as seen until the observer has looked, so that the reminder doesn't flash up.
  const [isSeen, setSeen] = useState(true);
  // Runs again when the first card's id changes, as the ref object stays the same and wouldn't
  // tell of a new element.
  useEffect(() => {
    // With no id there is nothing to miss, so it counts as seen. An id whose element isn't drawn
    // counts as unseen, which lets the reminder appear.
    if (!id || !card.current) return setSeen(!id);
    // Several crossings can come in one call; the last entry holds the present state.
    const observer = new IntersectionObserver((entries) => setSeen(entries.at(-1)?.isIntersecting === true), {
      root: scroller.current,
    });
    // The observer reports once soon after this call, even without scrolling, so a card that comes
    // out of view is noticed too.
    observer.observe(card.current);
    return () => observer.disconnect();
  }, [card, scroller, id]);
  return isSeen;
}
