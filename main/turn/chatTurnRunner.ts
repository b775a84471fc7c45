/** Runs the turns of the current chat, one after the other, and starts new chats. */
import type { BusyState, TurnState } from "../../common/pageRecords.ts";
import type { UnknownRecord } from "../../common/records.ts";
import type { SessionEvent } from "../../common/sessionEvent.ts";
import { sameWorkingFolder } from "../../common/workingFolder.ts";
import { stoppedTurnLedger, stoppedTurnSummary } from "../core/sessions/stoppedTurnLedger.ts";
import { clampRoundBudget } from "../core/settings/settingValues.ts";
import { extractPaths } from "../safety/workingFolder.ts";
import { type ApprovalDeciderService, decideChatToolCall } from "./approvalDecider.ts";
import { runAppTurn } from "./appTurn.ts";
import { attempt } from "./attempt.ts";
import { type ChatSession, type ChatState, createChatSession, type FeedbackRoute } from "./chatSession.ts";
import type { EffortClass } from "./effortClasses.ts";
import { effortMetadata, runWithEffortEscalation } from "./effortTurn.ts";
import { defaultSessionApproval } from "./sessionApproval.ts";
import { renderToolMentions } from "./toolMentions.ts";
import {
  askSignature,
  contextSlice,
  placePath,
  remembered,
  sessionFolder,
  tellFolder,
  turnFolder,
  usualPlace,
  usualTools,
} from "./turnBackground.ts";
import { describeTurnError } from "./turnErrorText.ts";
import type { RetrievalSlice, TurnEpisode, TurnMemory } from "./turnMemory.ts";
import { createTurnObserver, type TurnObserver } from "./turnObserver.ts";
import type { DecideRequest, TurnRequest, TurnResult } from "./turnRequest.ts";
import type { TurnCapture, TurnServices } from "./turnServices.ts";
import { createUsageMeter, type UsageMeter } from "./usageMeter.ts";

export interface ChatTurnRequest {
  prompt: string;
  /** Starts a new session. */
  capture?: TurnCapture | null;
  imageDataUrls?: string[];
  sessionContext?: TurnCapture["context"];
  /**
   * Starts a new session even when there is no capture.
   */
  forceNew?: boolean;
  voice?: boolean;
  /** A place that the user picked for this ask. */
  destination?: string;
  /**
   * For this turn it wins over the session's folder and the picked destination. When the request
   * starts a session, it is also kept there for the later turns.
   */
  cwdOverride?: string;
  contextExtra?: string;
  /**
   * It isn't for one turn only: prepareTurn stores it in the session, and later turns go on with
   * it.
   */
  modelOverride?: string;
  /**
   * A truthy trigger entry marks a request that fired by itself. Such a request never stops a busy
   * chat and gets no usual tools.
   */
  sessionMeta?: UnknownRecord;
  /** Where the suggestion stood that the user took. */
  speculationSurface?: string;
  /**
   * Without it the turn is run once; with it, runWithEffortEscalation does the running and may
   * raise the effort.
   */
  effortClass?: EffortClass;
}

/** Messages about the program itself, which go to its makers and not to the agent. */
export interface FeedbackRouting {
  /**
   * The route "form" ends the matter without a turn. Any other route is kept on the session, where
   * it decides about the offer note and about misfiled calls.
   */
  route(prompt: string): { route: FeedbackRoute; description: string };
  openForm(capture: TurnCapture | null, description: string): void;
  /** Told to the model with a complaint. */
  offerNote: string;
  /** The call would file the complaint into an issue tracker. */
  isMisfiling(route: FeedbackRoute, call: { name: string; command: string | null }): boolean;
}

export interface ChatTurnOptions {
  services: TurnServices;
  state: ChatState;
  decider: ApprovalDeciderService;
  denySessionApprovals(sessionId: string): void;
  /**
   * Told of "running", "stopping" and "idle". A turn whose session is no longer the current one
   * does not announce its end.
   */
  announceBusy(state: TurnState, escalation?: BusyState["escalation"]): void;
  feedback?: FeedbackRouting;
  cancelTriggerDraft?(): void;
  /** Takes a trigger that fires while a turn runs. */
  runInBackground?(request: ChatTurnRequest): void;
  /** What was chosen or tried out before belongs to the new session. */
  onNewSession?(session: ChatSession): void;
  /**
   * Null means that there is nothing to record.
   */
  speculationOutcome?(surface: string, prompt: string): UnknownRecord | null;
  nextActions?(events: SessionEvent[]): unknown[];
  refreshSuggestions?(): void;
}

