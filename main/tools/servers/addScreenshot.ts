/*
 * Posts a picture of a branch's running page as a comment on its pull request. What can be refused
 * without a running server is checked first: the repository, the capture capability, the branch,
 * its checkout, the dev server and the page's address. Then the server is started, the page
 * captured, and the comment written to a file that `gh` posts. A step that can't go on throws a
 * Refusal, and the server is ended whether or not the rest succeeded.
 */
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { textOf } from "../../../common/records.ts";
import type { ToolArguments, ToolContext, ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { gitBranch } from "../git/gitHelpers.ts";
import { repositoryArgument } from "../git/gitParameters.ts";
import {
  answerInSteps,
  checkedOutSelector,
  firstAddress,
  nameArgument,
  pullRepository,
  Refusal,
} from "../pulls/pullCalls.ts";
import { clipToolText, runToolCommandOk, shellQuoteLine, withTempTextFile } from "../shell/toolCommand.ts";
import { detectDevServers } from "./devServers.ts";
import { startDevServer } from "./startDevServer.ts";

const name = "add_screenshot";

/** Shows a branch's running pages on its pull request. */
export function createAddScreenshotTool(): ToolDefinition {
  const text = (description: string) => ({ type: "string", description });
  return {
    name,
    effect: "danger",
    description:
      "Screenshot the running UI for a pull request's branch and attach it to the PR: locate the branch's checkout (or worktree), start its dev server, capture the page, and post the image as a PR comment. Requires `gh` and a screenshot capability.",
    parameters: {
      type: "object",
      properties: {
        cwd: repositoryArgument,
        branch: text("Branch to screenshot. Omit to use the current branch."),
        pr: text("PR number or URL. Omit to use the PR for the branch."),
        path: text("URL path to capture on the dev server (default '/')."),
        component: text("Which component's dev server to start (e.g. 'renderer')."),
      },
      required: [],
    },
    tier: "prompt",
    stop: "interrupt",
    requires: {
      bins: ["git", "gh"],
      credentials: ["github"],
      capabilities: ["spawn", "capture"],
      network: true,
    },
    contractible: false,
    surface: "desktop",
    effects: ["processes", "remote"],
    cost: "heavy",
    category: "Pull requests",
    summarize: ({ branch }) => `screenshot ${textOf(branch) || "current branch"} → PR`,
    run: (args, context) => answerInSteps(name, context, (steps) => addScreenshot(args, context, steps)),
    render: ({ output }) => output,
  };
}

async function addScreenshot(args: ToolArguments, context: ToolContext, steps: string[]) {
  const root = await pullRepository(context, args, {
    noClient: "the `gh` CLI is not installed or not authenticated",
  });
  const { capture } = context;
  if (!capture) throw new Refusal("no screenshot capability wired in this runtime");
  const branch = nameArgument(args, "branch") || (await gitBranch(context, root));
  if (!branch) throw new Refusal("detached HEAD and no branch given");
  const named = nameArgument(args, "pr");
  // The server has to run the branch's own files, which may lie in another worktree than the root.
  const folder = await findBranchCheckout(context, root, branch);
  if (!folder) {
    throw new Refusal(
      `branch '${branch}' is not checked out in any worktree — check it out or add a worktree first`,
    );
  }
  steps.push(`branch ${branch} at ${folder}`);
  const [server] = await detectDevServers(folder, textOf(args.component));
  if (!server) throw new Refusal(`no UI dev server detected in ${folder}`);
  if (!server.port) throw new Refusal(`the dev server \`${server.command}\` has no known address to capture`);
  // Used twice: with the detected port for an early refusal, then with the address the server
  // reports after its start, which is the one captured.
  const pageOf = (url: string) => pageAddress(url, textOf(args.path));
  // Refused before anything is started.
  pageOf(`http://localhost:${server.port}`);

  const started = await startDevServer(context, server);
  // A server that didn't get ready is refused inside the `try` as well, so that a process it left
  // behind is still ended.
  try {
    if (!started.ready) {
      const log = clipToolText(started.log, 600);
      throw new Refusal(`dev server did not start: ${started.error ?? "unknown"}\n${log}`.trimEnd());
    }
    steps.push(`started ${server.name} at ${started.url}`);
    const page = pageOf(started.url);
    // Other users of the machine reach what lies in the shared folder itself.
    const planned = join(
      await mkdtemp(join(tmpdir(), "mivo-shot-")),
      `${branch.replace(/[^\w.-]/g, "_")}.png`,
    );
    // In the planned name `feature/a` becomes `feature_a.png`, as a slash would point into a
    // folder that doesn't exist. If the capture tells a path of its own, that one counts.
    const screenshot = (await capture({ url: page, path: planned })).path || planned;
    steps.push(`captured ${page}`);
    const body = await screenshotCommentBody(context, screenshot, page);
    // In its own checkout, where it is the current branch.
    const target = named ? shellQuoteLine(named) : checkedOutSelector(branch);
    // The text has line breaks and backticks, which a file carries past the shell unchanged.
    const { ok, out, stdout } = await withTempTextFile(body, (file) =>
      runToolCommandOk(context, `gh pr comment ${target} --body-file ${shellQuoteLine(file)}`, folder),
    );
    if (!ok) throw new Refusal(`gh pr comment failed: ${clipToolText(out, 600)}`, "changing");
    const url = firstAddress(stdout);
    steps.push(`commented on PR ${named || branch}`);
    return { tool: name, exitCode: 0, output: "", url, screenshot, finalText: url || "screenshot posted" };
  } finally {
    started.handle?.kill();
  }
}

/** A page of the server itself: what is captured gets published. */
function pageAddress(server: string, path: string): string {
  const page = URL.canParse(path || "/", server) ? new URL(path || "/", server) : null;
  if (page?.origin !== server) throw new Refusal("path must be a page of the dev server");
  return page.href;
}

/**
 * Git lists a worktree's folder before its branch, so the last folder seen belongs to the branch
 * line that matches. Whole lines are compared, which keeps `ui` from matching `ui-2`. If the list
 * fails or doesn't name the branch, the root is still taken when it is on that branch; otherwise
 * the empty text tells the caller that there is no checkout.
 */
async function findBranchCheckout(context: ToolContext, root: string, branch: string): Promise<string> {
  const { ok, stdout } = await runToolCommandOk(context, "git worktree list --porcelain", root);
  let folder = "";
  for (const line of ok ? stdout.split("\n") : []) {
    if (line.startsWith("worktree ")) folder = line.slice("worktree ".length);
    if (line === `branch refs/heads/${branch}`) return folder;
  }
  return (await gitBranch(context, root)) === branch ? root : "";
}

async function screenshotCommentBody({ upload }: ToolContext, file: string, page: string): Promise<string> {
  // A missing `upload` and one that rejects end alike: the comment is still posted, with the local
  // path in place of the picture.
  const link = await upload?.(file).catch(() => null);
  return link
    ? `📸 UI on this branch (${page}):\n\n![screenshot](${link})`
    : `📸 UI on this branch (${page}). Screenshot saved locally at:\n\n\`${file}\`\n\n_(No image host configured — attach the file above to embed it.)_`;
}
