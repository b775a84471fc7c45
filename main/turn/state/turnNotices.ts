/** What the user reads when a turn ends early, and why. */
import {
  openPlanSteps,
  type PlanStep,
  planStepTexts,
  renderPlan,
} from "../../../common/sessions/planBoard.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { cleanText, countOf, joinPromptParts } from "../../../common/text/text.ts";
import type { CallIssue } from "./toolCallParsing.ts";
import type { TurnExhaustion } from "./turnBudget.ts";
import type { TurnStep } from "./turnSteps.ts";

/**
 * Counts listed lines, not calls: repeats in a row are folded into one line before the limit
 * applies.
 */
const stepListLimit = 8;
const outcomeNotes: Record<TurnStep["outcome"], string> = {
  ok: "",
  failed: " — failed",
  denied: " — you declined it",
  unavailable: " — not available here",
  reported: " — flagged as malformed",
};

/** A tool's name when it looks like one, else empty. */
export function safeToolLabel(name: unknown): string {
  const text = cleanText(name);
  // The name comes from the model's call, so only 1 to 40 word characters, dots, colons or hyphens
  // pass. A name with a space inside or of 41 characters gives "", and the notices then do without
  // it.
  return /^[\w.:-]{1,40}$/.test(text) ? text : "";
}

/**
 * Explains a turn that ended without a usable answer. The first issue picks the sentence and the
 * others are only counted; the finish reason matters only when there are no issues.
 */
export function endNotice(
  issues: readonly CallIssue[],
  { ranTools = false, finishReason }: { ranTools?: boolean; finishReason?: string | null } = {},
): string {
  const [issue] = issues;
  if (!issue) {
    if (finishReason === "length") {
      return "Mivo's reply was cut off at the model's output limit, so this answer stops mid-way. Ask it to continue, or start a new conversation to free up room.";
    }
    // A caller that leaves out ranTools makes the notice say that nothing was run, so it must be
    // passed once a tool has run.
    return `Mivo ended this turn without a reply.${ranTools ? "" : " Nothing was run."}`;
  }
  const name = safeToolLabel(issue.tool);
  // An empty name makes the label empty as well, so it can stand in the sentences below without
  // leaving bare brackets.
  const label = name && ` (${name})`;
  const more = issues.length - 1;
  // Three issues leave two besides the first: " 2 further tool calls were unusable too." A single
  // issue adds nothing.
  const further = more > 0 ? ` ${more} further tool call${more === 1 ? " was" : "s were"} unusable too.` : "";
  // Keyed by reason, so that a new kind of issue doesn't compile until it has a sentence here.
  const texts: Record<CallIssue["reason"], string> = {
    unreadable_arguments: `Mivo produced a tool call${label || ", with no tool name,"} whose arguments could not be read, so that call was not run.`,
    cut_off: `Mivo's reply was cut off at the model's output limit before it finished writing a tool call${label}, so that call was not run. Try a shorter request, or start a new conversation to free up room.`,
    unnamed: "Mivo produced a tool call with no tool name, so that call was not run.",
    unknown_tool: `Mivo tried to use a tool it does not have${label}, so that call was not run.`,
    invalid_arguments: `Mivo produced a tool call${label} whose arguments did not fit the tool, so that call was not run.`,
    unparsed_call_syntax: `Mivo's reply came back as tool-call syntax${label} instead of an answer, so that call was not run and the unreadable reply is not shown. Ask again.`,
  };
  return texts[issue.reason] + further;
}

export function exhaustionNotice(exhaustion: TurnExhaustion): string {
  const goOn =
    'This is a limit on this turn, not a dead end. Say "continue" and I will pick up from here rather than starting again.';
  switch (exhaustion.kind) {
    case "rounds": {
      // Told as a whole number of at least one, so a limit of 0 still reads as one round.
      const rounds = Math.max(1, Math.floor(exhaustion.maxRounds));
      return `I ran out of room before finishing: one message gets ${countOf(rounds, "round")} of tool use, and this task needed more. That is a limit on this turn, not a dead end — say "continue" and I will pick up from here rather than starting again. Settings → Safety, "Tool-use rounds per message" gives more.`;
    }
    case "wall_clock":
      return `I stopped before finishing because this turn reached its wall-clock reserve. ${goOn}`;
    case "tokens":
      return `I stopped before finishing because the reported generated-token count reached this turn's reserve line at ${exhaustion.committedTokens} tokens. ${goOn}`;
    case "progress": {
      const { step, count } = exhaustion.stall;
      // Leaves out the shared ending: a bare "continue" would invite the same call again, so the
      // user is asked to change something first.
      return `I stopped because the same ${step.tool} call and outcome repeated ${count} times without progress. Say "continue" after changing the request or correcting the failed step.`;
    }
  }
}

/**
 * Lists what a turn did, oldest first, with the latest steps in full and a count in place of older
 * ones. No steps give an empty text.
 */
export function stepsSummary(steps: readonly TurnStep[]): string {
  if (steps.length === 0) return "";
  // Counted over all calls, before repeats are folded, so the numbers in the heading can exceed
  // the lines below it.
  const unsuccessful = steps.filter(({ outcome }) => outcome !== "ok").length;
  const calls = countOf(steps.length, "tool call");
  const lost = unsuccessful > 0 ? `, ${unsuccessful} of them unsuccessful` : "";
  // Keeps a step only if its summary or outcome differs from the step right before it. A, A, B, A
  // becomes A, B, A; the first step has nothing before it and stays. Raw summaries are compared,
  // so commands that differ only in a secret keep separate lines.
  const different = steps.filter(
    ({ summary, outcome }, index) =>
      summary !== steps[index - 1]?.summary || outcome !== steps[index - 1]?.outcome,
  );
  // With 11 different steps this is 3: one line counts those three and the last eight are listed.
  // With eight or fewer it is zero or negative, and that line is left out.
  const earlier = different.length - stepListLimit;
  return [
    `What I got through (${calls}${lost}):`,
    ...(earlier > 0 ? [`- …${countOf(earlier, "earlier step")}`] : []),
    ...different
      .slice(-stepListLimit)
      .map(({ tool, summary, outcome }) => `- ${shownSummary(summary) || tool}${outcomeNotes[outcome]}`),
  ].join("\n");
}

/** The notice is stored with the session, so it tells no secret that a command holds. */
function shownSummary(summary: string): string {
  // Redaction comes first, on the summary as it was recorded. If nothing is left after cleaning,
  // the list shows the tool's name instead.
  return cleanText(redactSecrets(summary).clean);
}

/** The whole reply of a turn that ran into a limit. */
export function exhaustionMessage({
  reason,
  steps,
  plan,
}: {
  reason: TurnExhaustion;
  steps: readonly TurnStep[];
  plan: readonly PlanStep[];
}): string {
  const open = openPlanSteps(plan);
  // The second entry is false when no step is open, so that no "Still to do" line without steps is
  // written.
  const planned = [
    renderPlan(plan, "The plan I was working to"),
    open.length > 0 && `Still to do: ${planStepTexts(open)}.`,
  ];
  return joinPromptParts(
    exhaustionNotice(reason),
    ...planned,
    stepsSummary(steps),
    "To get there in one go, point me at the file or directory to start from, or ask for one part of it at a time.",
  );
}
