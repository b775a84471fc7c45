/*
 * Finds local branches that are already merged into a base branch, and either lists them with
 * evidence or deletes them. A call without execute only previews; a second one with it lists the
 * branches afresh, narrows them to the selection and deletes them one by one. Both paths start
 * from the same list, so a selected name that isn't merged is never tried. The approval of a
 * preview is left to the describing tool's judgement, while a deletion is always rated as danger.
 */
import { textOf, trimmed } from "../../../common/records.ts";
import { quoteText } from "../../../common/text/text.ts";
import type {
  ToolArguments,
  ToolContext,
  ToolDefinition,
  ToolResult,
} from "../../../common/tools/toolDefinition.ts";
import { cancelledResult, failedResult, renderUnfinished, succeededResult } from "../files/toolResults.ts";
import { runToolCommandOk, shellQuoteLine } from "../shell/toolCommand.ts";
import { createGitDescribeTool } from "./gitDescribe.ts";
import { defaultBranch, gitBranch, gitRoot } from "./gitHelpers.ts";
import { repositoryArgument } from "./gitParameters.ts";

const name = "sweep";
/**
 * Feeds both the choices that the model is offered and the message about an unknown chore, so the
 * two can't drift apart.
 */
export const sweepRecipes = ["merged_branches"] as const;
const recipes = sweepRecipes.join(", ");
const [mergedBranches] = sweepRecipes;

export interface SweepCandidate {
  name: string;
  sha: string;
  subject: string;
  /** Of the last commit, as git words it: "3 days ago". */
  when: string;
  /** Why it may go. */
  evidence: string;
}

/**
 * Each chosen branch ends up in exactly one of the three lists.
 */
interface SweepOutcome {
  deleted: string[];
  failed: { name: string; reason: string }[];
  /** Not tried, since the call was stopped. */
  remaining: string[];
}

/** Shows what could be cleaned up, and does it in a second call. */
export function createSweepTool(): ToolDefinition {
  // A preview asks git, too, which may run what the repository's settings name.
  const { classify: judgeQuestion, repositories } = createGitDescribeTool();
  return {
    name,
    effect: "danger",
    description:
      "Enumerate candidates for a known cleanup chore as a reviewable batch, each with the evidence that it qualifies, then delete the approved subset. Defaults to enumerate-only (read-only); pass execute:true with a selection to act. Recipe: merged_branches (local git branches already merged into the base branch).",
    parameters,
    tier: "safe",
    stop: "interrupt",
    requires: { bins: ["git"] },
    surface: "desktop",
    effects: ["worktree"],
    cost: "cheap",
    category: "Cleanup",
    repositories,
    // Tests for a literal true, just as the sweep does before it deletes, so a call rated as a
    // preview can't delete.
    classify: (args, context) =>
      args.execute === true
        ? { tier: "danger", danger: true, reason: "sweep would delete branches" }
        : judgeQuestion?.(args, context),
    summarize: ({ execute, chore_type }) =>
      `sweep: ${execute ? "run" : "preview"} ${textOf(chore_type) || "chore"}`,
    async run(args, context) {
      const cancelled = () => cancelledResult(name, context);
      const stopped = cancelled();
      if (stopped) return stopped;
      const chore = textOf(args.chore_type);
      // Refused before git is asked anything.
      if (chore !== mergedBranches) {
        return failedResult(name, `unknown chore_type "${chore}". Known recipes: ${recipes}`);
      }
      const { root, reason } = await gitRoot(context, args);
      // A stopped command also yields no root, so the stop is told first and not mistaken for a
      // missing repository.
      if (!root) return cancelled() ?? failedResult(name, reason);
      return planMergedBranchSweep(args, context, root);
    },
    render: (result) => renderUnfinished(result, name, "the command") ?? result.output,
  };
}

