/*
 * Asks GitHub to add reviewers to an open pull request. `requestReview` resolves the repository
 * and the pull request, turns the argument into a list of names and words the result;
 * `requestReviewers` does the remote work and is exported with the parser, so both can be used
 * without the tool. A draft is first marked ready, if that was allowed, and then the reviewers are
 * added. These are two separate writes, so the second can fail after the first has taken effect,
 * and the error then says so.
 */
import { textOf } from "../../../common/records.ts";
import { fenceToolOutput } from "../../../common/text/fences.ts";
import { clipText } from "../../../common/text/text.ts";
import type { ToolArguments, ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { anyPullArgument, repositoryPathArgument } from "../git/gitParameters.ts";
import { clipToolText, runToolCommandOk, shellQuoteLine } from "../shell/toolCommand.ts";
import {
  answerRefusals,
  namedPull,
  openPull,
  pullRepository,
  pullToolTraits,
  Refusal,
  signInTexts,
} from "./pullCalls.ts";

const name = "request_review";

/** Asks people or teams to review an open pull request. */
export function createRequestReviewTool(): ToolDefinition {
  return {
    name,
    effect: "network",
    description:
      "Request a named reviewer on an open pull request. Drafts stay drafts unless ready=true is explicit. This changes GitHub review state and requires approval; it never merges or bypasses branch protection.",
    parameters: {
      type: "object",
      properties: {
        pr: anyPullArgument,
        reviewer: {
          type: "string",
          description: "GitHub login(s) to request, comma-separated for more than one.",
        },
        ready: {
          type: "boolean",
          description: "If the PR is a draft, mark it ready before requesting review (default false).",
        },
        cwd: repositoryPathArgument,
      },
      required: ["reviewer"],
    },
    tier: "prompt",
    stop: "interrupt",
    ...pullToolTraits,
    effects: ["remote"],
    cost: "cheap",
    summarize: ({ pr }) => `request review${pr ? ` for PR ${textOf(pr)}` : ""}`,
    run: (args, context) => answerRefusals(name, context, () => requestReview(args, context)),
    render: ({ output }) => fenceToolOutput(`[${name}]`, { text: output, empty: "(no result)" }),
  };
}

async function requestReview(args: ToolArguments, context: ToolContext) {
  const root = await pullRepository(context, args, {
    noRepository: "not a git repository",
    noClient: signInTexts.signIn,
  });
  const pull = await namedPull(context, args, root);
  const logins = parseReviewerLogins(args.reviewer);
  const request = await requestReviewers(context, root, pull, logins, { ready: args.ready === true });
  const { number, url, reviewers } = request;
  const who = reviewers.map((login) => `@${clipText(login)}`).join(", ");
  // An empty address drops the dash along with it, so the sentence still ends cleanly.
  const output = `Requested review for PR #${number} from ${who}${url && ` — ${url}`}.`;
  // The spread puts `number`, `url`, `reviewers` and `ready` into the result beside the text.
  return { tool: name, exitCode: 0, requested: true, ...request, output };
}

/** Logins and teams out of a list or a text with commas. What is neither is dropped. */
export function parseReviewerLogins(value: unknown): string[] {
  const entries = Array.isArray(value) ? value : textOf(value).split(",");
  const logins = entries.map((entry) => textOf(entry).trim().replace(/^@+/, ""));
  // A name must begin with a letter or digit, so none can be read as an option, and it may hold
  // one slash at most, for organisation/team. Commas cannot occur, which `requestReviewers` relies
  // on when it joins the names.
  const form = /^[a-z\d][\w.-]*(?:\/[a-z\d][\w.-]*)?$/i;
  return [...new Set(logins.filter((login) => login.length <= 128 && form.test(login)))];
}

export interface ReviewRequest {
  number: number;
  /** Empty when GitHub gave none. */
  url: string;
  /**
   * The names as they were requested, not a list read back from GitHub.
   */
  reviewers: string[];
  /** Whether the pull request is no draft now. */
  ready: boolean;
}

/** Throws a `Refusal` when nobody was asked. */
export async function requestReviewers(
  context: ToolContext,
  root: string,
  pull: string,
  reviewers: string[],
  { ready = false } = {},
): Promise<ReviewRequest> {
  // Also reached when names were given but the parser dropped them all. Nothing has been asked of
  // GitHub yet.
  if (reviewers.length === 0) throw new Refusal("at least one reviewer is required");
  // The state may be empty when none was reported, hence the second wording.
  const { number, url, isDraft } = await openPull(context, root, pull, (state) =>
    state
      ? `cannot request review for a PR that is ${state}`
      : "cannot request review for a PR that is not reported as open",
  );
  const target = shellQuoteLine(pull);
  if (isDraft) {
    // Marking a draft ready is visible to others, so it needs the explicit flag; without it the
    // run stops before any write.
    if (!ready) {
      throw new Refusal(
        "the pull request is a draft; pass ready=true to mark it ready before requesting review",
      );
    }
    // Goes before the request for review; if it fails, no reviewer is added.
    const { ok, out } = await runToolCommandOk(context, `gh pr ready ${target}`, root);
    if (!ok) {
      const reason = clipToolText(out, 600);
      throw new Refusal(`could not mark PR #${number} ready for review: ${reason}`, "changing");
    }
  }
  const edit = `gh pr edit ${target} --add-reviewer ${shellQuoteLine(reviewers.join(","))}`;
  const { ok, out } = await runToolCommandOk(context, edit, root);
  if (!ok) {
    // The draft was marked ready above and stays so. The message must tell, or the caller would
    // believe nothing had changed.
    const marked = isDraft ? ` PR #${number} is now ready for review, but no reviewer was added.` : "";
    const reason = clipToolText(out, 800);
    throw new Refusal(`GitHub refused the review request for PR #${number}:${marked} ${reason}`, "changing");
  }
  // True in both cases: the pull request was no draft, or it has just been marked ready.
  return { number, url, reviewers, ready: true };
}
