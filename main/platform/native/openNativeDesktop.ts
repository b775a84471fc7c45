import { errorText } from "../../../common/records.ts";
import type { NativeDesktop } from "../nativeDesktop.ts";

export interface NativeDesktopOptions {
  platform: NodeJS.Platform;
  /** The program's name for people, and that for the desktop. */
  name: string;
  id: string;
  /** The file of the program's picture. */
  icon: string;
  env: NodeJS.ProcessEnv;
  log(line: string): void;
  /** The desktop has ended, as when the user logs off. */
  onGone(): void;
}

/** The desktop of this machine; one that can do nothing where it can't be reached, which the log then tells. */
export async function openNativeDesktop(options: NativeDesktopOptions): Promise<NativeDesktop> {
  try {
    // Each is loaded only on its own system.
    switch (options.platform) {
      case "linux":
        return await (await import("./linux/linuxDesktop.ts")).openLinuxDesktop(options);
      case "win32":
        return await (await import("./windows/windowsDesktop.ts")).openWindowsDesktop();
      case "darwin":
        return (await import("./mac/macDesktop.ts")).createMacDesktop();
    }
  } catch (error) {
    options.log(`The desktop can't be reached, so the program has only its windows: ${errorText(error)}`);
  }
  return { close: async () => {} };
}
