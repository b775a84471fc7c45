/** What keeps a pull request from being merged. */
import { textOf, type UnknownRecord } from "../../../common/records.ts";
import { cleanText } from "../../../common/text/text.ts";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import { gitBranch } from "../git/gitHelpers.ts";
import { checkBucket, listedChecks } from "../pulls/mergeVerdict.ts";
import { viewPull } from "../pulls/pullCalls.ts";
import { clipToolText, runToolCommandOk, shellQuoteLine } from "../shell/toolCommand.ts";

/**
 * Filled by diagnosePr and read again by checkedOutHead, which needs only the head branch and its
 * commit.
 */
export interface PrDiagnosis {
  number: number;
  url: string;
  /** Names of branches. */
  base: string;
  head: string;
  headCommit: string;
  reviewDecision: string;
  conflicted: boolean;
  /** With `name` and perhaps a `link`. */
  failing: UnknownRecord[];
  /** Why the checks couldn't be read, or empty. */
  unreadChecks: string;
  /** What those said who requested changes. */
  reviewNotes: string;
  /**
   * The problems joined by commas, as in "conflicts, 2 failing check(s)". With none it is
   * "healthy", or "checks unknown" when the checks couldn't be read.
   */
  headline: string;
}

/**
 * Reads the pull request's record first, then its checks, and the reviews only when changes were
 * requested. Checks or reviews that can't be read don't stop the diagnosis.
 */
export async function diagnosePr(context: ToolContext, root: string, pull: string): Promise<PrDiagnosis> {
  const record = await viewPull(context, root, pull, {
    fields: "number,title,url,mergeable,reviewDecision,baseRefName,headRefName,headRefOid",
    unread: `could not parse gh output for ${cleanText(pull)}`,
    limit: 400,
  });
  const gh = (verb: string, options: string) =>
    runToolCommandOk(context, `gh pr ${verb} ${shellQuoteLine(pull)} ${options}`, root);
  const told = await gh("checks", "--json name,state,bucket,link");
  // No list at all means that the checks weren't read, which must stay apart from an empty list:
  // without other problems the first gives "checks unknown" and the second "healthy".
  const checks = listedChecks(told);
  const failing = (checks ?? []).filter((check) => checkBucket(check) === "fail");
  // GitHub may still be working out whether a merge is possible, and an undecided answer isn't
  // counted as a conflict.
  const conflicted = record.mergeable === "CONFLICTING";
  const reviewDecision = textOf(record.reviewDecision);
  const isRefused = reviewDecision === "CHANGES_REQUESTED";
  const filter = '.reviews[] | select(.state=="CHANGES_REQUESTED") | "@" + .author.login + ": " + .body';
  const notes = isRefused ? await gh("view", `--json reviews --jq ${shellQuoteLine(filter)}`) : null;
  const problems = [
    ...(conflicted ? ["conflicts"] : []),
    ...(failing.length > 0 ? [`${failing.length} failing check(s)`] : []),
    ...(isRefused ? ["changes requested"] : []),
  ];
  return {
    number: Number(record.number),
    url: textOf(record.url),
    base: textOf(record.baseRefName),
    head: textOf(record.headRefName),
    headCommit: textOf(record.headRefOid),
    reviewDecision,
    conflicted,
    failing,
    unreadChecks: checks ? "" : clipToolText(told.out, 200) || "gh returned nothing",
    reviewNotes: notes?.ok ? notes.stdout : "",
    headline: problems.join(", ") || (checks ? "healthy" : "checks unknown"),
  };
}

/** The checked-out branch when it is that of the pull request and holds all of it, else empty. */
export async function checkedOutHead(
  context: ToolContext,
  root: string,
  { head, headCommit }: PrDiagnosis,
): Promise<string> {
  const branch = await gitBranch(context, root);
  // Without the pull request's last commit there is nothing to compare the local history with.
  if (!branch || !headCommit) return "";
  // A branch of a fork may have another name here.
  const key = shellQuoteLine(`branch.${branch}.merge`);
  // A local branch "theirs-fix" counts for the head "fix" when its configured merge ref is exactly
  // "refs/heads/fix".
  const isNamed =
    branch === head ||
    (await runToolCommandOk(context, `git config ${key}`, root)).stdout === `refs/heads/${head}`;
  // Git counts a commit as its own ancestor, so a branch that is level with the pull request or
  // has further commits on top passes. One that lags behind, or a commit that isn't here yet,
  // makes the command fail.
  const holds = `git merge-base --is-ancestor ${shellQuoteLine(headCommit)} HEAD`;
  return isNamed && (await runToolCommandOk(context, holds, root)).ok ? branch : "";
}
