/** A registry of MCP servers on this machine, with real bundles of published servers. */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { packExtension } from "@anthropic-ai/mcpb/cli";
import { rolldown } from "rolldown";
import { publishedMcpServer } from "./publishedMcpServer.ts";

export interface ToolRegistryService {
  /** What a user enters as the registry's address. */
  url: string;
  /** Offers a server under a name such as "example/everything". */
  offer(name: string, bundle: Uint8Array, changes?: { fileSha256?: string; version?: string }): void;
  /** Answers all requests with this status; 200 ends that. */
  answerWith(status: number): void;
  /** The paths that were asked for. */
  readonly requests: string[];
  end(): Promise<void>;
}

export async function startToolRegistryService(): Promise<ToolRegistryService> {
  // Offers are keyed by name and bundles by request path, so offering a name again replaces its
  // entry in the list as well as its bytes.
  const servers = new Map<string, object>();
  const bundles = new Map<string, Uint8Array>();
  const requests: string[] = [];
  let status = 200;
  const service = createServer(({ url: path = "" }, response) => {
    requests.push(path);
    const bundle = bundles.get(path);
    // A status other than 200 wins over every route, downloads included. The path is recorded
    // before this, so refused requests show up in `requests` too.
    if (status !== 200) response.writeHead(status).end();
    else if (path.startsWith("/v0.1/servers?")) {
      response.setHeader("content-type", "application/json");
      // The query isn't looked at: each list request gets all offers at once.
      response.end(JSON.stringify({ servers: [...servers.values()], metadata: {} }));
    } else if (bundle) response.end(bundle);
    else response.writeHead(404).end();
  });
  service.listen(0, "127.0.0.1");
  // Port 0 lets the system pick a free port, which `address()` can tell only once the server
  // listens.
  await once(service, "listening");
  const url = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  return {
    url,
    requests,
    // The hash is taken from the bundle unless the caller names another, which makes the list
    // declare a hash that the served bytes don't have.
    offer(name, bundle, { version = "1.0.0", fileSha256 = sha256(bundle) } = {}) {
      // The slash of a name is encoded, so "example/everything" is kept under
      // "/example%2Feverything.mcpb". Request paths are looked up undecoded and match that key as
      // it stands.
      const path = `/${encodeURIComponent(name)}.mcpb`;
      bundles.set(path, bundle);
      const file = { registryType: "mcpb", identifier: url + path, fileSha256, version };
      const packages = [{ ...file, transport: { type: "stdio" } }];
      servers.set(name, { server: { name, description: `The server ${name}`, version, packages } });
    },
    answerWith(next) {
      status = next;
    },
    async end() {
      // A kept-alive connection would hold back the "close" event awaited below, so connections
      // are cut first.
      service.closeAllConnections();
      service.close();
      await once(service, "close");
    },
  };
}

export const bundleManifest = {
  manifest_version: "0.3",
  name: "everything",
  version: "1.0.0",
  description: "Tries all that a server can do",
  author: { name: "The protocol's makers" },
  server: {
    type: "node",
    entry_point: "server/index.js",
    // biome-ignore lint/suspicious/noTemplateCurlyInString: the format's own placeholders.
    mcp_config: { command: "node", args: ["${__dirname}/server/index.js"] },
  },
};

let packed: Promise<Uint8Array> | undefined;

/** The protocol makers' own server as a bundle, made by the format's own packer. */
export function publishedBundle(): Promise<Uint8Array> {
  // The promise is kept rather than its result, so callers that come while packing still runs
  // share the one run. A failed run is kept as well.
  packed ??= pack();
  return packed;
}

async function pack(): Promise<Uint8Array> {
  const folder = mkdtempSync(join(tmpdir(), "mivo-bundle-"));
  try {
    const content = join(folder, "content");
    const server = await rolldown({ input: publishedMcpServer, platform: "node" });
    await server.write({ dir: join(content, "server"), format: "esm", entryFileNames: "[name].js" });
    await server.close();
    cpSync(join(dirname(publishedMcpServer), "docs"), join(content, "docs"), { recursive: true });
    // The bundled server is written as an ES module with the ending .js, which Node reads as such
    // only under this package type.
    writeFileSync(join(content, "package.json"), '{"type": "module"}');
    writeFileSync(join(content, "manifest.json"), JSON.stringify(bundleManifest));
    const file = join(folder, "everything.mcpb");
    await packExtension({ extensionPath: content, outputPath: file, silent: true });
    // The bytes are read into memory before `finally` removes the folder.
    return readFileSync(file);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

const sha256 = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest("hex");
