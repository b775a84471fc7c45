/** The tools that the agent has, in the order and the groups in which the user sees them. */
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import type { CommunitySignal, ToolRow, ToolStats, ToolUsage } from "../../../../../common/tools/toolRow.ts";
import { toolBlurb, toolTitle } from "../../../../shared/text/toolTitle.ts";

/**
 * The inherited `readOnly` holds the result of `isReadOnlyTool` here, not the raw flag of the
 * tool.
 */
export interface InstalledToolRow extends ToolRow, Omit<ToolStats, "successes"> {
  /** It may run ahead of the user. */
  proactive: boolean;
  /**
   * Null if no trending signal names the tool.
   */
  community: Pick<CommunitySignal, "decisions" | "acceptRate"> | null;
  /** How often the program proposed it by itself. */
  suggestions: number | null;
  permissionWarnings: string[];
}

/** What is known besides the tools themselves. */
export interface ToolSignals {
  usage: readonly ToolUsage[];
  trending: readonly CommunitySignal[];
  /**
   * Counts by tool name. Those that aren't positive and finite become null in the row.
   */
  predictions: Readonly<Record<string, number>>;
  /** Whether the program proposes things by itself. */
  speculation: boolean;
}

/**
 * The rate is null and not 0, so that an unused tool doesn't look like one that fails each time.
 */
const unusedTool = {
  invocations: 0,
  successRate: null,
  runs: 0,
  redundantRuns: 0,
  creditedRuns: 0,
  lastUsed: null,
} as const;

/** The most useful first. */
export function buildInstalledToolRows(
  tools: readonly ToolRow[],
  { usage, trending, predictions, speculation }: ToolSignals,
): InstalledToolRow[] {
  // If a tool occurs twice, its last entry wins, here and in the next map.
  const usedBy = new Map(usage.map((entry) => [entry.tool, entry]));
  const signals = new Map(trending.map((signal) => [signal.tool, signal]));
  // `map` makes a new array, so sorting it leaves `tools` as it was. A difference of 0 falls
  // through `||` to the next measure: credited runs, then invocations, then the name.
  return tools
    .map((tool): InstalledToolRow => {
      // Spreading undefined adds nothing, so a tool without usage keeps the defaults, and so does
      // a field that its entry lacks.
      const { invocations, successRate, runs, redundantRuns, creditedRuns, lastUsed } = {
        ...unusedTool,
        ...usedBy.get(tool.name),
      };
      const signal = signals.get(tool.name);
      // A plain lookup of a name like "constructor" would find what objects inherit; `hasOwn`
      // rules that out.
      const suggestions = Object.hasOwn(predictions, tool.name) ? predictions[tool.name] : 0;
      const proactive = isProactiveTool(tool);
      // `tool` is spread first because `readOnly` has to replace its raw flag.
      return {
        ...tool,
        readOnly: isReadOnlyTool(tool),
        proactive,
        ...{ invocations, successRate, runs, redundantRuns, creditedRuns, lastUsed },
        community: signal ? { decisions: signal.decisions, acceptRate: signal.acceptRate } : null,
        suggestions: suggestions && suggestions > 0 && Number.isFinite(suggestions) ? suggestions : null,
        permissionWarnings: toolPermissionWarnings(proactive, speculation),
      };
    })
    .sort(
      (one, other) =>
        other.creditedRuns - one.creditedRuns ||
        other.invocations - one.invocations ||
        one.name.localeCompare(other.name),
    );
}

type Judged = Pick<ToolRow, "readOnly" | "tier" | "dynamic">;

/**
 * Tier "safe" stands in for the flag unless the tool is dynamic, since the risk of a dynamic one
 * is judged for each call.
 */
export function isReadOnlyTool({ readOnly, tier, dynamic }: Judged): boolean {
  return readOnly || (tier === "safe" && !dynamic);
}

/**
 * A tool without a cost counts as cheap. One that is safe, not dynamic and "heavy" is read-only
 * but not proactive.
 */
export function isProactiveTool(tool: Judged & { cost?: string }): boolean {
  return isReadOnlyTool(tool) && (!tool.cost || tool.cost === "cheap");
}

/**
 * Serves the installed tools and those to be added alike. Only a proactive tool with speculation
 * off gets the warning; otherwise the list is empty.
 */
export function toolPermissionWarnings(proactive: boolean, speculation: boolean): string[] {
  return proactive && !speculation
    ? ["Fires proactively, but proactive suggestions are turned off in Settings."]
    : [];
}

/** By all that a tool is shown with. */
export function filterToolRows<Row extends { name: string; description: string; category?: string }>(
  rows: readonly Row[],
  search: string,
): readonly Row[] {
  const query = search.trim().toLowerCase();
  // A blank search returns the same array, not a copy.
  if (!query) return rows;
  return rows.filter(({ name, description, category = "" }) =>
    [name, toolTitle(name), toolBlurb(name), description, category].some((text) =>
      text.toLowerCase().includes(query),
    ),
  );
}

