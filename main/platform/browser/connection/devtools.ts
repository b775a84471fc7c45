/** Speaks the browser's debugging protocol through the pipe that only this program and the browser hold. */
import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import type { Unsubscribe } from "../../desktopShell.ts";
import { Emitter } from "../../emitter.ts";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** A page of the browser, or the browser itself. */
export interface DevtoolsSession {
  /** Fails when the browser refuses, and when the page or the browser ends first. */
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]["paramsType"]
  ): Promise<Commands[Method]["returnType"]>;
  on<Event extends keyof Events>(event: Event, listener: (...values: Events[Event]) => void): Unsubscribe;
  /** Completes when the page or the browser has ended. */
  readonly ended: Promise<void>;
}

export interface DevtoolsConnection extends DevtoolsSession {
  /** Known from the event on that tells of it. */
  session(id: string): DevtoolsSession | undefined;
}

interface Message {
  sessionId?: string;
  /** Stands in answers, `method` in events. */
  id?: number;
  method?: keyof Events;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/** Each message ends with a zero byte. */
export function connectDevtools(output: Writable, input: Readable): DevtoolsConnection {
  const sessions = new Map<string, Session>();
  const open = (sessionId?: string) =>
    new Session((message) => output.write(`${JSON.stringify({ ...message, sessionId })}\0`));
  const browser = open();

  browser.on("Target.attachedToTarget", ({ sessionId }) => sessions.set(sessionId, open(sessionId)));
  browser.on("Target.detachedFromTarget", ({ sessionId }) => {
    sessions.get(sessionId)?.end();
    sessions.delete(sessionId);
  });

  let parts: Buffer[] = [];
  input.on("data", (piece: Buffer) => {
    let start = 0;
    for (let end = piece.indexOf(0); end >= 0; end = piece.indexOf(0, start)) {
      const text = Buffer.concat([...parts, piece.subarray(start, end)]).toString();
      parts = [];
      start = end + 1;
      const message = JSON.parse(text) as Message;
      (message.sessionId ? sessions.get(message.sessionId) : browser)?.receive(message);
    }
    parts.push(piece.subarray(start));
  });
  input.on("close", () => {
    for (const session of [browser, ...sessions.values()]) session.end();
  });
  // A browser that has ended closes the pipe under our feet.
  for (const pipe of [output, input]) pipe.on("error", () => {});

  return Object.assign(browser, { session: (id: string) => sessions.get(id) });
}

class Session implements DevtoolsSession {
  readonly #events = new Emitter<Events>();
  readonly #waiting = new Map<number, { resolve(result: never): void; reject(error: Error): void }>();
  readonly #write: (message: object) => void;
  #count = 0;
  #hasEnded = false;
  #tellEnd = () => {};
  readonly ended = new Promise<void>((resolve) => {
    this.#tellEnd = resolve;
  });

  constructor(write: (message: object) => void) {
    this.#write = write;
  }

  send<Method extends keyof Commands>(
    method: Method,
    ...[params]: Commands[Method]["paramsType"]
  ): Promise<Commands[Method]["returnType"]> {
    return new Promise((resolve, reject) => {
      if (this.#hasEnded) return reject(gone());
      this.#waiting.set(++this.#count, { resolve, reject });
      this.#write({ id: this.#count, method, params });
    });
  }

  on<Event extends keyof Events>(event: Event, listener: (...values: Events[Event]) => void): Unsubscribe {
    return this.#events.on(event, listener);
  }

  receive({ id, method, params, result, error }: Message): void {
    if (method) this.#events.emit(method, ...([params] as Events[typeof method]));
    if (id === undefined) return;
    const asked = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) asked?.reject(new Error(error.message));
    else asked?.resolve(result as never);
  }

  end(): void {
    this.#hasEnded = true;
    for (const { reject } of this.#waiting.values()) reject(gone());
    this.#waiting.clear();
    this.#tellEnd();
  }
}

function gone(): Error {
  return new Error("The page or its browser has ended.");
}
