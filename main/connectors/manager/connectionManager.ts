/** Keeps one live connection to every connector that can have one, and hands their tools to turns. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import { errorText } from "../../../common/records.ts";
import { redactSecrets } from "../../../common/text/redaction.ts";
import { dotnetFailureHint } from "../../core/process/shellEnvironment.ts";
import { confineLaunch } from "../../safety/confinement/confineLaunch.ts";
import type { LaunchRequest } from "../../safety/confinement/confinementBackend.ts";
import { probeConfinementNow } from "../../safety/confinement/confinementProbes.ts";
import { checkRequirements } from "../../tools/registry/requirements.ts";
import { defaultCallRuntime, perCallRuntime } from "../calls/callRuntime.ts";
import { createHttpMcpClient } from "../clients/httpClient.ts";
import type { McpClient, McpClientEffects, McpClientEvent } from "../clients/mcpClient.ts";
import { isNetworkFailure } from "../clients/networkFailure.ts";
import { createStdioMcpClient } from "../clients/stdioClient.ts";
import { perCallRuntimeProblem, resolveExecutable } from "../launch/launchChecks.ts";
import {
  confineConnector,
  disposeQuietly,
  LaunchRefusal,
  type LaunchSurroundings,
  launchOf,
} from "../launch/prepareLaunch.ts";
import { connectionState, type McpConnectionRecord, nothingOffered } from "./connection.ts";
import { isSameRun } from "./lastingCalls.ts";
import type { ConnectionManager, ConnectionManagerOptions } from "./managerOptions.ts";
import { createPerCallTarget } from "./perCallTarget.ts";
import { createReadings } from "./readings.ts";
import { createReconnects } from "./reconnects.ts";
import { createServerLog } from "./serverLog.ts";

/**
 * Shortest time between two rounds of `retryUnreached`. It is one pause for the whole manager, not
 * one per connector.
 */
const unreachedPauseMs = 60_000;

/**
 * Compares what is wanted (`list`) with what there is (`connections`). `launch` puts a record in
 * the map and `connect` fills it in; `fail` turns it into an error and may schedule a retry, which
 * comes back through `launch`. Since launches, removals and server events overlap, code that has
 * awaited something checks `isCurrent` before it goes on with a record.
 */
