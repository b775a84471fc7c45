/**
 * Commands that only read still obey the settings of the folder that they run in, and those may name programs to run or
 * secrets to send along. A folder comes from anybody, also with a repository inside a repository.
 */
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { fromHome, isNetworkPath, pathInsideRoot, realPathOfNearest } from "../../core/files/paths.ts";
import { credentialEnvAllowed } from "../../core/process/contractEnv.ts";
import { lookUpEnv } from "../../core/process/searchPath.ts";
import { holdsSecret, readProbeFile } from "../paths/secretProbes.ts";
import type { CommandReading } from "./commandKeys.ts";
import { startFolder, unknownPlace } from "./commandPlaces.ts";
import { splitShellWords } from "./commandText.ts";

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
  const seen = new Set<string>();
  const runsPrograms = (level: string): boolean =>
    gitFolders(level).some((place) => {
      if (seen.has(place)) return false;
      seen.add(place);
      return (
        namesGitProgram(place, level) || innerRepositories(place).some((name) => leadsToPrograms(level, name))
      );
    });
  const leadsToPrograms = (level: string, name: string) => {
    const inner = name && realPathOfNearest(path.join(level, name));
    return !inner || !existsSync(inner) || runsPrograms(inner);
  };
  return orUnreadable(() =>
    ancestors(folder).some(
      (level) => runsPrograms(level) || (platform === "win32" && holdsProgram(level, "git")),
    ),
  );
}

/** Whether a `git checkout` takes back the changes of files, as it does when it is given something else than a branch. */
export function takesFilesBack(subcommand: string, cwd: string): boolean {
  const words = splitShellWords(subcommand);
  const operands = words
    .slice(words.indexOf("checkout") + 1)
    .filter((word, at, all) => !word.startsWith("-") && !/^(?:-b|--orphan)$/.test(all[at - 1] ?? ""));
  const folder = startFolder(subcommand, cwd);
  const isFile = (word: string) => /^:|[*?[]/.test(word) || existsSync(path.resolve(folder, word));
  const [first = ""] = operands;
  return orUnreadable(() => operands.some(isFile) && !(operands.length === 1 && isBranch(folder, first)));
}

function isBranch(folder: string, name: string): boolean {
  const ref = `refs/heads/${name}`;
  return ancestors(folder)
    .flatMap(gitFolders)
    .some(
      (place) =>
        isFile(path.join(place, ref)) || textOfFile(path.join(place, "packed-refs")).includes(` ${ref}\n`),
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
  ...Object.fromEntries(
    ["cargo", "gh", "go", "kubectl", "node", "python", "python3"].map((name) => [name, bringsTools]),
  ),
  git: repositoryRunsPrograms,
  // It prints the addresses, often with the password in them, and goes there.
  "git remote": (folder) =>
    repositoryRunsPrograms(folder) ||
    ancestors(folder)
      .flatMap(gitFolders)
      .map(gitSettings)
      .some((settings) => holdsSecret(settings) || detour.test(settings)),
  npm: (folder) => bringsTools(folder) || projectLevels(folder).some(sendsSecrets),
  pnpm: (folder) => bringsTools(folder) || projectLevels(folder).some(hasPnpmHooks),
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

/** Version managers start what such a file names, and that may lie beside it. */
function bringsTools(folder: string): boolean {
  const files = [".tool-versions", "rust-toolchain", "rust-toolchain.toml"];
  return projectLevels(folder).some((level) =>
    files.some((name) => /path|\\u/i.test(textOfFile(path.join(level, name)))),
  );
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
  allow: /^never$/,
  alternaterefscommand: nothing,
  gitproxy: nothing,
  // Settings of other files, which may hold any of these.
  path: nothing,
};
const gitProgram = new RegExp(
  String.raw`(?<![\w-])(${Object.keys(gitPrograms).join("|")})[^\S\n]*=[^\S\n]*([^\n]*)`,
  "gi",
);

/** Whoever stands between this machine and another reads the login, and cookies are written to any file. */
const detour = /(?<![\w-])(?:proxy|curloptresolve|savecookies)[^\S\n]*=/i;

function gitSettings(gitFolder: string): string {
  return ["config", "config.worktree"].map((name) => textOfFile(path.join(gitFolder, name))).join("\n");
}

/**
 * The names of the repositories that a repository holds, and which git looks into as well: entries of type 160000 in its
 * index. A name that is written in parts leads nowhere.
 */
function innerRepositories(gitFolder: string): string[] {
  const files = readdirSync(gitFolder).filter((name) => /^(?:shared)?index\b/.test(name));
  return files.flatMap((name) => {
    const file = path.join(gitFolder, name);
    const index = isFile(file) ? readFileSync(file, "latin1") : "";
    // Entries begin at every eighth byte, except in the fourth version.
    const isEntry = (at: number) => at % 8 === 4 || index[7] === "\x04";
    return [...index.matchAll(/\0\0\xe0\0(?=.{34}([^\0]*))/gs)]
      .filter(({ index: at }) => isEntry(at))
      .map(([, text = ""]) => Buffer.from(text, "latin1").toString());
  });
}

/** Whether the settings of a repository name a program, with the folder that the repository was found in. */
function namesGitProgram(gitFolder: string, level: string): boolean {
  const text = gitSettings(gitFolder);
  const trees = settingValues(text, "worktree").map((tree) => path.resolve(gitFolder, tree));
  const hooks = settingValues(text, "hookspath").flatMap((hook) =>
    [level, ...trees].map((tree) => path.resolve(tree, fromHome(hook))),
  );
  const holder = gitFolder.replace(/[\\/]\.git(?:[\\/].*)?$/s, "");
  return (
    // What such a repository lacks is fetched when it is looked at.
    (detour.test(text) && /promisor|partialclone/i.test(text)) ||
    // What lies elsewhere would be shown as changes of this repository.
    !trees.every((tree) => pathInsideRoot(holder, tree)) ||
    // The one hook of a mere look at the files.
    [path.join(gitFolder, "hooks"), ...hooks].some((at) => existsSync(path.join(at, "post-index-change"))) ||
    [...text.matchAll(gitProgram)].some(
      ([, key = "", value = ""]) => gitPrograms[key.toLowerCase()]?.test(value.trim()) !== true,
    )
  );
}

/** All that a setting is given. Throws for a value in parts, which git would put together first. */
function settingValues(settings: string, name: string): string[] {
  const lines = settings.matchAll(new RegExp(String.raw`(?<![\w-])${name}[^\S\n]*=([^\n]*)`, "gi"));
  return [...lines].map(([, text = ""]) => {
    const [, , value] = /^("?)([^"\\;#]*)\1$/.exec(text.trim()) ?? [];
    if (value === undefined) throw new Error(`${name} can't be read`);
    return value;
  });
}

/** A registry that the project names is sent what the project says. Only keys of registries are meant for it. */
function sendsSecrets(folder: string): boolean {
  const text = textOfFile(path.join(folder, ".npmrc"));
  const names = [...text.matchAll(/\$\{(\w+)\??\}/g)];
  return (
    // What stands in between reads the login, and older versions load a script at once.
    /^[^\S\n]*["']?(?:(?:https?-)?proxy|onload-script)\b/m.test(text) ||
    names.some(([, name = ""]) => isSecretVariable(name) && !credentialEnvAllowed(["package-registry"], name))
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
