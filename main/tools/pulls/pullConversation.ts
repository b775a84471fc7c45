/** What reviewers wrote on a pull request, as one text that can't pass for the program's own. */
import { isRecord, parseJson, textOf, type UnknownRecord } from "../../../common/records.ts";
import { fenceThirdPartyText } from "../../../common/text/fences.ts";
import { cleanText, indentText } from "../../../common/text/text.ts";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import { clipToolText, runToolCommandOk, shellQuoteLine } from "../shell/toolCommand.ts";
import { pullApiCommand } from "./pullCalls.ts";

const maxConversationCharacters = 14_000;
const maxBodyCharacters = 800;
const maxInlineCharacters = 600;

/** The comments on lines of code; empty when there are none or they can't be read. */
export async function inlineReviewComments(
  context: ToolContext,
  root: string,
  url: unknown,
): Promise<string> {
  // The address decides which repository is asked, so the comments are found even when `root`
  // belongs to another one.
  const command = pullApiCommand(url, (pull) => `${pull}/comments`);
  if (!command) return "";
  const filter = ".[] | {path, line, user: .user.login, body, in_reply_to: .in_reply_to_id, id}";
  const { ok, stdout } = await runToolCommandOk(
    context,
    `${command} --paginate --jq ${shellQuoteLine(filter)}`,
    root,
  );
  if (!ok) return "";
  // The filter makes one JSON object per comment, each on its own line, so the pages of
  // `--paginate` can simply follow one another. Lines that hold no record, like an empty one at
  // the end, are dropped.
  return stdout
    .split("\n")
    .map((line) => parseJson(line))
    .filter(isRecord)
    .map(inlineEntry)
    .join("\n");
}

function inlineEntry({ path, line, user, body, in_reply_to: parent, id }: UnknownRecord): string {
  const place = path ? `[${cleanText(path)}${line ? `:${cleanText(line)}` : ""}] ` : "";
  const number = id ? ` #${cleanText(id)}` : "";
  const header = `${place}@${cleanText(user, "?")} (comment${number}):`;
  return entry(header, clipToolText(body, maxInlineCharacters), parent ? "    ↳ " : "  ");
}

export function prConversationText(pull: UnknownRecord, inline: string): string {
  const decision = cleanText(pull.reviewDecision);
  // An approval without words still matters and stays. A review that merely COMMENTED, or has no
  // state, is kept only for its text.
  const reviews = records(pull.reviews).filter(
    ({ state, body }) => (state && state !== "COMMENTED") || textOf(body).trim() !== "",
  );
  const comments = records(pull.comments);
  const lines = [
    `Titled: ${cleanText(pull.title)}`,
    ...(decision ? [`Review decision: ${decision}`] : []),
    ...section(
      "Reviews:",
      reviews.map((review) => entry(`@${loginOf(review)} — ${cleanText(review.state)}:`, review.body)),
    ),
    ...section(
      "Conversation:",
      comments.map((comment) => entry(`@${loginOf(comment)}:`, comment.body)),
    ),
    ...section("Inline threads:", inline ? [inline] : []),
  ];
  const draft = pull.isDraft === true ? " (draft)" : "";
  const head = `PR #${cleanText(pull.number)} by @${loginOf(pull)} — ${cleanText(pull.state)}${draft}.`;
  const text = fenceThirdPartyText(head, { author: "GitHub", separator: "\n", text: lines.join("\n") });
  return clipToolText(text, maxConversationCharacters);
}

/**
 * The leading empty string puts a blank line before the title. A section without entries vanishes
 * together with its title.
 */
function section(title: string, entries: readonly string[]): string[] {
  return entries.length > 0 ? ["", title, ...entries] : [];
}

/**
 * The body is indented four spaces deeper than its header, so several paragraphs still read as one
 * entry: a header at two spaces has its text at six. An empty body leaves the header alone.
 */
function entry(header: string, body: unknown, indent = "  "): string {
  const text = clipToolText(body, maxBodyCharacters);
  return text.trim() ? `${indent}${header}\n${indentText(text, `${indent}    `)}` : `${indent}${header}`;
}

/**
 * GitHub may give null for an author, who is then shown as "@?".
 */
function loginOf({ author }: UnknownRecord): string {
  return cleanText(isRecord(author) ? author.login : "", "?");
}

/**
 * Anything but an array counts as empty, and entries that aren't records are left out, so callers
 * can loop over fields that `gh` didn't deliver. mergeVerdict.ts relies on this for reviews and
 * checks.
 */
export function records(value: unknown): UnknownRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}
