/*
 * Builds a read-only tool that reports a git repository's state as text, by default led by one
 * sentence from a language model. Before a call, the folders it names are surveyed, and the
 * findings decide whether the user is asked first. The run itself finds the repository's root,
 * gathers and formats the status, then passes that text to the model. Each stage depends on the
 * one before it, and a stopped call ends as cancelled instead of as an answer.
 */
import { isAbsolute } from "node:path";
import { textOf } from "../../../common/records.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import { cancelledResult, failedResult, succeededResult } from "../files/toolResults.ts";
import { completeOnce } from "../shell/toolCommand.ts";
import { formatGitStatus, gitRoot, gitStatusSummary } from "./gitHelpers.ts";
import { repositoryArgument } from "./gitParameters.ts";

const name = "git_describe";

/** Tells the state of a repository, and in a sentence what it means. */
export function createGitDescribeTool(): ToolDefinition {
  return {
    name,
    effect: "read",
    description:
      "Summarize a git repository's current state: branch, ahead/behind vs its upstream, staged/modified/untracked file counts, and recent commits — with a one-line interpretation of what the working tree implies. Read-only.",
    parameters: {
      type: "object",
      properties: {
        cwd: repositoryArgument,
        interpret: {
          type: "boolean",
          description: "Add a one-line natural-language interpretation (default true).",
        },
      },
      required: [],
    },
    tier: "safe",
    stop: "cancel",
    surface: "desktop",
    effects: [],
    cost: "cheap",
    category: "Git",
    requires: { bins: ["git"] },
    // Only an absolute folder is named for the survey, and classify looks its report up under that
    // same path.
    repositories: (_, { cwd }) => (isAbsolute(cwd) ? [cwd] : []),
    classify(_, { cwd = "", repositories }) {
      if (!isAbsolute(cwd)) return "safe";
      const report = repositories?.get(cwd);
      // A folder without a report is treated like one with a concern, so a skipped survey leads to
      // a question and not to a silent run.
      const concern = report ? report.concern : "nobody asked git about it";
      const reason = `This only looks at a repository, but that may do more: ${concern}.`;
      return concern ? { tier: "prompt", reason } : "safe";
    },
    summarize: ({ cwd }) => (cwd ? `git status in ${textOf(cwd)}` : "git status"),
    async run(args, context) {
      // A stopped command prints a note in place of an answer, so this is asked again before anything is told.
      const cancelled = () => cancelledResult(name, context);
      // Asked before the first command, so that a call stopped early starts nothing.
      const stopped = cancelled();
      if (stopped) return stopped;
      const { root, reason } = await gitRoot(context, args);
      if (!root) return cancelled() ?? failedResult(name, reason);
      const status = await gitStatusSummary(context, root);
      const text = formatGitStatus(status);
      // Only a literal false leaves the model out; an omitted argument asks it. An empty answer
      // adds nothing above the status text.
      const interpretation =
        args.interpret === false
          ? ""
          : await completeOnce(context, {
              system:
                "You explain git state to a developer in ONE short sentence. No preamble, no markdown, no bullet points.",
              user: `Interpret this repository state in one sentence — what stage of work it looks like:\n\n${text}`,
            });
      const output = interpretation ? `${interpretation}\n\n${text}` : text;
      return cancelled() ?? succeededResult(name, output, { repo: root, status, interpretation });
    },
    render: ({ output }) => output,
  };
}
