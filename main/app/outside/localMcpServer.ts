/** Serves the program's functions to other programs of the same user, over a socket that only they can open. */
import { once } from "node:events";
import { chmodSync, mkdirSync } from "node:fs";
import { createServer, type Server, type Socket } from "node:net";
import { dirname } from "node:path";
import { isSocketPath } from "../../safety/confinement/localMcpEndpoint.ts";
import { serveMcpConnection } from "./mcpConnection.ts";
import { createMcpLineHandler, type McpLineHandlerOptions } from "./mcpLineHandler.ts";
import { probeStaleSocket, type StaleSocketProbe } from "./staleSocket.ts";

export interface LocalMcpServerOptions extends McpLineHandlerOptions, StaleSocketProbe {
  /** A socket's path, or the name of a Windows pipe. */
  endpoint: string;
}

export interface LocalMcpServer {
  /** Completes with the endpoint once it is served. Starts and stops take effect one after the other. */
  start(): Promise<string>;
  /** Ends every connection at once, and completes when nothing listens any more. */
  stop(): Promise<void>;
  listening(): boolean;
}

/** Enough for every agent of a user, and too few to use up what files the program may open. */
const maxConnections = 100;

export function createLocalMcpServer(options: LocalMcpServerOptions): LocalMcpServer {
  const { endpoint, onLog } = options;
  const connections = new Set<Socket>();
  let server: Server | null = null;
  let last: Promise<unknown> = Promise.resolve();

  function inTurn<Result>(run: () => Promise<Result>): Promise<Result> {
    const done = last.then(run, run);
    last = done;
    return done;
  }

  function accept(socket: Socket): void {
    if (connections.size >= maxConnections) {
      // The first who never said anything makes room.
      const leaving = [...connections].find(({ bytesRead }) => bytesRead === 0) ?? socket;
      leaving.destroy();
      connections.delete(leaving);
      if (leaving === socket) return;
    }
    connections.add(socket);
    socket.on("close", () => connections.delete(socket));
    void serveMcpConnection(socket, createMcpLineHandler(options), onLog);
  }

  async function open(): Promise<string> {
    if (server) return endpoint;
    if (isSocketPath(endpoint)) {
      mkdirSync(dirname(endpoint), { recursive: true, mode: 0o700 });
      if (!(await probeStaleSocket(endpoint, options))) throw new Error(`mivo-mcp: ${endpoint} is in use`);
    }
    // A client that has closed its sending side still gets the answers.
    const opened = createServer({ allowHalfOpen: true }, accept);
    opened.listen(endpoint);
    await once(opened, "listening");
    opened.on("error", (error) => onLog(`[mivo-mcp] listener error: ${error.message}`));
    server = opened;
    try {
      if (isSocketPath(endpoint)) chmodSync(endpoint, 0o600);
    } catch (error) {
      await close();
      throw error;
    }
    onLog(`[mivo-mcp] listening on ${endpoint}`);
    return endpoint;
  }

  /** The socket's file goes with it. */
  function close(): Promise<void> {
    const closing = server;
    server = null;
    for (const socket of connections) socket.destroy();
    return new Promise((resolve) => {
      if (closing) closing.close(() => resolve());
      else resolve();
    });
  }

  return {
    start: () => inTurn(open),
    stop() {
      // At once, since the program may be about to end; and again, for a start that is under way.
      const closed = close();
      return inTurn(async () => {
        await closed;
        await close();
      });
    },
    listening: () => server !== null,
  };
}
