import type { ShellPower } from "../../platform/desktopShell.ts";

/** Only tasks beside the chat count: a sleep would break them off, while agents and watches go on after it. */
export function shouldKeepAwake(runningTasks: number): boolean {
  return runningTasks > 0;
}

/** Keeps the machine awake as long as that is wanted, with one blocker at most. */
export function createKeepAwakeHolder(
  power: Pick<ShellPower, "blockSuspension" | "isBlocking" | "release">,
): {
  sync(wanted: boolean): void;
  holding(): boolean;
} {
  let held: number | null = null;
  return {
    sync(wanted) {
      if (wanted) held ??= power.blockSuspension();
      else if (held !== null) {
        const handle = held;
        held = null;
        if (power.isBlocking(handle)) power.release(handle);
      }
    },
    holding: () => held !== null,
  };
}
