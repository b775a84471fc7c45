/** Starts a development server and waits until it answers. */
import { connect } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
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
  const url = port ? `http://localhost:${port}` : "";
  if (port && (await probeLocalPort(port))) {
    const left = leftRunning
      .get(spawn)
      ?.find(({ server: known, handle }) => handle.running && known.cwd === cwd && known.port === port);
    return left
      ? { ...idle, url, pid: left.handle.pid ?? null, ready: true, error: null }
      : { ...idle, url, error: `port ${port} is already taken by another program` };
  }
  const handle = spawn({ command, cwd });
  const isRunning = () => handle.running;
  // Without a port, a command that fails at once is all that can be noticed.
  const answered = port
    ? await waitForPort(port, { timeoutMs, signal, isRunning })
    : await sleep(pollMs, true, { signal }).catch(() => true);
  const ready = answered && handle.running;
  const late = `did not answer on port ${port} within ${Math.round(timeoutMs / 1000)}s`;
  const reason = signal?.aborted ? "stopped before it answered" : late;
  const error = handle.running ? reason : "ended before it answered";
  return {
    ...server,
    url,
    pid: handle.pid ?? null,
    handle,
    ready,
    log: handle.output(),
    error: ready ? null : error,
  };
}

async function waitForPort(
  port: number,
  {
    timeoutMs,
    signal,
    isRunning,
  }: { timeoutMs: number; signal: AbortSignal | undefined; isRunning: () => boolean },
): Promise<boolean> {
  const end = Date.now() + timeoutMs;
  while (Date.now() <= end && !signal?.aborted && isRunning()) {
    if (await probeLocalPort(port)) return true;
    await sleep(pollMs, undefined, { signal }).catch(() => {});
  }
  return false;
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
