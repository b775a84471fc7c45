/** The catalogs that the user has added, and the tools that can be installed from them. */
import { memo, useState } from "react";
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import type { CatalogSourceState, ListedPackage } from "../../../../../common/connectors/distribution.ts";
import { neutraliseLabel } from "../../../../../common/text/labels.ts";
import { Button } from "../../../../shared/controls/controls.tsx";
import { RefreshCw } from "../../../../shared/controls/icons.ts";
import { useStore } from "../../../../shared/state/store.ts";
import rows from "../../settings/rows/SettingRows.module.css";
import cards from "../cards/Cards.module.css";
import { Badge, SectionHeading, Warning } from "../cards/pieces.tsx";
import styles from "./Catalogs.module.css";
import type { Catalogs, ShownCatalogs } from "./catalogs.ts";
import {
  bundleRuntimeWord,
  formWords,
  type InstalledConnection,
  type ListedInstallation,
  orphanState,
  packageState,
  type RowState,
  sourceBadge,
  versionText,
} from "./catalogWords.ts";
import { InstallReview } from "./InstallReview.tsx";

/** A registry may list thousands; who looks for one of them searches. */
const rowsAtOnce = 100;

/**
 * Draws the lists it is handed in shown, while the store supplies progress, notices, the full
 * catalog and the pending review. When isHit is set, the add form and the hints about empty lists
 * are left out.
 */
export function CatalogsSection({
  isHit,
  catalogs,
  shown: { sources, packages, orphans },
  connectors,
}: {
  isHit: boolean;
  catalogs: Catalogs;
  shown: ShownCatalogs;
  /** They tell whether what is installed runs. */
  connectors: readonly ConnectorListEntry[];
}) {
  // Selecting the whole state means that each store change renders this section again, including
  // every key typed into the add form. The memo on CatalogPackageRow keeps that cheap.
  const { loaded, catalog, busy, notice, reason, review } = useStore(catalogs.store, (state) => state);
  // Counts package rows only; orphans are always shown in full and come first. With 250 packages
  // the list shows 100, then 200, then all 250, and the button goes away because 250 is not above
  // the limit of 300.
  const [limit, setLimit] = useState(rowsAtOnce);
  // The store names the running action, such as "sync" or "add", and an empty string means idle.
  // Any running action disables all the buttons that change something, while the name picks which
  // one shows progress.
  const isBusy = busy !== "";
  // Taken from the full catalog and not from the shown lists, so that each package row can find
  // its installation by keyId in one lookup.
  const installed = new Map(catalog.installations.map((installation) => [installation.keyId, installation]));
  // Connectors that came from elsewhere have no distribution and all land under the undefined key,
  // where they overwrite each other. That does no harm, because the rows look up by their own
  // keyId.
  const connections = new Map(
    connectors.map(({ distribution, connection }) => [distribution?.keyId, connection]),
  );
  // The review is keyed by its id, so a new proposal mounts a fresh panel, and the panel's focus
  // and scrolling, which run on mount, happen again. The reason is shown only along with a notice.
  // Until the catalogs are loaded, the empty-list hints are held back, since an empty list says
  // nothing yet. The plan function is passed to the rows as it is; wrapping it in an arrow
  // function here would give each row a new prop on every render and defeat the memo.
  return (
    <section aria-label="Private catalogs" className={styles.section}>
      <SectionHeading
        title="Private catalogs"
        sub="Add any compatible MCP Generic Registry. Mivo stores the URL locally, then searches its verified local snapshot."
      >
        <Button disabled={isBusy} onClick={() => void catalogs.sync()}>
          <RefreshCw size={14} className={busy === "sync" ? cards.turning : undefined} /> Sync
        </Button>
      </SectionHeading>
      {!isHit && <AddCatalogForm catalogs={catalogs} />}
      {notice && (
        <div role="status" className={styles.notice}>
          {notice}
          {reason && <pre>{reason}</pre>}
        </div>
      )}
      {catalog.errors?.some(({ code }) => code === "source-store-corrupt") && (
        <Warning>
          Saved catalog settings could not be read, so no private catalogs are loaded. Adding a catalog will
          preserve the unreadable file and start fresh.
        </Warning>
      )}
      {review && (
        <InstallReview
          key={review.id}
          plan={review}
          busy={isBusy}
          onConfirm={() => void catalogs.confirm()}
          onCancel={catalogs.cancel}
        />
      )}
      <h3>Sources</h3>
      {sources.length > 0 && (
        <ul className={styles.sources}>
          {sources.map((source) => (
            <CatalogSourceRow
              key={source.id}
              source={source}
              busy={isBusy}
              onRemove={() => void catalogs.remove(source.id)}
            />
          ))}
        </ul>
      )}
      {!loaded && <p className={styles.plain}>Reading your catalogs…</p>}
      {loaded && sources.length === 0 && !isHit && (
        <p className={styles.plain}>No private catalogs configured yet.</p>
      )}
      <h3>Discovered tools</h3>
      <ul className={cards.grid}>
        {orphans.map((installation) => (
          <OrphanInstallationRow
            key={installation.keyId}
            installation={installation}
            connection={connections.get(installation.keyId)}
            busy={isBusy}
            onPlan={catalogs.plan}
          />
        ))}
        {packages.slice(0, limit).map((offered) => (
          <CatalogPackageRow
            key={offered.keyId}
            offered={offered}
            installation={installed.get(offered.keyId)}
            connection={connections.get(offered.keyId)}
            busy={isBusy}
            onPlan={catalogs.plan}
          />
        ))}
      </ul>
      {packages.length > limit && (
        <div>
          <Button onClick={() => setLimit(limit + rowsAtOnce)}>
            Show more of {packages.length.toLocaleString()} tools
          </Button>
        </div>
      )}
      {loaded && packages.length + orphans.length === 0 && !isHit && (
        <p className={styles.plain}>Sync a catalog to discover its tools.</p>
      )}
    </section>
  );
}

