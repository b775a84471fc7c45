/** Where programs are found. */
import { existsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { loginEnv } from "./loginShellEnv.ts";

export interface SearchPathOptions {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  home?: string;
  exists?: (path: string) => boolean;
  extraDirs?: readonly string[];
  /** The search path of the user's login shell. */
  loginPath?: string;
}

/** A variable under any capitalisation; a blank one counts as absent. */
export function lookUpEnv(env: NodeJS.ProcessEnv, name: string): string {
  const key = Object.keys(env).find((key) => key.toUpperCase() === name.toUpperCase() && env[key]?.trim());
  return key === undefined ? "" : (env[key] ?? "");
}

export function pathSeparator(platform: NodeJS.Platform): string {
  return platform === "win32" ? ";" : ":";
}

export function pathRules(platform: NodeJS.Platform): path.PlatformPath {
  return platform === "win32" ? path.win32 : path.posix;
}

/** Folders outside Windows that a program started from a desktop doesn't have on its path. */
export const extraProgramDirs = ["/opt/homebrew/bin", "/usr/local/bin"];

/** Folders in the home folder where programs are installed for one user. */
export function userBinDirs({ platform = process.platform, home = "" }: SearchPathOptions): string[] {
  const { join } = pathRules(platform);
  return home ? [join(home, ".local", "bin"), join(home, "bin"), join(home, ".dotnet", "tools")] : [];
}

/** Looks where child processes look, in the same order. */
export function findOnPath(program: string, options: SearchPathOptions = {}): string | null {
  const {
    env = process.env,
    platform = process.platform,
    home = homedir(),
    extraDirs = extraProgramDirs,
    loginPath = loginEnv().PATH ?? "",
    exists = isFile,
  } = options;
  const { join, extname } = pathRules(platform);
  const endings = [""];
  if (platform === "win32" && !extname(program)) {
    const known = lookUpEnv(env, "PATHEXT") || ".COM;.EXE;.BAT;.CMD";
    endings.push(...known.toLowerCase().split(";").filter(Boolean));
  }
  const folders = [
    ...extraDirs,
    ...[lookUpEnv(env, "PATH"), loginPath].flatMap((folders) => folders.split(pathSeparator(platform))),
    ...userBinDirs({ platform, home }),
  ];
  for (const folder of folders.filter(Boolean)) {
    const found = endings.map((ending) => join(folder, program + ending)).find(exists);
    if (found) return found;
  }
  return null;
}

/** Whether a program lies in a folder, by its name without the ending that it has on Windows. */
export function holdsProgram(folder: string, name: string): boolean {
  const endings = (lookUpEnv(process.env, "PATHEXT") || ".COM;.EXE;.BAT;.CMD").toLowerCase().split(";");
  return endings.some((ending) => ending !== "" && existsSync(path.join(folder, name + ending)));
}

export function isOnPath(program: string, options: SearchPathOptions = {}): boolean {
  return findOnPath(program, options) !== null;
}

/** False also for what may not be looked at, such as another user's folder on the search path. */
export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
