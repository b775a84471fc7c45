import type { ShellPower } from "../platform/desktopShell.ts";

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
      if (wanted === (held !== null)) return;
      if (wanted) {
        held = power.blockSuspension();
        return;
      }
      const handle = held as number;
      held = null;
      if (power.isBlocking(handle)) power.release(handle);
    },
    holding: () => held !== null,
  };
}