/** A message is taken or refused, never dropped in silence. */
export type ChatTurnStart = { ok: true; done: Promise<void> } | { ok: false; error: string };

/**
 * The done promise of a start settles when the turn has ended, or at once when the message went to
 * the feedback form or to the background.
 */
export interface ChatTurnRunner {
  startChatTurn(request: ChatTurnRequest): ChatTurnStart;
  runChatTurn(request: ChatTurnRequest): Promise<void>;
  stopCurrentTurn(): void;
}

/**
 * The runner keeps nothing of its own between calls: the current session and the choices for the
 * next one live in the given state, which callers may change as well.
 */
export function createChatTurnRunner(options: ChatTurnOptions): ChatTurnRunner {
  const { services, state, feedback, announceBusy } = options;
  const busy = {
    ok: false,
    error: "Mivo is still working on the last message. Wait for it or stop it first.",
  } as const;

  // Only asks the turn to end. The session stays busy until runSessionTurn has come to its end, so
  // a message sent to it before that is still refused.
  function stopCurrentTurn(): void {
    const session = state.current;
    if (!session?.busy) return;
    // Set before the abort, so that a call decided while the abort is being handled is already
    // denied by decideChatCall.
    session.stopped = true;
    announceBusy("stopping");
    session.controller.abort();
    // Approvals still open for this session are denied as well, so that the turn isn't left
    // waiting for an answer.
    options.denySessionApprovals(session.id);
  }

  function startChatTurn(request: ChatTurnRequest): ChatTurnStart {
    const { prompt, capture, forceNew = false, sessionMeta = {}, voice = false } = request;
    // Without feedback routing every message is an ordinary task.
    const { route, description } = feedback?.route(prompt) ?? { route: "task", description: "" };
    const done = Promise.resolve();
    // A form needs neither a session nor a turn, so this comes before anything that could stop the
    // current one.
    if (route === "form") {
      feedback?.openForm(capture ?? null, description);
      services.record("feedback_opened", { source: "intent" });
      return { ok: true, done };
    }
    const startsNew = Boolean(capture) || forceNew;
    const isTrigger = Boolean(sessionMeta.trigger);
    // A new chat begun by the user replaces a trigger's draft; a trigger that fires leaves it
    // alone.
    if (startsNew && !isTrigger) options.cancelTriggerDraft?.();
    if (startsNew && isTrigger && state.current?.busy) {
      // Nothing that fires by itself ends what the user waits for.
      if (!options.runInBackground) return busy;
      options.runInBackground(request);
      return { ok: true, done };
    }
    if (startsNew) {
      // The old turn is stopped but not waited for. It ends on its own session while the new one
      // is already current.
      stopCurrentTurn();
      state.current = startSession(options, request);
    }
    const session = state.current;
    if (!session) return { ok: false, error: "There is no conversation to continue. Start a new chat." };
    // Nothing is awaited between this check and setting the flag, so two messages can't both get
    // through.
    if (session.busy) return busy;
    session.busy = true;
    session.stopped = false;
    // Route and voice belong to the message, so they are set anew for each turn.
    session.feedbackRoute = route;
    session.voice = voice;
    // An aborted controller stays aborted; with the old one, a turn after a stop would be
    // cancelled at its start.
    session.controller = new AbortController();
    announceBusy("running");
    return { ok: true, done: runSessionTurn(options, session, request) };
  }

  return {
    startChatTurn,
    async runChatTurn(request) {
      const start = startChatTurn(request);
      if (start.ok) await start.done;
    },
    stopCurrentTurn,
  };
}

/**
 * Makes the session from the settings and from what was chosen beforehand, then clears those
 * choices so that they count for one session only. It becomes current only after this returns.
 */
function startSession(
  { services, state, onNewSession }: ChatTurnOptions,
  request: ChatTurnRequest,
): ChatSession {
  const { capture, sessionContext, sessionMeta, modelOverride, cwdOverride } = request;
  const { autoApproveReads, allowlist } = services.settings();
  // The context of the capture comes first, then the one sent along, and the general one only when
  // both are missing.
  const context = capture?.context ?? sessionContext ?? services.baseContext();
  // An empty string counts as no override, which is why this isn't a check for null.
  const model = modelOverride || state.nextModel;
  const id = services.createSession({ capture, context, meta: sessionMeta, model, announce: true });
  const session = createChatSession({
    id,
    context,
    autoApproveReads,
    allowlist: [...allowlist],
    sessionApproval: state.draftApproval,
    cwdOverride: cwdOverride || state.chosenFolder || null,
    modelOverride: model,
  });
  // Cleared only once the session holds them. Left in place, they would also shape the next chat.
  state.nextModel = "";
  state.chosenFolder = "";
  state.draftApproval = defaultSessionApproval;
  // At this point state.current is still the previous session or none, so the callback has to use
  // the one it is handed.
  onNewSession?.(session);
  return session;
}

