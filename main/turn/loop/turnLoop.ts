/** One turn of the agent: asks the model, runs the tools it calls, and repeats until there is an answer. */

import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import { openPlanSteps, unfinishedPlanNudge } from "../../../common/sessions/planBoard.ts";
import { joinPromptParts } from "../../../common/text/text.ts";
import { handleCalls } from "../calls/callBatches.ts";
import { runImmediate } from "../calls/immediateRun.ts";
import { readReply } from "../calls/replyReading.ts";
import { renderToolMentions, resolveToolMentions } from "../prompt/toolMentions.ts";
import { prepareSystemMessage, userMessage } from "../prompt/turnMessages.ts";
import {
  connectorOffer,
  gapNoteForModel,
  gapNoteForUser,
  offerNoteForModel,
  offerNoteForUser,
  routeGap,
} from "../state/connectorOffers.ts";
import { addGeneratedTokens, checkTurnBudget, turnBudget } from "../state/turnBudget.ts";
import { answerReply, exhaustionReply, stopReply, tellHeldAnswer } from "../state/turnEnds.ts";
import type { TurnRequest, TurnResult, TurnRunner } from "../state/turnRequest.ts";
import { findStall } from "../state/turnSteps.ts";
import { compactConversation, compactionPrompt, compactionSystemText, isAbortError } from "./compaction.ts";
import { askModel, type Reply } from "./modelRound.ts";
import { askWithFewerPictures } from "./refusedPictures.ts";
import { setUpTurn, type TurnSetup } from "./turnSetup.ts";

/**
 * A round is one answer of the model together with the tools it calls. An answer without calls
 * that the turn sends back also uses one up.
 */
const defaultMaxRounds = 16;
/** The tools that write files. */
const fileTools = new Set(["write_file", "edit_file", "multi_edit", "transform_image"]);
const shortenedText = "Your message was too long for the model, so Mivo left out a part from its middle.";

/** `runNested` runs the turns that tools ask for. */
export async function runTurn(request: TurnRequest, runNested: TurnRunner): Promise<TurnResult> {
  // Stands outside the try, as the handler needs the finished setup. Before that no answer can
  // have been held back.
  const setup = setUpTurn(request, runNested);
  try {
    return await runRounds(request, setup);
  } catch (error) {
    // An answer held back for an unfinished plan would be lost with the error, so the user gets it
    // before the error goes on.
    tellHeldAnswer(setup.turn);
    throw error;
  }
}

/**
 * Each pass asks the model once. Calls are run and their results lead to the next pass; a reply
 * without calls ends the turn, unless it is a slip to be mended or the plan is still open. A stop
 * by the user, a spent budget, a stall and the last round end it too, each with a reply of its
 * own.
 */
async function runRounds(request: TurnRequest, setup: TurnSetup): Promise<TurnResult> {
  const { turn, plan, checkModelUse } = setup;
  const { messages, now, signal, registry } = turn;
  const names = registry.names();
  const startedAt = now();
  const budget = turnBudget(request.resourceBudget);
  // The usage may already hold waiting from before this turn. With 5 seconds then and 65 now, this
  // turn waited 60.
  const waitedBefore = turn.usage.waitedMs();
  /** Waiting for the user or for another agent doesn't count, also where a tool's own turn waited. */
  const waitedMs = () => turn.usage.waitedMs() - waitedBefore;
  // Needed before the conversation starts, because the model's notes go into the system message.
  // The user's notes wait for the final answer.
  const notes = connectorNotes(request, setup);
  if (!(await startConversation(request, setup, notes.forModel, startedAt))) return stopReply(turn);

  const { prompt, screenshotDataUrl, imageDataUrls = [], maxRounds = defaultMaxRounds } = request;
  const hasImage = Boolean(screenshotDataUrl) || imageDataUrls.length > 0;
  const mentions = resolveToolMentions({ prompt, hasImage, registry });
  if (mentions.mode === "immediate") return runImmediate(turn, mentions.tool);

  /** The place of the user's new message. */
  const own = messages.length - 1;
  /** For the user, before the answer's other notes. */
  const told: string[] = [];
  const tell = (note: string) => {
    // What a tool reads of a turn of its own holds no word to the user.
    if (!request.outerCallId && !told.includes(note)) told.unshift(note);
  };
  let committedTokens: number | null = null;
  let isNudged = false;
  const exhaustion = () =>
    checkTurnBudget({ elapsedMs: now() - startedAt - waitedMs(), committedTokens, budget });

  for (let round = 0; round < maxRounds; round++) {
    if (signal?.aborted) return stopReply(turn);
    const early = exhaustion();
    // The current round hasn't begun, so its index is the number of rounds done.
    if (early) return exhaustionReply(turn, early, round, plan.steps());
    checkModelUse();

    let reply: Reply;
    // Tools that the prompt names are forced only at the start. If they were forced in each round,
    // the model could never just answer.
    const forceTools = round === 0 ? mentions.forceTools : [];
    // The program itself may have said something in the user's name since.
    const ask = () => askModel(request, turn, round, { asked: messages[own], forceTools });
    try {
      reply = await askWithFewerPictures(ask, { messages, own, tell });
    } catch (error) {
      if (signal?.aborted || isAbortError(error)) return stopReply(turn);
      throw error;
    }
    // Compares by identity: if the message sent isn't the very object in the list, a shortened
    // copy took its place.
    if (!reply.sent.includes(messages[own] as ChatMessage)) tell(shortenedText);
    committedTokens = addGeneratedTokens(committedTokens, reply.usage);
    const said = readReply(reply, names, turn);
    const { calls } = said;
    const isLast = round >= maxRounds - 1;

    // A reply without calls that may be tried again takes the other branch, where its messages
    // tell the model what to mend. In the last round nobody would read them, so the turn ends with
    // what there is.
    if (calls.length === 0 && (!said.mayTryAgain || isLast)) {
      const open = openPlanSteps(plan.steps());
      // The model is reminded of open steps once. After that, or with no round left, the answer
      // goes out with the open steps named.
      if (open.length === 0 || isNudged || isLast) {
        // What was done in the user's own files needed no connector.
        const hasWritten = turn.steps.some(({ tool, outcome }) => outcome === "ok" && fileTools.has(tool));
        const offerNotes = joinPromptParts(...told, !hasWritten && notes.offer, notes.gap);
        return answerReply(turn, reply, { round, open, offerNotes, said: said.text });
      }
      isNudged = true;
      // Kept on the turn so that each way of ending can still show it, also when a later request
      // fails.
      turn.heldAnswer = said.text;
      messages.push(
        { role: "assistant", content: said.text },
        { role: "user", content: unfinishedPlanNudge(open) },
      );
    } else messages.push(...said.messages);
    if (calls.length === 0) {
      // No tool ran in this round, so its timing is kept for the event that closes the turn.
      if (turn.timing) turn.carriedRounds.push(turn.timing);
      continue;
    }

    if (!(await handleCalls(turn, round, calls))) return stopReply(turn);
    // Checked again because the tools may have used up the budget. This round is complete now,
    // hence the added one.
    const late = exhaustion();
    if (late) return exhaustionReply(turn, late, round + 1, plan.steps());
    // Looks at the steps of the whole turn: the same failing call with the same outcome in rounds
    // 0, 1 and 2 ends it with 3 rounds.
    const stall = findStall(turn.steps);
    if (stall) return exhaustionReply(turn, { kind: "progress", stall }, round + 1, plan.steps());
  }
  // Reached when the last round still called tools. Their results are stored, but the model isn't
  // asked again.
  return exhaustionReply(turn, { kind: "rounds", maxRounds }, maxRounds, plan.steps());
}

