/** Makes room for a socket where an earlier run of the program left its own. */
import { existsSync, lstatSync, rmSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { errorText } from "../../../common/records.ts";

export interface StaleSocketProbe {
  onLog(line: string): void;
  connectProbe?: (path: string) => Socket;
  probeTimeoutMs?: number;
}

const staleProbeTimeoutMs = 1000;

/** Whether the path is free, if need be after removing a socket that nobody serves. Everything else stays as it is. */
export async function probeStaleSocket(
  path: string,
  { onLog, connectProbe = connect, probeTimeoutMs = staleProbeTimeoutMs }: StaleSocketProbe,
): Promise<boolean> {
  if (!existsSync(path)) return true;
  if (!lstatSync(path).isSocket()) {
    onLog(`[mivo-mcp] ${path} is not a socket; leaving it alone`);
    return false;
  }
  const answer = await firstAnswer(connectProbe(path), probeTimeoutMs);
  if (answer === "nobody") {
    try {
      rmSync(path, { force: true });
      return true;
    } catch (error) {
      onLog(`[mivo-mcp] could not remove stale socket: ${errorText(error)}`);
      return false;
    }
  }
  if (answer === "silence") onLog(`[mivo-mcp] ${path} did not answer in time; leaving it alone`);
  onLog(`[mivo-mcp] ${path} is already served by another process`);
  return false;
}

function firstAnswer(probe: Socket, timeoutMs: number): Promise<"connected" | "nobody" | "silence"> {
  return new Promise((resolve) => {
    const settle = (answer: Awaited<ReturnType<typeof firstAnswer>>) => {
      clearTimeout(timeout);
      probe.destroy();
      resolve(answer);
    };
    const timeout = setTimeout(() => settle("silence"), timeoutMs);
    probe.on("connect", () => settle("connected"));
    // Other failures come from a server that is there: it may be busy, or another user's.
    probe.on("error", ({ code }: NodeJS.ErrnoException) =>
      settle(code === "ECONNREFUSED" || code === "ENOENT" ? "nobody" : "connected"),
    );
  });
}