/** Everything here works on the turn's own session: by its end another one may be current. */
async function runSessionTurn(
  options: ChatTurnOptions,
  session: ChatSession,
  request: ChatTurnRequest,
): Promise<void> {
  const { services, state, announceBusy } = options;
  const { log } = services;
  const startedAt = Date.now();
  // Events are filed under this turn's session id, so a turn that outlives its chat doesn't write
  // into the next one.
  const append = (event: SessionEvent) =>
    attempt(log, "event not kept", () => services.appendEvent(session.id, event, session));
  // Kept apart from the stored events, as the ledger of a stopped turn is made from the tool rows
  // of this turn alone.
  const toolRows: SessionEvent[] = [];
  const observer = createTurnObserver();
  const usage = createUsageMeter();
  let outcome: TurnEpisode["outcome"] = "completed";
  let result: TurnResult | null = null;
  let folder = "";
  try {
    // Inside the try, so that a failure while preparing is also shown in the chat as an error and
    // still frees the session.
    const prepared = prepareTurn(options, session, request, append);
    // Taken before the run, so that even a turn that throws is remembered with its folder.
    folder = prepared.cwdHint ?? "";
    result = await runPrepared(options, session, request, {
      ...prepared,
      usage,
      onEvent(event) {
        observer.onEvent(event);
        if (event.type === "tool_call" || event.type === "tool_result") toolRows.push(event);
        append(event);
      },
    });
    // A truncated turn counts as stopped too, and so gets a ledger of what its tools did.
    if (result.stopped || result.truncated) outcome = "stopped";
  } catch (error) {
    outcome = "error";
    services.recordException(error, "main:chat");
    append({ type: "error", text: describeTurnError(error) });
    services.record("turn_error");
  }

  // Cleared before "idle" is announced; a listener that starts the next turn right away would
  // otherwise be refused.
  session.busy = false;
  const turnMs = Date.now() - startedAt;
  // When a new chat has taken over, its own turn may be running, and "idle" from the old one would
  // hide that.
  if (state.current === session) announceBusy("idle");
  services.record("turn_done");
  // The flag covers a user's stop that ended the run in an error, where the outcome alone wouldn't
  // tell.
  if (session.stopped || outcome === "stopped") {
    const ledger = stoppedTurnLedger(toolRows);
    append({ type: "ledger", ledger, summary: stoppedTurnSummary(ledger) });
    services.record("turn_stopped", { unknown: ledger.counts.unknown });
  }
  rememberTurn(options, session, { observer, usage, outcome, result, turnMs, folder });
  attempt(log, "no next actions", () => {
    // Read back from the store after the ledger was appended, so that the suggestions can take
    // account of it.
    const suggestions = options.nextActions?.(services.sessions.read(session.id)) ?? [];
    if (suggestions.length > 0) append({ type: "next_actions", suggestions });
  });
  attempt(log, "suggestions not refreshed", () => options.refreshSuggestions?.());
}

/**
 * Turns the message into the full request for a run. The order counts: the ask is read first,
 * since its signature leads to the memory, the memory and the user's choices lead to the folder,
 * and the folder goes into the context.
 */
