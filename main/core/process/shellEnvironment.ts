/** The environment that child processes get, and how a command line is handed to the platform's shell. */
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import type { ShellInvocation } from "../../../common/tools/shellRun.ts";
import { loginEnv as importedEnv } from "./loginShellEnv.ts";
import { extraProgramDirs, lookUpEnv, pathRules, pathSeparator, userBinDirs } from "./searchPath.ts";

type Environment = Record<string, string | undefined>;

export interface DotnetOptions {
  env?: Environment;
  platform?: NodeJS.Platform;
  home?: string;
  arch?: string;
  exists?: (path: string) => boolean;
}

export interface ChildEnvOptions extends Omit<DotnetOptions, "env"> {
  baseEnv?: Environment;
  overrides?: Environment;
  loginEnv?: Readonly<Record<string, string>>;
}

/** Throws on Windows for what its shell would quietly run only in part, or somewhere else. */
export function shellInvocation(
  command: string,
  {
    platform = process.platform,
    env = process.env,
    cwd = "",
  }: { platform?: NodeJS.Platform; env?: Environment; cwd?: string } = {},
): ShellInvocation {
  if (platform !== "win32") return { file: "/bin/sh", args: ["-c", command] };
  if (/[\r\n]/.test(command.trimEnd())) {
    throw new Error(
      "the Windows shell runs only the first line of a command; join commands with && and put longer texts into a file",
    );
  }
  if (/^[\\/]{2}/.test(cwd)) {
    throw new Error(`the Windows shell can't work in a network folder; map it to a drive letter: ${cwd}`);
  }
  const file = lookUpEnv(env, "ComSpec") || "cmd.exe";
  return { file, args: ["/d", "/s", "/v:off", "/c", `"${command}"`], verbatim: true };
}

/** The program's own keys for its service: no command and no connector needs them. */
const ownKeys = /^MORVANE_(?:API_KEY$|MANAGEMENT_)/i;

/** The base environment with the user's own programs on its path. What it sets itself always wins. */
export function childProcessEnv({
  baseEnv = process.env,
  overrides = {},
  platform = process.platform,
  home = homedir(),
  arch = process.arch,
  exists = existsSync,
  loginEnv = importedEnv(),
}: ChildEnvOptions = {}): Environment {
  const inherited = Object.entries(baseEnv).filter(([name]) => !ownKeys.test(name));
  const env: Environment = { ...Object.fromEntries(inherited), ...overrides };
  const libraries = env.LD_LIBRARY_PATH;
  // An empty part, as many have it in ":/usr/local/cuda/lib64", is the folder that a command runs in.
  if (platform === "linux" && libraries && !overrides.LD_LIBRARY_PATH) {
    env.LD_LIBRARY_PATH = joinPaths(platform, libraries.split(/[:;]/));
  }
  const isPath = (name: string) => name.toUpperCase() === "PATH";
  const pathKeys = Object.keys(env).filter(isPath);
  const key = Object.keys(overrides).find(isPath) ?? pathKeys[0] ?? "PATH";
  const basePath = env[key] ?? pathKeys.map((name) => env[name]).find((value) => value !== undefined) ?? "";
  if (platform === "win32") for (const name of pathKeys) delete env[name];
  env[key] = joinPaths(platform, [
    ...(platform === "win32" ? [] : extraProgramDirs),
    ...basePath.split(pathSeparator(platform)),
    ...(loginEnv.PATH ?? "").split(pathSeparator(platform)),
    ...userBinDirs({ platform, home }),
  ]);
  const names = new Set(Object.keys(env).map((name) => name.toUpperCase()));
  for (const [name, value] of Object.entries(loginEnv)) if (!names.has(name.toUpperCase())) env[name] = value;
  // With it, a command's `cd` would lead elsewhere than it says.
  delete env.CDPATH;
  return { ...env, ...dotnetRootEnv({ env, platform, home, arch, exists }) };
}

/**
 * Only folders that are the same wherever a command runs. By `./node_modules/.bin`, which people have there for their own
 * projects, any folder could bring an `ls` of its own.
 */
function joinPaths(platform: NodeJS.Platform, folders: readonly string[]): string {
  const fold = (folder: string) => (platform === "win32" ? folder.toLowerCase() : folder);
  // Windows takes them in quotes, too.
  const isSure = (folder: string) => pathRules(platform).isAbsolute(folder.replace(/^"/, ""));
  const unique = new Map<string, string>();
  for (const folder of folders.filter(isSure)) {
    if (!unique.has(fold(folder))) unique.set(fold(folder), folder);
  }
  return [...unique.values()].join(pathSeparator(platform));
}

/** The user's own .NET, when nothing else points the host at one. */
export function dotnetRootHint({
  env = process.env,
  platform = process.platform,
  home = homedir(),
  arch = process.arch,
  exists = existsSync,
}: DotnetOptions = {}): string | null {
  const isSet = lookUpEnv(env, `DOTNET_ROOT_${arch}`) !== "" || lookUpEnv(env, "DOTNET_ROOT") !== "";
  if (isSet || dotnetInstallLocations({ env, platform, arch }).some(exists)) return null;
  return ownDotnet({ platform, home, exists });
}

export function dotnetRootEnv(options: DotnetOptions = {}): Record<string, string> {
  const root = dotnetRootHint(options);
  return root ? { DOTNET_ROOT: root } : {};
}

/** What to do about a program that asks for .NET; empty when it didn't. */
export function dotnetFailureHint(
  failure: string,
  {
    env = process.env,
    platform = process.platform,
    home = homedir(),
    arch = process.arch,
    exists = existsSync,
  }: DotnetOptions = {},
): string {
  if (!/you must install \.net/i.test(failure)) return "";
  const folder = pathRules(platform).join(home, ".dotnet");
  if (ownDotnet({ platform, home, exists })) {
    return `the .NET runtime is installed at ${folder}, but this launch did not point at it; set DOTNET_ROOT=${folder}, or install .NET where its host looks by default`;
  }
  const searched = dotnetInstallLocations({ env, platform, arch }).join(", ");
  return `no .NET runtime was found on this machine (searched ${searched}, and ${folder}); install the .NET runtime this tool was built for`;
}

function ownDotnet({
  platform,
  home,
  exists,
}: Required<Pick<DotnetOptions, "platform" | "home" | "exists">>): string | null {
  const { join } = pathRules(platform);
  const folder = join(home, ".dotnet");
  return exists(join(folder, "shared", "Microsoft.NETCore.App")) ? folder : null;
}

function dotnetInstallLocations({
  env,
  platform,
  arch,
}: Required<Pick<DotnetOptions, "env" | "platform" | "arch">>): string[] {
  if (platform === "win32") {
    return [pathRules(platform).join(lookUpEnv(env, "ProgramFiles") || "C:\\Program Files", "dotnet")];
  }
  const shared =
    platform === "darwin" ? ["/usr/local/share/dotnet"] : ["/usr/share/dotnet", "/usr/local/share/dotnet"];
  return ["/etc/dotnet/install_location", `/etc/dotnet/install_location_${arch}`, ...shared];
}
