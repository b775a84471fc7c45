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

const maxFolders = 16;

export async function askRepositories(
  folders: readonly string[],
): Promise<ReadonlyMap<string, RepositoryReport>> {
  const asked = [...new Set(folders)].filter((folder) => path.isAbsolute(folder)).slice(0, maxFolders);
  if (asked.length === 0) return new Map();
  const program = findOnPath("git");
  const env = { ...childProcessEnv(), GIT_OPTIONAL_LOCKS: "0" };
  const ask: Ask = (cwd, args) => answerOf(program ?? "git", args, { cwd, env });
  return new Map(
    await Promise.all(asked.map(async (folder) => [folder, await reportOn(folder, ask, program)] as const)),
  );
}

/** What git answers, or null when it fails. */
type Ask = (cwd: string, args: readonly string[]) => Promise<string | null>;

const quiet: RepositoryReport = {
  concern: "",
  remoteConcern: "",
  holdsSecret: false,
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
    return await lookAt(await nearestFolder(folder), { ask, program, seen: new Set() });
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
  program: string;
  seen: Set<string>;
}

async function lookAt(folder: string, look: Look): Promise<RepositoryReport> {
  const { ask, seen } = look;
  const [listed, placed] = await Promise.all([
    ask(folder, ["config", "--list", "-z", "--show-scope"]),
    ask(folder, [
      ...["rev-parse", "--path-format=absolute", "--git-common-dir", "--git-dir"],
      // The last has no answer in a repository without a working tree.
      ...["--git-path", "hooks", "--show-toplevel"],
    ]),
  ]);
  if (listed === null) return unreadable;
  const settings = settingsIn(listed);
  const secret = settings.some(({ key, value }) => isAddress.test(key) && holdsSecret(`${key} ${value}`));
  if (!placed) return { ...quiet, holdsSecret: secret };
  const places = placed.replace(/\n$/, "").split("\n");
  const [gitFolder = "", ownFolder = "", hooks = "", top = ""] = places;
  const isClear =
    places.length <= 4 && places.every((place) => path.isAbsolute(place) && !/[\r\ufffd]/.test(place));
  if (!isClear) return unreadable;

  const own = settings.filter(({ scope }) => scope === "local" || scope === "worktree");
  const afar = concernIn(own, remotePrograms);
  const isPartial = own.some(({ key }) => /\.promisor$|^extensions\.partialclone$/.test(key));
  const holder = ownFolder.replace(/[\\/]\.git(?:[\\/].*)?$/s, "");
  const isElsewhere =
    own.some(({ key }) => key === "core.worktree") && top !== "" && !pathInsideRoot(holder, top);
  const report = {
    gitFolder,
    holdsSecret: secret,
    isTop: top !== "" && realPathOf(folder) === realPathOf(top),
    remoteConcern: afar,
    concern:
      concernIn(own, programs) ||
      // What such a repository lacks is fetched when it is looked at.
      (isPartial ? afar : "") ||
      (isElsewhere ? 'its own setting "core.worktree" shows other folders as its own' : "") ||
      // The one hook of a mere look at the files.
      ((await exists(path.join(hooks, "post-index-change")))
        ? 'its hook "post-index-change" would run'
        : "") ||
      (await strangeLink([gitFolder, ownFolder])),
  };
  const id = `${ownFolder}\n${top}`;
  if (report.concern || !top || seen.has(id)) return report;
  seen.add(id);
  return { ...report, concern: await concernInside(top, look) };
}

interface Setting {
  scope: string;
  key: string;
  value: string;
}

/** A key without a value means "true". */
function settingsIn(listed: string): Setting[] {
  const parts = listed.split("\0");
  return parts.flatMap((scope, at) => {
    if (at % 2 === 1 || parts[at + 1] === undefined) return [];
    const [key = "", ...lines] = (parts[at + 1] as string).split("\n");
    return [{ scope, key, value: lines.length > 0 ? lines.join("\n") : "true" }];
  });
}

const isAddress = /^remote\..*url$|^url\..*insteadof$/s;

/** Filters that people install for themselves, with nothing in their arguments that a shell would act on. */
const knownFilter =
  /^(?:git-lfs (?:clean|filter-process)|"?git-crypt"? (?:clean|diff))(?: [\w=-]+)*(?: %f)?$/;
/** A file of the repository's own, where git would tell the lines that it can't read. */
const ownFile = /^\.?[\w-][\w.-]*$/;
const nothing = /^$/;
type Programs = readonly (readonly [key: RegExp, harmless: RegExp])[];