function prepareTurn(
  options: ChatTurnOptions,
  session: ChatSession,
  request: ChatTurnRequest,
  append: (event: SessionEvent) => void,
): TurnRequest {
  const { services, feedback, decider } = options;
  const { home } = services;
  const { capture, voice = false, contextExtra = "" } = request;
  const { context, messages } = session;
  const isFirst = messages.length === 0;
  // Mentions are rendered for the stored event only; the request gets the prompt without that
  // rendering.
  append({ type: "user_prompt", text: renderToolMentions(request.prompt) });
  services.record("turn_start", { first: isFirst, withImage: isFirst && Boolean(capture), voice });
  if (isFirst) tellSpeculation(options, request);

  let { prompt } = request;
  let isProposed = false;
  // A follow-up such as "now the other one" says little by itself, so later turns keep the
  // signature of the first ask. It is made again only while there is none.
  if (isFirst || !session.signature) {
    const understood = readAsk(services, session, prompt, append);
    prompt = understood.prompt;
    isProposed = understood.isProposed;
    // Made from the resolved prompt, so that a vague ask is remembered under what it was taken to
    // mean.
    session.signature = askSignature(services, context, prompt);
  }
  const { signature } = session;
  if (request.modelOverride && request.modelOverride !== session.modelOverride) {
    const model = request.modelOverride;
    session.modelOverride = model;
    attempt(services.log, "model not stored", () => services.sessions.setModel(session.id, model));
  }
  // A picked place counts only as the memory confirms it; with null, the choice below goes on as
  // if none was picked.
  const destination = request.destination
    ? remembered(services, (memory) => memory.verifyDestination(request.destination as string), null)
    : null;
  // The first that is set wins: the folder of this request, then that of the session, then the
  // picked destination.
  const chosen = placePath(request.cwdOverride || session.cwdOverride || destination?.locator, home);
  // A habit is followed only on a first ask, and neither against a folder that was chosen nor
  // while the user is still being shown several readings.
  const place = isFirst && !isProposed && !chosen ? usualPlace(services, signature, prompt, append) : null;
  // The answer when the memory has nothing to give: no text and no destinations, so the turn runs
  // without them.
  const empty: RetrievalSlice = { text: "", served: { destinations: 0 } };
  const recalled = signature
    ? remembered(services, (memory) => memory.retrieval(signature, { preselect: place }), empty)
    : empty;
  const precedents = signature
    ? remembered(services, (memory) => memory.recall(signature).precedents, [])
    : [];

  const earlier = sessionFolder(services, session.id);
  const folder = turnFolder(services, { context, signature, prompt, chosen, place, earlier });
  // A folder that can't be used becomes an empty hint instead of a path that commands would fail
  // in.
  const cwd = folder.usable && folder.path ? folder.path : "";
  // Replaced on each turn, so a path named in an earlier message doesn't count as named when calls
  // of this turn are decided.
  session.namedPlaces = extractPaths(prompt, home);
  // A remembered folder with the same path is the session simply going on. Only a real change is
  // stored and told, so the chat doesn't repeat its folder on every turn.
  const goesOn = folder.source === "remembered" && folder.path === session.workingDirectory?.path;
  if (!goesOn && !sameWorkingFolder(session.workingDirectory, folder)) {
    session.workingDirectory = folder;
    tellFolder(services, session.id, folder, append);
  }
  const offerNote = session.feedbackRoute === "offer" ? (feedback?.offerNote ?? "") : "";
  const texts = [recalled.text, contextExtra, offerNote];
  return {
    client: services.client(),
    messages,
    prompt,
    context,
    ...(isFirst &&
      capture && {
        screenshotDataUrl: capture.dataUrl,
        capturePngDataUrl: capture.png
          ? `data:image/png;base64,${Buffer.from(capture.png).toString("base64")}`
          : undefined,
      }),
    imageDataUrls: request.imageDataUrls,
    registry: services.registry(),
    // Bound to this turn's session, whose approvals and stop apply even after another chat has
    // become current.
    decide: (call) => decideChatCall(services, decider, feedback, session, call),
    contextSlice: contextSlice(services, { folder: cwd, context, texts, prompt }),
    cwdHint: cwd,
    signal: session.controller.signal,
    capabilities: services.capabilities,
    maxRounds: clampRoundBudget(services.settings().roundBudget),
    installed: services.installed?.(),
    hasDestinations: recalled.served.destinations > 0,
    instincts: request.sessionMeta?.trigger ? null : usualTools(services, signature, precedents),
    modelOverride: session.modelOverride,
    traceModel: services.traceModel,
  };
}

/** The decision on one call of a chat turn. */
export async function decideChatCall(
  services: Pick<TurnServices, "record">,
  decider: ApprovalDeciderService,
  feedback: FeedbackRouting | undefined,
  session: ChatSession,
  call: DecideRequest,
): Promise<unknown> {
  // A stop outranks everything, so nobody is asked to approve a call of a turn that is ending. A
  // misfiled complaint is denied next, before the approval rules could allow it.
  if (session.stopped) return "deny";
  if (feedback?.isMisfiling(session.feedbackRoute, call)) {
    services.record("feedback_misfiling_blocked");
    return "deny";
  }
  return decideChatToolCall(decider, call, {
    sessionId: session.id,
    named: session.namedPlaces,
    sessionApproval: session.sessionApproval,
    signal: session.controller.signal,
  });
}

