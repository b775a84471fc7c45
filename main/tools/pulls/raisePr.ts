/*
 * Turns the state of a checkout into a pull request: it refuses a detached HEAD or the base
 * branch, returns a pull request that already exists, and otherwise commits, pushes, drafts the
 * text and calls `gh pr create`. All of these stages share the `steps` list, so a failure late in
 * the run can still report what was done before it. Commands that must succeed go through
 * `change`, which throws a `Refusal` and so ends the run. The checks come first because a commit
 * or a push is not undone afterwards.
 */
import { join } from "node:path";
import { textOf, trimmed } from "../../../common/records.ts";
import { quoteText } from "../../../common/text/text.ts";
import type {
  ToolArguments,
  ToolContext,
  ToolDefinition,
  ToolResult,
} from "../../../common/tools/toolDefinition.ts";
import { assessPathSensitivity } from "../../safety/paths/sensitivePaths.ts";
import { defaultBranch, gitBranch } from "../git/gitHelpers.ts";
import { repositoryArgument } from "../git/gitParameters.ts";
import { clipToolText, runToolCommandOk, shellQuoteLine, withTempTextFile } from "../shell/toolCommand.ts";
import {
  answerInSteps,
  checkedOutSelector,
  firstAddress,
  nameArgument,
  pullRepository,
  pullToolTraits,
  Refusal,
  signInTexts,
} from "./pullCalls.ts";
import { commitSubject, draftPullRequest } from "./pullDraft.ts";

const name = "raise_pr";

/** Takes the current branch to an open pull request. */
export function createRaisePrTool(): ToolDefinition {
  return {
    name,
    effect: "network",
    description:
      "Open a GitHub pull request for the current branch: commit any pending changes, push the branch, and create the PR with a title and description generated from the diff. If a PR already exists it returns its link. Requires the `gh` CLI.",
    parameters: {
      type: "object",
      properties: {
        cwd: repositoryArgument,
        base: {
          type: "string",
          description: "Base branch to target. Omit to use the repository default (origin/HEAD, else main).",
        },
        draft: { type: "boolean", description: "Open the PR as a draft (default false)." },
        title: { type: "string", description: "Override the generated PR title." },
        commit: {
          type: "boolean",
          description: "Commit pending changes before raising the PR (default true).",
        },
      },
      required: [],
    },
    tier: "prompt",
    stop: "interrupt",
    ...pullToolTraits,
    effects: ["worktree", "remote"],
    cost: "moderate",
    summarize: ({ base, draft }) =>
      `raise PR${base ? ` into ${textOf(base)}` : ""}${draft === true ? " (draft)" : ""}`,
    run: (args, context) => answerInSteps(name, context, (steps) => raisePull(args, context, steps)),
    render: ({ output }) => output,
  };
}

