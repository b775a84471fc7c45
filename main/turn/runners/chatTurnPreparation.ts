/** Finds out what a message of the user asks for and where, and makes the turn's request of it. */

import type { EffortClass } from "../../../common/sessions/effortClass.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import type { SessionStart } from "../../../common/sessions/sessionRows.ts";
import { sameWorkingFolder } from "../../../common/sessions/workingFolder.ts";
import { extractPaths } from "../../core/files/workingFolder.ts";
import { type ApprovalDeciderService, decideChatToolCall } from "../approval/approvalDecider.ts";
import type { ApprovalGrounds } from "../approval/toolCallDecision.ts";
import { renderToolMentions } from "../prompt/toolMentions.ts";
import { attempt } from "../state/attempt.ts";
import type { DecideRequest, TurnRequest } from "../state/turnRequest.ts";
import { type ChatAsk, readChatAsk } from "./chatAsk.ts";
import type { ChatSession, ChatState, FeedbackRoute } from "./chatSession.ts";
import { placePath, tellFolder } from "./turnFolder.ts";
import { askFields, buildInstincts, recallWork, remembered, tellUsualPlace } from "./turnRecall.ts";
import { capturePart, contextSlice, programPart } from "./turnRequestParts.ts";
import type { TurnCapture, TurnServices } from "./turnServices.ts";

export interface ChatTurnRequest {
  prompt: string;
  /** Starts a new session. */
  capture?: TurnCapture | null;
  imageDataUrls?: string[];
  sessionContext?: TurnCapture["context"];
  forceNew?: boolean;
  voice?: boolean;
  /** A place that the user picked for this ask. */
  destination?: string;
  cwdOverride?: string;
  contextExtra?: string;
  modelOverride?: string;
  sessionMeta?: SessionStart;
  /** Where the suggestion stood that the user took. */
  speculationSurface?: string;
  effortClass?: EffortClass;
  /** Where the message comes from; default the desktop. */
  grounds?: ApprovalGrounds;
  /** Another program asks for it: what it shows takes the keyboard from nobody. */
  quiet?: boolean;
}

/** Messages about the program itself, which go to its makers and not to the agent. */
export interface FeedbackRouting {
  route(prompt: string): { route: FeedbackRoute; description: string };
  openForm(capture: TurnCapture | null, description: string, options: { quiet?: boolean }): void;
  /** Told to the model with a complaint. */
  offerNote: string;
  /** The call would file the complaint into an issue tracker. */
  isMisfiling(route: FeedbackRoute, call: { name: string; command: string | null }): boolean;
}

export interface ChatPreparation {
  services: TurnServices;
  state: ChatState;
  decider: ApprovalDeciderService;
  feedback?: FeedbackRouting;
}

