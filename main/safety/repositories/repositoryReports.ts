/**
 * Asks git what it would do for a mere look at a repository. A folder comes from anybody, and its settings may name
 * programs to run. Only git itself reads them without fail; these questions run nothing.
 */
import { execFile } from "node:child_process";
import { lstat, readdir } from "node:fs/promises";
import path from "node:path";
import type { RepositoryReport } from "../../../common/tools/toolAssessment.ts";
import { isNetworkPath, pathInsideRoot, realPathOf } from "../../core/files/paths.ts";
import { findOnPath, holdsProgram } from "../../core/process/searchPath.ts";
import { childProcessEnv } from "../../core/process/shellEnvironment.ts";
import { holdsSecret } from "../paths/secretProbes.ts";
import {
  concernAbout,
  isForContents,
  isStrange,
  leadsElsewhere,
  type Setting,
  settingsIn,
  strangeness,
} from "./repositorySettings.ts";

const maxFolders = 16;

export async function askRepositories(
  folders: readonly string[],
): Promise<ReadonlyMap<string, RepositoryReport>> {
  const asked = [...new Set(folders)].filter((folder) => path.isAbsolute(folder)).slice(0, maxFolders);
  if (asked.length === 0) return new Map();
  const program = findOnPath("git");
  // Nothing is fetched for an answer, which would start programs; older versions only know the last way to say so.
  const isolation = { GIT_OPTIONAL_LOCKS: "0", GIT_NO_LAZY_FETCH: "1", GIT_ALLOW_PROTOCOL: "none" };
  const env = { ...childProcessEnv(), ...isolation, LC_ALL: "C" };
  const ask: Ask = (cwd, args) => answerOf(program ?? "git", args, { cwd, env });
  return new Map(
    await Promise.all(asked.map(async (folder) => [folder, await reportOn(folder, ask, program)] as const)),
  );
}

/** What git answers, or null when it fails. */
type Ask = (cwd: string, args: readonly string[]) => Promise<string | null>;

const quiet: RepositoryReport = {
  concern: "",
  contentsConcern: "",
  remoteConcern: "",
  isTop: false,
  gitFolder: "",
};
const unreadable: RepositoryReport = { ...quiet, concern: "git doesn't tell what its settings are" };

async function reportOn(folder: string, ask: Ask, program: string | null): Promise<RepositoryReport> {
  if (isNetworkPath(folder)) return unreadable;
  // Windows would run it instead.
  if (process.platform === "win32" && holdsProgram(folder, "git")) {
    return { ...quiet, concern: 'it holds a program named "git"' };
  }
  // Without git there is nothing that would obey.
  if (!program) return quiet;
  try {
    return await lookAt(await nearestFolder(folder), { ask, seen: new Set() });
  } catch {
    return unreadable;
  }
}

/** A folder that isn't there yet will belong to the repository around it. */
async function nearestFolder(folder: string): Promise<string> {
  const found = await lstat(folder + path.sep).catch(() => null);
  return found || path.dirname(folder) === folder ? folder : nearestFolder(path.dirname(folder));
}

interface Look {
  ask: Ask;
  seen: Set<string>;
}

async function lookAt(folder: string, look: Look): Promise<RepositoryReport> {
  const { ask, seen } = look;
  const [listed, placed, sought] = await Promise.all([
    ask(folder, ["config", "--list", "-z", "--show-scope"]),
    ask(folder, [
      ...["rev-parse", "--path-format=absolute", "--git-common-dir", "--git-dir"],
      // The last has no answer in a repository without a working tree.
      ...["--git-path", "hooks", "--show-toplevel"],
    ]),
    // To look for what nothing is named, git reads what others lend it, and complains of what it can't read.
    ask(folder, ["rev-parse", `--disambiguate=${"0".repeat(40)}`]),
  ]);
  if (listed === null || placed === null) return unreadable;
  const settings = settingsIn(listed);
  const own = settings.filter(({ scope }) => scope === "local" || scope === "worktree");
  if (!placed) return own.length > 0 ? unreadable : quiet;
  const places = placed.replace(/\n$/, "").split("\n");
  const isClear = places.every((place) => path.isAbsolute(place) && !/[\r\ufffd]/.test(place));
  if (sought === null || places.length > 4 || !isClear) return unreadable;

  const [gitFolder = "", ownFolder = "", hooks = "", top = ""] = places;
  const manual = await manualOf(ask);
  const strange = own.filter((setting) => isStrange(setting, { settings, manual, top }));
  const afar = concernAbout(own.find(leadsElsewhere));
  const isPartial = own.some(({ key }) => /\.(?:promisor|partialclonefilter|partialclone)$/.test(key));
  const holder = ownFolder.replace(/[\\/]\.git(?:[\\/].*)?$/s, "");
  const isMoved =
    own.some(({ key }) => key === "core.worktree") && top !== "" && !pathInsideRoot(holder, top);
  const isHooked = await exists(path.join(hooks, "post-index-change"));
  const concerns = [
    strangeness(strange.find((setting) => !isForContents(setting))),
    // What such a repository lacks is fetched when it is looked at.
    isPartial ? afar : "",
    isMoved ? 'its own setting "core.worktree" shows other folders as its own' : "",
    // The one hook of a mere look at the files.
    isHooked ? 'its hook "post-index-change" would run' : "",
    await strangeLink(gitFolder, ownFolder),
  ];
  const report = {
    gitFolder,
    isTop: top !== "" && realPathOf(folder) === realPathOf(top),
    remoteConcern: afar || (settings.some(isLogin) ? "an address holds a password" : ""),
    contentsConcern: strangeness(strange.find(isForContents)),
    concern: concerns.find(Boolean) ?? "",
  };
  const id = `${ownFolder}\n${top}`;
  if (report.concern || !top || seen.has(id)) return report;
  seen.add(id);
  const inside = await reportsInside(top, look);
  const first = (kind: "concern" | "contentsConcern") =>
    [report, ...inside].map((found) => found[kind]).find(Boolean) ?? "";
  return { ...report, concern: first("concern"), contentsConcern: first("contentsConcern") };
}

