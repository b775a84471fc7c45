/*
 * Posts a reply to one inline review comment through the GitHub API and, when asked, resolves the
 * thread it belongs to. `replyToReview` checks the arguments, the pull request's state and both
 * API commands before it writes anything. The reply always goes first; the thread is resolved only
 * after GitHub accepted it. Problems up to that point are thrown as a `Refusal`, while a failure
 * to resolve is returned as a result, because the reply then already stands.
 */
import { textOf } from "../../../common/records.ts";
import { fenceToolOutput } from "../../../common/text/fences.ts";
import { clipText } from "../../../common/text/text.ts";
import type { ToolArguments, ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { succeededResult } from "../files/toolResults.ts";
import { anyPullArgument, repositoryPathArgument } from "../git/gitParameters.ts";
import { clipToolText, runToolCommandOk, shellQuoteLine, withTempTextFile } from "../shell/toolCommand.ts";
import {
  answerRefusals,
  namedPull,
  openPull,
  pullApiCommand,
  pullRepository,
  pullToolTraits,
  Refusal,
  signInTexts,
} from "./pullCalls.ts";

const name = "reply_review";

/** Answers one comment on a line of code, and may resolve its thread. */
export function createReplyReviewTool(): ToolDefinition {
  return {
    name,
    effect: "network",
    description:
      "Reply to one inline GitHub review comment after addressing it locally, optionally resolving its review thread. This is an explicit remote write, never a merge, and resolution is performed only when resolve=true with a thread_id.",
    parameters: {
      type: "object",
      properties: {
        pr: anyPullArgument,
        comment_id: {
          type: "string",
          description: "Numeric GitHub inline review comment id to reply to.",
        },
        body: { type: "string", description: "The answer to the reviewer." },
        thread_id: {
          type: "string",
          description: "GraphQL review-thread id; required when resolve=true.",
        },
        resolve: {
          type: "boolean",
          description: "Resolve the named thread after posting the reply (default false).",
        },
        cwd: repositoryPathArgument,
      },
      required: ["comment_id", "body"],
    },
    tier: "prompt",
    stop: "interrupt",
    ...pullToolTraits,
    effects: ["remote"],
    cost: "cheap",
    summarize: ({ pr }) => `reply to review comment${pr ? ` on PR ${textOf(pr)}` : ""}`,
    run: (args, context) => answerRefusals(name, context, () => replyToReview(args, context)),
    render: ({ output }) => fenceToolOutput(`[${name}]`, { text: output, empty: "(no result)" }),
  };
}

/**
 * The thread id is passed as a GraphQL variable, so the query text stays constant whatever the id
 * contains.
 */
const resolution =
  "mutation($threadId:ID!){resolveReviewThread(input:{threadId:$threadId}){thread{id isResolved}}}";

async function replyToReview(args: ToolArguments, context: ToolContext) {
  const root = await pullRepository(context, args, {
    noRepository: "not a git repository",
    noClient: signInTexts.signIn,
  });
  const pull = await namedPull(context, args, root);
  const commentId = textOf(args.comment_id).trim();
  // The id becomes part of the API path, so digits alone are let through: "123" passes, "123/x"
  // and an empty text do not.
  if (!/^\d+$/.test(commentId)) {
    throw new Refusal("comment_id must be a numeric GitHub review comment id");
  }
  const body = textOf(args.body).trim();
  if (!body) throw new Refusal("body is required");
  // Only the boolean true resolves; a text such as "true" does not.
  const resolve = args.resolve === true;
  const threadId = textOf(args.thread_id).trim();
  // Checked before the reply is posted. Otherwise the reply would be out and the thread could not
  // be resolved.
  if (resolve && !threadId) throw new Refusal("thread_id is required when resolve=true");

  const { number, url } = await openPull(
    context,
    root,
    pull,
    () => "cannot reply to a review on a PR that is not open",
  );
  // Both commands are built from the address `gh` reported, and both before the first write, so an
  // address that cannot be used stops the run with nothing posted.
  const reply = pullApiCommand(url, (path) => `${path}/comments/${commentId}/replies`);
  const graph = pullApiCommand(url, () => "graphql");
  if (!reply || !graph) throw new Refusal("GitHub did not report a valid pull request address");
  // Sends the data as JSON from a file, which spares the reply's quotes and line breaks from the
  // shell. It returns the outcome without throwing, since the two callers treat a failure
  // differently.
  const post = (command: string, data: object) =>
    withTempTextFile(JSON.stringify(data), (file) =>
      runToolCommandOk(context, `${command} --method POST --input ${shellQuoteLine(file)}`, root),
    );

  const posted = await post(reply, { body });
  if (!posted.ok) {
    throw new Refusal(`GitHub refused the review reply: ${clipToolText(posted.out, 800)}`, "changing");
  }
  const done = `Replied to review comment ${clipText(commentId)} on PR #${number}`;
  if (!resolve) return succeededResult(name, `${done}.`, answered(false));
  // Resolving comes second, so a refused reply never leaves a thread closed without an answer.
  const resolved = await post(graph, { query: resolution, variables: { threadId } });
  if (resolved.ok) return succeededResult(name, `${done} and resolved its review thread.`, answered(true));
  // An error that still carries `replied: true` and `resolved: false`: a caller can see that only
  // the resolving is left, and that running the tool again would post the reply twice.
  return {
    tool: name,
    exitCode: 1,
    error: true,
    ...answered(false),
    output: `${done}, but GitHub refused to resolve thread ${clipText(threadId)}: ${clipToolText(resolved.out, 800)}`,
  };

  // Reads `number` and `commentId` from the enclosing call. As a function declaration it can be
  // used above its own line.
  function answered(isResolved: boolean) {
    return { replied: true, resolved: isResolved, pr: number, commentId };
  }
}
