import type { ShellWindow } from "../../platform/desktopShell.ts";

/** Runs once the window's page can be told things; also when it closes before, for what must not be lost. */
export function whenLoaded(window: ShellWindow | null, run: () => void): void {
  if (!window?.pageLoading) {
    run();
    return;
  }
  const ends = (["pageLoaded", "closed"] as const).map((event) =>
    window.on(event, () => {
      for (const end of ends) end();
      run();
    }),
  );
}
