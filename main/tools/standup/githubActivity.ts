/** What the user did on GitHub in a time, as its search knows it. */
import { isRecord, parseJson, textOf, type UnknownRecord } from "../../../common/records.ts";
import { clipText } from "../../../common/text/text.ts";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import { runToolCommandOk } from "../shell/toolCommand.ts";
import { dayBefore, localDate, type StandupWindow } from "./standupWindow.ts";

export type SearchKind = "merged" | "opened" | "reviewed" | "closed";

export interface ActivityItem {
  kind: SearchKind;
  number: number;
  title: string;
  url: string;
  repo: string;
  /** As GitHub wrote it. */
  at: string;
  author: string;
}

/**
 * How one kind is asked for, dated and told. The search loop and the text both walk the list of
 * these, so a kind is described in one place.
 */
interface Search {
  kind: SearchKind;
  /** The field that tells when it happened. */
  stamp: string;
  /**
   * Gives the part between `gh search` and the flags that the searches share; `date` is a day such
   * as 2026-01-01.
   */
  query(date: string): string;
  heading: string;
}

/**
 * Pull requests and issues are asked for the same fields, so a name added here must be known to
 * both searches. Each search adds its own stamp to them.
 */
const fields = "number,title,url,repository,author";

/** In the order in which they run and are told. */
export const standupSearches: readonly Search[] = [
  {
    kind: "merged",
    stamp: "closedAt",
    // The quotes keep a shell from taking `>` for a redirection. A merge also closes the pull
    // request, so closedAt tells when it was merged.
    query: (date) => `prs --author=@me --merged --merged-at=">=${date}"`,
    heading: "Merged by you",
  },
  {
    kind: "opened",
    stamp: "createdAt",
    query: (date) => `prs --author=@me --created=">=${date}"`,
    heading: "Opened by you",
  },
  {
    kind: "reviewed",
    stamp: "updatedAt",
    // The stamp is the last change of any sort and not the moment of the review, which is why the
    // heading speaks of being active in this window.
    query: (date) => `prs --reviewed-by=@me --updated=">=${date}"`,
    heading:
      "Reviewed by you, and active in this window — SOMEBODY ELSE'S WORK unless the author below is you",
  },
  {
    kind: "closed",
    stamp: "closedAt",
    query: (date) => `issues --author=@me --closed=">=${date}"`,
    heading: "Closed issues, by you",
  },
];

/** What the searches found, and which of them failed. */
export async function searchActivity(
  context: ToolContext,
  folder: string,
  window: StandupWindow,
): Promise<{ items: ActivityItem[]; unreachable: SearchKind[] }> {
  const items: ActivityItem[] = [];
  const unreachable: SearchKind[] = [];
  // GitHub's days begin at another time than the user's; the stamps tell exactly.
  const date = localDate(dayBefore(new Date(window.since), 1));
  // The searches run one after another, and a failed one is noted without ending the loop, so the
  // items keep the order of the list.
  for (const { kind, stamp, query } of standupSearches) {
    // The limit counts before the exact window is applied, so items from the extra day take up
    // places among the 60.
    const command = `gh search ${query(date)} --limit 60 --json ${fields},${stamp}`;
    const { ok, stdout } = await runToolCommandOk(context, command, folder);
    // This is false for a failed command and null for an answer that is no list. An empty array is
    // truthy, so a search that worked and found nothing isn't counted as unreachable.
    const found = ok && parseSearchItems(kind, stdout, window, stamp);
    if (found) items.push(...found);
    else unreachable.push(kind);
  }
  return { items, unreachable };
}

/** Null for an answer that lists nothing, not even no items. */
export function parseSearchItems(
  kind: SearchKind,
  output: string,
  window: Pick<StandupWindow, "since" | "until">,
  stamp: string,
): ActivityItem[] | null {
  const found = parseJson(output);
  if (!Array.isArray(found)) return null;
  // The search began a day early, so this filter sets the true bounds: for a window from Friday 2
  // January, an item of the 1st at noon is answered by GitHub and dropped here. An unreadable
  // stamp parses to NaN, which fails the comparison, so its item is dropped too. Sorting compares
  // stamps as text, which follows time as long as they share one ISO form.
  return found
    .filter(isRecord)
    .map((record) => activityItem(kind, record, stamp))
    .filter(
      ({ at }) => Date.parse(at) >= Date.parse(window.since) && Date.parse(at) <= Date.parse(window.until),
    )
    .sort((a, b) => (a.at < b.at ? -1 : a.at > b.at ? 1 : 0));
}

function activityItem(kind: SearchKind, record: UnknownRecord, stamp: string): ActivityItem {
  const { number, title, url, repository, author } = record;
  // The name with its owner is preferred, as in "o/r"; the bare name is used only when that is
  // empty.
  const { nameWithOwner, name } = isRecord(repository) ? repository : {};
  // A number that can't be read becomes 0 rather than NaN. Titles, links and names are written by
  // others, so each is held to a length.
  return {
    kind,
    number: Number(number) || 0,
    title: clipText(textOf(title).trim(), 200),
    url: clipText(url, 300),
    repo: clipText(nameWithOwner || name, 140),
    at: textOf(record[stamp] || record.updatedAt),
    author: clipText((isRecord(author) ? textOf(author.login) : "").trim(), 80),
  };
}

/** The items under their headings; `login` is the user's, or empty when nobody knows it. */
export function standupItemsText(
  { label, sinceDate }: StandupWindow,
  items: readonly ActivityItem[],
  unreachable: readonly SearchKind[],
  login: string,
): string {
  const head = `Window: ${label} (${sinceDate} → now)`;
  // Failed searches change the text only when there are no items; otherwise the caller has to tell
  // of them.
  if (items.length === 0) return `${head}\n\n${nothingFoundText(unreachable.length)}`;
  // A kind without items gives an empty array, so its heading disappears with it. The empty string
  // in front becomes the blank line between groups.
  const groups = standupSearches.flatMap(({ kind, heading }) => {
    const own = items.filter((item) => item.kind === kind);
    return own.length > 0 ? ["", `${heading}:`, ...own.map((item) => itemLine(item, login))] : [];
  });
  return [head, ...groups].join("\n");
}

/**
 * The number of failures decides what silence means: 4 of 4 is unknown, 1 of 4 is nothing in what
 * could be read, and 0 is a quiet window.
 */
function nothingFoundText(failed: number): string {
  const { length } = standupSearches;
  if (failed === length) return "GitHub could not be read at all, so this window is UNKNOWN — not quiet.";
  return failed > 0
    ? `No GitHub activity found in what could be read (${failed} of ${length} searches failed).`
    : "No GitHub activity found in this window.";
}

function itemLine({ kind, repo, number, title, author, url }: ActivityItem, login: string): string {
  // GitHub logins ignore case, so "Me" and "me" are one person. With an empty login nobody can be
  // told apart, and the mark is left off rather than put on the user's own work.
  const isOthers = kind === "reviewed" && login !== "" && author.toLowerCase() !== login.toLowerCase();
  const by = author && ` — by @${author}${isOthers ? " (NOT you)" : ""}`;
  return `- ${repo}#${number} ${title}${by} (${url})`;
}