export function createMcpConnectionManager(options: ConnectionManagerOptions = {}): ConnectionManager {
  const {
    env: {
      platform = process.platform,
      processEnv = process.env,
      hasBin = () => true,
      hasEnv = (name: string) => Boolean(processEnv[name]),
      ...env
    } = {},
    clientFactory = createStdioMcpClient,
    httpClientFactory = createHttpMcpClient,
    auth,
    onChange,
    onLog,
    retryDelays = [1000, 2000, 4000],
    timers = globalThis,
    now = Date.now,
    confinement = confineLaunch,
    probes = probeConfinementNow,
    confinementOverride = () => null,
    callRuntime = defaultCallRuntime,
  } = options;

  // The connectors wanted now; `reconcile` replaces the array as a whole. A connector that isn't
  // in it can't be launched, not even by a retry that was already waiting.
  let list = [...(options.catalog ?? [])];
  // At most one record per connector id. A relaunch puts a new record in place of the old one, and
  // being the very object in this map is what makes a record current.
  const connections = new Map<string, McpConnectionRecord>();
  let isDisposed = false;
  // Minus infinity lets the first round through whatever the clock says, even 0.
  let unreachedRetriedAt = Number.NEGATIVE_INFINITY;
  /** Changes that wait for the end of an atomic reconcile; null outside. */
  let heldChanges: number | null = null;

  const log = (id: string, text: string) => onLog?.(`[mcp] ${id.slice(0, 80)}: ${text}`);
  const reconnects = createReconnects({
    delays: retryDelays,
    timers,
    now,
    onWait: log,
    retry(id) {
      const lost = connections.get(id);
      // The connection may have been removed or relaunched during the wait, so only one that still
      // stands in error is started again.
      if (lost?.status === "error") void launch(lost.connector, { isRetry: true });
    },
  });

  // Every report of a change goes through here, so that an atomic reconcile can hold it back and a
  // disposed manager stays silent.
  function changed(): void {
    if (isDisposed) return;
    if (heldChanges === null) onChange?.();
    else heldChanges++;
  }

  // Asked only for connectors with a confinement; for the others there is nothing to override and
  // the answer is null.
  const overrideFor = (connector: ConnectorCatalogEntry) =>
    connector.run?.confinement ? confinementOverride(connector) : null;
  // Compares the objects, not the ids: after a relaunch the id is still known, but the former
  // record must no longer change anything.
  const isCurrent = (connection: McpConnectionRecord) =>
    !isDisposed && connections.get(connection.connector.id) === connection;
  // Includes connections that are being read again, so their tools don't vanish from turns in the
  // meantime.
  const connected = () =>
    [...connections.values()].filter(({ status }) => status === "connected" || status === "refreshing");
  const readings = createReadings({
    timers,
    now,
    isCurrent,
    connected,
    onChange: changed,
    onConnected: reconnects.noteConnected,
    log,
  });
  // True while connecting too. Such a connection is waited for and not started a second time.
  const isOpen = ({ status }: McpConnectionRecord) => status !== "error";
  // A connector without an auth type needs no sign-in. One that has a type but finds no `auth`
  // service counts as signed out.
  const isSignedIn = ({ id, auth: signIn }: ConnectorCatalogEntry) =>
    !signIn?.type || auth?.state(id)?.status === "connected";
  const isRemote = ({ run }: ConnectorCatalogEntry) => run?.transport === "streamable-http";

  function isConnectable(connector: ConnectorCatalogEntry): boolean {
    const { routable, run, requires } = connector;
    if (!routable || !(isRemote(connector) ? run?.url : run?.command)) return false;
    if (!isSignedIn(connector)) return false;
    return checkRequirements({ requires, surface: "desktop" }, { platform, hasBin, hasEnv }).available;
  }

  // Does nothing for a connector that has left the list or after disposal. Otherwise it replaces
  // any record of the same id, and the promise resolves even if the launch fails.
  function launch(connector: ConnectorCatalogEntry, { isRetry = false } = {}): Promise<void> {
    const { id } = connector;
    if (isDisposed || !connector.run || !list.some((entry) => entry.id === id)) return Promise.resolve();
    // The arrays from `nothingOffered` are shared between records, so a record's lists must be
    // replaced and never pushed to.
    const connection: McpConnectionRecord = {
      ...nothingOffered,
      connector,
      status: "connecting",
      client: null,
      callRuntime,
      capabilities: null,
      error: null,
      override: overrideFor(connector),
      launched: Promise.resolve(),
      lostWhileStarting: null,
      isStarting: true,
      isUnreached: false,
      log: createServerLog({
        now,
        pass: onLog,
        onFlood: () => log(id, "it logs too much: the rest of this second is left out"),
      }),
    };
    const former = connections.get(id);
    connections.set(id, connection);
    // Released only after the new record is in the map: the old client's closing is then an event
    // of a stale record, which `react` ignores. Nobody waits for it to end.
    if (former) void release(former.client, former);
    changed();
    connection.launched = connect(connection, isRetry);
    return connection.launched;
  }

  /** Never fails: what goes wrong stands in the connection. */
  async function connect(connection: McpConnectionRecord, isRetry: boolean): Promise<void> {
    const { connector } = connection;
    let problem: string | null = null;
    // A first launch that fails isn't tried again by itself; one that is already a retry goes on
    // through the remaining delays.
    let mayRetry = isRetry;
    try {
      const client = await makeClient(connection);
      if (!client) return;
      const { capabilities } = await client.start();
      connection.capabilities = capabilities;
      if (isCurrent(connection)) await readings.read(connection, client);
      if (connector.mcpRuntime?.execution === "per-call" && isCurrent(connection)) {
        // The client was needed only to read the list; the tools stay on offer and the calls start
        // their own. Cleared before the release, so that nothing takes it for a live one.
        connection.client = null;
        await release(client, connection);
        changed();
      }
    } catch (error) {
      problem = errorText(error);
      connection.isUnreached = isNetworkFailure(error);
      if (error instanceof LaunchRefusal) {
        Object.assign(connection, error.findings);
        // A program may be back after an update; what is refused stays refused.
        mayRetry = isRetry && problem.startsWith("executable not found");
      }
    }
    // From here on a lost server is handled by `react` itself; until now it was only noted in
    // `lostWhileStarting`.
    connection.isStarting = false;
    const { client, lostWhileStarting } = connection;
    // Removed, replaced or disposed during the launch. Whoever did that may have released it
    // before the client existed, so it is released here again.
    if (!isCurrent(connection)) {
      if (client) await release(client, connection);
      return;
    }
    // An error that was thrown keeps its text, but a server lost on the way still earns a retry.
    // If the first start rejects because the process died, the thrown message is shown and a
    // reconnect scheduled.
    problem ??= lostWhileStarting;
    if (problem === null) return;
    fail(connection, problem, mayRetry || lostWhileStarting !== null);
  }

  /** Null when the connection was given up meanwhile. */
  async function makeClient(connection: McpConnectionRecord): Promise<McpClient | null> {
    const { connector, override } = connection;
    const { id, run = {}, auth: signIn } = connector;
    const remote = isRemote(connector);
    const runtimeProblem = perCallRuntimeProblem(connector, remote);
    if (runtimeProblem) throw new LaunchRefusal(runtimeProblem);
    const effects: McpClientEffects = { onLog: connection.log.write };
    const onEvent = (event: McpClientEvent) => react(connection, event);
    if (remote) {
      const authProvider = signIn ? (auth?.provider(id) ?? undefined) : undefined;
      const { url = "", headers } = run;
      // Stored before it is started, so that a removal during the start finds a client to stop.
      connection.client = httpClientFactory({ url, headers, authProvider, ...effects, onEvent });
      return connection.client;
    }

    const surroundings: LaunchSurroundings = {
      ...env,
      platform,
      processEnv,
      resolve: options.resolve ?? resolveExecutable,
      confinement,
      networkBroker: options.networkBroker,
      onNetworkDenial: options.onNetworkDenial,
      log: (text) => log(id, text),
    };
    const program = launchOf(connector, surroundings);
    // The probes are awaited only for a connector that has a confinement; the others start without
    // them.
    if (run.confinement) await probes({ platform, env: processEnv });
    if (!isCurrent(connection)) return null;
    const prepared = await confineConnector(connector, program, override, surroundings);
    // The broker's dispose function isn't on the record yet, so no release could find it. It has
    // to be called here or the broker would stay.
    if (!isCurrent(connection)) {
      await disposeQuietly(prepared.networkBrokerDispose);
      return null;
    }
    // Events are optional since only the lasting client reports to `react`; a per-call target
    // decides for itself what it listens to.
    const start = (launch: LaunchRequest, events?: McpClientEffects["onEvent"]) =>
      clientFactory({ ...launch, ...effects, onEvent: events });
    if (connector.mcpRuntime?.execution === "per-call") {
      // Gets `program`, the launch before confinement, along with the override and surroundings,
      // so each call can be confined anew and not share what was prepared for this one.
      const target = createPerCallTarget({
        connector,
        launch: program,
        override,
        surroundings,
        makeClient: start,
      });
      connection.callRuntime = perCallRuntime(target);
    }
    const { confinement: enforcement, networkBroker, networkBrokerDispose } = prepared;
    // Set before the client starts: if the start fails, `release` finds the broker and disposes of
    // it.
    Object.assign(connection, { confinement: enforcement, networkBroker, networkBrokerDispose });
    connection.client = start(prepared.launch, onEvent);
    return connection.client;
  }

  function react(connection: McpConnectionRecord, event: McpClientEvent): void {
    // A stale record or one already in error is left alone, so a server that fails and then closes
    // isn't reported twice.
    if (!isCurrent(connection) || !isOpen(connection)) return;
    if (event.type !== "status") {
      readings.readSoon(connection);
    } else if (event.status === "closed" && !event.expected) {
      const reason = event.error ?? "MCP server closed";
      // While starting, the loss is only noted and `connect` decides at its end. Failing here as
      // well would handle the same launch twice.
      if (connection.isStarting) connection.lostWhileStarting = reason;
      else fail(connection, reason, true);
    }
  }

  // Clears what was offered, keeps the reason with secrets redacted, and lets the client go.
  // `client` is read first because the assignment below sets it to null.
  function fail(connection: McpConnectionRecord, failure: string, mayRetry: boolean): void {
    const { id } = connection.connector;
    const reason = redactSecrets(failure).clean;
    const { client } = connection;
    const detail = connection.log.tail();
    const hint = dotnetFailureHint(`${reason}\n${detail}`, { env: processEnv, platform, ...env });
    Object.assign(connection, nothingOffered, {
      status: "error",
      client: null,
      error: hint ? `${reason} — ${hint}` : reason,
      errorDetail: detail || undefined,
    });
    log(id, (connection.error ?? "").slice(0, 200));
    void release(client, connection);
    // Scheduled before the change is reported, so that a listener that reads the state at once
    // already sees the recovery.
    if (mayRetry) reconnects.schedule(id);
    changed();
  }

  /** Ends what a connection holds. */
  async function release(client: McpClient | null, connection: McpConnectionRecord): Promise<void> {
    const { networkBrokerDispose } = connection;
    // Taken off the record before the first await, so that two overlapping releases don't dispose
    // of the same broker twice.
    connection.networkBrokerDispose = undefined;
    readings.end(connection);
    // The server is stopped before its broker goes. A failing stop is swallowed, or the broker
    // would never be disposed of.
    await client?.stop().catch(() => {});
    await disposeQuietly(networkBrokerDispose);
  }

  async function remove(id: string): Promise<void> {
    const connection = connections.get(id);
    // Deleted before anything is awaited: a launch still under way sees at its next check that it
    // is no longer current.
    connections.delete(id);
    reconnects.forget(id);
    if (connection) await release(connection.client, connection);
  }

  async function connectAll(): Promise<void> {
    await Promise.all(
      list.map((connector) => {
        const known = connections.get(connector.id);
        // An open connection is joined, not restarted; one in error falls through and is launched
        // again.
        if (known && isOpen(known)) return known.launched;
        return isConnectable(connector) ? launch(connector) : undefined;
      }),
    );
  }

  function refreshOne(connector: ConnectorCatalogEntry): Promise<void> | undefined {
    reconnects.reset(connector.id);
    const known = connections.get(connector.id);
    if (known?.status === "connecting" || known?.status === "refreshing") return known.launched;
    if (known?.status === "connected") {
      // Connected without a client means a server per call: there is nothing running to read from,
      // so the known list stays.
      if (!known.client) return undefined;
      // A client that no longer runs is passed over, and the connector is launched afresh below.
      if (known.client.isRunning()) return readings.read(known, known.client);
    }
    return isConnectable(connector) ? launch(connector) : undefined;
  }

  /** Whether a connection would be started the same way from the new list. */
  function isSameLaunch({ connector, override }: McpConnectionRecord): boolean {
    const next = list.find(({ id }) => id === connector.id);
    return (
      next !== undefined &&
      isSameRun(next, connector) &&
      JSON.stringify(overrideFor(next)) === JSON.stringify(override)
    );
  }

  const state = () =>
    [...connections.values()].map((connection) =>
      connectionState(connection, reconnects.recovery(connection.connector.id)),
    );

  return {
    connectAll,
    async refresh(connectorId) {
      const wanted = list.filter(({ id }) => connectorId === undefined || id === connectorId);
      await Promise.all(wanted.map(refreshOne));
    },
    async retryUnreached() {
      const unreached = list.filter(({ id }) => {
        const known = connections.get(id);
        // One with a reconnect already waiting is left to its timer.
        return known?.status === "error" && known.isUnreached && !reconnects.recovery(id);
      });
      if (unreached.length === 0 || now() - unreachedRetriedAt < unreachedPauseMs) return;
      // Noted before the await, so a second call during this round finds the pause already begun.
      unreachedRetriedAt = now();
      await Promise.all(unreached.map(refreshOne));
    },
    async reconcile(connectors, { atomic = false, waitFor } = {}) {
      if (atomic) heldChanges ??= 0;
      try {
        list = [...(connectors ?? [])];
        const gone: string[] = [];
        for (const [id, connection] of connections) {
          // Gone are connectors that left the list, would now be launched differently, or are
          // signed out. Those merely in error get their attempts back and are started again by
          // `connectAll`.
          if (!isSameLaunch(connection) || !isSignedIn(connection.connector)) gone.push(id);
          else if (!isOpen(connection)) reconnects.reset(id);
        }
        // Old servers have ended before their replacements start, so two for the same connector
        // don't run side by side here.
        await Promise.all(gone.map(remove));
        changed();
        const all = connectAll();
        // `connectAll` has put its records in the map by the time it returns its promise, so the
        // ids can be looked up at once. An id without a record isn't waited for, and the other
        // launches go on in the background.
        await (waitFor ? Promise.all(waitFor.map((id) => connections.get(id)?.launched)) : all);
        return state();
      } finally {
        if (atomic) {
          const held = heldChanges ?? 0;
          // Set back to null first, or `changed` would count this report too and not pass it on.
          // With three changes held, `onChange` is called once.
          heldChanges = null;
          if (held > 0) changed();
        }
      }
    },
    tools: () => connected().flatMap(({ tools }) => tools),
    prompts: () => connected().flatMap(({ prompts }) => prompts),
    state,
    async disconnect(connectorId) {
      // Asked before the removal, after which the answer would be no. An unknown connector causes
      // no report.
      const isKnown = connections.has(connectorId);
      await remove(connectorId);
      if (isKnown) changed();
    },
    async disposeAll() {
      // Comes first: it stops new launches and reports, and makes launches under way release their
      // clients when they next check.
      isDisposed = true;
      reconnects.dispose();
      const ending = [...connections.values()];
      connections.clear();
      await Promise.all(ending.map((connection) => release(connection.client, connection)));
    },
  };
}
