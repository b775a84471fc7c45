/** Reads the page or channel of a web app from the title of its window. */

export type TargetSystem = "confluence" | "sharepoint" | "notion" | "slack" | "gdocs" | "gsheets";

export interface WindowTarget {
  /** The system, a colon, and the names of the space and the page. */
  locator: string;
  kind: "target";
  system: TargetSystem;
  /**
   * The names as the title writes them, not shortened as in the locator: page, then space if there
   * is one, then system.
   */
  labels: string[];
}

const browsers = new Set([
  "google chrome",
  "chrome",
  "safari",
  "firefox",
  "mozilla firefox",
  "microsoft edge",
  "edge",
  "arc",
  "brave",
  "vivaldi",
  "opera",
]);

/** How the titles of each system's pages end. */
const suffixes = new Map<string, TargetSystem>([
  ["confluence", "confluence"],
  ["atlassian confluence", "confluence"],
  ["sharepoint", "sharepoint"],
  ["notion", "notion"],
  ["slack", "slack"],
  ["google docs", "gdocs"],
  ["google sheets", "gsheets"],
]);

/** Systems with a program of their own. */
const apps = new Set(["notion", "slack", "confluence"]);

/** Titles that name no particular page. */
const genericTitles = new Set([
  "home",
  "dashboard",
  "new tab",
  "untitled",
  "loading",
  "sign in",
  "log in",
  "login",
  "search",
  "notifications",
  "inbox",
  "threads",
  "all unreads",
  "drafts",
  "settings",
  "preferences",
  "recent",
  "shared with me",
  "my drive",
  "spaces",
  "activity",
  "menu",
]);

const maxTitleLength = 80;
const maxSlugLength = 48;

/**
 * Peels the title from its end: first browser names, then the name of a system. "Q3 Plan - Google
 * Sheets - Google Chrome" loses both, and "Q3 Plan" becomes "gsheets:q3-plan". Without such an
 * ending, the program in front decides, if it is one of the apps.
 */
export function windowTitleTarget(frontApp = "", windowTitle = ""): WindowTarget | null {
  const title = windowTitle
    .trim()
    .replace(/^\(\d+\)\s*/, "")
    .replace(/^[•*]\s*/, "");
  if (!title || /^~?\//.test(title)) return null;
  // A separator needs space on both sides, so "Q3-plan" stays one part. The lookbehind lets a
  // match start only at the beginning of a run of spaces.
  const parts = title
    .split(/(?<!\s)\s+[—–|·-]\s+/)
    .map((part) => part.trim())
    .filter(Boolean);
  // One part always stays, even if it is a browser's name.
  while (parts.length > 1 && browsers.has(normalizeLabel(parts.at(-1)))) parts.pop();
  const app = normalizeLabel(frontApp);
  const suffix = parts.length > 1 ? suffixes.get(normalizeLabel(parts.at(-1))) : undefined;
  if (suffix) parts.pop();
  const system = suffix ?? (apps.has(app) ? suffixes.get(app) : undefined);
  if (!system) return null;
  // The system's own name may stand elsewhere in the title and must not pass for a page or
  // workspace.
  const names = parts.filter((part) => {
    const label = normalizeLabel(part);
    return suffixes.get(label) !== system && !apps.has(label);
  });
  return system === "slack" ? slackTarget(names) : pageTarget(system, names);
}

function slackTarget(parts: readonly string[]): WindowTarget | null {
  // The channel may stand anywhere, but needs its mark: "Ann - Acme" gives no target.
  const channel = parts.find((part) => /^[#@][\p{L}\p{N}][\p{L}\p{N}._-]*$/u.test(part));
  if (!channel) return null;
  const workspace = parts.find((part) => part !== channel && usableTitlePart(part));
  return target("slack", channel, workspace);
}

function pageTarget(system: TargetSystem, parts: readonly string[]): WindowTarget | null {
  // The first part is the page and the last the space; those between are ignored. An unusable
  // space is left out, while an unusable page ends the search.
  const [page = ""] = parts;
  const space = parts.length > 1 ? parts.at(-1) : undefined;
  if (!usableTitlePart(page)) return null;
  return target(system, page, space && usableTitlePart(space) ? space : undefined);
}

function target(system: TargetSystem, page: string, space?: string): WindowTarget | null {
  const slug = targetSlug(page);
  // A channel may be named in letters that a slug drops; with only its mark left, it would have no
  // name of its own.
  if (!slug.replace(/^[#@]/, "")) return null;
  const around = space ? targetSlug(space) : "";
  return {
    locator: `${system}:${around ? `${around}/` : ""}${slug}`,
    kind: "target",
    system,
    labels: [page, ...(space ? [space] : []), system],
  };
}

function usableTitlePart(part: string): boolean {
  return part.length <= maxTitleLength && /[a-z0-9]/i.test(part) && !genericTitles.has(normalizeLabel(part));
}

function targetSlug(name: string): string {
  const lower = name.trim().toLowerCase();
  // The split below would lose the mark, so it is put back: "#Deploys Now" becomes "#deploys-now".
  // The length limit doesn't count it.
  const mark = /^[#@]/.exec(lower)?.[0] ?? "";
  const words = lower.split(/[^a-z0-9]+/).filter(Boolean);
  return mark + words.join("-").slice(0, maxSlugLength);
}

function normalizeLabel(text = ""): string {
  return text.trim().toLowerCase().replace(/\s+/g, " ");
}