/** What the turn is to do and where, told to the user as it becomes clear. */
export function prepareChatTurn(
  options: ChatPreparation,
  session: ChatSession,
  request: ChatTurnRequest,
  append: (event: SessionEvent) => void,
): TurnRequest {
  const { services, state, feedback } = options;
  const { home } = services;
  const { capture, voice = false, contextExtra = "", destination } = request;
  const { context, messages, news } = session;
  messages.push(...news.splice(0));
  const isFirst = messages.length === 0;
  const images = request.imageDataUrls?.length;
  const text = renderToolMentions(request.prompt);
  const typed = text === request.prompt ? {} : { typed: request.prompt };
  append({ type: "user_prompt", text, ...typed, ...(images && { images }) });
  services.record("turn_start", { first: isFirst, withImage: isFirst && Boolean(capture), voice });
  if (isFirst) tellSpeculation(services, request);

  const { modelOverride } = request;
  const choice = modelOverride
    ? state.choices.set(session.id, { model: modelOverride })
    : state.choices.of(session.id);
  const picked = destination
    ? remembered(services, (memory) => memory.verifyDestination(destination), null)
    : null;
  const asked = readChatAsk(services, {
    sessionId: session.id,
    context,
    prompt: request.prompt,
    chosen: placePath(request.cwdOverride || choice.folder || picked?.locator, home),
    isFirst,
    before: session.signature,
    hasOnlyGreeted: session.hasOnlyGreeted,
    // So it does beside a picture or a copied text, and in a trigger.
    isLiteral: Boolean(images || contextExtra || request.sessionMeta?.trigger),
  });
  const { folder, usual, signature, beginsWork } = asked;
  const prompt = asked.reading ?? request.prompt;
  tellMeaning(services, request.prompt, asked, append);
  tellUsualPlace(services, usual, prompt, append);
  session.signature = signature;
  session.hasOnlyGreeted = asked.hasOnlyGreeted;
  const cwd = folder.usable && folder.path ? folder.path : "";
  const recalled = recallWork(services, signature, { preselect: usual, folder: cwd });
  if (beginsWork) {
    // What was settled for a greeting is settled anew for the task.
    const greeted = messages.findIndex(({ role }) => role === "system");
    if (greeted >= 0) messages.splice(greeted, 1);
  }
  if (beginsWork || session.instincts === undefined) {
    const isTrigger = Boolean(request.sessionMeta?.trigger);
    session.instincts = isTrigger ? null : buildInstincts(services, signature, recalled.precedents);
  }
  // The agent is told to read there what was too long for an answer.
  const outputs = services.sessions.workspaceDir(session.id);
  session.namedPlaces = [...extractPaths(prompt, home), outputs];
  const goesOn = folder.source === "remembered" && folder.path === session.workingDirectory?.path;
  if (!goesOn && !sameWorkingFolder(session.workingDirectory, folder)) {
    session.workingDirectory = folder;
    tellFolder(services, session.id, folder, append);
  }
  const offerNote = session.feedbackRoute === "offer" ? (feedback?.offerNote ?? "") : "";
  const texts = [recalled.text, contextExtra, offerNote];
  return {
    ...programPart(services),
    messages,
    prompt,
    context,
    ...(isFirst && capture && capturePart(capture)),
    imageDataUrls: request.imageDataUrls,
    rules: {
      decide: (call) => chatDecide(options, session, request.grounds, call),
      named: session.namedPlaces,
    },
    contextSlice: contextSlice(services, { folder: cwd, texts, prompt }),
    cwdHint: cwd,
    signal: session.controller.signal,
    hasDestinations: recalled.served.destinations > 0,
    instincts: session.instincts,
    modelOverride: choice.model,
  };
}

/** The decision on one call of a chat turn. */
async function chatDecide(
  { services, state, decider, feedback }: ChatPreparation,
  session: ChatSession,
  grounds: ApprovalGrounds | undefined,
  call: DecideRequest,
): Promise<unknown> {
  if (session.stopped) return "deny";
  if (feedback?.isMisfiling(session.feedbackRoute, call)) {
    services.record("feedback_misfiling_blocked");
    return "deny";
  }
  return decideChatToolCall(decider, call, {
    sessionId: session.id,
    named: session.namedPlaces,
    props: askFields(services, session.signature, session.context),
    // Also while a turn runs, the user may change how much it asks.
    sessionApproval: state.choices.of(session.id).approval,
    signal: session.controller.signal,
    grounds,
  });
}

function tellSpeculation(services: TurnServices, { speculationSurface, prompt }: ChatTurnRequest): void {
  const { suggestions, settings, log } = services;
  if (!speculationSurface || settings().speculation !== true) return;
  const recall = () => suggestions?.outcome?.(speculationSurface, prompt) ?? null;
  const outcome = attempt(log, "suggestions not compared", recall, null);
  if (outcome) services.record("speculation_outcome", { surface: speculationSurface, ...outcome });
}

/** A vague ask is read as it was always meant here; where that isn't clear, the user is shown the readings. */
function tellMeaning(
  services: TurnServices,
  original: string,
  { reading, candidates }: ChatAsk,
  append: (event: SessionEvent) => void,
): void {
  if (reading) {
    append({ type: "user_prompt", text: `↳ ${reading} — resolved from what you usually do here` });
    services.record("intent_resolved", { auto: true });
  } else if (candidates.length > 0) {
    append({ type: "did_you_mean", original, candidates });
    services.record("intent_disambiguated", { candidates: candidates.length });
  }
}
