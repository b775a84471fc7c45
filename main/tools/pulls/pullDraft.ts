/** Texts for a commit and a pull request: the model's, or plain ones when it gives none. */
import { isRecord, parseJson, textOf, type UnknownRecord } from "../../../common/records.ts";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import { clipToolText, completeOnce, runToolCommandOk, shellQuoteLine } from "../shell/toolCommand.ts";

/**
 * Limits only what the model is shown; the plain body of a pull request uses the diffstat as git
 * gave it.
 */
const maxDiffstatCharacters = 3000;

/**
 * Reads the index alone, so the changes must be staged before this is called. When the model gives
 * nothing, a branch "fix-x" gets the subject "Update fix-x".
 */
export async function commitSubject(context: ToolContext, root: string, branch: string): Promise<string> {
  const diffstat = await answerOf(context, root, "git --no-pager diff --cached --stat");
  const subject = await completeOnce(context, {
    system:
      "Write ONE git commit subject line (max 72 chars, imperative mood, no trailing period, no body). Output only the line.",
    user: `Branch: ${branch}\nStaged changes:\n${clipToolText(diffstat, maxDiffstatCharacters)}`,
  });
  return subject || `Update ${branch}`;
}

export async function draftPullRequest(
  context: ToolContext,
  root: string,
  { branch, base, title }: { branch: string; base: string; title: string },
): Promise<{ title: string; body: string }> {
  const from = shellQuoteLine(await knownBase(context, root, base));
  const to = shellQuoteLine(branch);
  // Two dots list the commits that the branch has and the base lacks. The three dots below compare
  // with the point where both parted, so that later work on the base doesn't show up as changes of
  // this branch.
  const commits = await answerOf(context, root, `git --no-pager log --oneline ${from}..${to}`);
  const diffstat = await answerOf(context, root, `git --no-pager diff --stat ${from}...${to}`);
  const answer = await completeOnce(context, {
    system:
      'Draft a GitHub pull request from a branch\'s commits and diffstat. Reply as JSON: {"title": "...", "body": "..."}. The title is a plain, concise description of the change (no branch prefix, no ticket id). The body is short GitHub-flavoured markdown: a one-paragraph summary then a bullet list of the notable changes. No preamble outside the JSON.',
    user: `Branch: ${branch} → ${base}\n\nCommits:\n${commits || "(none)"}\n\nDiffstat:\n${clipToolText(diffstat, maxDiffstatCharacters)}`,
  });
  const draft = parsePrDraft(answer);
  // Turns "fix/login-page" into "fix login page". A name made only of separators leaves nothing,
  // and then the last fallback names the branch itself.
  const words = branch.replace(/[-_/]/g, " ").trim();
  // A title from the caller beats the model's. An answer without usable JSON becomes the body as
  // it is, while a draft whose body is empty falls through to the diffstat, then to the commits.
  return {
    title: title || draft?.title || words || `Changes from ${branch}`,
    body:
      (draft ? draft.body : answer) || `Changes on \`${branch}\`:\n\n${diffstat || commits || "(no diff)"}`,
  };
}

/** The JSON in a model's answer, or null. */
export function parsePrDraft(answer: string): { title: string; body: string } | null {
  // Reaches from the first brace to the last, across lines, so a preamble or a code fence around
  // the JSON does no harm. Without braces an empty text is parsed, which yields no record.
  const record = parseJson(/\{.*\}/s.exec(answer)?.[0] ?? "");
  return isRecord(record) ? { title: textField(record, "title"), body: textField(record, "body") } : null;
}

/**
 * A field of another type counts as empty, so the fallbacks in draftPullRequest take over instead
 * of a number or an object turned into text.
 */
function textField(record: UnknownRecord, key: string): string {
  return typeof record[key] === "string" ? textOf(record[key]).trim() : "";
}

/** The base as a revision: a fresh clone has most branches only as the remote's. */
async function knownBase(context: ToolContext, root: string, base: string): Promise<string> {
  // The full ref names keep a tag of the same name from passing for the branch. A local branch
  // wins over the remote's.
  for (const [ref, name] of [
    [`refs/heads/${base}`, base],
    [`refs/remotes/origin/${base}`, `origin/${base}`],
  ] as const) {
    const command = `git show-ref --verify --quiet ${shellQuoteLine(ref)}`;
    if ((await runToolCommandOk(context, command, root, { isLook: true })).ok) return name;
  }
  // Found as neither, the base is passed on unchanged, since git may still know it as another kind
  // of revision. If it doesn't, answerOf gives an empty text and the draft has to do without
  // commits and diffstat.
  return base;
}

/** What git answered. Its complaints are no answer: this may be published. */
async function answerOf(context: ToolContext, root: string, command: string): Promise<string> {
  const { ok, stdout } = await runToolCommandOk(context, command, root);
  return ok ? stdout : "";
}