interface ConnectorNotes {
  /**
   * Empty when there is nothing to offer, and then left out of the answer's notes.
   */
  forModel: string[];
  /** For the user. */
  offer: string;
  gap: string;
}

/** Connectors that would have helped. Their presence counts, also when this turn may not use their tools. */
function connectorNotes({ prompt, offerCatalog }: TurnRequest, { turn, given }: TurnSetup): ConnectorNotes {
  const { platform, hasBin } = turn.toolCtx;
  // Taken from the tools given to the turn and not from those it may use, so a connector that is
  // there but barred isn't offered as if it were missing.
  const registeredTools = given.names();
  const asked = renderToolMentions(prompt);
  const offer = connectorOffer(asked, { platform, hasBin, registeredTools, catalog: offerCatalog });
  const gap = routeGap(asked, { registeredTools, catalog: offerCatalog });
  return {
    forModel: [offer ? offerNoteForModel(offer) : "", gap ? gapNoteForModel(gap) : ""],
    offer: offer ? offerNoteForUser(offer) : "",
    gap: gap ? gapNoteForUser(gap) : "",
  };
}

/** Adds the new messages and makes room for them; false when the user stopped meanwhile. */
async function startConversation(
  request: TurnRequest,
  { turn, complete }: TurnSetup,
  connectorNotes: readonly string[],
  startedAt: number,
): Promise<boolean> {
  const { messages, registry, emit, signal, cwd } = turn;
  const { context = {}, prompt, screenshotDataUrl, imageDataUrls, contextSlice = "" } = request;
  const { installed, hasDestinations, customInstructions, mcpPrompts, includePlanPrompt } = request;
  const settled = {
    context,
    switches: {
      hasScreenshot: Boolean(screenshotDataUrl),
      installed,
      hasDestinations,
      customInstructions,
      mcpPrompts,
      includePlanPrompt,
    },
    notes: [contextSlice, ...connectorNotes],
  };
  // Comes before compaction, so that the system message is counted in what has to fit the window.
  prepareSystemMessage(messages, settled, {
    now: startedAt,
    hasTools: registry.names().size > 0,
    hasTool: (name) =>
      registry.get(name)?.enabled !== false && registry.availability(name, turn.availability).available,
    canRequestTool: registry.has("request_tool"),
    hasWorkingDirectory: cwd !== "",
    workingDirectory: cwd,
  });
  const message = userMessage(messages, { prompt, context, screenshotDataUrl, imageDataUrls });
  try {
    // Works on a copy with the new message at its end. The list itself stays as it was until this
    // succeeds.
    const compacted = await compactConversation([...messages, message], {
      stateKey: messages,
      window: turn.window(),
      tools: registry.wire({ env: turn.availability }),
      signal,
      onStatus: emit,
      workspaceDir: request.workspaceDir,
      async summarize(replaced) {
        // Thrown only when a summary is really needed, so a short conversation works without a
        // completer.
        if (!complete) throw new Error("no model completer is available for context compaction");
        return complete({ system: compactionSystemText, user: compactionPrompt(replaced) });
      },
    });
    // Changes the list in place: the turn holds this same array, and it is also the key of the
    // compaction state.
    messages.splice(0, messages.length, ...compacted.messages);
    return true;
  } catch (error) {
    if (!signal?.aborted && !isAbortError(error)) throw error;
    // After a stop the user's message still joins the conversation, uncompacted. With any other
    // error it is not added.
    messages.push(message);
    return false;
  }
}