async function raisePull(
  args: ToolArguments,
  context: ToolContext,
  steps: string[],
): Promise<ToolResult & { finalText: string }> {
  const root = await pullRepository(context, args, {
    noClient: signInTexts.install,
  });
  const branch = await gitBranch(context, root);
  // An empty branch name means HEAD is detached, which leaves no branch to push or to name as the
  // head.
  if (!branch) throw new Refusal("detached HEAD — check out a branch first");
  const base = nameArgument(args, "base") || (await defaultBranch(context, root));
  if (branch === base) {
    throw new Refusal(`already on the base branch (${base}); create a feature branch first`);
  }
  const done = { tool: name, exitCode: 0, output: "" };

  // Joins both values with a tab, so one line such as "MERGED", tab, address can be split again
  // below.
  const filter = shellQuoteLine('.state + "\\t" + .url');
  const existing = await runToolCommandOk(
    context,
    `gh pr view ${checkedOutSelector(branch)} --json url,state,title --jq ${filter}`,
    root,
  );
  // A pull request in any state ends the run here, a merged or closed one too, before anything is
  // committed. A failed lookup counts as no pull request.
  if (existing.ok && existing.stdout) {
    const [state = "", url = ""] = existing.stdout.split("\t");
    steps.push(`PR already exists (${state.toLowerCase()})`);
    return { ...done, url, existed: true, finalText: url };
  }

  // Throws on failure, so callers need no check of their own and later steps never run after a
  // failed one. `limit` bounds how much of the command's output is quoted in the error.
  const change = async (command: string, what: string, limit?: number) => {
    const { ok, out, stdout } = await runToolCommandOk(context, command, root);
    if (!ok) throw new Refusal(`${what} failed: ${clipToolText(out, limit)}`, "changing");
    return { out, stdout };
  };
  // Only an explicit false skips the commit; a missing value commits. Pending changes then stay in
  // the worktree and what is already committed is pushed.
  if (args.commit !== false) await commitChanges(context, root, branch, change, steps);
  // Comes before `gh pr create`, which is given the branch with `--head` and needs it on the
  // remote.
  await change("git push -u origin HEAD", "git push", 800);
  steps.push(`pushed ${branch}`);

  const draft = await draftPullRequest(context, root, { branch, base, title: trimmed(args.title) });
  // Keeps the first line only: "Add the letter\nand more" gives "Add the letter". A blank first
  // line gives the branch name, so the title is never empty.
  const title = draft.title.split("\n", 1)[0]?.trim() || branch;
  const options = `--base ${shellQuoteLine(base)} --head ${shellQuoteLine(branch)} --title ${shellQuoteLine(title)}`;
  // The body travels in a file, so its backticks, quotes and line breaks need no quoting for the
  // shell.
  const { out, stdout } = await withTempTextFile(draft.body, (file) =>
    change(
      `gh pr create ${options}${args.draft === true ? " --draft" : ""} --body-file ${shellQuoteLine(file)}`,
      "gh pr create",
      1200,
    ),
  );
  const url = firstAddress(stdout);
  steps.push(`opened PR: ${title}`);
  // If the output held no address, the final text is the whole output of `gh`, so the answer still
  // says something.
  return { ...done, url, title, base, finalText: url || out };
}

type Change = (command: string, what: string, limit?: number) => Promise<{ stdout: string }>;

/** Commits what is staged; everything when nothing is. */
async function commitChanges(
  context: ToolContext,
  root: string,
  branch: string,
  change: Change,
  steps: string[],
): Promise<void> {
  // Porcelain output is empty for a clean worktree, and then there is nothing to commit.
  if (!(await change("git status --porcelain", "git status", 800)).stdout) return;
  const staged = async () => (await change("git diff --cached --name-only", "git diff", 800)).stdout;
  // Something already staged is taken as the user's choice and committed alone; other changes stay
  // as they are.
  if (!(await staged())) {
    await stageAll(root, change, steps);
    // All that changed may be what was left out.
    if (!(await staged())) return;
  }
  // Asked for only once something is staged. Only the first line of the message is reported as the
  // step.
  const message = await commitSubject(context, root, branch);
  await withTempTextFile(message, (file) => change(`git commit -F ${shellQuoteLine(file)}`, "git commit"));
  steps.push(`committed: ${message.split("\n", 1)[0]}`);
}

/** Stages all changes but new files that may hold secrets: nobody has chosen to publish those. */
async function stageAll(root: string, change: Change, steps: string[]): Promise<void> {
  // Lists untracked files that are not ignored; changes to tracked files are not tested. `-z` ends
  // each path with a NUL, so names with spaces or line breaks stay whole.
  const { stdout } = await change("git ls-files --others --exclude-standard -z", "git ls-files", 800);
  // The closing NUL leaves an empty last piece ("a", "b", "" for two files), which must not be
  // tested as a path.
  const secret = stdout
    .split("\0")
    .filter((path) => path !== "" && assessPathSensitivity(join(root, path), { cwd: root }));
  if (secret.length === 0) {
    await change("git add -A", "git add", 800);
    return;
  }
  // For .env this gives "." and ":(exclude,literal).env", parted by a NUL: everything but that
  // file. `literal` keeps characters such as * or [ in a name from matching other files.
  const paths = [".", ...secret.map((path) => `:(exclude,literal)${path}`)].join("\0");
  await withTempTextFile(paths, (file) =>
    change(`git add -A --pathspec-from-file=${shellQuoteLine(file)} --pathspec-file-nul`, "git add", 800),
  );
  const names = secret.map((path) => quoteText(path)).join(", ");
  steps.push(`not committed, since they may hold secrets: ${names}`);
}
