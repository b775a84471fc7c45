import { hasRequiredModifier, parseChord } from "../../../common/shortcuts/chords.ts";
import type { ShellShortcuts, Unsubscribe } from "../desktopShell.ts";
import type { NativeDesktop } from "../nativeDesktop.ts";

/** Keys that the desktop hears for the program whatever window has the focus. */
export function createShortcuts(desktop: () => Promise<NativeDesktop>): ShellShortcuts {
  /** Those of one registration; a new one begins with an empty set. */
  let held = new Set<Unsubscribe>();
  return {
    async register(accelerator, action, terms) {
      const chord = parseChord(accelerator);
      if (!chord || !hasRequiredModifier(chord)) return false;
      const registration = held;
      const { grabKey } = await desktop();
      const release = await grabKey?.(chord, action, terms).catch(() => null);
      if (!release) return false;
      // All were given back meanwhile.
      if (registration !== held) release();
      else held.add(release);
      return registration === held;
    },
    unregisterAll() {
      for (const release of held) release();
      held = new Set();
    },
  };
}
