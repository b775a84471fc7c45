/**
 * Commands that only read still obey the settings of the folder that they run in, and those may name programs to run or
 * secrets to send along. A folder comes from anybody, also with a repository inside a repository.
 */
import { existsSync, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { fromHome, isNetworkPath, realPathOfNearest } from "../../core/files/paths.ts";
import { credentialEnvAllowed } from "../contractEnv.ts";
import { lookUpEnv } from "../searchPath.ts";
import { holdsSecret, readProbeFile } from "../secretProbes.ts";
import type { CommandReading } from "./commandKeys.ts";
import { startFolder, unknownPlace } from "./commandPlaces.ts";

/** Whether the folder's settings make a command that is known to be harmless do more. */
export function obeysFolderSettings(
  subcommand: string,
  { words, program, operation }: Pick<CommandReading, "words" | "program" | "operation">,
  cwd: string,
): boolean {
  const name = words[program] === "git" && words[operation] === "remote" ? "git remote" : words[program];
  const concern = name !== undefined && Object.hasOwn(concerns, name) && concerns[name];
  if (!concern || !(path.isAbsolute(cwd) || cwd === unknownPlace)) return false;
  return [cwd, startFolder(subcommand, cwd)].some(
    (folder) => folder === unknownPlace || orUnreadable(() => concern(folder)),
  );
}

/** Whether git would run a program for a mere question, because a repository around the folder says so. */
export function repositoryRunsPrograms(folder: string, platform = process.platform): boolean {
  return orUnreadable(() =>
    ancestors(folder).some(
      (level) =>
        gitFolders(level).some(namesGitProgram) || (platform === "win32" && holdsProgram(level, "git")),
    ),
  );
}

/** Whether a program lies in a folder, by its name without the ending that it has on Windows. */
export function holdsProgram(folder: string, name: string): boolean {
  const endings = (lookUpEnv(process.env, "PATHEXT") || ".COM;.EXE;.BAT;.CMD").toLowerCase().split(";");
  return endings.some((ending) => ending !== "" && existsSync(path.join(folder, name + ending)));
}

/** Whether a variable of the environment holds a secret, by its name or by what it is. */
export function isSecretVariable(name: string): boolean {
  const value = process.env[name];
  return Boolean(value) && holdsSecret(`${name}=${value}`);
}

const concerns: Record<string, (folder: string) => boolean> = {
  git: repositoryRunsPrograms,
  // It prints the addresses, often with the password in them.
  "git remote": (folder) =>
    repositoryRunsPrograms(folder) ||
    ancestors(folder).some((level) => gitFolders(level).some((place) => holdsSecret(gitSettings(place)))),
  npm: (folder) => projectLevels(folder).some(sendsSecrets),
  pnpm: (folder) => projectLevels(folder).some(hasPnpmHooks),
};

/** The folder and those above it, where it really lies. */
function ancestors(folder: string): string[] {
  if (isNetworkPath(folder)) throw new Error("not on this machine");
  const levels = (at: string): string[] =>
    path.dirname(at) === at ? [at] : [at, ...levels(path.dirname(at))];
  return levels(realPathOfNearest(folder) ?? folder);
}

/** The user's own settings, in the home folder, are no project's. */
function projectLevels(folder: string): string[] {
  const home = realPathOfNearest(homedir());
  return ancestors(folder).filter((level) => level !== home);
}

/** Where git would look for a repository's settings at a folder. One without a working tree is the folder itself. */
function gitFolders(folder: string): string[] {
  const inside = path.join(folder, ".git");
  const linked = /^gitdir: (.+)/.exec(isFile(inside) ? textOfFile(inside) : "")?.[1]?.trim();
  const found = [linked ? path.resolve(folder, linked) : inside, folder];
  return found
    .filter((place) => existsSync(path.join(place, "HEAD")))
    .flatMap((place) => {
      const common = textOfFile(path.join(place, "commondir")).trim();
      return common ? [place, path.resolve(place, common)] : [place];
    });
}

/** Filters that people install for themselves, with nothing in their arguments that a shell would act on. */
const knownFilter = /^(?:"\\")?git-(?:lfs|crypt)(?:\\")? [\w -]+(?:%f)?"?$/;
const nothing = /^$/;

/** What git runs when it only reads, with the values that run nothing foreign. */
const gitPrograms: Record<string, RegExp> = {
  fsmonitor: /^(?:true|false|yes|no|on|off|1|0)?$/i,
  clean: knownFilter,
  process: knownFilter,
  textconv: knownFilter,
  command: nothing,
  external: nothing,
  program: nothing,
  // For a question to a remote repository.
  sshcommand: /^"?ssh(?: -i [\w./~-]+| -o IdentitiesOnly=yes)*"?$/i,
  helper: /^[\w-]*$/,
  askpass: nothing,
  uploadpack: nothing,
  allow: /^(?:user|never)$/,
  // Settings of other files, which may hold any of these.
  path: nothing,
};
const gitProgram = new RegExp(
  String.raw`(?<![\w-])(${Object.keys(gitPrograms).join("|")})[^\S\n]*=[^\S\n]*([^\n]*)`,
  "gi",
);

function gitSettings(gitFolder: string): string {
  return ["config", "config.worktree"].map((name) => textOfFile(path.join(gitFolder, name))).join("\n");
}

function namesGitProgram(gitFolder: string): boolean {
  const text = gitSettings(gitFolder);
  const hooks = /(?<![\w-])hookspath[^\S\n]*=[^\S\n]*"?([^"\n]*)/i.exec(text)?.[1]?.trim();
  const hookFolders = [path.join(gitFolder, "hooks")];
  if (hooks) hookFolders.push(path.resolve(path.dirname(gitFolder), fromHome(hooks)));
  return (
    // The one hook of a mere look at the files.
    hookFolders.some((folder) => existsSync(path.join(folder, "post-index-change"))) ||
    [...text.matchAll(gitProgram)].some(
      ([, key = "", value = ""]) => gitPrograms[key.toLowerCase()]?.test(value.trim()) !== true,
    )
  );
}

/** A registry that the project names is sent what the project says. Only keys of registries are meant for it. */
function sendsSecrets(folder: string): boolean {
  const names = [...textOfFile(path.join(folder, ".npmrc")).matchAll(/\$\{(\w+)\??\}/g)];
  return names.some(
    ([, name = ""]) => isSecretVariable(name) && !credentialEnvAllowed(["package-registry"], name),
  );
}

function hasPnpmHooks(folder: string): boolean {
  const settings = [".npmrc", "pnpm-workspace.yaml"].map((name) => textOfFile(path.join(folder, name)));
  return (
    [".pnpmfile.cjs", ".pnpmfile.mjs"].some((name) => existsSync(path.join(folder, name))) ||
    settings.some((text) => /pnpmfile|configDependencies/i.test(text))
  );
}

function isFile(file: string): boolean {
  return statSync(file, { throwIfNoEntry: false })?.isFile() === true;
}

/** Empty for a file that isn't there; throws for one that is too long to look through. */
function textOfFile(file: string): string {
  if (!isFile(file)) return "";
  const { text, eof } = readProbeFile(file);
  if (!eof) throw new Error(`${file} is too long`);
  return text;
}

/** What can't be looked through could hold anything. */
function orUnreadable(look: () => boolean): boolean {
  try {
    return look();
  } catch {
    return true;
  }
}
