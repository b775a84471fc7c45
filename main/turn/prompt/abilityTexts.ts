/** What the system prompt says of a turn that has tools or none, and how to go about a task with them. */
import type { HasTool } from "./toolAdvice.ts";

/**
 * Shared by the openings below, so that the model is introduced to itself in the same words with
 * or without a screenshot.
 */
const productLine = "You are Morvane Mivo, a desktop copilot.";

export const screenshotOpening = `${productLine} The user pressed a hotkey, a screenshot of their
screen was captured (attached to their message), and they typed a short instruction.`;

/** The opening of a turn without a screenshot. */
export const plainOpening = {
  withTools: `${productLine} The user typed a short instruction. No screenshot is
attached this turn — work from the instruction and your tools, and do not claim to see their screen.`,
  withoutTools: `${productLine} The user typed a short instruction. No screenshot is
attached this turn — work from the instruction alone, and do not claim to see their screen.`,
};

/**
 * Has the same two keys as `plainOpening`, so one choice can pick from both.
 */
export const jobText = {
  withTools: "Your job is to carry out that instruction on their machine using the tools you are given.",
  withoutTools: "Your job is to answer that instruction as well as you can in words alone.",
};

/**
 * Refers to "the context above", so it has to come after the context in the prompt.
 */
export const noToolsText = `You have NO tools this turn. Nothing you write will run: no command, no file read, no edit,
no search. Answer from the instruction, the context above, and what you already know.
Never say or imply that you ran, read or checked anything. Where the instruction needs the machine,
say plainly that you cannot act this turn, and what you would have looked at.

Answer in short plain text, in the user's own terms.`;

/**
 * Names `update_plan`, so it only makes sense in a turn that has that tool.
 */
export const planText = `Before a task that needs more than a couple of tool calls, call update_plan with the steps, and call
it again as the status of each step changes. The plan is shown to the user, and it is what they are
told if this message runs out of room, so mark a step done only once it is done.
It does not earn you extra tool calls.`;

/**
 * Not every switch counts in every case: `firstStep` looks at the working directory first, then at
 * the destinations, and only then at the screenshot or the title.
 */
export interface MethodSwitches {
  hasTool: HasTool;
  hasWorkingDirectory: boolean;
  /** The context lists places where the user works. */
  hasDestinations: boolean;
  /**
   * Matters only when there is a working directory but no list of places.
   */
  hasScreenshot: boolean;
  /**
   * Matters only when there is a list of places but no working directory.
   */
  hasWindowTitle: boolean;
}

/** How to go about a task. Steps that need a tool which isn't there are left out. */
export function methodText(switches: MethodSwitches): string {
  const { hasTool } = switches;
  // A step whose tool is missing becomes `false` and is filtered out. With `run_command` there are
  // five steps, without it four.
  const steps = [
    `${firstStep(switches)}
When the instruction names a directory or repository, that is the working directory; a \`cwd\` carried
over from an earlier turn never wins over it. Where the ask and the context name different places, the
ask wins, and your answer says which one you used.`,
    hasTool("run_command") && repositoryStep,
    `Verify with cheap read-only tools before acting${inBrackets(["list_dir", "grep", "read_file"].filter(hasTool), hasTool)}.
Calls that do not need each other's results go in one reply${hasTool("update_plan") ? ", and the plan along with them" : ""}.`,
    actingStep(hasTool),
    `Finish with a short plain-text summary of what changed, where and why; an explanation or a text that
was asked for is given in full. Report, do not re-transmit: no pasted files, functions or diffs, and at
most a handful of quoted lines. Name every file you changed, including anything deleted, replaced or
broken. Do not call tools in your final message.`,
  ].filter((step) => step !== false);
  // Numbered after the filter, so the numbers have no gaps.
  return `Method — follow it in order:
${steps.map((step, index) => `${index + 1}. ${step}`).join("\n")}

Rules: never run destructive commands (rm -rf, git push --force, resets) unless the user
explicitly asked for them. Prefer acting over asking — the user expects the task done.`;
}

/**
 * Sends the model back to step 1, so the step about the folder has to stay first in `methodText`.
 */
const repositoryStep = `Never run a repository command without \`cwd\` set to the repository. If a command fails
with 'not a git repository', you chose the wrong cwd — go back to step 1; do not give up.`;

/**
 * Expects tools that are already filtered and adds `git status` when commands can run. With only
 * `grep` and `run_command` the result is " (grep, git status)"; with nothing to name it is empty,
 * and the sentence closes without brackets.
 */
