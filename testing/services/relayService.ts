/** A stand-in of the relay between the user's devices. A test plays the other device, or has several meet there. */
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { gunzipSync } from "node:zlib";

interface SentFrame {
  t: string;
  [field: string]: unknown;
}

export interface RelayService {
  url: string;
  /** What was sent here, oldest first. */
  frames: SentFrame[];
  /** The tokens with which streams were asked for. */
  tokens: string[];
  /** Whether streams are let in; a test changes it. */
  isOpen(token: string): boolean;
  /** To the device that came last, when none is named. */
  send(frame: object, device?: string): void;
  /** Ends the stream of a device. */
  drop(device?: string): void;
  close(): Promise<void>;
}

export async function startRelayService(): Promise<RelayService> {
  /** By their connections, the newest last. */
  const lines = new Map<string, { stream: ServerResponse; device?: { id: string } }>();
  const askers = new Map<unknown, string>();
  let connections = 0;

  const streamOf = (id?: string) =>
    [...lines.values()].findLast(({ device }) => id === undefined || device?.id === id)?.stream;

  /** Each hears of the others, once there are some. */
  function tellPresence(newcomer?: string): void {
    const devices = [...lines.values()].flatMap(({ device }) =>
      device ? [{ ...device, online: true }] : [],
    );
    for (const { id } of devices) {
      const others = devices.filter((other) => other.id !== id);
      if (id === newcomer && others.length > 0) relay.send({ t: "welcome", peers: others }, id);
      else if (id !== newcomer) relay.send({ t: "presence", devices: others }, id);
    }
  }

  /** Answers go to the device that began the session. */
  function handOn(frame: SentFrame, from: string): void {
    const { t, sid, to = askers.get(sid) } = frame;
    if (t === "session.start") askers.set(sid, from);
    if (to) relay.send({ ...frame, from }, String(to));
  }

  const server = createServer(async (request, response) => {
    const token = (request.headers.authorization ?? "").replace("Bearer ", "");
    if (request.url === "/remote/stream") {
      relay.tokens.push(token);
      if (!relay.isOpen(token)) {
        response.writeHead(401).end();
        return;
      }
      const id = `c${++connections}`;
      lines.set(id, { stream: response.writeHead(200, { "X-Remote-Conn": id }) });
      response.write(": hello\n\n");
      response.on("close", () => {
        lines.delete(id);
        tellPresence();
      });
      return;
    }
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const body = Buffer.concat(chunks);
    const text = request.headers["content-encoding"] === "gzip" ? gunzipSync(body) : body;
    const frame: SentFrame = JSON.parse(String(text));
    const line = lines.get(String(request.headers["x-remote-conn"]));
    relay.frames.push(frame);
    response.writeHead(204).end();
    if (line && frame.t === "hello" && frame.device) {
      line.device = frame.device as { id: string };
      tellPresence(line.device.id);
    } else if (line?.device) handOn(frame, line.device.id);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const relay: RelayService = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    frames: [],
    tokens: [],
    isOpen: () => true,
    send: (frame, device) => void streamOf(device)?.write(`data: ${JSON.stringify({ v: 2, ...frame })}\n\n`),
    drop: (device) => void streamOf(device)?.end(),
    close() {
      server.closeAllConnections();
      return new Promise((resolve) => server.close(() => resolve()));
    },
  };
  return relay;
}
