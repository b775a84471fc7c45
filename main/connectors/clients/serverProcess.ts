import type { ChildProcess } from "node:child_process";

/** How long a server may take to leave by itself, and then to follow the signal. */
const closedInputMs = 300;
const endMs = 1000;

/**
 * Ends a server. Its input is closed first, since that also reaches the real server behind a starter such as `npx`,
 * which passes no signals on.
 */
export function endServer(child: ChildProcess): Promise<void> {
  const isAlive = () => child.exitCode === null && child.signalCode === null && child.pid !== undefined;
  if (!isAlive()) return Promise.resolve();
  return new Promise((resolve) => {
    const signal = (name: NodeJS.Signals) => {
      try {
        child.kill(name);
      } catch {
        // It has ended meanwhile.
      }
    };
    const terminate = setTimeout(() => signal("SIGTERM"), closedInputMs);
    const kill = setTimeout(() => {
      signal("SIGKILL");
      resolve();
    }, endMs);
    child.once("exit", () => {
      clearTimeout(terminate);
      clearTimeout(kill);
      resolve();
    });
    child.stdin?.end();
  });
}
