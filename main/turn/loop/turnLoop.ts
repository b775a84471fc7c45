/** One turn of the agent: asks the model, runs the tools it calls, and repeats until there is an answer. */

import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import {
  openPlanSteps,
  type PlanStep,
  unfinishedPlanNotice,
  unfinishedPlanNudge,
} from "../../../common/sessions/planBoard.ts";
import { fenceThirdPartyText, modelAuthor } from "../../../common/text/fences.ts";
import { joinPromptParts } from "../../../common/text/text.ts";
import { handleCalls } from "../calls/callBatches.ts";
import { runImmediate } from "../calls/immediateRun.ts";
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
import {
  type CallIssue,
  detectUnparsedCallSyntax,
  findUnusableCalls,
  parseToolCalls,
  replyReasoning,
  replyText,
} from "../state/toolCallParsing.ts";
import { addGeneratedTokens, checkTurnBudget, turnBudget } from "../state/turnBudget.ts";
import { exhaustionReply, stopReply } from "../state/turnEnds.ts";
import { endNotice } from "../state/turnNotices.ts";
import type { TurnRequest, TurnResult, TurnRunner } from "../state/turnRequest.ts";
import { type TurnScope, takeTiming } from "../state/turnScope.ts";
import { findStall } from "../state/turnSteps.ts";
import { compactConversation, compactionPrompt, compactionSystemText, isAbortError } from "./compaction.ts";
import { askModel, type Reply } from "./modelRound.ts";
import { askWithFewerPictures } from "./refusedPictures.ts";
import { setUpTurn, type TurnSetup } from "./turnSetup.ts";

const defaultMaxRounds = 16;
const shortenedText = "Your message was too long for the model, so Mivo left out a part from its middle.";

/** `runNested` runs the turns that tools ask for. */
export async function runTurn(request: TurnRequest, runNested: TurnRunner): Promise<TurnResult> {
  const setup = setUpTurn(request, runNested);
  const { turn, plan, checkModelUse } = setup;
  const { messages, now, signal, registry } = turn;
  const names = registry.names();
  const startedAt = now();
  const budget = turnBudget(request.resourceBudget);
  const waitedBefore = turn.usage.waitedMs();
  /** Waiting for the user or for another agent doesn't count, also where a tool's own turn waited. */
  const waitedMs = () => turn.usage.waitedMs() - waitedBefore;
  const notes = connectorNotes(request, setup);
  if (!(await startConversation(request, setup, notes.forModel, startedAt))) return stopReply(turn);

  const { prompt, screenshotDataUrl, imageDataUrls = [], maxRounds = defaultMaxRounds } = request;
  const hasImage = Boolean(screenshotDataUrl) || imageDataUrls.length > 0;
  const mentions = resolveToolMentions({ prompt, hasImage, registry });
  if (mentions.mode === "immediate") return runImmediate(turn, mentions.tool);

  /** The place of the user's new message. */
  const own = messages.length - 1;
  const tell = (note: string) => {
    // What a tool reads of a turn of its own holds no word to the user.
    if (request.outerCallId || notes.forUser.includes(note)) return;
    notes.forUser = joinPromptParts(note, notes.forUser);
  };
  let committedTokens: number | null = null;
  let isNudged = false;
  const exhaustion = () =>
    checkTurnBudget({ elapsedMs: now() - startedAt - waitedMs(), committedTokens, budget });

  for (let round = 0; round < maxRounds; round++) {
    if (signal?.aborted) return stopReply(turn);
    const early = exhaustion();
    if (early) return exhaustionReply(turn, early, round, plan.steps());
    checkModelUse();

    let reply: Reply;
    const ask = () => askModel(request, turn, round, round === 0 ? mentions.forceTools : []);
    try {
      reply = await askWithFewerPictures(ask, { messages, own, tell });
    } catch (error) {
      if (signal?.aborted || isAbortError(error)) return stopReply(turn);
      throw error;
    }
    if (!reply.sent.includes(messages[own] as ChatMessage)) tell(shortenedText);
    committedTokens = addGeneratedTokens(committedTokens, reply.usage);
    const calls = parseToolCalls(reply.message, names);
    const earlierIssues = turn.issues.length;
    turn.issues.push(...findUnusableCalls(reply.message, names, reply.finishReason));

    if (calls.length === 0) {
      const open = openPlanSteps(plan.steps());
      if (open.length === 0 || isNudged || round >= maxRounds - 1) {
        return answer(turn, reply, { round, open, offerNotes: notes.forUser, earlierIssues });
      }
      isNudged = true;
      messages.push(
        { role: "assistant", content: answerText(turn, reply.message) },
        { role: "user", content: unfinishedPlanNudge(open) },
      );
      if (turn.timing) turn.carriedRounds.push(turn.timing);
      continue;
    }

    const content = replyText(reply.message);
    messages.push({ role: "assistant", content, tool_calls: calls.map(({ wire }) => wire) });
    if (!(await handleCalls(turn, round, calls))) return stopReply(turn);
    const late = exhaustion();
    if (late) return exhaustionReply(turn, late, round + 1, plan.steps());
    const stall = findStall(turn.steps);
    if (stall) return exhaustionReply(turn, { kind: "progress", stall }, round + 1, plan.steps());
  }
  return exhaustionReply(turn, { kind: "rounds", maxRounds }, maxRounds, plan.steps());
}