function AddCatalogForm({ catalogs }: { catalogs: Catalogs }) {
  // The typed text lives in the store and not in this component, so it is still there when the
  // form is hidden and mounted again.
  const { form, busy } = useStore(catalogs.store, (state) => state);
  return (
    <form
      className={styles.add}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and navigate away from the page.
        event.preventDefault();
        // Takes no arguments, because the name and URL are already in the store through
        // catalogs.type. The browser's own checks for a required, well-formed URL run before this
        // handler.
        void catalogs.add();
      }}
    >
      <input
        className={rows.field}
        aria-label="Name of the catalog"
        placeholder="Name (optional)"
        maxLength={80}
        value={form.label}
        onChange={({ target }) => catalogs.type({ label: target.value })}
      />
      <input
        className={rows.field}
        type="url"
        required
        aria-label="URL of the registry"
        placeholder="https://registry.example.com"
        spellCheck={false}
        value={form.url}
        onChange={({ target }) => catalogs.type({ url: target.value })}
      />
      <Button type="submit" kind="primary" disabled={busy !== ""}>
        {busy === "add" ? "Adding…" : "Add"}
      </Button>
    </form>
  );
}

/**
 * The label is neutralised once and used for both the visible name and the button's accessible
 * name, which tells apart the otherwise equal Remove buttons. An error code such as
 * "source-not-found" is shown as "source not found".
 */
function CatalogSourceRow({
  source,
  busy,
  onRemove,
}: {
  source: CatalogSourceState;
  busy: boolean;
  onRemove(): void;
}) {
  const { badge, isWarning } = sourceBadge(source);
  const label = neutraliseLabel(source.label);
  return (
    <li>
      <div>
        <b>{label}</b> <Badge tone={isWarning ? "warn" : "accent"}>{badge}</Badge>
        {source.url && <small>{source.url}</small>}
        {source.error && <small>Last refresh: {source.error.code.replaceAll("-", " ")}</small>}
      </div>
      <Button disabled={busy} aria-label={`Remove ${label}`} onClick={onRemove}>
        Remove
      </Button>
    </li>
  );
}

