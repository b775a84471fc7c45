import { neutraliseLabel } from "../../../common/text/labels.ts";

/** What the program's own tools are called in front of the user. */
const builtinToolTitles: Readonly<Record<string, string>> = {
  run_command: "Run a command",
  read_file: "Read a file",
  list_dir: "List a folder",
  grep: "Search inside files",
  glob: "Find files by name",
  locate: "Find the file you mean",
  write_file: "Write a file",
  edit_file: "Edit a file",
  multi_edit: "Edit several places",
  sweep: "Clean up in bulk",
  crosscheck: "Check the numbers",
  request_tool: "Request a capability",
  git_describe: "Summarize a project",
  add_screenshot: "Screenshot a change",
  raise_pr: "Open a pull request",
  review_pr: "Summarize a review",
  request_review: "Request a review",
  reply_review: "Answer a review",
  watch_pr: "Watch a pull request",
  fix_pr: "Fix a pull request",
  upgrade_packages: "Update dependencies",
  start_local: "Start the project",
  delegate: "Hand off a big task",
  make: "Run a build task",
  node: "Run JavaScript",
  python: "Run Python",
  go: "Run Go",
  rust: "Run Rust",
  git_status: "Check project changes",
  disk_free: "Check disk space",
  list_ports: "See what's on the network",
  brew_outdated: "Find outdated software",
  docker_ps: "List running containers",
};

/** Any other tool is known by its name, so that none can pass for one of these. */
export function toolTitle(name: unknown): string {
  const text = neutraliseLabel(name);
  return (Object.hasOwn(builtinToolTitles, text) && builtinToolTitles[text]) || text;
}
