/** The lists of the tools pages. */
import type { ConnectorListEntry } from "../../../../common/connectors/connectorListEntry.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { RefreshCw } from "../../../shared/controls/icons.ts";
import rows from "../settings/rows/SettingRows.module.css";
import cards from "./cards/Cards.module.css";
import { ConnectorCard, type ConnectorCardProps } from "./cards/ConnectorCard.tsx";
import { SectionHeading } from "./cards/pieces.tsx";
import {
  AddToolCard,
  type AddToolCardProps,
  InstalledToolCard,
  type InstalledToolCardProps,
} from "./cards/ToolCards.tsx";
import { type AddToolRow, type AddToolSortKey, addToolSortOptions } from "./model/addTools.ts";
import { groupToolsByCategory, type InstalledToolRow } from "./model/installedTools.ts";
import styles from "./ToolsView.module.css";

/**
 * Shared by the three sections. As a hit, a section carries its own title; on its own page it
 * passes none.
 */
interface SectionProps {
  /** It stands among the finds of a search, and not on its own page. */
  isHit: boolean;
}

/**
 * Keeps the props whose names begin with "on" and drops the rest: from a card's tool, busy and
 * onRun, only onRun is left. A section thereby asks its caller for the card's handlers, and the
 * compiler notices when the card gains one.
 */
type ActionsOf<Props> = { [Key in keyof Props as Key extends `on${string}` ? Key : never]: Props[Key] };

/**
 * What isn't named here is gathered in actions and spread on each card unchanged, so a new handler
 * of the card needs no line of its own.
 */
export function InstalledSection({
  isHit,
  tools,
  busy,
  ...actions
}: SectionProps &
  ActionsOf<InstalledToolCardProps> & { tools: readonly InstalledToolRow[]; busy: readonly string[] }) {
  // Inside the map, tools means the tools of one category and no longer the prop. The busy list
  // holds tool names, which also serve as keys, so names have to be unique within a category.
  return (
    <section aria-label="Installed">
      <SectionHeading title={isHit ? "Installed" : undefined} sub="What Mivo can do for you right now." />
      {groupToolsByCategory(tools).map(({ category, tools }) => (
        <section key={category} className={styles.group}>
          <GroupHeading isHit={isHit}>{category}</GroupHeading>
          <ul className={cards.grid}>
            {tools.map((tool) => (
              <InstalledToolCard key={tool.name} tool={tool} busy={busy.includes(tool.name)} {...actions} />
            ))}
          </ul>
        </section>
      ))}
    </section>
  );
}

/** A step below the section's own heading, where there is one. */
function GroupHeading({ isHit, children }: SectionProps & { children: string }) {
  // Among hits the section's title stands above, so the group drops to h3. On the section's own
  // page it is an h2.
  return isHit ? <h3>{children}</h3> : <h2>{children}</h2>;
}

/**
 * Both refreshing and onRefresh are taken out by name, because they belong to the section's
 * button; left in the rest, they would be spread on each card.
 */
export function ConnectorsSection({
  isHit,
  connectors,
  busy,
  refreshing,
  onRefresh,
  ...actions
}: SectionProps &
  ActionsOf<ConnectorCardProps> & {
    connectors: readonly ConnectorListEntry[];
    /**
     * Ids of connectors, not their titles.
     */
    busy: readonly string[];
    refreshing: boolean;
    onRefresh(): void;
  }) {
  // Draws both lists below, so that a card gets the same handlers wherever it stands. The
  // parameter hides the imported style module of the same name within this function.
  const grid = (rows: readonly ConnectorListEntry[]) => (
    <ul className={cards.grid}>
      {rows.map((connector) => (
        <ConnectorCard
          key={connector.id}
          connector={connector}
          busy={busy.includes(connector.id)}
          {...actions}
        />
      ))}
    </ul>
  );
  // Both lists are split by the same flag, so a connector lands in exactly one: of five with two
  // that can't run here, three stand above and two in the group below.
  const elsewhere = connectors.filter(({ runnableHere }) => !runnableHere);
  // The closing sentence depends on the whole list being empty. If there are connectors but none
  // can run here, the group below speaks for itself. The button is disabled during a refresh,
  // which keeps a second click from starting another.
  return (
    <section aria-label="Connectors">
      <SectionHeading
        title={isHit ? "Connectors" : undefined}
        sub="Trusted accounts and local integrations that unlock more for Mivo. Open one for what it does, where it came from, and how to install it."
      >
        <Button disabled={refreshing} onClick={onRefresh}>
          <RefreshCw size={14} className={refreshing ? cards.turning : undefined} />
          {refreshing ? "Refreshing…" : "Refresh"}
        </Button>
      </SectionHeading>
      {grid(connectors.filter(({ runnableHere }) => runnableHere))}
      {elsewhere.length > 0 && (
        <section className={styles.group}>
          <GroupHeading isHit={isHit}>Not available on this device</GroupHeading>
          {grid(elsewhere)}
        </section>
      )}
      {connectors.length === 0 && <p>No connector recommendations for this machine right now.</p>}
    </section>
  );
}

/**
 * Draws the tools in the order they come in. The choice of order is only reported through onSort;
 * sorting is up to the caller, who has to hand back both the sorted rows and the new sortKey.
 */
export function AddToolsSection({
  isHit,
  tools,
  busy,
  sortKey,
  onSort,
  ...actions
}: SectionProps &
  ActionsOf<AddToolCardProps> & {
    tools: readonly AddToolRow[];
    busy: readonly string[];
    sortKey: AddToolSortKey;
    onSort(key: AddToolSortKey): void;
  }) {
  // The select is controlled, so it goes on showing sortKey until the caller changes it. The cast
  // holds because the options are built from addToolSortOptions, whose keys are the only values
  // the select can report.
  return (
    <section aria-label="Add tools">
      <SectionHeading
        title={isHit ? "Add tools" : undefined}
        sub="One-click additions. Each is a small, read-only helper you can also try in a fresh chat first."
      >
        <select
          aria-label="Sort tools"
          className={`${rows.field} ${styles.sort}`}
          value={sortKey}
          onChange={({ target }) => onSort(target.value as AddToolSortKey)}
        >
          {addToolSortOptions.map(([key, label]) => (
            <option key={key} value={key}>
              Sort: {label}
            </option>
          ))}
        </select>
      </SectionHeading>
      <ul className={cards.grid}>
        {tools.map((tool) => (
          <AddToolCard key={tool.name} tool={tool} busy={busy.includes(tool.name)} {...actions} />
        ))}
      </ul>
      <p className={styles.note}>
        Popularity and accept rate come from anonymous, cross-user signals and appear once enough people have
        used a tool; until then it reads as “new”.
      </p>
    </section>
  );
}
