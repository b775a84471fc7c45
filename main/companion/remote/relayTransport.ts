import { setTimeout as wait } from "node:timers/promises";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import { errorText, recordOf } from "../../../common/records.ts";
import type { RelayConnectionState } from "../../../common/remote/remoteStatus.ts";
import { tokenPrefixes } from "../../../common/settings/tokenPrefixes.ts";
import { type HttpFetch, pooledFetch, safeHeaders } from "../../core/http/httpPool.ts";
import { makeFrame, parseFrame, type RelayFrame } from "./protocol/frames.ts";

const compressedFrom = 512;
const maxRetries = 3;
/** One that never ends would hold back all later frames, approvals among them. */
const maxRequestMs = 15_000;
const pingMs = 60_000;
const maxSilenceMs = 150_000;
/** More than the model service takes, pictures included. */
const maxLineLength = 16 * 1024 * 1024;
const maxPauseMs = 30_000;
const compress = promisify(gzip);

export interface RelayTransportOptions {
  url: string;
  /** The account's. */
  token: string;
  onFrame(frame: RelayFrame): void;
  /** The first frame on each connection. */
  hello(): RelayFrame;
  /** It was connected, or no longer is. */
  onStateChange?: () => void;
  /** A frame couldn't be delivered. */
  onSendError(failure: { code: "send_failed"; status?: number; frame: RelayFrame }): void;
  /** The relay refused the token. A refused frame waits for what it answers. */
  onAuthenticationFailed?: () => unknown;
  fetch?: HttpFetch;
  sleep?: (ms: number) => Promise<unknown>;
}

export interface RelayTransport {
  /** Frames wait in their order while there is no connection. */
  send(frame: RelayFrame): void;
  connectionState(): RelayConnectionState;
  updateToken(token: string): void;
  close(): void;
}

/** The device's one connection to the relay: frames come by a stream that stays open, and go by a request each. */
export function createRelayTransport({
  url,
  token: firstToken,
  onFrame,
  hello,
  onStateChange = () => {},
  onSendError,
  onAuthenticationFailed = () => {},
  fetch = pooledFetch,
  sleep = (ms) => wait(ms, undefined, { ref: false }),
}: RelayTransportOptions): RelayTransport {
  const base = url.replace(/\/+$/, "");
  const queue: RelayFrame[] = [];
  const refused = new WeakSet<RelayFrame>();
  let token = firstToken;
  let state: RelayConnectionState = { status: "connecting", error: null };
  let stream = new AbortController();
  /** The id of the present stream. Frames are sent only after its first one was accepted. */
  let connection = "";
  let readyConnection = "";
  let isDraining = false;
  const isClosed = () => state.status === "closed";

  async function run(): Promise<void> {
    for (let failures = 0; !isClosed(); failures++) {
      try {
        await openStream(() => {
          failures = 0;
        });
        fail({ code: "closed", message: "Relay connection closed. Retrying…" });
      } catch (error) {
        if (!isClosed()) fail(describeFailure(error));
      }
      connection = "";
      readyConnection = "";
      if (isClosed()) return;
      await sleep(Math.min(maxPauseMs, 1000 * 2 ** failures));
    }
  }

  function become(next: RelayConnectionState): void {
    const isNews = (next.status === "connected") !== (state.status === "connected");
    state = next;
    if (isNews) onStateChange();
  }

  function fail(error: { code: string; message: string }): void {
    if (isClosed()) return;
    become({ status: "error", error });
    if (error.code === "auth") void onAuthenticationFailed();
  }

  async function openStream(onConnected: () => void): Promise<void> {
    const own = new AbortController();
    stream = own;
    state = { status: "connecting", error: null };
    const giveUp = setTimeout(() => own.abort(), maxRequestMs).unref();
    const response = await fetch(`${base}/remote/stream`, {
      headers: safeHeaders({
        Authorization: `Bearer ${token}`,
        Accept: "text/event-stream",
        "Accept-Encoding": "br, gzip",
      }),
      signal: own.signal,
    }).finally(() => clearTimeout(giveUp));
    if (!response.ok || !response.body) {
      void response.body?.cancel().catch(() => {});
      throw new StreamError(response.status);
    }
    const id = response.headers.get("X-Remote-Conn") ?? "";
    connection = id;
    const silence = watchSilence({ ask: () => send(makeFrame("ping")), giveUp: () => own.abort() });
    try {
      if (!id || (await deliver(hello(), id)) !== "ok") throw new Error("relay HELLO failed");
      readyConnection = id;
      become({ status: "connected", error: null });
      onConnected();
      void drain();
      for await (const text of dataLines(response.body, silence.noteWord)) receive(text);
    } finally {
      silence.stop();
      own.abort();
    }
  }

  function receive(text: string): void {
    try {
      onFrame(parseFrame(text));
    } catch {
      // One bad frame harms no other.
    }
  }

  /** The queue goes on after what can't be delivered, and waits while there is no connection. */
  async function drain(): Promise<void> {
    if (isDraining) return;
    isDraining = true;
    while (readyConnection && readyConnection === connection && !isClosed()) {
      const [frame] = queue;
      if (!frame) break;
      const outcome = await deliver(frame, readyConnection);
      if (outcome !== "disconnected") queue.shift();
    }
    isDraining = false;
  }

  async function deliver(frame: RelayFrame, id: string): Promise<"ok" | "failed" | "disconnected"> {
    const text = Buffer.from(JSON.stringify(frame));
    const compressed = text.length >= compressedFrom ? await compress(text) : null;
    for (let attempt = 0; ; attempt++) {
      if (isClosed() || connection !== id) return "disconnected";
      let status: number | undefined;
      try {
        status = await post(id, compressed ?? text, compressed !== null);
        if (compressed && (status === 400 || status === 415)) status = await post(id, text, false);
        if (status >= 200 && status < 300) return "ok";
        // Streams outlive the token that opened them. When a frame is refused again, the token isn't the reason.
        if ((status === 401 || status === 403) && !refused.has(frame)) {
          refused.add(frame);
          await onAuthenticationFailed();
        }
      } catch {
        // Tried again below.
      }
      if (isClosed() || connection !== id) return "disconnected";
      if (attempt === maxRetries) {
        onSendError({ code: "send_failed", status, frame });
        return "failed";
      }
      await sleep(300 * 2 ** attempt);
    }
  }

  async function post(id: string, body: Buffer, isCompressed: boolean): Promise<number> {
    const response = await fetch(`${base}/remote/send`, {
      method: "POST",
      headers: safeHeaders({
        "Content-Type": "application/json",
        Authorization: `Bearer ${token}`,
        "X-Remote-Conn": id,
        ...(isCompressed && { "Content-Encoding": "gzip" }),
      }),
      body: new Uint8Array(body),
      signal: AbortSignal.timeout(maxRequestMs),
    });
    void response.body?.cancel().catch(() => {});
    return response.status;
  }

  function send(frame: RelayFrame): void {
    if (isClosed()) return;
    queue.push(frame);
    void drain();
  }

  void run();
  return {
    send,
    connectionState: () => state,
    updateToken(renewed) {
      if (!renewed.startsWith(tokenPrefixes.management)) throw new Error("invalid management token");
      if (isClosed()) return;
      token = renewed;
      connection = "";
      become({ status: "connecting", error: null });
      stream.abort();
    },
    close() {
      state = { status: "closed", error: null };
      stream.abort();
    },
  };
}

