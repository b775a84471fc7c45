/** The tools that can be added with one click, as the user sorts them. */
import type { CommunitySignal } from "../../../../../common/tools/toolRow.ts";
import { toolPermissionWarnings } from "./installedTools.ts";
import { type StarterTool, starterToolCatalog } from "./starterTools.ts";

/**
 * `popularity` is null if no signal names the tool, which is not the same as 0 decisions.
 */
export interface AddToolRow extends StarterTool {
  installed: boolean;
  /** How many other users decided about it. */
  popularity: number | null;
  /**
   * Null without a signal, and also when the signal itself has no rate.
   */
  communityAcceptRate: number | null;
  permissionWarnings: string[];
}

/**
 * The rows come from the catalog in its order. A signal about a tool outside it has no effect, and
 * a tool counts as installed by its name alone.
 */
export function buildAddToolRows(
  installedNames: ReadonlySet<string>,
  { trending, speculation }: { trending: readonly CommunitySignal[]; speculation: boolean },
): AddToolRow[] {
  return starterToolCatalog.map((tool) => {
    // Of several signals for one tool the last wins, as in the map of `buildInstalledToolRows`.
    const signal = trending.findLast((signal) => signal.tool === tool.name);
    return {
      ...tool,
      installed: installedNames.has(tool.name),
      popularity: signal?.decisions ?? null,
      communityAcceptRate: signal?.acceptRate ?? null,
      permissionWarnings: toolPermissionWarnings(tool.proactive, speculation),
    };
  });
}

/** Each with what counts for it: more is earlier. */
const addToolSorts = {
  popularity: { label: "Popularity", of: (row) => row.popularity ?? -1 },
  accept: { label: "Accept rate", of: (row) => row.communityAcceptRate ?? -1 },
  features: { label: "Proactive first", of: (row) => Number(row.proactive) },
  permissions: { label: "Read-only first", of: (row) => Number(row.readOnly) },
  name: { label: "Name", of: () => 0 },
} as const satisfies Record<string, { label: string; of(row: AddToolRow): number }>;

export type AddToolSortKey = keyof typeof addToolSorts;

/**
 * `Object.entries` types the keys as plain strings, hence the cast.
 */
export const addToolSortOptions = Object.entries(addToolSorts).map(
  ([key, { label }]) => [key as AddToolSortKey, label] as const,
);

/**
 * Sorts a copy, as the rows are read-only. Unknown counts as -1 and so comes after a real 0. For
 * "name" all values are 0, which leaves the decision to the names.
 */
export function sortAddToolRows(rows: readonly AddToolRow[], key: AddToolSortKey): AddToolRow[] {
  const { of } = addToolSorts[key];
  return [...rows].sort((one, other) => of(other) - of(one) || one.name.localeCompare(other.name));
}
