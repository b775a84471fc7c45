/*
 * Gathers the conversation on a pull request and has a model summarize it for the author.
 * `reviewPull` finds the pull request, reads its fields with `viewPull`, adds the inline comments,
 * and passes the joined text to `completeOnce`. The result opens with state, address and title,
 * followed by the summary, or by the conversation itself when there is no summary. Nothing is
 * written to GitHub along this path.
 */
import { textOf } from "../../../common/records.ts";
import { fenceThirdPartyText } from "../../../common/text/fences.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { ToolArguments, ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { cancelledResult, succeededResult } from "../files/toolResults.ts";
import { pullArgument, repositoryArgument } from "../git/gitParameters.ts";
import { completeOnce } from "../shell/toolCommand.ts";
import {
  answerRefusals,
  lookingAtPull,
  namedPull,
  pullRepository,
  pullToolTraits,
  signInTexts,
  viewPull,
} from "./pullCalls.ts";
import { inlineReviewComments, prConversationText } from "./pullConversation.ts";

const name = "review_pr";

/** Tells an author what the reviewers said. */
export function createReviewPrTool(): ToolDefinition {
  return {
    name,
    effect: "network",
    description:
      "Find the pull request for the current branch (or a given PR number) and summarize its review history — comments, review verdicts, and inline thread replies — with a link. Read-only; requires `gh`.",
    parameters: {
      type: "object",
      properties: {
        cwd: repositoryArgument,
        pr: pullArgument,
      },
      required: [],
    },
    tier: "safe",
    classify: lookingAtPull,
    stop: "cancel",
    ...pullToolTraits,
    effects: [],
    cost: "moderate",
    summarize: ({ pr }) => (pr ? `review PR ${textOf(pr)}` : "review current PR"),
    run: (args, context) => answerRefusals(name, context, () => reviewPull(args, context)),
    render: ({ output }) => output,
  };
}

async function reviewPull(args: ToolArguments, context: ToolContext) {
  const root = await pullRepository(context, args, {
    noClient: signInTexts.install,
  });
  // Takes the number from the arguments or else the current branch; the last argument is the
  // message for when neither exists.
  const named = await namedPull(
    context,
    args,
    root,
    "detached HEAD and no PR given — pass `pr` or check out a branch",
  );
  const pull = await viewPull(context, root, named, {
    fields: "number,title,url,state,isDraft,author,reviewDecision,comments,reviews",
    unread: `could not parse gh output for ${cleanText(named)}`,
    limit: 600,
  });
  // The inline comments are fetched in a call of their own, as the fields read above do not
  // include them.
  const conversation = prConversationText(pull, await inlineReviewComments(context, root, pull.url));
  const summary = await completeOnce(context, {
    system:
      "You summarize a pull request's review conversation for its author. Cover, briefly: the overall state and review decision, the substantive points reviewers raised, which were addressed or replied to, and what still needs the author's attention. Plain prose, a few short paragraphs or bullets, no preamble.",
    user: conversation,
  });
  const { url, number, reviewDecision } = pull;
  const decision = cleanText(reviewDecision);
  // An open draft with changes requested reads "OPEN (draft) · CHANGES_REQUESTED"; an empty
  // decision leaves out the dot as well.
  const state = `${cleanText(pull.state)}${pull.isDraft === true ? " (draft)" : ""}${decision && ` · ${decision}`}`;
  // The title is text that anyone opening a pull request can choose, so it is fenced as GitHub's
  // words and kept apart from the tool's own.
  const head = fenceThirdPartyText(`${state} — ${cleanText(url)}, titled:`, {
    author: "GitHub",
    text: cleanText(pull.title),
  });
  // Cancellation is looked at last, so a run stopped during the model call reports that and does
  // not pass off the raw conversation as its answer.
  return (
    cancelledResult(name, context) ??
    succeededResult(name, `${head}\n\n${summary || conversation}`, { url, number, reviewDecision, summary })
  );
}
