/** Reads what connected servers offer, and again when that changes: one reading at a time, and never without end. */
import { errorText } from "../../../common/records.ts";
import type { McpClient } from "../clients/mcpClient.ts";
import type { McpConnectionRecord } from "./connection.ts";
import { lastingCalls } from "./lastingCalls.ts";
import { readServer } from "./readServer.ts";

export interface ReadingsOptions {
  timers: Pick<typeof globalThis, "setTimeout" | "clearTimeout">;
  now: () => number;
  isCurrent(connection: McpConnectionRecord): boolean;
  connected(): readonly McpConnectionRecord[];
  /** After every change of a connection. */
  onChange(): void;
  /** A server was read for the first time. */
  onConnected(id: string): void;
  log(id: string, text: string): void;
}

interface Reading {
  underWay: Promise<void> | null;
  /** The server has changed what it offers since. */
  again: boolean;
  /** When it was last read because of that. */
  rereadAt: number;
  /** Waits until it may be again. */
  next: ReturnType<typeof setTimeout> | null;
}

/** Some servers announce a change whenever they are read, and would be read without end. */
const rereadPauseMs = 1000;

export function createReadings(options: ReadingsOptions) {
  const { timers, now, isCurrent, connected, onChange, onConnected, log } = options;
  const readings = new WeakMap<McpConnectionRecord, Reading>();

  function readingOf(connection: McpConnectionRecord): Reading {
    const known = readings.get(connection);
    if (known) return known;
    const begun = { underWay: null, again: false, rereadAt: Number.NEGATIVE_INFINITY, next: null };
    readings.set(connection, begun);
    return begun;
  }

  /** For what a server announces. */
  function readSoon(connection: McpConnectionRecord): void {
    const reading = readingOf(connection);
    if (reading.underWay) reading.again = true;
    if (reading.underWay || reading.next) return;
    const readNow = () => {
      reading.next = null;
      reading.rereadAt = now();
      const { client } = connection;
      if (client && isCurrent(connection)) void read(connection, client).catch(() => {});
    };
    const waitMs = reading.rereadAt + rereadPauseMs - now();
    if (waitMs <= 0) readNow();
    else reading.next = timers.setTimeout(readNow, waitMs);
  }

  /** What changes meanwhile is read by one more after it. Fails only during the launch. */
  function read(connection: McpConnectionRecord, client: McpClient): Promise<void> {
    const reading = readingOf(connection);
    if (reading.underWay) {
      reading.again = true;
      return reading.underWay;
    }
    // Begun a moment later, so that it is known to be under way from its first step on.
    const begun = Promise.resolve().then(() => readOnce(connection, client, reading));
    reading.underWay = begun.finally(() => {
      reading.underWay = null;
      if (!reading.again) return;
      reading.again = false;
      readSoon(connection);
    });
    return reading.underWay;
  }

  async function readOnce(
    connection: McpConnectionRecord,
    client: McpClient,
    reading: Reading,
  ): Promise<void> {
    const { id } = connection.connector;
    const isFirst = connection.status === "connecting";
    const isStale = () => !isCurrent(connection) || connection.client !== client;
    if (!isFirst) {
      Object.assign(connection, { status: "refreshing", error: null });
      onChange();
    }
    try {
      const offered = await readServer(connection, client, {
        calls: lastingCalls(connection, client, connected),
        hasChanged() {
          const { again } = reading;
          reading.again = false;
          return again;
        },
        log: (text) => log(id, text),
      });
      if (isStale()) return;
      Object.assign(connection, offered, { status: "connected", error: null, errorDetail: undefined });
      connection.log.clear();
      if (isFirst) onConnected(id);
    } catch (error) {
      if (isStale()) return;
      if (isFirst) throw error;
      const message = errorText(error);
      // What it offered before is still worth trying.
      Object.assign(connection, { status: "connected", error: message });
      log(id, `catalog refresh failed: ${message}`);
    }
    onChange();
  }

  return {
    read,
    readSoon,
    /** No further reading begins by itself. */
    end(connection: McpConnectionRecord): void {
      const reading = readingOf(connection);
      if (reading.next) timers.clearTimeout(reading.next);
      reading.next = null;
    },
  };
}
