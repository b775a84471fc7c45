/** The protocol makers' own MCP server, for tests against software of others. */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { createRequire } from "node:module";

export const publishedMcpServer = createRequire(import.meta.url).resolve(
  "@modelcontextprotocol/server-everything/dist/index.js",
);

export interface WebMcpServer {
  url: string;
  end(): Promise<void>;
}

/** Has the server say which port it got: it only names the one that it was told to take. */
const tellPort = `
  import { Server } from "node:net";
  const { emit } = Server.prototype;
  Server.prototype.emit = function (event, ...rest) {
    if (event === "listening") console.error("got port " + this.address().port + ".");
    return emit.call(this, event, ...rest);
  };`;

/** Serves it on the web, by default on a free port; ready when this resolves. */
export async function startWebMcpServer(port = 0): Promise<WebMcpServer> {
  const preload = `--import=data:text/javascript,${encodeURIComponent(tellPort)}`;
  const server = spawn(process.execPath, [preload, publishedMcpServer, "streamableHttp"], {
    env: { ...process.env, PORT: String(port) },
    stdio: ["ignore", "pipe", "pipe"],
  });
  server.stdout.resume();
  return {
    url: `http://127.0.0.1:${await portOf(server)}/mcp`,
    async end() {
      if (server.exitCode !== null || server.signalCode !== null) return;
      server.kill("SIGKILL");
      await once(server, "exit");
    },
  };
}

async function portOf(server: ChildProcess): Promise<string> {
  let said = "";
  return new Promise((resolve, reject) => {
    server.stderr?.on("data", (chunk) => {
      said += chunk;
      const [, port] = /got port (\d+)\./.exec(said) ?? [];
      if (port) resolve(port);
    });
    server.once("exit", () => reject(new Error(`the server ended: ${said}`)));
  });
}
