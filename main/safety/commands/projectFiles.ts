/**
 * Files of a project may name the programs to run in it, or secrets to send along. Version managers and package managers
 * obey them, and a project comes from anybody.
 */
import { lstatSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { isRecord, parseJson, textOf } from "../../../common/records.ts";
import { isNetworkPath, leadsThroughProc, realPathOfNearest } from "../../core/files/paths.ts";
import { credentialEnvAllowed } from "../../core/process/contractEnv.ts";
import { isFile } from "../../core/process/searchPath.ts";
import { readProbeFile } from "../paths/secretProbes.ts";
import { harmlessVariables, words } from "./commandVocabulary.ts";
import { filesLike } from "./shownFiles.ts";

/** What people install with version managers, and some of them bring. */
const managedPrograms = words("cargo fd gh go jq kubectl node npm pnpm python python3 rg");

/** Whether the files in a folder and above it decide what a program starts or sends. */
export function filesDecide(program: string, folder: string): boolean {
  if (!managedPrograms.has(program)) return false;
  try {
    const levels = projectLevels(folder);
    return (
      versionFiles.some(([names, place]) =>
        filesIn(levels, names).some((file) => bringsTools(file, place)),
      ) ||
      (program === "npm" &&
        (filesIn(levels, [".npmrc"]).some((file) => isOther(file) || sendsSecrets(textOfFile(file))) ||
          levels.flatMap(workspacesOf).some(isOther))) ||
      (program === "pnpm" && bringsHooks(levels))
    );
  } catch {
    // What can't be looked through could hold anything.
    return true;
  }
}

/** The folder and those above it, where it really lies. The user's own settings, in the home folder, are no project's. */
function projectLevels(folder: string): string[] {
  if (isNetworkPath(folder) || !path.isAbsolute(folder)) throw new Error("it can't be told where that is");
  const levels = (at: string): string[] =>
    path.dirname(at) === at ? [at] : [at, ...levels(path.dirname(at))];
  const home = realPathOfNearest(homedir());
  return levels(realPathOfNearest(folder) ?? folder).filter((level) => level !== home);
}

/** Those of the files that are there, if only as links to nothing, or may be for another program. */
function filesIn(levels: readonly string[], names: readonly string[]): string[] {
  return levels
    .flatMap((level) => names.map((name) => path.join(level, name)))
    .filter((file) => lstatSync(file, { throwIfNoEntry: false }) || leadsThroughProc(file));
}

/** Empty for what is no file; throws for one that is too long to look through. */
export function textOfFile(file: string): string {
  // The program would find another one there.
  if (leadsThroughProc(file)) throw new Error(`${file} can't be read`);
  if (!isFile(file)) return "";
  const { text, eof } = readProbeFile(file);
  if (!eof) throw new Error(`${file} is too long`);
  return text;
}

const miseFiles = [
  ...["mise", ".mise", "mise/config", ".mise/config"],
  ...[".config/mise", ".config/mise/config", ".config/mise/mise"],
].flatMap((name) => [`${name}.toml`, `${name}.local.toml`]);
/** Also over several lines, which a backslash joins. */
const pathVersion = new RegExp(String.raw`${[..."path:"].join(String.raw`(?:\\\s+)?`)}|\\[ux]`, "i");

/** Where version managers read what to start, and how they are led there to a program that came with the project. */
const versionFiles: readonly (readonly [names: readonly string[], place: RegExp])[] = [
  [[".corepack.env", ".volta/hooks.json", ".config/mise/conf.d"], /^/],
  [[".tool-versions", "rust-toolchain", "rust-toolchain.toml"], /[\\/]|path|"""|'''/i],
  // These hold much else, and whatever may run but "path:…" only counts there once the user trusts the file.
  [miseFiles, pathVersion],
  [[".python-version", ".node-version", ".go-version"], /(?!)/],
];

/** With what stands before them. A "#" inside quotes begins none. */
const comments = /^((?:[^"'#\n]|"[^"\n]*"|'[^'\n]*')*)#.*/gm;

function bringsTools(file: string, place: RegExp): boolean {
  return isOther(file) || place.test(textOfFile(file).replace(comments, "$1"));
}

/**
 * Whether it leads to a file that is meant for something else. Version and package managers complain of what they can't
 * read, and so would tell what stands there.
 */
function isOther(file: string): boolean {
  return path.basename(realPathOfNearest(file) ?? "") !== path.basename(file);
}

/** What describes the packages inside a project, all of which npm reads. */
function workspacesOf(level: string): string[] {
  const project = parseJson(textOfFile(path.join(level, "package.json")) || "{}");
  // Npm may still read it, as with a mark at its start.
  if (!isRecord(project)) throw new Error(`the project in ${level} can't be read`);
  const { workspaces } = project;
  const named = isRecord(workspaces) ? workspaces.packages : workspaces;
  return (Array.isArray(named) ? named : []).flatMap((name) => {
    const pattern = textOf(name).replace(/^!+/, "");
    const found = /\*\*|[\\(){}?[\]]/.test(pattern)
      ? null
      : filesLike(path.join(level, pattern, "package.json"));
    if (!found) throw new Error(`it can't be told what ${pattern} stands for`);
    return found;
  });
}

const npmSetting = /^[ \t]*([\w@:.~/-]+)(?:\[\])?[ \t]*(?:=|$)/;
/** They send npm's questions through others, lead to further settings, or put files where a shell may run them. */
const leadingSettings = /^(?:(?:https?-)?proxy|onload-script|(?:user|global)config|logs-dir)/;

/** A registry that the project names is sent what the project says. Only logins for those of the user are meant for it. */
function sendsSecrets(settings: string): boolean {
  const own = path.join(homedir(), ".npmrc");
  const registries = `//registry.npmjs.org/ //npm.pkg.github.com/ ${textOfFile(own)}`;
  return settings.split(/[\r\n]+/).some((line) => {
    if (/^[ \t]*(?:[;#]|$)/.test(line)) return false;
    const [, key = ""] = npmSetting.exec(line) ?? [];
    const [, registry] = /^(\/\/.+\/):_/.exec(key) ?? [];
    const isMeant = (name: string) =>
      registry !== undefined &&
      registries.includes(registry) &&
      credentialEnvAllowed(["package-registry", "github"], name);
    // Some take what stands behind a mark for another value.
    const names = [...line.matchAll(/\$\{(([^${}?:-]+)[^{}]*)/g)].flatMap((found) => found.slice(1));
    return (
      key === "" ||
      leadingSettings.test(key) ||
      names.some((name) => process.env[name] && !harmlessVariables.test(name) && !isMeant(name))
    );
  });
}

/**
 * Code of the project's own, a question to git about what changed, and Node itself from elsewhere. A backslash or a variable
 * in a setting's name may hide any of these words.
 */
const hookWords =
  /pnpmfile|configDependencies|(?<![\w-])filter(?:-?prod)?(?![\w-])|node-?(?:download)?mirror|\\|^(?![ \t]*[;#])[^=\r\n]*\$\{/im;

/** What pnpm reads besides, and prints lines of when it can't. */
const pnpmFiles = words(
  ".npmrc pnpm-workspace.yaml pnpm-lock.yaml package.yaml package.json5 node_modules/.modules.yaml node_modules/.pnpm/lock.yaml",
);

/** Whether pnpm would run code of the project, or another version of itself that is fetched from where the project says. */
function bringsHooks(levels: readonly string[]): boolean {
  const textsOf = (...names: string[]) => filesIn(levels, names).map(textOfFile);
  const projects = textsOf("package.json").map(parseJson);
  if (!projects.every(isRecord)) return true;
  const managers = projects.map(({ packageManager }) => textOf(packageManager)).filter(Boolean);
  // Hardly anybody has these, which may name a version as well.
  const others = textsOf("package.json5", "package.yaml");
  // Its settings may stand in other folders than what they act on.
  const own = projects.map(({ pnpm }) => JSON.stringify(pnpm));
  const settings = [...textsOf(".npmrc", "pnpm-workspace.yaml"), ...others, ...own].join("\n");
  return (
    filesIn(levels, [".pnpmfile.cjs", ".pnpmfile.mjs"]).length > 0 ||
    filesIn(levels, [...pnpmFiles]).some(isOther) ||
    hookWords.test(settings) ||
    managers.some((manager) => manager.includes(":")) ||
    (managers.length + others.length > 0 && /registry/i.test(settings))
  );
}
