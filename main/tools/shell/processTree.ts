import { type ChildProcess, spawn as spawnChild } from "node:child_process";

export interface KillOptions {
  platform?: NodeJS.Platform;
  spawn?: typeof spawnChild;
  /** The child leads a process group of its own. */
  group?: boolean;
  signal?: NodeJS.Signals;
}

/** Ends a child and, where possible, all that it started. */
export function killProcessTree(
  child: ChildProcess,
  { platform = process.platform, spawn = spawnChild, group = false, signal = "SIGTERM" }: KillOptions = {},
): void {
  if (child.pid === undefined) return;
  const killChild = () => {
    try {
      child.kill(signal);
    } catch {
      // It has ended meanwhile.
    }
  };
  try {
    if (platform === "win32") {
      const args = ["/pid", String(child.pid), "/t", "/f"];
      // Detached, since it would otherwise end with the program before its work is done.
      const options = { stdio: "ignore", windowsHide: true, detached: true } as const;
      spawn("taskkill.exe", args, options).on("error", killChild).unref();
    } else if (group) process.kill(-child.pid, signal);
    else killChild();
  } catch {
    killChild();
  }
}