/** What git runs or reads when it looks at a repository, with the values that do nothing foreign. */
const programs: Programs = [
  [/^core\.fsmonitor$/, /^(?:true|false|yes|no|on|off|1|0)?$/i],
  [/^filter\..*\.(?:clean|process)$/s, knownFilter],
  [/^lfs\.extension\./, nothing],
  [/^diff\..*\.textconv$/s, knownFilter],
  [/^diff\.(?:external|.*\.command)$/s, nothing],
  [/^gpg\.(?:.*\.)?program$/s, nothing],
  [/^core\.alternaterefscommand$/, nothing],
  // Settings that begin to hold when the branch changes.
  [/^includeif\./, nothing],
  [/^(?:blame\.ignorerevs|core\.attributes)file$/, ownFile],
];

/** The same for a question to another machine. Whoever stands in between reads the login. */
const remotePrograms: Programs = [
  [/^core\.sshcommand$/, /^ssh(?: -i [\w./~-]+| -o IdentitiesOnly=yes)*$/],
  [/^core\.(?:gitproxy|askpass)$/, nothing],
  [/^credential\.(?:.*\.)?helper$/s, /^[\w-]*$/],
  [/^remote\..*\.(?:uploadpack|vcs|proxy)$/s, nothing],
  [/^protocol\.(?:.*\.)?allow$/s, /^never$/],
  [/^http\.(?:.*\.)?(?:proxy|curloptresolve|savecookies)$/s, nothing],
];

function concernIn(settings: readonly Setting[], table: Programs): string {
  const found = settings.find(({ key, value }) =>
    table.some(([name, harmless]) => name.test(key) && !harmless.test(value)),
  );
  return found ? `its own setting "${found.key}" may start a program or lead elsewhere` : "";
}

/** What git reads line by line, and tells of when it can't. */
const textFolders = ["", "info", "objects/info", "rebase-merge", "rebase-apply", "sequencer"];

/** A repository that came as files may hold links to the user's own. Tools that share repositories link them together. */
async function strangeLink(gitFolders: readonly string[]): Promise<string> {
  const places = new Set(gitFolders.flatMap((folder) => textFolders.map((name) => path.join(folder, name))));
  for (const place of places) {
    for (const entry of await readdir(place, { withFileTypes: true }).catch(() => [])) {
      const target = entry.isSymbolicLink() ? realPathOf(path.join(place, entry.name)) : null;
      const isOwn = gitFolders.some((folder) =>
        pathInsideRoot(realPathOf(folder) ?? folder, target ?? folder),
      );
      if (target && !isOwn && !/\.git[\\/]/.test(target)) return `it holds a link to ${target}`;
    }
  }
  return "";
}

const maxInnerRepositories = 64;

/** Git looks into the repositories that a repository holds, too. */
async function concernInside(top: string, look: Look): Promise<string> {
  const list = ["-c", "core.fsmonitor=false", "-c", "core.quotePath=false", "ls-files", "-s"];
  // Their lines are few among very many, which needn't pass through this program.
  const links =
    process.platform === "win32"
      ? await look.ask(top, list)
      : await look.ask(top, ["sh", `"$0" ${list.join(" ")} | grep ^160000; exit 0`]);
  if (links === null) return unreadable.concern;
  const names = links
    .split("\n")
    .flatMap((line) => (line.startsWith("160000 ") ? [line.replace(/^[^\t]*\t/, "")] : []));
  if (names.some((name) => name.startsWith('"')) || names.length > maxInnerRepositories)
    return unreadable.concern;
  const reports = await Promise.all(
    names.map(async (name) => {
      const inner = path.join(top, name);
      return (await exists(path.join(inner, ".git"))) ? lookAt(inner, look) : quiet;
    }),
  );
  return reports.find(({ concern }) => concern)?.concern ?? "";
}

async function exists(file: string): Promise<boolean> {
  return lstat(file).then(
    () => true,
    (error: NodeJS.ErrnoException) => error.code !== "ENOENT" && error.code !== "ENOTDIR",
  );
}

/** A script for the shell gets the program as its "$0". */
function answerOf(
  program: string,
  args: readonly string[],
  options: { cwd: string; env: NodeJS.ProcessEnv },
): Promise<string | null> {
  const [first, script = ""] = args;
  const [file, words] = first === "sh" ? ["/bin/sh", ["-c", script, program]] : [program, args];
  return new Promise((resolve) => {
    const limits = { timeout: 5000, maxBuffer: 64 * 1024 * 1024, windowsHide: true };
    execFile(file, words, { ...options, ...limits }, (error, stdout) => {
      // Where there is no repository or no working tree, git answers what it can and ends with 128.
      const isAnswer = !error || (error.code === 128 && first === "rev-parse");
      resolve(isAnswer ? stdout : null);
    });
  });
}