/**
 * The position in this list is the rank of the category, so moving a name moves its group on the
 * page.
 */
const toolCategoryOrder = [
  ...["Git", "Pull requests", "Packages", "Local dev", "Inspect", "Shell", "Delegation"],
];
/**
 * Also stands for an empty category, so tools without one share a group with those that say
 * "Other".
 */
const otherCategory = "Other";

export interface ToolCategory {
  category: string;
  tools: InstalledToolRow[];
}

/**
 * Within a group the rows keep the order in which they came, so the most useful stay on top if the
 * input was sorted that way.
 */
export function groupToolsByCategory(rows: readonly InstalledToolRow[]): ToolCategory[] {
  const groups = new Map<string, InstalledToolRow[]>();
  for (const row of rows) {
    const category = row.category || otherCategory;
    groups.set(category, [...(groups.get(category) ?? []), row]);
  }
  // With seven names in the list, "Git" gets 0 and "Shell" 5, a category not listed gets 7 and
  // "Other" 8. Unlisted ones tie and are then ordered by name.
  const place = (category: string) => {
    if (category === otherCategory) return toolCategoryOrder.length + 1;
    const known = toolCategoryOrder.indexOf(category);
    return known >= 0 ? known : toolCategoryOrder.length;
  };
  return [...groups]
    .map(([category, tools]) => ({ category, tools }))
    .sort(
      (one, other) =>
        place(one.category) - place(other.category) || one.category.localeCompare(other.category),
    );
}

/**
 * `connector` is undefined when the tool names an id that isn't in the list.
 */
export type ToolOrigin =
  | { kind: "connector"; connectorId: string; connector: ConnectorListEntry | undefined }
  | { kind: "trial" | "user" | "builtin" };

/**
 * A connector credential outranks the two flags, and `sandbox` outranks `removable`: a removable
 * tool in the sandbox is a trial, not the user's own.
 */
export function toolOrigin(
  tool: Pick<InstalledToolRow, "requires" | "sandbox" | "removable">,
  connectors: readonly ConnectorListEntry[],
): ToolOrigin {
  const connectorId = connectorIdOfTool(tool);
  if (connectorId) {
    return { kind: "connector", connectorId, connector: connectors.find(({ id }) => id === connectorId) };
  }
  if (tool.sandbox) return { kind: "trial" };
  return { kind: tool.removable ? "user" : "builtin" };
}

const connectorCredential = "connector:";

/**
 * Takes the first credential with the prefix: "connector:one" gives "one". Without any the result
 * is empty, which callers read as no connector.
 */
function connectorIdOfTool({ requires }: Pick<InstalledToolRow, "requires">): string {
  const credential = requires.credentials.find((text) => text.startsWith(connectorCredential)) ?? "";
  return credential.slice(connectorCredential.length);
}

/**
 * The page uses `id` as a key, so there may be one group of each kind at most.
 */
export interface RelatedToolGroup {
  id: "connector" | "author" | "category";
  title: string;
  tools: InstalledToolRow[];
}

/** Other tools that the user may look for beside this one. */
export function relatedToolGroups(
  tool: InstalledToolRow,
  installed: readonly InstalledToolRow[],
  connectors: readonly ConnectorListEntry[],
): RelatedToolGroup[] {
  // The tool itself is left out by name, before any group is formed.
  const others = installed.filter(({ name }) => name !== tool.name);
  const category = tool.category || otherCategory;
  const groups: RelatedToolGroup[] = [];
  const origin = toolOrigin(tool, connectors);
  if (origin.kind === "connector") {
    const { connectorId, connector } = origin;
    groups.push({
      id: "connector",
      title: `Other tools from ${connector?.title ?? connectorId}`,
      tools: others.filter((other) => connectorIdOfTool(other) === connectorId),
    });
    // Undefined if the connector is unlisted or has no author. `byAuthor` would then match
    // connectors that have none either, so the group may be added only after the check for an
    // author.
    const author = connector?.provenance?.author;
    const byAuthor = connectors
      .filter(({ id, provenance }) => id !== connectorId && provenance?.author === author)
      .map(({ id }) => id);
    if (author) {
      groups.push({
        id: "author",
        title: `Other installed tools by ${author}`,
        tools: others.filter((other) => byAuthor.includes(connectorIdOfTool(other))),
      });
    }
  }
  // Made for tools of every origin. A tool can appear here and in a group above.
  groups.push({
    id: "category",
    title: `Other tools in ${category}`,
    tools: others.filter((other) => (other.category || otherCategory) === category),
  });
  // Drops empty groups, so that no heading stands without buttons.
  return groups.filter(({ tools }) => tools.length > 0);
}