const isLogin = ({ key, value }: Setting) =>
  /^remote\..*url$|^url\..*insteadof$/s.test(key) && holdsSecret(`${key} ${value}`);

let askedManual: ReturnType<Ask> | undefined;

/** What the installed git says of the settings that it reads, asked until it answers. */
async function manualOf(ask: Ask): ReturnType<Ask> {
  askedManual ??= ask(path.resolve("/"), ["help", "--config"]);
  const manual = await askedManual;
  if (manual === null) askedManual = undefined;
  return manual;
}

/** What git reads line by line, and tells of when it can't. */
const textFolders = [
  ...["", "info", "objects/info", "objects/info/commit-graphs", "objects/pack/multi-pack-index.d"],
  ...["rebase-merge", "rebase-apply", "sequencer", "worktrees", "branches", "remotes"],
];

/** A repository that came as files may hold links to the user's own. Tools that share repositories link them together. */
async function strangeLink(gitFolder: string, ownFolder: string): Promise<string> {
  const worktrees = path.join(gitFolder, "worktrees");
  const others = (await readdir(worktrees).catch(() => [])).map((name) => path.join(worktrees, name));
  const gitFolders = [gitFolder, ownFolder, ...others];
  const places = new Set(gitFolders.flatMap((folder) => textFolders.map((name) => path.join(folder, name))));
  for (const place of places) {
    for (const entry of await readdir(place, { withFileTypes: true }).catch(() => [])) {
      const target = entry.isSymbolicLink() ? realPathOf(path.join(place, entry.name)) : null;
      if (target === null) continue;
      const isOwn = gitFolders.some((folder) => pathInsideRoot(realPathOf(folder) ?? folder, target));
      const isShared = /\.git[\\/]/.test(target) && path.basename(target) === entry.name;
      if (!isOwn && !isShared) return `it holds a link to ${target}`;
    }
  }
  return "";
}

const maxInnerRepositories = 64;

/** Git looks into the repositories that a repository holds, too. */
async function reportsInside(top: string, look: Look): Promise<RepositoryReport[]> {
  const listed = await look.ask(top, [
    ...["-c", "core.fsmonitor=false", "-c", "core.quotePath=false", "ls-files", "-s"],
  ]);
  const names = Array.from(listed?.matchAll(/^160000 [^\t]*\t([^\n]*)$/gm) ?? [], ([, name = ""]) => name);
  const isClear = names.length <= maxInnerRepositories && !names.some((name) => name.startsWith('"'));
  if (listed === null || !isClear) return [unreadable];
  const inner = names.map((name) => path.join(top, name));
  return Promise.all(
    inner.map(async (folder) => ((await exists(path.join(folder, ".git"))) ? lookAt(folder, look) : quiet)),
  );
}

async function exists(file: string): Promise<boolean> {
  return lstat(file).then(
    () => true,
    (error: NodeJS.ErrnoException) => error.code !== "ENOENT" && error.code !== "ENOTDIR",
  );
}

function answerOf(
  program: string,
  args: readonly string[],
  options: { cwd: string; env: NodeJS.ProcessEnv },
): Promise<string | null> {
  return new Promise((resolve) => {
    // A list of all files may be long.
    const limits = { timeout: 5000, maxBuffer: 256 * 1024 * 1024, windowsHide: true };
    execFile(program, args, { ...options, ...limits }, (error, stdout, stderr) => {
      // Where there is no repository or no working tree, git answers what it can and ends with 128.
      const isPart = error?.code === 128 && args.includes("--show-toplevel");
      // What isn't there to be read may be left out of an answer that seems to be whole.
      resolve(isPart || !(error || /^(?:error|fatal):/m.test(stderr)) ? stdout : null);
    });
  });
}