interface ConnectorNotes {
  forModel: string[];
  forUser: string;
}

/** Connectors that would have helped. Their presence counts, also when this turn may not use their tools. */
function connectorNotes({ prompt, offerCatalog }: TurnRequest, { turn, given }: TurnSetup): ConnectorNotes {
  const { platform, hasBin } = turn.toolCtx;
  const registeredTools = given.names();
  const asked = renderToolMentions(prompt);
  const offer = connectorOffer(asked, { platform, hasBin, registeredTools, catalog: offerCatalog });
  const gap = routeGap(asked, { registeredTools, catalog: offerCatalog });
  return {
    forModel: [offer ? offerNoteForModel(offer) : "", gap ? gapNoteForModel(gap) : ""],
    forUser: joinPromptParts(offer && offerNoteForUser(offer), gap && gapNoteForUser(gap)),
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
  prepareSystemMessage(messages, settled, {
    now: startedAt,
    hasTools: registry.names().size > 0,
    hasTool: (name) => registry.has(name) && registry.get(name)?.enabled !== false,
    canRequestTool: registry.has("request_tool"),
    hasWorkingDirectory: cwd !== "",
    workingDirectory: cwd,
  });
  const message = userMessage(messages, { prompt, context, screenshotDataUrl, imageDataUrls });
  try {
    const compacted = await compactConversation([...messages, message], {
      stateKey: messages,
      window: turn.window(),
      tools: registry.wire({ env: turn.availability }),
      signal,
      onStatus: emit,
      workspaceDir: request.workspaceDir,
      async summarize(replaced) {
        if (!complete) throw new Error("no model completer is available for context compaction");
        return complete({ system: compactionSystemText, user: compactionPrompt(replaced) });
      },
    });
    messages.splice(0, messages.length, ...compacted.messages);
    return true;
  } catch (error) {
    if (!signal?.aborted && !isAbortError(error)) throw error;
    messages.push(message);
    return false;
  }
}

/** The reply's text; tool-call syntax in it is an issue and not an answer. */
function answerText({ issues }: TurnScope, message: ChatMessage): string {
  const text = replyText(message) ?? "";
  const unparsed = detectUnparsedCallSyntax(text);
  if (!unparsed) return text;
  issues.push(unparsed);
  return "";
}

interface AnswerEnd {
  round: number;
  /** The steps of the plan that are not done. */
  open: readonly PlanStep[];
  offerNotes: string;
  /** How many of the turn's issues are of earlier replies. */
  earlierIssues: number;
}

function answer(
  turn: TurnScope,
  { message, finishReason }: Reply,
  { round, open, offerNotes, earlierIssues }: AnswerEnd,
): TurnResult {
  const { issues, ranTools, messages, emit, usage } = turn;
  const said = answerText(turn, message);
  const incomplete = incompleteAnswer(issues, finishReason, said);
  const notices = [
    incomplete && endNotice(issues, { ranTools, finishReason }),
    open.length > 0 && unfinishedPlanNotice(open),
  ].filter(Boolean);
  const text =
    notices.length > 0
      ? fenceThirdPartyText(joinPromptParts(...notices, offerNotes), {
          author: modelAuthor,
          text: said,
          separator: "\n\n",
        })
      : joinPromptParts(said, offerNotes);
  const reasoning = replyReasoning(message);
  messages.push({ role: "assistant", content: text });
  emit({
    type: "assistant_done",
    text,
    ...(reasoning && { reasoning }),
    ...(incomplete && { incomplete }),
    ...takeTiming(turn),
  });
  const isCutShort = incompleteAnswer(issues.slice(earlierIssues), finishReason, said) !== null;
  return { text, rounds: round, usage: usage.snapshot(), ...(isCutShort && { incomplete: true }) };
}

function incompleteAnswer(
  [issue]: readonly CallIssue[],
  finishReason: string | null,
  text: string,
): { reason: string; tool: string | null } | null {
  if (issue) return issue;
  if (finishReason === "length") return { reason: "cut_off", tool: null };
  return text.trim() ? null : { reason: "no_answer", tool: null };
}
