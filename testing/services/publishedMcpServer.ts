/** The protocol makers' own MCP server, for tests against software of others. */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { createRequire } from "node:module";
import { createServer } from "node:net";

export const publishedMcpServer = createRequire(import.meta.url).resolve(
  "@modelcontextprotocol/server-everything/dist/index.js",
);

export interface WebMcpServer {
  url: string;
  end(): Promise<void>;
}

/** Serves it on the web; ready when this resolves. */
export async function startWebMcpServer(port?: number): Promise<WebMcpServer> {
  const chosen = port ?? (await freePort());
  const server = spawn(process.execPath, [publishedMcpServer, "streamableHttp"], {
    env: { ...process.env, PORT: String(chosen) },
    stdio: ["ignore", "pipe", "pipe"],
  });
  server.stdout.resume();
  await listening(server);
  return {
    url: `http://127.0.0.1:${chosen}/mcp`,
    async end() {
      if (server.exitCode !== null || server.signalCode !== null) return;
      server.kill("SIGKILL");
      await once(server, "exit");
    },
  };
}

async function listening(server: ChildProcess): Promise<void> {
  let said = "";
  await new Promise<void>((resolve, reject) => {
    server.stderr?.on("data", (chunk) => {
      said += chunk;
      if (said.includes("listening on port")) resolve();
    });
    server.once("exit", () => reject(new Error(`the server ended: ${said}`)));
  });
}

async function freePort(): Promise<number> {
  const probe = createServer().listen(0, "127.0.0.1");
  await once(probe, "listening");
  const address = probe.address();
  probe.close();
  await once(probe, "close");
  if (typeof address !== "object" || !address) throw new Error("no port");
  return address.port;
}
