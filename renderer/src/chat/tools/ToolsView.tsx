/** The tools pages of the settings: what the agent can do, what it can connect to, and what can be added. */
import { useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { usePageApi } from "../../../shared/state/pageApi.ts";
import { useStore } from "../../../shared/state/store.ts";
import { HooksPanel } from "../hooks/HooksPanel.tsx";
import type { ToolsSection } from "../settings/model/settingsNav.ts";
import rows from "../settings/rows/SettingRows.module.css";
import { Warning } from "./cards/pieces.tsx";
import { CatalogsSection } from "./catalogs/CatalogsSection.tsx";
import { createCatalogs, shownCatalogs } from "./catalogs/catalogs.ts";
import { ConnectorDetail } from "./details/ConnectorDetail.tsx";
import { ToolDetail } from "./details/ToolDetail.tsx";
import { buildAddToolRows, sortAddToolRows } from "./model/addTools.ts";
import { buildInstalledToolRows, filterToolRows, type InstalledToolRow } from "./model/installedTools.ts";
import type { StarterTool } from "./model/starterTools.ts";
import { createToolsView, type ToolsDetail } from "./model/toolsView.ts";
import { AddToolsSection, ConnectorsSection, InstalledSection } from "./ToolSections.tsx";
import styles from "./ToolsView.module.css";

/** What leads from the tools to a chat. */
export interface ToolActions {
  /**
   * These handlers are passed down to the lists and details; running takes a tool's name, while
   * trying takes the whole starter tool.
   */
  onRunTool(name: string): void;
  onTryTool(tool: StarterTool): void;
  onAskAboutConnector(id: string): void;
  onOpenHookActivity(hookId: string): void;
}

export interface ToolsViewProps extends ToolActions {
  section: ToolsSection;
  /** The tool, or on their page the hook, whose details are shown at first; or empty. */
  item: string;
  /** What can't be read of the tools that the user wrote. */
  userToolErrors: readonly string[];
  /** A yes/no question. */
  ask(question: string): Promise<boolean>;
}

/**
 * Keeps no React state of its own: query, order and open detail live in the store of the view, the
 * catalogs in a second one. From the query and the section it works out which lists are shown, and
 * an open detail takes their place.
 */
export function ToolsView({
  section,
  item,
  userToolErrors,
  ask,
  onRunTool,
  onTryTool,
  onAskAboutConnector,
  onOpenHookActivity,
}: ToolsViewProps) {
  const api = usePageApi();
  // The view holds the query and the open detail, so a new one starts over. The caller has to pass
  // the same ask function on each render, or the view would be made anew each time.
  const view = useMemo(() => createToolsView(api, ask), [api, ask]);
  // Made after the view and again with it, because the catalogs are given a way to reload the
  // view's tools.
  const catalogs = useMemo(() => createCatalogs(api, () => void view.reload()), [api, view]);
  // Whatever start returns becomes the effect's cleanup. The next line discards its promise with
  // void, since an effect may return nothing but a cleanup.
  useEffect(() => view.start(), [view]);
  useEffect(() => void catalogs.load(), [catalogs]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page begins with its own list.
  useLayoutEffect(() => view.search(""), [view, section]);
  // Layout effects run in the order they are written and before the browser paints, so the search
  // is emptied first and the item opened next, without the bare list flashing up. On the hooks
  // page the item is a hook's id and goes to HooksPanel instead.
  useLayoutEffect(() => {
    if (item && section !== "hooks") view.open({ kind: "tool", id: item });
  }, [view, section, item]);

  const top = useRef<HTMLDivElement>(null);
  // A ref, because remembering the place must not cause a render.
  const listPlace = useRef(0);
  // The page scrolls in the main element around this view, not in the view itself. If none is
  // found, a throwaway object takes the reads and writes, so the callers need no check.
  const column = () => top.current?.closest("main") ?? { scrollTop: 0 };
  /** Details begin at their top; whoever comes back finds the list where they left it. */
  const open = (detail: ToolsDetail) => {
    // Asked before view.open, while the store still tells whether the list is showing. Going from
    // one detail to another keeps the old place: with the list at 640, opening one tool and from
    // there a second still leads back to 640.
    if (!view.store.get().detail) listPlace.current = column().scrollTop;
    view.open(detail);
    column().scrollTop = 0;
  };
  const back = () => {
    view.open(null);
    // The list has to be in the page again before it can be scrolled. Set at once, the place would
    // be cut down to the height of the shorter detail.
    requestAnimationFrame(() => {
      column().scrollTop = listPlace.current;
    });
  };

  const state = useStore(view.store, (state) => state);
  const { tools, connectors, query, sortKey, busyTools, busyConnectors, detail } = state;
  const { catalog, busy: busyCatalog, notice, review } = useStore(catalogs.store, (state) => state);
  // Rows for what is installed and for what can be added, both made from the same state.
  const { installed, installable } = useToolRows(state);
  const openTool = (id: string) => open({ kind: "tool", id });
  const onRun = ({ name }: InstalledToolRow) => onRunTool(name);
  const onSwitch = (name: string, enabled: boolean) => void view.switchTool(name, enabled);

  // The field keeps the query as typed, while everything else uses the trimmed text, so blanks
  // alone count as no search.
  const search = query.trim();
  const wanted = search.toLowerCase();
  // Each text of a connector is tested by itself, so words that run from the title into the
  // summary don't match, while "mail" does find an id like "gmail". Without a search the wanted
  // text is empty, which each connector contains.
  const shown = {
    installed: filterToolRows(installed, search),
    connectors: connectors.filter(({ title, summary, unlocks = "", id }) =>
      [title, summary, unlocks, id].some((text) => text.toLowerCase().includes(wanted)),
    ),
    browse: filterToolRows(installable, search),
  };
  // The keys of shown double as section names. A search looks across the pages: with no installed
  // hit and two connectors, only the connectors appear, whichever page is open. Without one, the
  // current page decides, even if its list is empty.
  const isShown = (id: keyof typeof shown) => (search ? shown[id].length > 0 : id === section);
  const inCatalogs = useMemo(() => shownCatalogs(catalog, search), [catalog, search]);
  const hasCatalogHits = Object.values(inCatalogs).some((rows) => rows.length > 0);
  // A notice or a review keeps the catalogs in place during a search that finds nothing in them,
  // so that neither vanishes while the user types.
  const isCatalogsShown = search ? hasCatalogHits || notice || review : section === "catalogs";

  // Looked up among all installed rows, not the filtered ones, so typing doesn't close the detail.
  // If the tool is no longer there, the result is undefined and the list shows again. The
  // connector below works alike.
  const tool = detail?.kind === "tool" && installed.find(({ name }) => name === detail.id);
  const connector = detail?.kind === "connector" && connectors.find(({ id }) => id === detail.id);
  // The lists wait for the first load and give way to a detail. The connector's key gives each
  // connector a fresh component, so nothing typed for one carries over to the next. "No tools
  // match" needs all three lists and the catalogs to be without hits, and is left out on the hooks
  // page. HooksPanel is there during any search, since it filters its hooks itself.
  return (
    <div ref={top} className={styles.view} aria-busy={!state.loaded}>
      {userToolErrors.length > 0 && <Warning>{userToolErrors.join(" · ")}</Warning>}
      {state.error && (
        <p role="alert" className={styles.error}>
          {state.error}
        </p>
      )}
      <input
        type="search"
        className={rows.field}
        placeholder="Search tools…"
        aria-label="Search tools"
        spellCheck={false}
        value={query}
        onChange={({ target }) => view.search(target.value)}
      />
      {tool && (
        <ToolDetail
          tool={tool}
          installed={installed}
          connectors={connectors}
          busy={busyTools.includes(tool.name)}
          onBack={back}
          onOpen={openTool}
          onRun={onRun}
          onSwitch={onSwitch}
        />
      )}
      {connector && (
        <ConnectorDetail
          key={connector.id}
          connector={connector}
          busy={busyConnectors.includes(connector.id)}
          onBack={back}
          onSignIn={(row) => void view.signInOrOut(row)}
          onSetClient={(...client) => void view.setClient(...client)}
          onAsk={onAskAboutConnector}
          onSetConfig={(...values) => void view.setConfig(...values)}
          overrideBusy={busyCatalog !== ""}
          onOverride={(...override) => void catalogs.setConfinementOverride(...override)}
        />
      )}
      {!tool && !connector && state.loaded && (
        <>
          {search && <h2>Search: “{search}”</h2>}
          {(search || section === "hooks") && (
            <HooksPanel
              isHit={section !== "hooks"}
              search={search}
              hookId={section === "hooks" ? item : ""}
              ask={ask}
              onShowActivity={onOpenHookActivity}
            />
          )}
          {isShown("installed") && (
            <InstalledSection
              isHit={search !== ""}
              tools={shown.installed}
              busy={busyTools}
              onOpen={openTool}
              onRun={onRun}
              onSwitch={onSwitch}
              onRemove={(name) => void view.remove(name)}
            />
          )}
          {isShown("connectors") && (
            <ConnectorsSection
              isHit={search !== ""}
              connectors={shown.connectors}
              busy={busyConnectors}
              refreshing={state.refreshing}
              onRefresh={() => void view.refreshConnectors()}
              onOpen={(id) => open({ kind: "connector", id })}
              onSignIn={(row) => void view.signInOrOut(row)}
            />
          )}
          {isShown("browse") && (
            <AddToolsSection
              isHit={search !== ""}
              tools={sortAddToolRows(shown.browse, sortKey)}
              busy={busyTools}
              sortKey={sortKey}
              onSort={view.sortBy}
              onInstall={(name) => void view.installStarterTool(name)}
              onTry={onTryTool}
            />
          )}
          {isCatalogsShown && (
            <CatalogsSection
              isHit={search !== ""}
              catalogs={catalogs}
              shown={inCatalogs}
              connectors={connectors}
            />
          )}
          {search &&
            section !== "hooks" &&
            !hasCatalogHits &&
            Object.values(shown).every((rows) => rows.length === 0) && <p>No tools match “{search}”.</p>}
        </>
      )}
      {tools.length === 0 && !state.loaded && <p className={styles.waiting}>Reading your tools…</p>}
    </div>
  );
}

/**
 * Takes the whole state of the view's store and picks the five parts from which rows are built.
 */
function useToolRows({
  tools,
  usage,
  trending,
  predictions,
  speculation,
}: ReturnType<ReturnType<typeof createToolsView>["store"]["get"]>) {
  // The query and the open detail are not among the dependencies, so typing or opening a tool
  // doesn't build the rows again. The names of the present tools go in as a set, against which the
  // tools on offer can be compared.
  return useMemo(
    () => ({
      installed: buildInstalledToolRows(tools, { usage, trending, predictions, speculation }),
      installable: buildAddToolRows(new Set(tools.map(({ name }) => name)), { trending, speculation }),
    }),
    [tools, usage, trending, predictions, speculation],
  );
}
