/** What the tools pages know and do. Everything is asked for when they open, and dropped when they close. */
import type { ConnectorListEntry } from "../../../../../common/connectors/connectorListEntry.ts";
import type { PageApi } from "../../../../../common/pages/channels/pageChannels.ts";
import type {
  CommunitySignal,
  ToolRow,
  ToolUsage,
  UserToolsChange,
} from "../../../../../common/tools/toolRow.ts";
import { oneAtATime } from "../../../../shared/state/oneAtATime.ts";
import { createStore, type Store } from "../../../../shared/state/store.ts";
import type { AddToolSortKey } from "./addTools.ts";
import { starterToolCatalog } from "./starterTools.ts";

export interface ToolsViewState {
  /**
   * It turns true once the first read has settled, even if parts of that read failed. Until then
   * an absent tool can't be told from one that hasn't been read yet.
   */
  loaded: boolean;
  tools: readonly ToolRow[];
  usage: readonly ToolUsage[];
  trending: readonly CommunitySignal[];
  predictions: Readonly<Record<string, number>>;
  connectors: readonly ConnectorListEntry[];
  /** Whether the program proposes things by itself. */
  speculation: boolean;
  query: string;
  sortKey: AddToolSortKey;
  /** Tools that are being added, switched or taken away. */
  busyTools: readonly string[];
  /** Connectors that are being signed in to, out of, or set up. */
  busyConnectors: readonly string[];
  refreshing: boolean;
  /**
   * Emptied by open, by search and at the start of a tool change. A connector change that fails
   * doesn't write here.
   */
  error: string;
  /** The one that is shown in place of the lists. */
  detail: ToolsDetail | null;
}

/**
 * For a tool the id is its name, which is what open compares it with.
 */
export type ToolsDetail = { kind: "tool" | "connector"; id: string };

export interface ToolsView {
  store: Store<ToolsViewState>;
  /**
   * Begins the first read without waiting for it, and follows connector changes. The caller keeps
   * the returned function and calls it to stop following.
   */
  start(): () => void;
  /** Reads tools and connectors again. */
  reload(): Promise<void>;
  search(text: string): void;
  sortBy(key: AddToolSortKey): void;
  open(detail: ToolsDetail | null): void;
  installStarterTool(name: string): Promise<void>;
  switchTool(name: string, enabled: boolean): Promise<void>;
  /** Once the user has said so. */
  remove(name: string): Promise<void>;
  refreshConnectors(): Promise<void>;
  signInOrOut(connector: ConnectorListEntry): Promise<void>;
  setClient(id: string, clientId: string, clientSecret: string): Promise<void>;
  setConfig(id: string, values: Record<string, string>): Promise<void>;
}

