/*
 * Turns a tool's name into the title and the one-line blurb that a user reads. Both exported
 * functions look in one table through the same own-key check, and they part ways when a name has
 * no entry: the title falls back to the neutralised name, while the blurb is empty. The title's
 * lookup takes a value of unknown type and neutralises it first; the blurb's takes a string and
 * uses it as it stands.
 */
import { neutraliseLabel } from "../../../common/text/labels.ts";
import type { BuiltInToolName } from "../../../common/tools/toolNames.ts";

/**
 * The order matters: toolTitle reads index 0 and toolBlurb index 1, and since both are strings, a
 * swapped pair would still compile and show the sentence as the title. The table's type asks for a
 * pair for every BuiltInToolName, so a name added there fails to compile until it has an entry
 * here. The string half of that type lets the table hold further names and be indexed by any
 * string.
 */
type ToolTitle = readonly [title: string, blurb: string];

/** What the program's own tools and those that it offers are called for the user, and what each does in one line. */
const builtinToolTitles: Readonly<Record<BuiltInToolName, ToolTitle> & Record<string, ToolTitle>> = {
  git_status: [
    "Check project changes",
    "Shows what's changed in the current project since the last save point.",
  ],
  disk_free: ["Check disk space", "Reports how much storage is free on this computer."],
  list_ports: [
    "See what's on the network",
    "Lists the apps on this computer currently accepting network connections.",
  ],
  brew_outdated: ["Find outdated software", "Lists installed software with an update available."],
  docker_ps: ["List running containers", "Lists the app containers currently running on this computer."],
  run_command: ["Run a command", "Runs a command on this computer and shows you the result."],
  run_js: ["Try some code", "Runs a short piece of JavaScript to check a claim. Always asks first."],
  read_file: ["Read a file", "Reads a file and returns its contents. Never changes anything."],
  list_dir: ["List a folder", "Lists what's inside a folder. Never changes anything."],
  grep: ["Search inside files", "Finds the lines that match a phrase or pattern across your files."],
  glob: ["Find files by name", "Finds files whose names match a pattern."],
  locate: ["Find the file you mean", "Turns a loose reference like “the latest deck” into the actual file."],
  write_file: [
    "Write a file",
    "Writes a file from scratch, replacing everything in it if it already exists. Always asks first.",
  ],
  edit_file: ["Edit a file", "Makes a precise change inside an existing file. Always asks first."],
  multi_edit: [
    "Edit several places",
    "Makes several precise changes inside one file with one reviewable diff. Always asks first.",
  ],
  sweep: [
    "Clean up in bulk",
    "Gathers cleanup candidates as a reviewable list, then removes only what you approve.",
  ],
  crosscheck: [
    "Check the numbers",
    "Compares the figures in a chart, slide, or table against the source data and flags mismatches.",
  ],
  investigate: [
    "Look into an incident",
    "Makes many small checks at once and says what most likely went wrong. Never changes anything.",
  ],
  copy_text: ["Copy to the clipboard", "Puts text on the clipboard, ready to paste. Always asks first."],
  transform_image: [
    "Change an image",
    "Resizes, crops or converts an image into a new file. Always asks first.",
  ],
  use_skill: ["Follow a skill", "Reads the steps of a skill that's on this computer."],
  update_plan: ["Update the plan", "Notes the steps Mivo means to take, and how far it has come."],
  describe_connector_error: ["Explain a connector's failure", "Looks up why a connector isn't working."],
  request_tool: [
    "Request a capability",
    "Notes when Mivo was missing a tool for your task, so it can be added.",
  ],
  git_describe: ["Summarize a project", "Sums up a project's current state and recent changes."],
  add_screenshot: [
    "Screenshot a change",
    "Captures the running app and attaches the picture to its pull request.",
  ],
  raise_pr: ["Open a pull request", "Packages your current changes and opens a pull request for review."],
  review_pr: ["Summarize a review", "Collects a pull request's review feedback into one summary."],
  request_review: ["Request a review", "Asks named GitHub reviewers to look at an open pull request."],
  reply_review: ["Answer a review", "Replies to an inline review comment and can resolve its thread."],
  watch_pr: [
    "Watch a pull request",
    "Waits for approval, clean mergeability and green checks without merging.",
  ],
  merge_pr: [
    "Merge a pull request",
    "Merges a pull request once it's approved and its checks have passed. Always asks first.",
  ],
  fix_pr: ["Fix a pull request", "Works out why a pull request is failing and fixes it."],
  standup_brief: ["Write a standup update", "Gathers what you did since the last standup."],
  upgrade_packages: [
    "Update dependencies",
    "Updates a project's software packages to the latest compatible versions.",
  ],
  start_local: ["Start the project", "Starts a project's app or development server."],
  delegate: ["Hand off a big task", "Hands a large coding task to a coding agent on this machine."],
  dispatch_agent: [
    "Hand off in the background",
    "Has a coding agent on this machine work on a task while you do other things.",
  ],
  check_jobs: ["Check background work", "Shows how background tasks, coding agents and watches are doing."],
  watch: ["Watch for something", "Keeps an eye on a condition and tells you once when it is met."],
  make: ["Run a build task", "Runs one of a project's predefined build tasks."],
  node: ["Run JavaScript", "Runs a JavaScript snippet or script."],
  python: ["Run Python", "Runs a Python snippet or script."],
  go: ["Run Go", "Runs a Go snippet or program."],
  rust: ["Run Rust", "Runs a Rust snippet or program."],
};

/**
 * Object.hasOwn keeps inherited members out: with a plain index, a tool named "constructor" would
 * find the function that object literals inherit instead of a pair. The explicit undefined also
 * makes the callers deal with a name that has no entry.
 */
const known = (name: string) =>
  Object.hasOwn(builtinToolTitles, name) ? builtinToolTitles[name] : undefined;

/** Any other tool is known by its name, so that none can pass for one of these. */
export function toolTitle(name: unknown): string {
  // The name is neutralised before the lookup, so the text that is matched is the same one that is
  // shown when nothing matches.
  const text = neutraliseLabel(name);
  // A name without an entry comes back as its neutralised text, never as an empty title put in by
  // this function.
  return known(text)?.[0] ?? text;
}

/** Empty for any other tool. */
export function toolBlurb(name: string): string {
  // The name must be the exact key: "grep" finds its sentence, while "Grep" or "grep " gives the
  // empty text.
  return known(name)?.[1] ?? "";
}
