/** What tools ask of git and of GitHub's client. */
import { textOf } from "../../../common/records.ts";
import { indentText } from "../../../common/text/text.ts";
import type { ToolArguments, ToolContext } from "../../../common/tools/toolDefinition.ts";
import { callFolder } from "../files/callFolder.ts";
import { clipToolText, runToolCommandOk } from "../shell/toolCommand.ts";

export interface GitStatusSummary {
  /**
   * A name, "(detached HEAD)", or the first line of git's message when the status had no header.
   */
  branch: string;
  /**
   * Commits that the upstream lacks. This and its counterpart are 0 when there is no upstream to
   * count against.
   */
  ahead: number;
  behind: number;
  upstream: string;
  /**
   * A file that was staged and then edited again counts here and among the modified.
   */
  staged: number;
  modified: number;
  untracked: number;
  /** The files that a merge left for somebody to settle. */
  conflicts: string[];
  stashes: number;
  log: string;
  /**
   * Of the unstaged changes alone; empty when there are none.
   */
  diffstat: string;
}

const maxLogCharacters = 2000;
const maxConflictsNamed = 10;

/** The top folder of the repository that a call means; else null, and why. */
export async function gitRoot(
  context: ToolContext,
  args: ToolArguments,
  noRepository = `not a git repository (${callFolder(args, context) || "cwd"})`,
): Promise<{ root: string | null; reason: string }> {
  const folder = callFolder(args, context);
  const none = { root: null, reason: noRepository };
  // A command without a folder runs in the home folder, which may be a repository that nobody meant.
  if (!folder) return none;
  const { ok, out, stdout } = await runToolCommandOk(context, "git rev-parse --show-toplevel", folder);
  // Only the last line is taken for the path, so anything printed before it does no harm.
  const root = ok && stdout.split("\n").at(-1)?.trim();
  if (root) return { root, reason: "" };
  // A plain missing repository gets the caller's wording. Any other failure keeps git's, so
  // "fatal: detected dubious ownership…" is passed on without "fatal: ".
  const hasOwnReason = !ok && out !== "" && !out.startsWith("fatal: not a git repository (");
  return hasOwnReason ? { root: null, reason: out.replace(/^fatal: /, "") } : none;
}

/** The current branch; empty when there is none that commands can name. */
export async function gitBranch(context: ToolContext, folder: string): Promise<string> {
  // Git prints "HEAD" when no branch is checked out and fails before the first commit; both come
  // out as empty.
  const { ok, stdout } = await runToolCommandOk(context, "git rev-parse --abbrev-ref HEAD", folder);
  return ok && stdout !== "HEAD" && !isOptionLike(stdout) ? stdout : "";
}

/**
 * Prefers what origin calls its default, so "refs/remotes/origin/trunk" gives "trunk". After that
 * come a local "main", then a local "master".
 */
export async function defaultBranch(context: ToolContext, folder: string): Promise<string> {
  const head = await runToolCommandOk(context, "git symbolic-ref --quiet refs/remotes/origin/HEAD", folder);
  const known = head.ok ? head.stdout.replace(/^refs\/remotes\/origin\//, "").trim() : "";
  if (known && !isOptionLike(known)) return known;
  for (const name of ["main", "master"]) {
    const command = `git show-ref --verify --quiet refs/heads/${name}`;
    if ((await runToolCommandOk(context, command, folder, { isLook: true })).ok) return name;
  }
  // A guess that nothing has confirmed, so callers can't take the result as proof that the branch
  // exists.
  return "main";
}

/**
 * Any failure counts as not signed in, a missing gh included.
 */
export async function ghAuthenticated(context: ToolContext, folder: string): Promise<boolean> {
  return (await runToolCommandOk(context, "gh auth status", folder)).ok;
}

/** Whether a command would read a name as an option. Whoever made a repository chose the names in it. */
export function isOptionLike(name: unknown): boolean {
  // Trimmed first, so that a leading space doesn't hide the dash.
  return textOf(name).trim().startsWith("-");
}

/**
 * Asks git four things one after the other. A failed command doesn't throw: its message takes the
 * place of the answer, so callers have to check for a stop themselves.
 */
export async function gitStatusSummary(context: ToolContext, root: string): Promise<GitStatusSummary> {
  const run = async (command: string) => {
    const { ok, out, stdout } = await runToolCommandOk(context, command, root);
    return ok ? stdout : out;
  };
  const status = (await run("git status --porcelain=v2 --branch")).split("\n");
  const log = clipToolText(await run("git --no-pager log --oneline -8"), maxLogCharacters);
  const diffstat = await run("git --no-pager diff --shortstat");
  const stashes = (await run("git stash list")).split("\n").filter(Boolean).length;
  // The first match among the lines, or an empty list, which lets the defaults below apply.
  const header = (form: RegExp) => status.map((line) => form.exec(line)).find(Boolean) ?? [];
  // Without the header, git's own message says what is wrong.
  const [, branch = status[0] ?? ""] = header(/^# branch\.head (.*)$/);
  // "# branch.ab +2 -1" gives 2 ahead and 1 behind. Git leaves the line out when there is no
  // upstream.
  const [, ahead = "0", behind = "0"] = header(/^# branch\.ab \+(\d+) -(\d+)/);
  const [, upstream = ""] = header(/^# branch\.upstream (.*)$/);
  // In a line such as "1 MM …", the third character tells the staged state and the fourth that of
  // the working tree, with "." for unchanged. Conflicted files start with "u" and so are in
  // neither count.
  const changes = status.filter((line) => /^[12] ../.test(line));
  // A conflict line has nine fields between the "u" and the path; what follows them is taken
  // whole, spaces included.
  return {
    branch: branch === "(detached)" ? "(detached HEAD)" : branch,
    ahead: Number(ahead),
    behind: Number(behind),
    upstream: upstream.trim(),
    staged: changes.filter((line) => line[2] !== ".").length,
    modified: changes.filter((line) => line[3] !== ".").length,
    untracked: status.filter((line) => line.startsWith("? ")).length,
    conflicts: status.flatMap((line) => /^u (?:\S+ ){9}(.+)$/.exec(line)?.[1] ?? []),
    stashes,
    log,
    diffstat,
  };
}

export function formatGitStatus(status: GitStatusSummary): string {
  const { branch, upstream, ahead, behind, staged, modified, untracked, stashes, diffstat, log } = status;
  const { conflicts } = status;
  // With 12 conflicts the first ten are named, followed by "…", while the count still says 12.
  const more = conflicts.length > maxConflictsNamed ? ", …" : "";
  const named = `${conflicts.slice(0, maxConflictsNamed).join(", ")}${more}`;
  return [
    `branch: ${branch}`,
    upstream ? `tracking: ${upstream} (ahead ${ahead}, behind ${behind})` : "tracking: no upstream",
    `staged: ${staged}, modified: ${modified}, untracked: ${untracked}, stashes: ${stashes}`,
    ...(conflicts.length > 0 ? [`unresolved conflicts: ${conflicts.length} (${named})`] : []),
    `unstaged diff: ${diffstat || "none"}`,
    "recent commits:",
    log ? indentText(log) : "  (none)",
  ].join("\n");
}