class StreamError extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`relay stream failed: ${status}`);
    this.status = status;
  }
}

/**
 * A stream never ends by itself when the computer slept or has left the network. So a silent one is asked for a sign of
 * life, and given up if none comes.
 */
function watchSilence({ ask, giveUp }: { ask(): void; giveUp(): void }) {
  let heardAt = Date.now();
  const timer = setInterval(() => {
    const silentMs = Date.now() - heardAt;
    if (silentMs >= maxSilenceMs) giveUp();
    else if (silentMs >= pingMs / 2) ask();
  }, pingMs).unref();
  return {
    noteWord() {
      heardAt = Date.now();
    },
    stop: () => clearInterval(timer),
  };
}

/** What each line of a stream carries; a frame has one to itself. */
async function* dataLines(body: ReadableStream<Uint8Array>, onWord: () => void): AsyncGenerator<string> {
  let line = "";
  for await (const text of body.pipeThrough(
    new TextDecoderStream() as never,
  ) as unknown as AsyncIterable<string>) {
    onWord();
    const [end = "", ...begun] = text.split("\n");
    line += end;
    for (const next of begun) {
      const data = line.startsWith("data:") ? line.slice(5).trim() : "";
      if (data) yield data;
      line = next;
    }
    // Taken for a comment until it ends.
    if (line.length > maxLineLength) line = ":";
  }
}

function describeFailure(error: unknown): { code: string; message: string } {
  const { cause } = recordOf(error);
  const { code } = recordOf(cause ?? error);
  const isUnknownHost =
    code === "ENOTFOUND" || code === "EAI_AGAIN" || /enotfound|getaddrinfo/i.test(errorText(cause ?? error));
  if (isUnknownHost) return { code: "dns", message: "Relay address could not be found." };
  const status = error instanceof StreamError ? error.status : 0;
  if (status === 401 || status === 403) {
    return { code: "auth", message: "Relay authentication failed. Sign in again." };
  }
  if (status === 429) {
    return { code: "capacity", message: "Relay connection limit reached. Retrying…" };
  }
  return { code: "network", message: "Couldn’t reach the relay." };
}
