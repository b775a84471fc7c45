/** A stand-in of the relay between the user's devices: a test plays the other device. */
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { gunzipSync } from "node:zlib";

export interface RelayService {
  url: string;
  /** What the program sent, oldest first. */
  frames: { t: string; [field: string]: unknown }[];
  /** The tokens with which streams were asked for. */
  tokens: string[];
  /** Whether streams are let in; a test changes it. */
  isOpen(token: string): boolean;
  send(frame: object): void;
  /** Ends the present stream. */
  drop(): void;
  close(): Promise<void>;
}

export async function startRelayService(): Promise<RelayService> {
  let stream: ServerResponse | undefined;
  let connections = 0;
  const server = createServer(async (request, response) => {
    const token = (request.headers.authorization ?? "").replace("Bearer ", "");
    if (request.url === "/remote/stream") {
      relay.tokens.push(token);
      if (!relay.isOpen(token)) {
        response.writeHead(401).end();
        return;
      }
      stream = response.writeHead(200, { "X-Remote-Conn": `c${++connections}` });
      response.write(": hello\n\n");
      return;
    }
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const body = Buffer.concat(chunks);
    const text = request.headers["content-encoding"] === "gzip" ? gunzipSync(body) : body;
    relay.frames.push(JSON.parse(String(text)));
    response.writeHead(204).end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const relay: RelayService = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    frames: [],
    tokens: [],
    isOpen: () => true,
    send: (frame) => void stream?.write(`data: ${JSON.stringify({ v: 2, ...frame })}\n\n`),
    drop: () => void stream?.end(),
    close() {
      server.closeAllConnections();
      return new Promise((resolve) => server.close(() => resolve()));
    },
  };
  return relay;
}
