import type { ChildProcess } from "node:child_process";

/** How long a server may take to leave by itself, and then to follow the signal. */
const closedInputMs = 300;
const endMs = 1000;

/** Those that were told to leave and haven't yet: the program may end before them. */
const leaving = new Set<ChildProcess>();
process.once("exit", () => {
  for (const server of leaving) server.kill();
});

/**
 * Ends a server. Its input is closed first, since that also reaches the real server behind a starter such as `npx`,
 * which passes no signals on.
 */
export function endServer(child: ChildProcess): Promise<void> {
  const isAlive = () => child.exitCode === null && child.signalCode === null && child.pid !== undefined;
  if (!isAlive()) return Promise.resolve();
  leaving.add(child);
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
      leaving.delete(child);
      clearTimeout(terminate);
      clearTimeout(kill);
      resolve();
    });
    child.stdin?.end();
  });
}