/** Lists the branches anew each time, so that only what is merged at that moment is deleted. */
async function planMergedBranchSweep(
  args: ToolArguments,
  context: ToolContext,
  root: string,
): Promise<ToolResult> {
  // A blank base counts as none and gives way to the default branch.
  const base = trimmed(args.base) || (await defaultBranch(context, root));
  const about = { chore_type: mergedBranches, base };
  const found = await mergedInto(base, context, root);
  if (typeof found === "string") {
    return cancelledResult(name, context) ?? failedResult(name, `could not list merged branches: ${found}`);
  }
  if (args.execute === true) {
    // One name alone must not be taken for none, which stands for all.
    const selection = [args.selection ?? []].flat();
    // Names that aren't in the fresh list drop out without an error. Selecting "b" and an unmerged
    // "open" deletes "b" alone.
    const selected = found.filter((branch) => selection.length === 0 || selection.includes(branch));
    const outcome = await deleteBranches(selected, base, context, root);
    // Not replaced by a cancelled result when stopped, since branches may be gone by then and the
    // user must learn which. One failure is enough for exit code 1, even if others were deleted.
    return {
      ...succeededResult(name, sweepResultText(outcome), { ...about, executed: true, ...outcome }),
      exitCode: outcome.failed.length > 0 ? 1 : 0,
    };
  }
  const candidates: SweepCandidate[] = [];
  for (const branch of found) {
    // Each branch costs a git call, so a stop ends the loop. The partial list isn't shown, because
    // the cancelled result below takes its place.
    if (context.signal?.aborted) break;
    candidates.push(await describeBranch(branch, base, context, root));
  }
  const batch = { ...about, staged: true, candidates };
  return cancelledResult(name, context) ?? succeededResult(name, sweepBatchText(candidates, base), batch);
}

/** The branches that may go, or why git can't tell. */
async function mergedInto(base: string, context: ToolContext, root: string): Promise<string[] | string> {
  // Git won't delete the branch that is checked out, so it isn't offered. Empty when HEAD is
  // detached, which then holds nothing back.
  const current = await gitBranch(context, root);
  // Not the short name: that of a branch is longer when a tag is called the same.
  const format = shellQuoteLine("--format=%(refname:lstrip=2)");
  // Joined by "=", so that a base beginning with a dash stays a value and can't become an option.
  const merged = `--merged=${base}`;
  const { ok, out, stdout } = await runToolCommandOk(
    context,
    `git branch ${shellQuoteLine(merged)} ${format}`,
    root,
  );
  if (!ok) return out || "git failed";
  // The local "main" is kept, too, when the base is "origin/main".
  const kept = [base, base.slice(base.indexOf("/") + 1), current];
  // Entries in parentheses are git's notes, such as one on a detached HEAD, and not branches.
  return stdout
    .split("\n")
    .map((line) => line.trim())
    .filter((branch) => branch !== "" && !branch.startsWith("(") && !kept.includes(branch));
}

async function describeBranch(
  branch: string,
  base: string,
  context: ToolContext,
  root: string,
): Promise<SweepCandidate> {
  // The fields are parted by a control character, since a subject may contain any ordinary
  // separator.
  const format = shellQuoteLine("--format=%h%x1f%s%x1f%cr");
  // The full ref keeps a tag of the same name from being described instead, and the closing "--"
  // keeps the name from being read as a path.
  const command = `git --no-pager log -1 ${format} ${shellQuoteLine(`refs/heads/${branch}`)} --`;
  const { ok, stdout } = await runToolCommandOk(context, command, root);
  // If git fails, the fields stay empty and the branch is still listed, only with less evidence.
  const [sha = "", subject = "", when = ""] = ok ? stdout.split("\x1f") : [];
  const evidence = `merged into ${base}; tip ${sha} ${quoteText(subject)}${when && ` (${when})`}`;
  return { name: branch, sha, subject, when, evidence };
}

