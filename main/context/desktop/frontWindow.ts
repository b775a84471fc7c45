/** What the user is looking at: the front program and its window, as far as the user lets it be read. */
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { CaptureContextLevel } from "../../../common/settings/settings.ts";
import { isNetworkPath } from "../../core/files/paths.ts";
import { pathRules } from "../../core/process/searchPath.ts";
import {
  type FrontWindow,
  type Run,
  readFrontWindowMac,
  readFrontWindowWindows,
  runBriefly,
} from "./frontWindowReaders.ts";

/** Fields are "" where the system gives nothing or the level leaves them out. */
export interface WindowContext extends Omit<FrontWindow, "windowTitleUnavailable">, DesktopContext {
  frontApp: string;
  windowTitle: string;
  /** The folder of the program. */
  installDir: string;
  /** The folder or file that the title names. */
  appCwd: string;
}

export const emptyWindowContext: Readonly<WindowContext> = Object.freeze({
  frontApp: "",
  windowTitle: "",
  processPath: "",
  pid: "",
  installDir: "",
  appCwd: "",
});

/** The fields that each level reads. */
const levelFields = {
  minimal: [],
  standard: ["frontApp", "windowTitle"],
  rich: ["frontApp", "windowTitle", "processPath", "pid"],
} as const satisfies Record<CaptureContextLevel, readonly (keyof FrontWindow)[]>;

export function normalizeContextLevel(value: unknown): CaptureContextLevel {
  return value === "minimal" || value === "rich" ? value : "standard";
}

export interface FrontWindowOptions {
  platform?: NodeJS.Platform;
  arch?: string;
  home?: string;
  run?: Run;
  exists?: (path: string) => boolean;
  /** Stands in for the front window in tests of the whole program. */
  testWindowContext?: () => Partial<Pick<FrontWindow, "frontApp" | "windowTitle" | "processPath">> | null;
}

export function createFrontWindow({
  platform = process.platform,
  arch = process.arch,
  home = homedir(),
  run = runBriefly,
  exists = existsSync,
  testWindowContext = () => null,
}: FrontWindowOptions = {}) {
  async function readFront(level: CaptureContextLevel): Promise<Partial<FrontWindow>> {
    const test = testWindowContext();
    if (test) return test;
    if (platform === "darwin") return readFrontWindowMac({ includePid: level === "rich" }, run);
    return platform === "win32" ? readFrontWindowWindows(run) : {};
  }

  /** Adds what follows from the fields that were read. */
  function complete(front: Partial<FrontWindow>): WindowContext {
    const { frontApp = "", windowTitle = "", processPath = "", pid = "" } = front;
    return {
      frontApp,
      windowTitle,
      processPath,
      pid,
      installDir: processPath.trim() ? pathRules(platform).dirname(processPath) : "",
      appCwd: appCwdFromTitle(windowTitle, home, exists),
    };
  }

  return {
    /** Never fails. */
    async readDesktopContext(level: CaptureContextLevel = "standard"): Promise<WindowContext> {
      const fields: readonly string[] = levelFields[level];
      if (fields.length === 0) return emptyWindowContext;
      const front = await readFront(level);
      return complete(Object.fromEntries(Object.entries(front).filter(([field]) => fields.includes(field))));
    },
    /** What is known without asking the system. */
    baseDesktopContext: (): WindowContext => ({
      ...complete(testWindowContext() ?? {}),
      platform,
      arch,
      home,
    }),
  };
}

/** The title where it is the absolute path of something that exists, else "". */
export function appCwdFromTitle(title: string, home: string, exists: (path: string) => boolean): string {
  const path = title.trim().replace(/^~(?=\/|$)/, home || "~");
  try {
    return path.startsWith("/") && !isNetworkPath(path) && exists(path) ? path : "";
  } catch {
    return "";
  }
}