export function createToolsView(api: PageApi, ask: (question: string) => Promise<boolean>): ToolsView {
  const store = createStore<ToolsViewState>({
    loaded: false,
    tools: [],
    usage: [],
    trending: [],
    predictions: {},
    connectors: [],
    speculation: false,
    query: "",
    sortKey: "popularity",
    busyTools: [],
    busyConnectors: [],
    refreshing: false,
    error: "",
    detail: null,
  });

  // The two reads fail separately, so a failed usage read doesn't cost the tool list. Since both
  // failures are caught here, they don't end up in the catch of changeTools, which would wrongly
  // say that nothing was saved.
  const readTools = oneAtATime(async () => {
    const [tools, usage] = await Promise.all([
      api.listTools().catch(() => null),
      api.toolUsage().catch(() => null),
    ]);
    // A list that couldn't be read is null and is left out of the patch, so the store keeps the
    // former one. An empty list is still written.
    store.set({ ...(tools && { tools }), ...(usage && { usage }) });
  });

  /** A tool that isn't there may be one that can be added: the search tells. */
  function open(detail: ToolsDetail | null): void {
    const { loaded, tools } = store.get();
    // Before loading is done the answer is false for whatever is asked, and the detail is kept
    // until load calls open again. Afterwards, opening the tool "jq" when no row has that name
    // gives detail null and query "jq". Connector ids aren't checked.
    const isMissing = loaded && detail?.kind === "tool" && !tools.some(({ name }) => name === detail.id);
    store.set({ error: "", ...(isMissing ? { detail: null, query: detail.id } : { detail }) });
  }

  async function reload(): Promise<void> {
    const [connectors] = await Promise.all([api.listConnectors().catch(() => null), readTools()]);
    // Null means that the read failed, and the shown connectors stay. An empty list passes this
    // check and clears them.
    if (connectors) store.set({ connectors });
  }

  async function load(): Promise<void> {
    // The three named answers are kept until everything has settled. The last two promises write
    // to the store themselves, so their results aren't taken here.
    const [trending, predictions, settings] = await Promise.all([
      api.trending().catch(() => null),
      api.toolPredictions().catch(() => null),
      api.getSettings().catch(() => null),
      readTools(),
      // Shown at once: a newer list may come before the other answers.
      api.listConnectors().then(
        (connectors) => store.set({ connectors }),
        () => {},
      ),
    ]);
    // By now readTools has settled, which matters because open trusts the tool list as soon as
    // loaded is true. Settings that couldn't be read count as speculation being off.
    store.set({
      loaded: true,
      trending: trending ?? [],
      predictions: predictions ?? {},
      speculation: settings?.speculation === true,
    });
    // A detail opened during loading was taken unchecked. This second pass must follow the set
    // above, since open looks for missing tools only when loaded is true.
    open(store.get().detail);
  }

  async function changeTools(name: string, userTools: UserToolsChange): Promise<void> {
    // The function form starts from the current list, so a change to another tool that is still
    // under way keeps its own mark.
    store.set(({ busyTools }) => ({ busyTools: [...busyTools, name], error: "" }));
    try {
      // Saving comes before reading, so the rows show what the settings now hold. Nothing is
      // switched on the page in advance, and so nothing has to be put back when saving fails.
      await api.saveSettings({ userTools });
      await readTools();
    } catch {
      store.set({ error: "That change couldn't be saved. Nothing was changed." });
    } finally {
      store.set(({ busyTools }) => ({ busyTools: busyTools.filter((busy) => busy !== name) }));
    }
  }

  // The change is passed as a function so that it starts after the connector has been marked busy.
  // Its answer is the whole connector list, which replaces the stored one.
  async function changeConnector(id: string, change: () => Promise<ConnectorListEntry[]>): Promise<void> {
    store.set(({ busyConnectors }) => ({ busyConnectors: [...busyConnectors, id] }));
    try {
      // Where it fails, the connector's row tells why.
      const connectors = await change().catch(() => api.listConnectors().catch(() => null));
      if (connectors) store.set({ connectors });
      await readTools();
    } finally {
      store.set(({ busyConnectors }) => ({ busyConnectors: busyConnectors.filter((busy) => busy !== id) }));
    }
  }

  return {
    store,
    start() {
      void load();
      return api.onConnectorsChanged((connectors) => {
        store.set({ connectors });
        void readTools();
      });
    },
    reload,
    // An open detail stands in place of the lists, so it has to go for the results to be seen.
    search: (query) => store.set({ query, detail: null, error: "" }),
    sortBy: (sortKey) => store.set({ sortKey }),
    open,
    async installStarterTool(name) {
      const starter = starterToolCatalog.find((tool) => tool.name === name);
      // A name that isn't in the catalog ends here, before anything is marked busy or saved.
      if (!starter) return;
      // These fields are picked one by one, so whatever else a catalog entry holds doesn't get
      // into the settings.
      const { description, command, tier, manifest } = starter;
      await changeTools(name, { added: [{ name, description, command, tier, manifest }] });
    },
    // The change names just this tool: switching "jq" off sends enabled as { jq: false }.
    switchTool: (name, enabled) => changeTools(name, { enabled: { [name]: enabled } }),
    async remove(name) {
      if (await ask(`Remove the tool “${name}”? Its command is taken out of your settings.`)) {
        await changeTools(name, { removed: [name] });
      }
    },
    async refreshConnectors() {
      store.set({ refreshing: true });
      const connectors = await api.refreshConnectors().catch(() => null);
      if (connectors) store.set({ connectors });
      await readTools();
      // The mark stays until the tools are read again too, not just the connectors. The failure of
      // the refresh is caught above, so this line is still reached.
      store.set({ refreshing: false });
    },
    // Only the status "connected" signs out. Another status, or no auth at all, signs in.
    signInOrOut: ({ id, auth }) =>
      changeConnector(id, () =>
        auth?.status === "connected" ? api.disconnectConnector(id) : api.connectConnector(id),
      ),
    setClient: (id, clientId, clientSecret) =>
      changeConnector(id, () => api.setConnectorClient(id, clientId, clientSecret)),
    setConfig: (id, values) => changeConnector(id, () => api.setConnectorConfig(id, values)),
  };
}
