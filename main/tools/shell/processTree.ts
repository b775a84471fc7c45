import { type ChildProcess, spawn as spawnChild } from "node:child_process";

export interface KillOptions {
  platform?: NodeJS.Platform;
  spawn?: typeof spawnChild;
  /** The child leads a process group of its own. */
  group?: boolean;
  signal?: NodeJS.Signals;
}

/** A program gets this long to tidy up after it was told to end; then it is killed. */
export const killGraceMs = 2000;

/** Ends a child and, where possible, all that it started. */
export function killProcessTree(
  child: Pick<ChildProcess, "pid" | "kill">,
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
    } else if (group) {
      process.kill(-child.pid, signal);
      insistLater(child.pid);
    } else killChild();
  } catch {
    killChild();
  }
}

/** Groups of processes that were told to end and may resist. */
const resisting = new Map<number, NodeJS.Timeout>();

function insistLater(group: number): void {
  if (resisting.has(group)) return;
  if (resisting.size === 0) process.once("exit", insistWithoutProgram);
  const insist = () => {
    resisting.delete(group);
    if (resisting.size === 0) process.off("exit", insistWithoutProgram);
    try {
      process.kill(-group, "SIGKILL");
    } catch {
      // It has ended by itself.
    }
  };
  resisting.set(group, setTimeout(insist, killGraceMs).unref());
}

/** The program ends before the time is up, so that a small helper has to wait in its place. */
function insistWithoutProgram(): void {
  const groups = [...resisting.keys()].map((group) => `-${group}`);
  const script = `sleep ${killGraceMs / 1000}; kill -s KILL -- "$@"`;
  spawnChild("/bin/sh", ["-c", script, "sh", ...groups], { detached: true, stdio: "ignore" }).unref();
}
