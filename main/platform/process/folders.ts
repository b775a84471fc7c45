/*
 * Works out where the folders of the program and the user are, from the platform and environment
 * it is given. Each call of folder computes its path anew, so a folder moved by setFolder counts
 * from the next call on. Session data and logs are derived from the user data and follow it when
 * it moves.
 */
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { ShellApp, ShellFolder } from "../desktopShell.ts";

/** The folders of the program and the user, where each system has them. */
export function createFolders(
  id: string,
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
): Pick<ShellApp, "folder" | "setFolder"> {
  const moved: Partial<Record<ShellFolder, string>> = {};
  // On Windows HOME is a setting of some programs and may name any folder.
  const home = (platform === "win32" ? env.USERPROFILE : env.HOME) || homedir();

  function data(): string {
    if (platform === "darwin") return join(home, "Library/Application Support");
    if (platform === "win32") return env.APPDATA ?? join(home, "AppData/Roaming");
    return env.XDG_CONFIG_HOME || join(home, ".config");
  }

  function folder(which: ShellFolder): string {
    switch (which) {
      case "userData":
        return moved.userData ?? join(data(), id);
      case "sessionData":
        return moved.sessionData ?? folder("userData");
      case "logs":
        // On macOS logs have a place of their own, but only while the user data is at its usual
        // one. Once moved to /x, they are in /x/logs.
        return platform === "darwin" && !moved.userData
          ? join(home, "Library/Logs", id)
          : join(folder("userData"), "logs");
      case "home":
        return home;
      case "documents":
        return join(home, "Documents");
      case "downloads":
        return join(home, "Downloads");
      case "temp":
        return tmpdir();
    }
  }

  return {
    folder,
    setFolder(which, path) {
      moved[which] = path;
    },
  };
}