/**
 * Passed through untouched by both kinds of row to ToolRow, which owns the button.
 */
interface PlanningRowProps {
  busy: boolean;
  onPlan: Catalogs["plan"];
}

/**
 * Up to a hundred or more of these are on the page while the section renders often. The memo
 * compares props shallowly, so a row is skipped as long as its package, installation and
 * connection are the same objects as before; a change of busy renders them all again.
 */
const CatalogPackageRow = memo(function CatalogPackageRow({
  offered,
  installation,
  connection,
  ...planning
}: PlanningRowProps & {
  offered: ListedPackage;
  installation: ListedInstallation | undefined;
  connection: InstalledConnection;
}) {
  // Known only once the package is installed, so a package that is merely listed gets no runtime
  // among its facts.
  const runtime = installation?.manifest.runtime;
  return (
    <ToolRow
      tool={offered}
      description={offered.description}
      state={packageState(offered, installation, connection)}
      facts={[
        versionText(offered, installation),
        ...(runtime ? [bundleRuntimeWord(runtime)] : []),
        formWords[offered.form],
      ]}
      {...planning}
    />
  );
});

/**
 * For an installation whose package no longer stands in a catalog. There is no listed entry to
 * read, so the title, source and version come from the installation itself, and no description is
 * passed.
 */
function OrphanInstallationRow({
  installation,
  connection,
  ...planning
}: PlanningRowProps & { installation: ListedInstallation; connection: InstalledConnection }) {
  const { version, manifest } = installation;
  return (
    <ToolRow
      tool={installation}
      state={orphanState(installation, connection)}
      facts={[`Installed version ${version}`, bundleRuntimeWord(manifest.runtime)]}
      {...planning}
    />
  );
}

/**
 * The common body of both rows. It decides nothing about state: badge, text and possible action
 * arrive ready in the RowState, and a state without an action gets no button.
 */
function ToolRow({
  tool,
  description,
  state: { badge, isWarning, text, action },
  facts,
  busy,
  onPlan,
}: PlanningRowProps & {
  /**
   * Only the fields that listed packages and installations have in common, so either can be handed
   * in and passed on to onPlan.
   */
  tool: Pick<ListedPackage, "key" | "keyId" | "title" | "source">;
  description?: string;
  state: RowState;
  facts: string[];
}) {
  const title = neutraliseLabel(tool.title);
  // A warning decides the badge's tone before an action does, so an installed tool with an error
  // is drawn as a warning although it can be removed. The technical name is shown only where it
  // differs from the cleaned title. Facts are neutralised after joining, which covers versions and
  // runtime names as well. For an install the button says "Review", since pressing it asks for a
  // plan; the change itself is confirmed in the review panel.
  return (
    <li>
      <article className={cards.card}>
        <div className={cards.cardHead}>
          <b className={cards.title} title={title}>
            {title}
          </b>
          <Badge tone={isWarning ? "warn" : action ? "accent" : "muted"}>{badge}</Badge>
        </div>
        {tool.key.name !== title && <code className={styles.name}>{tool.key.name}</code>}
        {description && <p className={cards.description}>{neutraliseLabel(description)}</p>}
        <p className={cards.status} data-tone={isWarning ? "warn" : "muted"}>
          {text}
        </p>
        <p className={cards.facts}>
          <Badge>{neutraliseLabel(tool.source.label)}</Badge> {neutraliseLabel(facts.join(" · "))}
        </p>
        {action && (
          <div className={cards.actions}>
            <Button
              disabled={busy}
              aria-label={`${action === "install" ? "Review" : "Remove"} ${title}`}
              onClick={() => void onPlan(action, tool)}
            >
              {action === "install" ? "Review" : "Remove"}
            </Button>
          </div>
        )}
      </article>
    </li>
  );
}
