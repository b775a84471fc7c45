/** Starts a development server and waits until it answers. */
import { connect } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { stripVTControlCharacters } from "node:util";
import type { BackgroundProcess, ProcessSpawner } from "../../../common/tools/services.ts";
import type { ToolContext } from "../../../common/tools/toolDefinition.ts";
import type { DevServer } from "./devServers.ts";

export interface StartedServer extends DevServer {
  /** Empty when it has no port. */
  url: string;
  pid: number | null;
  /** Null when nothing was started, also because the server ran already. */
  handle: BackgroundProcess | null;
  ready: boolean;
  /** The end of what it printed. */
  log: string;
  error: string | null;
}

const pollMs = 700;
const probeMs = 2000;
const readyTimeoutMs = 30_000;

/** What `start_local` left running, for as long as the program that started it lives. */
const leftRunning = new WeakMap<ProcessSpawner, { server: DevServer; handle: BackgroundProcess }[]>();

export function leaveRunning({ spawn }: ToolContext, server: StartedServer): void {
  const { handle } = server;
  if (!spawn || !handle?.running) return;
  const others = (leftRunning.get(spawn) ?? []).filter((left) => left.handle.running);
  leftRunning.set(spawn, [...others, { server, handle }]);
}

export async function startDevServer(
  { spawn, signal }: ToolContext,
  server: DevServer,
  timeoutMs = readyTimeoutMs,
): Promise<StartedServer> {
  const { port, cwd, command } = server;
  const idle = { ...server, url: "", pid: null, handle: null, ready: false, log: "" };
  if (!spawn) return { ...idle, error: "no spawn capability wired in this runtime" };
  const left = leftRunning
    .get(spawn)
    ?.find(({ server: known, handle }) => handle.running && known.cwd === cwd && known.command === command);
  const usualUrl = port ? `http://localhost:${port}` : "";
  if (!left && port && (await probeLocalPort(port))) {
    return { ...idle, url: usualUrl, error: `port ${port} is already taken by another program` };
  }
  const handle = left?.handle ?? spawn({ command, cwd });
  // Without a port, a command that fails at once is all that can be noticed.
  const url = port
    ? await answeringAddress(usualUrl, handle, { timeoutMs, signal })
    : await sleep(pollMs, "", { signal }).catch(() => "");
  const ready = url !== null && handle.running;
  const late = `did not answer on port ${port} within ${Math.round(timeoutMs / 1000)}s`;
  const reason = signal?.aborted ? "stopped before it answered" : late;
  const error = handle.running ? reason : "ended before it answered";
  return {
    ...server,
    url: url ?? usualUrl,
    pid: handle.pid ?? null,
    handle: left ? null : handle,
    ready,
    log: handle.output(),
    error: ready ? null : error,
  };
}

/** Where the server can be reached: at the port that such servers use, or where it says itself; null when it can't. */
async function answeringAddress(
  usualUrl: string,
  handle: BackgroundProcess,
  { timeoutMs, signal }: { timeoutMs: number; signal: AbortSignal | undefined },
): Promise<string | null> {
  const end = Date.now() + timeoutMs;
  while (Date.now() <= end && !signal?.aborted && handle.running) {
    for (const url of new Set([usualUrl, ...printedAddresses(handle.output())])) {
      if (await probeLocalPort(Number(url.split(":").at(-1)))) return url;
    }
    await sleep(pollMs, undefined, { signal }).catch(() => {});
  }
  return null;
}

const localAddress = /\b(https?:\/\/)(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\]):(\d{2,5})\b/g;

function printedAddresses(log: string): string[] {
  const found = stripVTControlCharacters(log).matchAll(localAddress);
  return [...found]
    .map(([, protocol, port]) => `${protocol}localhost:${port}`)
    .filter((url) => URL.canParse(url));
}

/** Whether something listens on this machine, under either form of its address. */
export async function probeLocalPort(port: number): Promise<boolean> {
  const answers = await Promise.all(["127.0.0.1", "::1"].map((host) => canConnect(host, port)));
  return answers.includes(true);
}

function canConnect(host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port });
    const settle = (answered: boolean) => {
      socket.destroy();
      resolve(answered);
    };
    socket.setTimeout(probeMs, () => settle(false));
    socket.once("connect", () => settle(true)).once("error", () => settle(false));
  });
}
