/**
 * Commands that only read still obey the settings of the folder that they run in, and those may name programs to run or
 * secrets to send along. A folder comes from anybody, also with a repository inside a repository.
 */
import { existsSync, lstatSync, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { isRecord, parseJson, textOf } from "../../../common/records.ts";
import type { RepositoryReport } from "../../../common/tools/toolAssessment.ts";
import { isNetworkPath, leadsThroughProc, realPathOfNearest } from "../../core/files/paths.ts";
import { credentialEnvAllowed } from "../../core/process/contractEnv.ts";
import { readProbeFile } from "../paths/secretProbes.ts";
import type { EffectRecord } from "./commandClassification.ts";
import { type PlacedCommand, startFolder, unknownPlace } from "./commandPlaces.ts";
import { harmlessVariables, words } from "./commandVocabulary.ts";

/** What was asked about the folders of a line, by folder. */
export type Repositories = ReadonlyMap<string, RepositoryReport>;

/** The folders that git would work in for a line. */
export function repositoryFolders(commands: readonly PlacedCommand[]): string[] {
  return commands.filter(isGit).flatMap(runFolders);
}

export const isGit = ({ pieces, program }: PlacedCommand) => pieces[program] === "git";

/** Where a command may run, with and without its own options, which may mean something else behind an operation. */
function runFolders(command: PlacedCommand): string[] {
  // Without a folder, nothing runs.
  const folders = command.folders.filter((folder) => path.isAbsolute(folder) || folder === unknownPlace);
  return [...new Set(folders.flatMap((folder) => [folder, startFolder(command, folder)]))];
}

/** How the folder's settings make a command that is known to be harmless do more; empty when they don't. */
export function folderConcern(
  command: PlacedCommand,
  { discloses }: EffectRecord,
  repositories: Repositories,
): string {
  const folders = runFolders(command);
  if (isGit(command)) {
    const reports = folders.map((folder) => repositories.get(folder));
    const found = reports.map((report) => repositoryConcern(command, report)).find(Boolean);
    const shown = discloses.includes("contents") ? reports.map((report) => report?.contentsConcern) : [];
    return found ?? shown.find(Boolean) ?? "";
  }
  const name = command.pieces[command.program] ?? "";
  const isConcerned = (folder: string) =>
    folder === unknownPlace || orUnreadable(() => decides(name, projectLevels(folder)));
  return managedPrograms.has(name) && folders.some(isConcerned)
    ? "a file of its own names programs to run, or secrets to send along"
    : "";
}

function repositoryConcern(
  { key, behindLinks }: PlacedCommand,
  report: RepositoryReport | undefined,
): string {
  if (!report) return "Mivo can't find out beforehand which repository it is";
  if (behindLinks && !report.isTop) return "what stands before it may have put another one in its place";
  if (report.concern || !key.startsWith("git remote")) return report.concern;
  return report.remoteConcern || (report.holdsSecret ? "an address holds a password" : "");
}

/** Whether a `git checkout` takes back the changes of a file, as it does when its one operand is no branch. */
export function takesFilesBack(command: PlacedCommand, repositories: Repositories): boolean {
  const words = command.words.map(({ value }) => value);
  const name = words.findLast((word) => !word.startsWith("-")) ?? "";
  const mayTake = (folder: string) =>
    existsSync(path.resolve(folder, name)) && !isBranch(repositories.get(folder)?.gitFolder ?? "", name);
  return (
    !words.some((word) => word === "-b" || word === "--orphan") &&
    runFolders(command).some((folder) => orUnreadable(() => mayTake(folder)))
  );
}

function isBranch(gitFolder: string, name: string): boolean {
  const ref = `refs/heads/${name}`;
  return (
    gitFolder !== "" &&
    (isFile(path.join(gitFolder, ref)) ||
      textOfFile(path.join(gitFolder, "packed-refs")).includes(` ${ref}\n`))
  );
}

/** What people install with version managers, and some of them bring. */
const managedPrograms = words("cargo fd gh go jq kubectl node npm pnpm python python3 rg");

/** Whether the files of these folders decide what a program starts or sends. */
function decides(name: string, levels: readonly string[]): boolean {
  return (
    bringsTools(levels) ||
    (name === "npm" && textsOf(levels, [".npmrc"]).some(sendsSecrets)) ||
    (name === "pnpm" && hasPnpmHooks(levels))
  );
}

const filesOf = (levels: readonly string[], names: readonly string[]) =>
  levels.flatMap((level) => names.map((name) => path.join(level, name)));
const areThere = (...of: Parameters<typeof filesOf>) => filesOf(...of).some((file) => existsSync(file));
const textsOf = (...of: Parameters<typeof filesOf>) =>
  filesOf(...of)
    .map(textOfFile)
    .filter(Boolean);

/** The folder and those above it, where it really lies. The user's own settings, in the home folder, are no project's. */
function projectLevels(folder: string): string[] {
  if (isNetworkPath(folder)) throw new Error("not on this machine");
  const levels = (at: string): string[] =>
    path.dirname(at) === at ? [at] : [at, ...levels(path.dirname(at))];
  const home = realPathOfNearest(homedir());
  return levels(realPathOfNearest(folder) ?? folder).filter((level) => level !== home);
}

/** Version managers start what such a file names, and that may lie beside it or be fetched from anywhere. */
function bringsTools(levels: readonly string[]): boolean {
  const named = [...versionFiles, ...miseFiles, ".python-version", ".node-version", ".go-version"];
  const names = (files: readonly string[], place: RegExp) =>
    textsOf(levels, files).some((text) => place.test(text.replace(comments, "$1")));
  return (
    areThere(levels, [".corepack.env", ".volta/hooks.json", ".config/mise/conf.d"]) ||
    // They complain of what they can't read, and so would tell what stands in a file that it leads to.
    filesOf(levels, named).some(
      (file) => path.basename(realPathOfNearest(file) ?? "") !== path.basename(file),
    ) ||
    names(versionFiles, /[\\/]|path|"""|'''/i) ||
    names(miseFiles, pathVersion)
  );
}

const versionFiles = [".tool-versions", "rust-toolchain", "rust-toolchain.toml"];
/** Also over several lines, which a backslash joins. */
const pathVersion = new RegExp(String.raw`${[..."path:"].join(String.raw`(?:\\\s+)?`)}|\\[ux]`, "i");
/** These hold much else, and whatever may run but "path:…" only counts there once the user trusts the file. */
const miseFiles = [
  ...["mise", ".mise", "mise/config", ".mise/config"],
  ...[".config/mise", ".config/mise/config", ".config/mise/mise"],
].flatMap((name) => [`${name}.toml`, `${name}.local.toml`]);

/** With what stands before them. A "#" inside quotes begins none. */
const comments = /^((?:[^"'#\n]|"[^"\n]*"|'[^'\n]*')*)#.*/gm;

/** A key that is written plainly and neither sends npm's questions through others nor leads to further settings. */
const plainKey =
  /^[ \t]*(?!(?:https?-)?proxy|onload-script|(?:user|global)config)[\w@:.~/-]+(?:\[\])?[ \t]*(?:=|$)/;
const publicRegistry = /^\/\/(?:registry\.npmjs\.org|npm\.pkg\.github\.com)\/$/;

/** A registry that the project names is sent what the project says. Only logins for those of the user are meant for it. */
function sendsSecrets(settings: string): boolean {
  const own = textOfFile(path.join(homedir(), ".npmrc"));
  return settings.split(/[\r\n]+/).some((line) => {
    if (/^[ \t]*(?:[;#]|$)/.test(line)) return false;
    const [, registry = ""] = /^[ \t]*(\/\/[^=]+\/):_/.exec(line) ?? [];
    const isMeant = (name: string) =>
      credentialEnvAllowed(["package-registry", "github"], name) &&
      (publicRegistry.test(registry) || (registry !== "" && own.includes(registry)));
    // Some take what stands behind a mark for another value.
    const names = [...line.matchAll(/\$\{(([^${}?:-]+)[^{}]*)/g)].flatMap((found) => found.slice(1));
    return (
      !plainKey.test(line) ||
      names.some((name) => process.env[name] && !harmlessVariables.test(name) && !isMeant(name))
    );
  });
}

/** Its settings may stand in other folders than what they act on. */
function hasPnpmHooks(levels: readonly string[]): boolean {
  const projects = textsOf(levels, ["package.json"]).map((text) => parseJson(text));
  const managers = projects.map((project) =>
    isRecord(project) ? textOf(project.packageManager) : "unreadable:",
  );
  const others = textsOf(levels, ["package.json5", "package.yaml"]);
  const own = projects.map((project) => (isRecord(project) ? JSON.stringify(project.pnpm) : ""));
  const settings = [...textsOf(levels, [".npmrc", "pnpm-workspace.yaml"]), ...others, ...own].join("\n");
  return (
    areThere(levels, [".pnpmfile.cjs", ".pnpmfile.mjs"]) ||
    // A backslash may hide any of these words.
    /pnpmfile|configDependencies|\\/i.test(settings) ||
    // Another version of itself is fetched from there and run.
    managers.some((manager) => manager.includes(":")) ||
    ([...managers, ...others].some(Boolean) && /registry/i.test(settings))
  );
}

function isFile(file: string): boolean {
  return statSync(file, { throwIfNoEntry: false })?.isFile() === true;
}

/** Empty for a file that isn't there; throws for one that is too long to look through. */
function textOfFile(file: string): string {
  const found = lstatSync(file, { throwIfNoEntry: false });
  // The program would find another one there.
  if (found?.isSymbolicLink() && leadsThroughProc(file)) throw new Error(`${file} can't be read`);
  if (!found || !isFile(file)) return "";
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