function tellSpeculation(
  { services, speculationOutcome }: ChatTurnOptions,
  { speculationSurface, prompt }: ChatTurnRequest,
): void {
  // Outcomes are recorded only when the message came from a suggestion and the setting is exactly
  // true.
  if (!speculationSurface || services.settings().speculation !== true) return;
  const outcome = speculationOutcome?.(speculationSurface, prompt);
  if (outcome) services.record("speculation_outcome", { surface: speculationSurface, ...outcome });
}

/** A vague ask is read as it was always meant here; where that isn't clear, the user is shown the readings. */
function readAsk(
  services: TurnServices,
  { context }: ChatSession,
  prompt: string,
  append: (event: SessionEvent) => void,
): { prompt: string; isProposed: boolean } {
  const signature = askSignature(services, context, prompt);
  const asGiven = { prompt, isProposed: false };
  // Without a signature, or when the ask is clear, the prompt goes on untouched.
  if (!signature || !remembered(services, (memory) => memory.isVague(signature), false)) return asGiven;
  const reading = remembered(services, (memory) => memory.usualReading(signature), null);
  // One usual reading replaces the prompt. The added event shows the user what the words were
  // taken to mean.
  if (reading) {
    append({ type: "user_prompt", text: `↳ ${reading} — resolved from what you usually do here` });
    services.record("intent_resolved", { auto: true });
    return { prompt: reading, isProposed: false };
  }
  const candidates = remembered(
    services,
    (memory) => memory.ambiguity(signature, memory.recall(signature).precedents),
    [],
  );
  if (candidates.length === 0) return asGiven;
  append({ type: "did_you_mean", original: prompt, candidates });
  services.record("intent_disambiguated", { candidates: candidates.length });
  // The turn still runs with the user's own words; the flag only keeps prepareTurn from also
  // picking a usual place for an ask that isn't settled.
  return { prompt, isProposed: true };
}

function runPrepared(
  { services, state, announceBusy }: ChatTurnOptions,
  session: ChatSession,
  { effortClass }: ChatTurnRequest,
  prepared: TurnRequest,
): Promise<TurnResult> {
  const request = { ...prepared, sessionId: session.id };
  if (!effortClass) return runAppTurn(services, request);
  return runWithEffortEscalation(request, effortClass, {
    // Every run at another effort goes through the same path as a plain turn.
    run: (atEffort) => runAppTurn(services, atEffort),
    settingsRoundBudget: services.settings().roundBudget,
    onEscalation(escalation, from) {
      services.log(`morvane-mivo: effort escalation ${from} -> ${escalation.to}: ${escalation.reason}`);
      // An escalation is shown only while this chat is the current one, though the log gets it
      // either way.
      if (state.current === session) announceBusy("running", escalation);
    },
  });
}

/**
 * What a finished turn leaves behind for the memory. The result is null when the turn threw.
 */
interface TurnEnd {
  observer: TurnObserver;
  usage: UsageMeter;
  outcome: TurnEpisode["outcome"];
  result: TurnResult | null;
  turnMs: number;
  folder: string;
}

function rememberTurn(
  { services }: ChatTurnOptions,
  { id, signature, context, origin, unattended }: ChatSession,
  { observer, usage, outcome, result, turnMs, folder }: TurnEnd,
): void {
  // Without a signature there is nothing to file the turn under, and an ephemeral session leaves
  // no trace in the memory.
  if (!signature || services.sessions.isEphemeral(id)) return;
  const tools = observer.tools();
  // The folder that the commands were seen to use is better evidence than the one hinted at before
  // the run.
  const worked = observer.commandFolder() ?? folder;
  const effort = result && effortMetadata(result, turnMs);
  const record = (memory: TurnMemory) => {
    const skill = services.routineSkill?.(tools);
    // The folder is kept only if a command ran and it wasn't the home folder. A turn that only
    // read files stores null, and so does one whose commands ran in the home folder.
    memory.record({
      signature,
      tools: [...tools],
      outcome,
      cwd: tools.has("run_command") && worked !== services.home ? worked || null : null,
      observations: observer.observations(),
      context,
      ...(origin !== null && { origin }),
      unattended,
      usage: { ...usage.snapshot(), turnMs },
      ...(effort && { effort }),
      ...(skill && { skill }),
    });
  };
  remembered(services, record, undefined);
}