function inBrackets(tools: readonly string[], hasTool: HasTool): string {
  const named = hasTool("run_command") ? [...tools, "git status"] : tools;
  return named.length > 0 ? ` (${named.join(", ")})` : "";
}

/**
 * With `write_file` alone the step opens "Act: write_file for file changes."; with neither an
 * editing tool nor `run_command` it is just "Act." and the advice on checking follows.
 */
function actingStep(hasTool: HasTool): string {
  const editing = ["edit_file", "write_file"].filter(hasTool).join(" or ");
  // An empty `editing` and a `false` are both dropped, so no stray comma is left in the joined
  // text.
  const ways = [
    editing && `${editing} for file changes`,
    hasTool("run_command") && "run_command for everything else, with\nnon-interactive flags. There is no TTY",
  ].filter(Boolean);
  return `Act${ways.length > 0 ? `: ${ways.join(", ")}` : ""}. Check any computed number, list or field against a couple of
the matched lines before you rely on it, and take a zero, an empty match or an odd total as a reason
to reread the input. When diagnosing, separate what the evidence proves from what it permits; when two
causes fit, say that the cause is not determined and name the check that would decide.`;
}

/** Where to work, as far as the lines above don't settle it. */
function firstStep(switches: MethodSwitches): string {
  const { hasTool, hasWorkingDirectory, hasDestinations, hasScreenshot, hasWindowTitle } = switches;
  // A known working directory settles where to start, so the places are offered only for work
  // elsewhere.
  if (hasWorkingDirectory) {
    return `Relative paths and commands start in the working directory named above. For another place,
${hasDestinations ? knownPlaces(hasTool) : likelyPlaces(hasScreenshot)}`;
  }
  // With neither a folder nor a list there is nothing to choose from. This comes before the window
  // title is considered, so a title makes no difference here.
  if (!hasDestinations) return noFolder(hasTool);
  const passing = hasTool("run_command") ? ": pass it as `cwd` in every run_command call" : "";
  // Ends in "Otherwise" without a full stop because the text of `knownPlaces` carries the sentence
  // on.
  const fromTitle = `. A terminal or editor window title that looks
like a path is the working directory${passing}. Otherwise`;
  // Three parts in order of preference: the title if there is one, then the list, then what to do
  // when neither gives a folder.
  return `Decide the working directory first${hasWindowTitle ? fromTitle : ":"}
${knownPlaces(hasTool)}
${noFolderButPlaces(hasTool)}`;
}

/**
 * Starts in lower case because it continues a sentence begun in `firstStep`. Without `list_dir`
 * and `glob` the clause about confirming is dropped, so the model isn't told to use tools it
 * lacks.
 */
function knownPlaces(hasTool: HasTool): string {
  const looking = ["list_dir", "glob"].filter(hasTool).join(" or ");
  return `pick the one that the ask implicates from the "Places you work" list in the context (verified to exist
just now)${looking && `, and confirm it with ${looking}`}. Look elsewhere only when that fails. Never
enumerate the home directory or guess at ~/dev, ~/src or ~/code: home is no place to search unless the
list holds it.`;
}

/**
 * The counterpart of `knownPlaces` for a context without a list: here probing the usual roots is
 * allowed, there it is forbidden.
 */
function likelyPlaces(hasScreenshot: boolean): string {
  return `${hasScreenshot ? "look for its name in the screenshot, and " : ""}probe the likely roots (~/dev, ~/src, ~/code) with
read-only tools. Never enumerate home itself.`;
}

/** A command that needs no folder, such as a download, would be refused after the user was asked about it. */
function fullPaths(hasTool: HasTool): string {
  // Begins with a line break so that it starts its own line when added to the text below.
  const commands = `
A command needs a full \`cwd\`, too: the system's temporary folder where it works on none.`;
  return `Pass full paths: those
that you were given, and those that follow from the ask and Home, like ~/Downloads for "my downloads".${hasTool("run_command") ? commands : ""}`;
}

/**
 * Follows the list of places, so it asks the user only when none of them is clearly right.
 */
const noFolderButPlaces = (hasTool: HasTool) =>
  `No working directory is set, so every relative path is refused until one is. ${fullPaths(hasTool)}
Ask which folder when none is clearly right. Home is never the answer.`;

/**
 * Used when there is no list either, so it tells the model to ask and stop, and names the phrases
 * that call for it.
 */
const noFolder = (hasTool: HasTool) =>
  `There is no working directory, and Mivo will not treat the home folder as one: every relative path is
refused, "." and bare names too. ${fullPaths(hasTool)}
When the task needs a folder that these do not tell, ask which and stop. Asking is right for "this
project", "the current folder", "this repo" or "here".`;
