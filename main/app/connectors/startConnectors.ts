/*
 * Wires the parts that connect outside services into the program: stored credentials, sign-in, the
 * connection manager, installed bundles and the pages' handlers. Changes flow from the sign-in and
 * the manager to the tool registry and, gathered into one message per burst, to the pages. Several
 * parts refer to others that are created further down, which works because they do so only inside
 * callbacks that run later. The catalog, settings and list are functions, so each use sees the
 * current state. Connecting begins last, and quitting sets a flag that stops late callbacks from
 * acting.
 */
import { join } from "node:path";
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { errorText } from "../../../common/records.ts";
import type { ConnectorErrorLookup } from "../../../common/tools/services.ts";
import { catalogForAudience } from "../../connectors/catalog/builtinCatalog.ts";
import { buildConnectorTools, listCliConnectorCatalog } from "../../connectors/connectorTools.ts";
import { createInstalledRuntime } from "../../connectors/distribution/distributionRuntime.ts";
import { buildRuntimeComposition } from "../../connectors/distribution/runtimeComposition.ts";
import { deliveredCatalogEntries } from "../../connectors/feeds/deliveredConnectors.ts";
import { createMcpConnectionManager } from "../../connectors/manager/connectionManager.ts";
import { type ConnectorAuthSource, createCloudConnectorAuth } from "../../connectors/signin/authSource.ts";
import { createConnectorOAuth } from "../../connectors/signin/connectorOAuth.ts";
import { createCredentialVault, createMemoryVault } from "../../connectors/signin/credentialVault.ts";
import { createProtocolCallbackReceiver } from "../../connectors/signin/schemeCallback.ts";
import { ensureLoginShellEnv } from "../../core/process/loginShellEnv.ts";
import { isOnPath } from "../../core/process/searchPath.ts";
import { sanitizeConnectorConfig } from "../../core/settings/connectorConfig.ts";
import type { ConnectorHooks } from "../../turn/runners/turnServices.ts";
import type { AccountArea } from "../account/startAccount.ts";
import type { FeedsArea } from "../feeds/startFeeds.ts";
import type { Program } from "../process/programFrame.ts";
import type { SettingsArea } from "../settings/startSettings.ts";
import type { ToolRegistryService } from "../tools/toolRegistryService.ts";
import { registerConnectorHandlers } from "./connectorHandlers.ts";
import { buildConnectorList, connectorErrorContext } from "./connectorList.ts";
import { startDistribution } from "./startDistribution.ts";

export interface ConnectorsArea extends ConnectorHooks {
  /** What is known of a connector that fails. */
  errorContext: ConnectorErrorLookup;
  /** How many are connected now. */
  connected(): number;
}

export interface ConnectorsOptions {
  settings: SettingsArea;
  tools: ToolRegistryService;
  /** Its sign-in serves the makers' own connector. */
  account?: Pick<AccountArea, "managementToken" | "renewManagementToken">;
  catalog: readonly ConnectorCatalogEntry[];
  /** They bring connectors that can be shown. */
  feeds?: FeedsArea;
  /** What the system starts to open the program's links while it isn't installed. */
  projectPath?: string;
}

