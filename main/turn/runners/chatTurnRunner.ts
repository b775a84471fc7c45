/** Runs the turns of the current chat, one after the other, and starts new chats. */
import type { BusyState, TurnState } from "../../../common/pages/pageRecords.ts";
import { errorText } from "../../../common/records.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import { stoppedTurnLedger, stoppedTurnSummary } from "../../core/sessions/stoppedTurnLedger.ts";
import { runWithEffortEscalation } from "../loop/effortTurn.ts";
import { attempt } from "../state/attempt.ts";
import type { TurnRequest, TurnResult } from "../state/turnRequest.ts";
import { runAppTurn } from "./appTurn.ts";
import { type ChatSession, createChatSession } from "./chatSession.ts";
import { type ChatPreparation, type ChatTurnRequest, prepareChatTurn } from "./chatTurnPreparation.ts";
import { recordedTurn } from "./recordedTurn.ts";

/**
 * What the runner needs besides the preparation of a turn. The hooks marked optional may be left
 * out: without runInBackground, a trigger or quiet request for a new chat is refused while a turn
 * runs.
 */
export interface ChatTurnOptions extends ChatPreparation {
  denySessionApprovals(sessionId: string): void;
  broadcastBusy(state: TurnState, escalation?: BusyState["escalation"]): void;
  cancelTriggerDraft?(): void;
  /** Takes a trigger that fires while a turn runs. */
  runInBackground?(request: ChatTurnRequest): void;
  /** What was tried out before belongs to the new session. */
  onNewSession?(session: ChatSession): void;
}

/** A message is taken or refused, never dropped in silence. */
export type ChatTurnStart = { ok: true; done: Promise<void> } | { ok: false; error: string };

/**
 * startChatTurn answers at once whether the message was taken, and its done settles when the turn
 * has ended. runChatTurn waits for that end.
 */
export interface ChatTurnRunner {
  startChatTurn(request: ChatTurnRequest): ChatTurnStart;
  runChatTurn(request: ChatTurnRequest): Promise<void>;
  stopCurrentTurn(): void;
}

/**
 * The current session lives in the shared state and is read anew on each call, so it may change
 * between two calls. The busy flag on the session is what keeps two turns from running in it at
 * once.
 */
export function createChatTurnRunner(options: ChatTurnOptions): ChatTurnRunner {
  const { services, state, feedback, broadcastBusy } = options;
  const busy = {
    ok: false,
    error: "Mivo is still working on the last message. Wait for it or stop it first.",
  } as const;

  // Only asks for the stop. The session stays busy until runSessionTurn has seen its turn end, so
  // a message that continues this chat is still refused in the meantime. Without a running turn
  // nothing happens.
  function stopCurrentTurn(): void {
    const session = state.currentSession;
    if (!session?.busy) return;
    // Set before the abort, as abort listeners run synchronously and may already look at it.
    session.stopped = true;
    broadcastBusy("stopping");
    session.controller.abort();
    options.denySessionApprovals(session.id);
  }

  function startChatTurn(request: ChatTurnRequest): ChatTurnStart {
    const { prompt, capture, forceNew = false, sessionMeta = {}, voice = false, quiet } = request;
    const { route, description } = feedback?.route(prompt) ?? { route: "task", description: "" };
    // For requests that are dealt with here without a turn of this runner: there is nothing to
    // wait for.
    const done = Promise.resolve();
    // Leaves before anything is stopped or started, so a running turn goes on while the form
    // opens.
    if (route === "form") {
      feedback?.openForm(capture ?? null, description, { quiet });
      services.record("feedback_opened", { source: "intent" });
      return { ok: true, done };
    }
    // Without a capture or forceNew the request continues the current chat, even when a trigger
    // sent it. It then skips the background branch and is refused if that chat is busy.
    const startsNew = Boolean(capture) || forceNew;
    // A trigger may fire by itself, and another program may ask: neither ends what the user waits for or is writing.
    const isAside = Boolean(sessionMeta.trigger) || quiet;
    if (startsNew && !isAside) options.cancelTriggerDraft?.();
    if (startsNew && isAside && state.currentSession?.busy) {
      if (!options.runInBackground) return busy;
      options.runInBackground(request);
      return { ok: true, done };
    }
    if (startsNew) {
      // The old turn ends on its own time, beside the new one. Since state.currentSession changes
      // next, its late end no longer broadcasts "idle" over the new turn's "running".
      stopCurrentTurn();
      try {
        // Assigned only when startSession returns, so after a throw the previous session is still
        // the current one.
        state.currentSession = startSession(options, request);
      } catch (error) {
        return {
          ok: false,
          error: `This chat couldn't be started, as it can't be stored: ${errorText(error)}`,
        };
      }
    }
    const session = state.currentSession;
    if (!session) return { ok: false, error: "There is no conversation to continue. Start a new chat." };
    // Concerns continued chats, as a new one got its session just above.
    if (session.busy) return busy;
    if (!startsNew) {
      const { frontApp = "", windowTitle = "" } = session.context;
      attempt(services.log, "chat not kept again", () =>
        services.sessions.keepAgain(session.id, { frontApp, windowTitle }),
      );
    }
    // These fields must be in place before runSessionTurn is called, which reads the controller's
    // signal before its first await.
    session.busy = true;
    session.stopped = false;
    session.feedbackRoute = route;
    session.voice = voice;
    // An aborted signal stays aborted, so each turn needs a new controller; with the old one, a
    // turn after a stop would count as stopped from the start.
    session.controller = new AbortController();
    broadcastBusy("running");
    return { ok: true, done: runSessionTurn(options, session, request) };
  }

  return {
    startChatTurn,
    // A refusal resolves at once, like a finished turn; the reason for it is only in what
    // startChatTurn returns.
    async runChatTurn(request) {
      const start = startChatTurn(request);
      if (start.ok) await start.done;
    },
    stopCurrentTurn,
  };
}