/** By git's own safe way, which keeps what isn't merged. */
async function deleteBranches(
  branches: readonly string[],
  base: string,
  context: ToolContext,
  root: string,
): Promise<SweepOutcome> {
  const outcome: SweepOutcome = { deleted: [], failed: [], remaining: [] };
  for (const [index, branch] of branches.entries()) {
    // Looked at before each deletion and never in the midst of one. Stopped after the first of "a"
    // and "c", the index is 1 and "c" is what remains.
    if (context.signal?.aborted) {
      outcome.remaining = branches.slice(index);
      break;
    }
    // The "--" ends the options, so a branch whose name starts with a dash is still taken as a
    // name.
    const { ok, out } = await runToolCommandOk(context, `git branch -d -- ${shellQuoteLine(branch)}`, root);
    // A refusal is noted and the loop goes on, so one locked branch doesn't hold up the others.
    if (ok) outcome.deleted.push(branch);
    else outcome.failed.push({ name: branch, reason: refusalReason(out, base) });
  }
  return outcome;
}

/** Git goes by another branch than the base, and would have the user force it. */
function refusalReason(out: string, base: string): string {
  // Git's hint to use -D is replaced by the reason for the refusal, so that nobody is led to force
  // the deletion. Other messages are passed on as they are.
  return /branch -D|not fully merged/.test(out)
    ? `merged into ${base}, but not into what git compares with: the branch's upstream, else the branch that is checked out`
    : out || "git branch -d failed";
}

function sweepBatchText(candidates: readonly SweepCandidate[], base: string): string {
  const count = candidates.length;
  if (count === 0) {
    return `sweep ${mergedBranches}: nothing to clean — no local branches are merged into ${base}.`;
  }
  const amount = `${count} branch${count === 1 ? "" : "es"}`;
  return [
    `sweep ${mergedBranches}: ${amount} merged into ${base}, staged for review (nothing deleted):`,
    ...candidates.map((candidate) => `  ☐ ${quoteText(candidate.name)} — ${candidate.evidence}`),
    "",
    "Approve to delete, or pass a selection.",
  ].join("\n");
}

/**
 * Amounts of zero are left out except for the deleted, as in "0 deleted, 1 failed". Names and
 * reasons are quoted, which keeps unusual characters in them apart from the text around.
 */
function sweepResultText({ deleted, failed, remaining }: SweepOutcome): string {
  const listed = (names: readonly string[]) => names.map((branch) => quoteText(branch)).join(", ");
  const amounts = [
    `${deleted.length} deleted`,
    ...(failed.length > 0 ? [`${failed.length} failed`] : []),
    ...(remaining.length > 0 ? [`${remaining.length} left (stopped)`] : []),
  ];
  return [
    `sweep ${mergedBranches}: ${amounts.join(", ")}.`,
    ...(deleted.length > 0 ? [`deleted: ${listed(deleted)}`] : []),
    ...failed.map((failure) => `  ✗ ${quoteText(failure.name)}: ${quoteText(failure.reason)}`),
    ...(remaining.length > 0 ? [`not reached: ${listed(remaining)}`] : []),
  ].join("\n");
}

/**
 * Stands below the function that uses it, which works because it is read only when the tool is
 * created. Creating the tool while this module is still loading would throw.
 */
const parameters = {
  type: "object",
  properties: {
    chore_type: {
      type: "string",
      enum: sweepRecipes,
      description: `Which cleanup recipe to run: ${recipes}.`,
    },
    cwd: repositoryArgument,
    execute: {
      type: "boolean",
      description:
        "When true, DELETE the selected candidates. When false (default), only enumerate the staged batch.",
    },
    selection: {
      type: "array",
      items: { type: "string" },
      description:
        "Names of the candidates to act on when execute is true. Omit to act on ALL enumerated candidates.",
    },
    base: {
      type: "string",
      description: "Branch to treat as the merge target (default: the repo's default branch).",
    },
  },
  required: ["chore_type"],
};