/** Connects the services of others, whose tools join those of the program as they come and go. */
export function startConnectors(
  program: Program,
  { settings, tools, account, catalog: known, feeds, projectPath }: ConnectorsOptions,
): ConnectorsArea {
  const { shell, env, home, userDataDir, writeLog, pages, tell, attempt, atQuit } = program;
  const config = () => settings.store.load().connectorConfig;
  const isDemo = env.MORVANE_MIVO_DEMO_REHEARSAL === "1";
  // Taken from all known entries, not just those for the current audience, so that ids withheld
  // from an audience still count as the program's own.
  const ownIds = [...known, ...listCliConnectorCatalog()].map(({ id }) => id);
  // Worked out on each call, because the audience and the delivered entries can change while the
  // program runs.
  const catalog = () => [
    ...catalogForAudience(known, { audience: settings.currentAudience(), isDemo }),
    ...deliveredCatalogEntries(ownIds),
  ];
  const hasBin = (name: string) => isOnPath(name, { env, home });
  let isEnded = false;

  // An empty variable counts as unset, and the file then lies in the user's data folder.
  const file = env.MORVANE_MIVO_CONNECTOR_CREDENTIALS || join(userDataDir, "connector-credentials.json");
  const vault =
    env.MORVANE_MIVO_TEST_MEMORY_CONNECTOR_AUTH === "1"
      ? createMemoryVault()
      : createCredentialVault({
          file,
          secretBox: settings.secretBox,
          // Stored sign-ins become readable only now, so the connectors are tried again. This must
          // not be called while the vault is still being created: connectAll needs the installed
          // runtime, which is assigned further down, and would throw.
          onOpened() {
            connectAll();
            tellSoon();
          },
        });
  const { platform, execPath } = shell.app;
  const protocolCallbackReceiver = createProtocolCallbackReceiver({
    app: shell.app,
    platform,
    execPath,
    projectPath,
  });
  const connectorOAuth = createConnectorOAuth({
    catalog,
    vault,
    openExternal: (url) => shell.desktop.openInBrowser(url),
    protocolCallback: protocolCallbackReceiver,
    onChange(id) {
      tellSoon();
      // A moment later, so that the call that notices a lost sign-in is told of that, not of a closed connection.
      setImmediate(() => {
        // The state is read when this runs, not when the change came, so a sign-in that was
        // restored in between keeps its connection.
        const status = connectorOAuth.state(id)?.status;
        const isLost = status === "disconnected" || status === "error";
        // After quitting, the manager disposes of all connections itself, and nothing is left to
        // do here.
        if (isLost && !isEnded) void connectionManager.disconnect(id);
      });
    },
  });
  // Without an account area both functions give undefined, and no token is at hand.
  const cloudConnectorAuth = createCloudConnectorAuth({
    currentToken: () => account?.managementToken(),
    refresh: async () => account?.renewManagementToken(),
  });
  // The cloud account is asked first and the browser sign-in second. A connector that neither
  // knows counts as disconnected, while its provider is simply undefined.
  const auth: ConnectorAuthSource = {
    state: (id) => cloudConnectorAuth.state(id) ?? connectorOAuth.state(id) ?? { status: "disconnected" },
    provider: (id) => cloudConnectorAuth.provider(id) ?? connectorOAuth.provider(id),
  };
  const managerEnv = { processEnv: env, home, hasBin };
  /** Programs that only the login shell finds are looked for, too. */
  const loginShell = ensureLoginShellEnv({ env });
  const connectionManager = createMcpConnectionManager({
    env: managerEnv,
    auth,
    onChange() {
      attempt("tools of connectors", tools.rebuildToolRegistry);
      tellSoon();
    },
    onLog: (line) => writeLog(`morvane-mivo: ${line}`),
    // The manager and the installed runtime need each other. The manager is made first and looks
    // the runtime up only when it asks for an override, by which time the runtime must exist.
    confinementOverride: (connector) => installed.confinementOverride(connector),
  });
  const installed = createInstalledRuntime({
    manager: connectionManager,
    ready() {
      // One that didn't answer gets another chance, but nobody waits for it again.
      void ensureLoginShellEnv({ env });
      return loginShell;
    },
    catalog,
    config,
    env: managerEnv,
  });
  const list = () =>
    buildConnectorList({
      catalog: catalog(),
      installed: installed.installedConnectors(),
      connections: connectionManager.state(),
      oauth: connectorOAuth,
      config: config(),
      hasBin,
      // True only for a connector that the cloud sign-in knows and that is signed out there. For
      // others the state is undefined, which gives false.
      lacksAccount: (id) => cloudConnectorAuth.state(id)?.status === "disconnected",
    });

  /** Changes come in bursts, and a list reads stored credentials: one for each burst. */
  let isTelling = false;
  // Three changes in one turn of the event loop set the flag once and send one list. The flag is
  // cleared before the list is built, so a change during the building leads to another message
  // instead of being lost.
  function tellSoon(): void {
    if (isTelling) return;
    isTelling = true;
    setImmediate(() => {
      isTelling = false;
      if (!isEnded) attempt("list of connectors", () => tell("connectorsChanged", list()));
    });
  }

  // Nobody waits for this, so a failure is caught here and logged; otherwise it would be an
  // unhandled rejection.
  function connectAll(): void {
    installed
      .connectAll()
      .catch((error) => writeLog(`morvane-mivo: connectors not connected: ${errorText(error)}`));
  }

  // Gets the catalog as it stands at the start, not the function. The result may be undefined, and
  // the composition then reports no installations.
  const toolDistribution = attempt("tool distribution", () =>
    startDistribution(program, { settings, runtime: installed, catalog: catalog() }),
  );
  /** Waits for nothing, since it is also asked about connectors that don't come up. */
  const composition = () =>
    buildRuntimeComposition({
      platform,
      connectors: installed.composedConnectors(),
      states: connectionManager.state(),
      installations: toolDistribution?.installations() ?? [],
    });
  pages.handle("runtimeComposition", composition);

  const errorContext: ConnectorErrorLookup = async (id) =>
    connectorErrorContext(id, list(), connectionManager.state(), composition());
  // The registry gets a function, so that it reads the tools that are connected at the time it
  // asks.
  tools.feed(() => ({
    mcpTools: connectionManager.tools(),
    connectorTools: buildConnectorTools({ hasBin }),
    connectorErrorContext: errorContext,
  }));
  // Saved values are checked against all known connectors, so a change of audience doesn't alter
  // which of them are accepted.
  settings.checks.connectorConfig = (value) => sanitizeConnectorConfig(value, known);
  // Changed values take effect by connecting again, which is how a connector gets restarted with
  // its new settings.
  settings.changes.on("connectors", connectAll);
  feeds?.follow("connectors", tellSoon);
  registerConnectorHandlers(pages, {
    catalog,
    manager: connectionManager,
    oauth: connectorOAuth,
    changes: settings.changes,
    list,
    rebuildTools: tools.rebuildToolRegistry,
  });
  atQuit("connectors", () => {
    // Set before anything is disposed of, so that changes caused by the closing neither send a
    // list to the pages nor start further disconnects.
    isEnded = true;
    if (protocolCallbackReceiver.supported) protocolCallbackReceiver.dispose();
    void connectionManager.disposeAll();
  });
  // Comes after the handlers, the tool feed and the settings hooks, so that they are in place for
  // the first changes.
  connectAll();
  return {
    prompts: connectionManager.prompts,
    catalog: () =>
      catalog().map((entry) => ({
        ...entry,
        // A function rather than a value, so the sign-in is looked up when asked. It covers the
        // cloud account as well as the browser sign-in.
        isSignedIn: () => auth.state(entry.id)?.status === "connected",
      })),
    retryUnreached: () => void connectionManager.retryUnreached(),
    errorContext,
    connected: () => connectionManager.state().filter(({ status }) => status === "connected").length,
  };
}