/**
 * Creates the stored session first, as its id is the key for the choices and for the session in
 * memory. Errors are left to startChatTurn, which turns them into a refusal.
 */
function startSession(
  { services, state, onNewSession }: ChatTurnOptions,
  request: ChatTurnRequest,
): ChatSession {
  const { capture, sessionContext, sessionMeta, modelOverride, cwdOverride, quiet } = request;
  const { autoApproveReads, allowlist } = services.settings();
  // What was captured with the message comes first, then the context the caller gave, then the
  // general one.
  const context = capture?.context ?? sessionContext ?? services.baseContext();
  const { choices } = state;
  const next = choices.of(null);
  // An empty override counts as none, so the model chosen for the next chat is used.
  const model = modelOverride || next.model;
  const id = services.createSession({ capture, context, meta: sessionMeta, model, announce: true });
  // The allowlist is copied, so what is added to the session's list doesn't reach the one in the
  // settings.
  const session = createChatSession({ id, context, autoApproveReads, allowlist: [...allowlist] });
  // Edits that don't ask are for the user's own next chat, and for none that another program begins before it.
  if (quiet) choices.set(id, { folder: next.folder });
  else choices.adopt(id);
  // Comes last, so that a cwdOverride wins over the folder set above. Without one the folder isn't
  // mentioned here at all.
  choices.set(id, { model, ...(cwdOverride && { folder: cwdOverride }) });
  // The session isn't the current one yet: state.currentSession still holds the previous one
  // during this call.
  onNewSession?.(session);
  return session;
}

/** Everything here works on the turn's own session: by its end another one may be current. */
async function runSessionTurn(
  options: ChatTurnOptions,
  session: ChatSession,
  request: ChatTurnRequest,
): Promise<void> {
  const { services, state, broadcastBusy } = options;
  const { log, suggestions } = services;
  // Goes through attempt, so that a row that can't be stored is logged and doesn't end the turn.
  const append = (event: SessionEvent) =>
    attempt(log, "event not kept", () => services.appendEvent(session.id, event, session));
  // Filled in by run and read by episode after the turn. It stays empty when the preparation
  // throws.
  let folder = "";
  const { outcome, result, toolRows } = await recordedTurn(services, "chat", {
    sessionId: session.id,
    signal: session.controller.signal,
    append,
    // Preparation happens in here so that its errors, too, are recorded as the end of the turn.
    // The recorded usage and onEvent are spread last and win over prepared ones.
    run(recorded) {
      const prepared = prepareChatTurn(options, session, request, append);
      folder = prepared.cwdHint ?? "";
      return runPrepared(options, session, request, { ...prepared, ...recorded });
    },
    episode() {
      const { signature, context, origin, unattended } = session;
      return { signature, context, origin, unattended, folder };
    },
  });
  // The result is null whenever the run threw, also when it did so because of a stop.
  if (!result) services.record("turn_error");

  session.busy = false;
  if (state.currentSession === session) broadcastBusy("idle");
  services.record("turn_done");
  // A turn that was cut off at a limit has the outcome "stopped" as well, so it gets a ledger
  // though nobody stopped it.
  if (session.stopped || outcome === "stopped") {
    const ledger = stoppedTurnLedger(toolRows);
    append({ type: "ledger", ledger, summary: stoppedTurnSummary(ledger) });
    services.record("turn_stopped", { unknown: ledger.counts.unknown });
  }
  // Not awaited, so the turn counts as done before any suggestions are there.
  if (suggestions) void proposeNext(session.id);
  attempt(log, "suggestions not refreshed", () => suggestions?.refresh?.());

  // Catches its own errors, as nobody waits for its promise and a rejection would go unhandled.
  async function proposeNext(id: string): Promise<void> {
    try {
      const next = suggestions?.nextActions((await services.sessions.readPart(id)).rows) ?? [];
      // They are no use any more once the user has gone on.
      if (next.length > 0 && !session.busy) append({ type: "next_actions", suggestions: next });
    } catch (error) {
      log(`morvane-mivo: no next actions: ${errorText(error)}`);
    }
  }
}

function runPrepared(
  { services, state, broadcastBusy }: ChatTurnOptions,
  session: ChatSession,
  { effortClass }: ChatTurnRequest,
  prepared: TurnRequest,
): Promise<TurnResult> {
  const request = { ...prepared, sessionId: session.id };
  // Without an effort class the turn runs just once, as prepared.
  if (!effortClass) return runAppTurn(services, request);
  return runWithEffortEscalation(request, effortClass, {
    run: (atEffort) => runAppTurn(services, atEffort),
    settingsRoundBudget: services.settings().roundBudget,
    onEscalation(escalation, from) {
      services.log(`morvane-mivo: effort escalation ${from} -> ${escalation.to}: ${escalation.reason}`);
      // An older chat may escalate after another became current; the busy state shown is the
      // current chat's.
      if (state.currentSession === session) broadcastBusy("running", escalation);
    },
  });
}
