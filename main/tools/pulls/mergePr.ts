/*
 * Asks `gh` for a pull request's state and its checks, lets mergeVerdict weigh both, and runs `gh
 * pr merge` only when no blocker is left. The merge is tied to the head commit that the first read
 * gave, so the reads must come before it and their result must be kept. What can't be judged at
 * all is thrown as a Refusal, which answerRefusals turns into a failed or cancelled result. A pull
 * request that was judged but not merged comes back as a normal result with exit code 1 and its
 * blockers. Even after `gh` reports success, the state is read once more, and only MERGED counts.
 */
import { isRecord, oneOf, parseJson, textOf, type UnknownRecord } from "../../../common/records.ts";
import { cleanText, clipText, indentText } from "../../../common/text/text.ts";
import type { ToolArguments, ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { anyPullArgument, repositoryArgument } from "../git/gitParameters.ts";
import { clipToolText, runToolCommandOk, shellQuoteLine } from "../shell/toolCommand.ts";
import { listedChecks, type MergeVerdict, mergeVerdict } from "./mergeVerdict.ts";
import {
  answerRefusals,
  nameArgument,
  pullRepository,
  pullToolTraits,
  Refusal,
  signInTexts,
} from "./pullCalls.ts";

const name = "merge_pr";
const methods = ["squash", "merge", "rebase"];

/** Merges a pull request that is ready, and else says why it isn't. */
export function createMergePrTool(): ToolDefinition {
  return {
    name,
    effect: "network",
    description:
      "Merge a pull request, but only when it is genuinely ready: open, not a draft, free of conflicts, with GitHub not reporting its branch behind its base, carrying an approving review, and with every check finished and passing. When it is not ready, nothing is merged and every reason is reported. Never bypasses branch protection and never deletes the branch. Requires the `gh` CLI.",
    parameters: {
      type: "object",
      properties: {
        pr: anyPullArgument,
        cwd: repositoryArgument,
        method: { type: "string", enum: methods, description: "How to merge (default squash)." },
      },
      required: [],
    },
    tier: "prompt",
    stop: "interrupt",
    ...pullToolTraits,
    effects: ["remote"],
    cost: "moderate",
    summarize: ({ pr }) => `merge PR ${textOf(pr) || "for the current branch"}`,
    run: (args, context) => answerRefusals(name, context, () => mergePull(args, context)),
    render: ({ output }) => output,
  };
}

async function mergePull(args: ToolArguments, context: ToolContext) {
  const root = await pullRepository(context, args, {
    noClient: signInTexts.signIn,
  });
  const named = nameArgument(args, "pr");
  // With no name the selector is left out, and `gh` takes the branch checked out in `root`: `gh pr
  // view --json …` instead of `gh pr view 7 --json …`.
  const gh = (verb: string, options: string) =>
    runToolCommandOk(context, `gh pr ${verb} ${named && `${shellQuoteLine(named)} `}${options}`, root);

  const pull = pullRecord(
    await gh(
      "view",
      "--json number,title,url,state,isDraft,mergeable,mergeStateStatus,reviewDecision,reviews,headRefOid,baseRefName,headRefName",
    ),
    named,
  );
  // The exit status is not looked at, since `gh` also fails when a pull request simply has no
  // checks. listedChecks tells that case from a real failure by the output.
  const told = await gh("checks", "--json name,state,bucket");
  const checks = listedChecks(told);
  // Unreadable checks go in as an empty list, so that the other blockers are still found. The
  // block below then adds its own and takes back `merge`, which an empty list alone would allow.
  const verdict = mergeVerdict(pull, checks ?? []);
  if (!checks) {
    const reason = clipToolText(told.out, 200) || "gh returned nothing";
    verdict.blockers.push(`could not read this PR's checks: ${reason}`);
    verdict.merge = false;
  }
  // `pr` stays the record of the first read, also after a merge, so its state there is still the
  // one from before.
  const answer = (merged: boolean, found: MergeVerdict, note = "") => ({
    tool: name,
    exitCode: merged ? 0 : 1,
    merged,
    pr: pull,
    verdict: found,
    output: mergeReport(pull, found, merged, note),
  });
  // This comes before the verdict is used: a stopped call should end as cancelled, not with
  // blockers drawn from reads that may have been cut short.
  if (context.signal?.aborted) throw new Refusal("stopped");
  if (!verdict.merge) return answer(false, verdict);

  // The method goes into the command unquoted, so it has to stay one of `methods`.
  const method = oneOf(args.method, methods, "squash");
  // What was pushed since has not been looked at.
  const head = pull.headRefOid ? ` --match-head-commit ${shellQuoteLine(pull.headRefOid)}` : "";
  const { ok, out } = await gh("merge", `--${method}${head}`);
  // The stage is "changing" from here on, so answerRefusals reports a failure marked as aborted. A
  // plain cancelled result would claim that nothing had happened.
  if (context.signal?.aborted) {
    throw new Refusal("stopped while merging; GitHub knows whether it went through", "changing");
  }
  const said = out && `gh said:\n${indentText(clipToolText(out, 1000))}`;
  if (!ok) return answer(false, { merge: false, blockers: ["GitHub refused the merge"] }, said);
  // With a merge queue, success only means that it waits there.
  const after = await gh("view", "--json state");
  // An answer that can't be read counts as not merged, too. `verdict` has no blockers by now, so a
  // new one is built to give the report its reason.
  const state = parseJson(after.stdout);
  if (!isRecord(state) || state.state !== "MERGED") {
    const blockers = ["GitHub took the request, but does not report it as merged"];
    return answer(false, { merge: false, blockers }, said);
  }
  return answer(true, verdict, `Merged with --${method}. The branch was left in place.`);
}

/**
 * Takes the message from `out` but the record from `stdout`, so complaints printed beside the JSON
 * can't spoil the parsing. Without a name, the refusal speaks of "this branch".
 */
function pullRecord(
  { ok, out, stdout }: { ok: boolean; out: string; stdout: string },
  named: string,
): UnknownRecord {
  const unread = "could not read the pull request's state from gh";
  if (!ok) {
    const said = clipToolText(out, 400);
    const isMissing = /no pull requests? found/i.test(said);
    const what = isMissing ? `no pull request found for ${cleanText(named) || "this branch"}` : unread;
    throw new Refusal(said ? `${what}: ${said}` : what);
  }
  const record = parseJson(stdout);
  if (!isRecord(record)) throw new Refusal(unread);
  return record;
}

function mergeReport(pull: UnknownRecord, verdict: MergeVerdict, merged: boolean, note: string): string {
  // A missing title would leave "#7 " with a space at its end, hence the trimming.
  const title = `#${cleanText(pull.number, "?")} ${clipText(pull.title, 120)}`.trimEnd();
  const url = cleanText(pull.url);
  return [
    `${merged ? "Merged" : "Did not merge"} ${title}`,
    ...(url ? [`  ${url}`] : []),
    ...(merged ? [] : ["", "Blocked by:", ...verdict.blockers.map((blocker) => `  • ${blocker}`)]),
    ...(note ? ["", note] : []),
  ].join("\n");
}
