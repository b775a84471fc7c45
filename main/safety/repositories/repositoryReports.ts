/**
 * Asks git what it would do for a mere look at a repository. A folder comes from anybody, and its settings may name
 * programs to run. Only git itself reads them without fail; these questions run nothing.
 */
import { execFile } from "node:child_process";
import { lstatSync } from "node:fs";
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
  const [listed, placed] = await Promise.all([
    ask(folder, ["config", "--list", "-z", "--show-scope"]),
    ask(folder, [
      ...["rev-parse", "--path-format=absolute", "--git-common-dir", "--git-dir"],
      // The last has no answer in a repository without a working tree.
      ...["--git-path", "hooks", "--show-toplevel"],
    ]),
  ]);
  if (listed === null || placed === null) return unreadable;
  const settings = settingsIn(listed);
  const secret = settings.some(({ key, value }) => isAddress.test(key) && holdsSecret(`${key} ${value}`));
  const own = settings.filter(({ scope }) => scope === "local" || scope === "worktree");
  if (!placed) return own.length > 0 ? unreadable : { ...quiet, holdsSecret: secret };
  const places = placed.replace(/\n$/, "").split("\n");
  const [gitFolder = "", ownFolder = "", hooks = "", top = ""] = places;
  // To look for what nothing is named, git reads what others lend it, and complains of what it can't read.
  const sought = await ask(folder, ["rev-parse", `--disambiguate=${"0".repeat(40)}`]);
  const isClear =
    sought !== null &&
    places.length <= 4 &&
    places.every((place) => path.isAbsolute(place) && !/[\r\ufffd]/.test(place));
  if (!isClear) return unreadable;

  const afar = concernAbout(own.find(leadsElsewhere));
  manual ??= ask(path.parse(folder).root, ["help", "--config"]);
  const known = await manual;
  if (known === null) manual = undefined;
  const strange = own.filter((setting) => isStrange(setting, { settings, known, top }));
  const isPartial = own.some(({ key }) => /\.(?:promisor|partialclonefilter|partialclone)$/.test(key));
  const holder = ownFolder.replace(/[\\/]\.git(?:[\\/].*)?$/s, "");
  const isElsewhere =
    own.some(({ key }) => key === "core.worktree") && top !== "" && !pathInsideRoot(holder, top);
  const report = {
    gitFolder,
    holdsSecret: secret,
    isTop: top !== "" && realPathOf(folder) === realPathOf(top),
    remoteConcern: afar,
    contentsConcern: strangeness(strange.find(({ key }) => forContents.test(key))),
    concern:
      strangeness(strange.find(({ key }) => !forContents.test(key))) ||
      // What such a repository lacks is fetched when it is looked at.
      (isPartial ? afar : "") ||
      (isElsewhere ? 'its own setting "core.worktree" shows other folders as its own' : "") ||
      // The one hook of a mere look at the files.
      ((await exists(path.join(hooks, "post-index-change")))
        ? 'its hook "post-index-change" would run'
        : "") ||
      (await strangeLink(gitFolder, ownFolder)),
  };
  const id = `${ownFolder}\n${top}`;
  if (report.concern || !top || seen.has(id)) return report;
  seen.add(id);
  const inside = await reportInside(top, look);
  return {
    ...report,
    concern: inside.concern,
    contentsConcern: report.contentsConcern || inside.contentsConcern,
  };
}

interface Setting {
  scope: string;
  key: string;
  value: string;
}

/** A key without a value means "true". */
function settingsIn(listed: string): Setting[] {
  const found = listed.matchAll(/([^\0]*)\0([^\0\n]*)(?:\n([^\0]*))?\0/g);
  return Array.from(found, ([, scope = "", key = "", value = "true"]) => ({ scope, key, value }));
}

const isAddress = /^remote\..*url$|^url\..*insteadof$/s;

/** Sections of git on which no mere look acts, whatever stands there. Other tools add keys of their own. */
const idleSections = new Set(
  `advice alias am apply author branch browser bundle checkout clean clone color column commit committer completion
   credential credentialcache credentialstore difftool extensions fetch format fsck gitcvs gitweb grep gui guitool help http
   i18n imap include init instaweb interactive log mailinfo mailmap maintenance man merge mergetool notes pack pager pretty
   protocol pull push rebase receive remote remotes rerere safe sendemail sequence showbranch ssh stash status submodule tag
   tar trace2 trailer transfer uploadarchive uploadpack url user versionsort web worktree`.split(/\s+/),
);

/** Keys of the other ones that don't matter then, or are looked at for themselves. */
const idleKeys = new RegExp(
  String.raw`^(?:core\.(?:hookspath|worktree|sshcommand|gitproxy|askpass|(?:auto|safe)crlf|eol|editor|pager|excludesfile
    |whitespace|comment\w+|checkstat|abbrev|notesref|sharedrepository|logallrefupdates|untrackedcache|fsync\w*|createobject)
    |diff\.(?:.*\.)?(?:algorithm|\w*tool|renames|colormoved\w*|(?:ignore)?submodules?|wserrorhighlight|dirstat|wordregex
    |x?funcname)|filter\..*\.smudge|gpg\.format|gc\.(?!recentobjectshook).*)$`.replace(/\s+/g, ""),
  "s",
);

/** Filters that people install for themselves, with nothing in their arguments that a shell would act on. */
const knownFilter =
  /^(?:git-lfs (?:clean|filter-process)|"?git-crypt"? (?:clean|diff))(?: [\w=-]+)*(?: %f)?$/;
/** A file of the repository's own that is meant for this. Git tells the lines that it can't read, such as those of an `.env`. */
const ownFile = /^[\w.-]*(?:attributes|blame|ignore|revs)[\w.-]*$/i;
/** Without "yes", which is a program that never ends. */
const switchOrNumber = /^(?:true|false|no|on|off|[-+]?\d+[kmg]?)?$/i;
/** Programs that git starts only to show what stands in files. */
const forContents = /^diff\.(?:external|.*\.(?:command|textconv))$/s;
const hooksOfLooks = /^hook\..*\.event\n(?:post-index-change|reference-transaction|pre-auto-gc)$/s;

/** What the installed git says of the settings that it reads. */
let manual: ReturnType<Ask> | undefined;

/** Whether a repository's own setting may make git do more at a mere look. */
function isStrange(
  { key, value }: Setting,
  { settings, known, top }: { settings: readonly Setting[]; known: string | null; top: string },
): boolean {
  const [section = ""] = key.split(".", 1);
  // It begins to hold when the branch changes.
  if (section === "includeif") return value !== "";
  // Branches and tags that lie elsewhere.
  if (key === "extensions.refstorage") return value.includes(":");
  if (switchOrNumber.test(value) || idleSections.has(section) || idleKeys.test(key)) return false;
  const isRead = known?.toLowerCase().includes(`\n${section}.`) !== false || key.startsWith("lfs.extension.");
  const isUsers = settings.some(
    (other) => other.scope === "global" && other.key === key && other.value === value,
  );
  if (!isRead || isUsers) return false;
  if (section === "hook") return settings.some((other) => hooksOfLooks.test(`${other.key}\n${other.value}`));
  if (/^(?:blame\.ignorerevs|core\.attributes)file$/.test(key)) {
    const found = lstatSync(path.join(top, value), { throwIfNoEntry: false });
    return !ownFile.test(value) || found?.isSymbolicLink() === true;
  }
  return !/\.(?:clean|process|textconv)$/.test(key) || !knownFilter.test(value);
}

/** What leads a question to another machine elsewhere, but for these values. Whoever stands in between reads the login. */
const remotePrograms: readonly (readonly [key: RegExp, harmless: RegExp])[] = [
  [/^core\.sshcommand$/, /^ssh(?: -i [\w./~-]+| -o IdentitiesOnly=yes)*$/],
  [/^core\.(?:gitproxy|askpass)$/, /^$/],
  // Git asks itself for a helper that isn't there: `git remote-x` for an address like "x::y".
  [/^alias\.(?:remote|credential)-/, /^$/],
  // What it lacks is fetched from a remote by name, which may be an option: "--upload-pack=…".
  [/^extensions\.partialclone$/, /^[^-]/],
  [/^remote\.-/, /(?!)/],
  [/^credential\.(?:.*\.)?helper$/s, /^[\w-]*$/],
  [/^remote\..*\.(?:uploadpack|vcs|proxy)$/s, /^$/],
  [/^protocol\.(?:.*\.)?allow$/s, /^never$/],
  [/^http\.(?:.*\.)?(?:proxy|curloptresolve|savecookies)$/s, /^$/],
];

function leadsElsewhere({ key, value }: Setting): boolean {
  return remotePrograms.some(([name, harmless]) => name.test(key) && !harmless.test(value));
}

function concernAbout(setting: Setting | undefined): string {
  return setting ? `its own setting "${setting.key}" may start a program or lead elsewhere` : "";
}

/** With the way to end the question, unless that would start something else in each folder. */
function strangeness(setting: Setting | undefined): string {
  const { key = "", value = "" } = setting ?? {};
  const isSame =
    [key, value].every((text) => /^[ -&(-~]{1,200}$/.test(text)) && !/(?<![\w./-])[\w.-]+\//.test(value);
  const hint = `. If you trust it in all repositories, this ends the question: git config --global '${key}' '${value}'`;
  return concernAbout(setting) + (isSame && !/^includeif|file$/.test(key) ? hint : "");
}

/** What git reads line by line, and tells of when it can't. */
const textFolders = [
  ...["", "info", "objects/info", "objects/info/commit-graphs", "objects/pack/multi-pack-index.d"],
  ...["rebase-merge", "rebase-apply", "sequencer", "worktrees"],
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
      const isOwn = gitFolders.some((folder) =>
        pathInsideRoot(realPathOf(folder) ?? folder, target ?? folder),
      );
      const isShared = /\.git[\\/]/.test(target ?? "") && path.basename(target ?? "") === entry.name;
      if (target && !isOwn && !isShared) return `it holds a link to ${target}`;
    }
  }
  return "";
}

const maxInnerRepositories = 64;

/** Git looks into the repositories that a repository holds, too. */
async function reportInside(top: string, look: Look): Promise<RepositoryReport> {
  const list = ["-c", "core.fsmonitor=false", "-c", "core.quotePath=false", "ls-files", "-s"];
  // Their lines are few among very many, which needn't pass through this program.
  const links =
    process.platform === "win32"
      ? await look.ask(top, list)
      : await look.ask(top, ["sh", `"$0" ${list.join(" ")} | grep ^160000; exit 0`]);
  if (links === null) return unreadable;
  const names = links
    .split("\n")
    .flatMap((line) => (line.startsWith("160000 ") ? [line.replace(/^[^\t]*\t/, "")] : []));
  if (names.some((name) => name.startsWith('"')) || names.length > maxInnerRepositories) return unreadable;
  const reports = await Promise.all(
    names.map(async (name) => {
      const inner = path.join(top, name);
      return (await exists(path.join(inner, ".git"))) ? lookAt(inner, look) : quiet;
    }),
  );
  return (
    reports.find(({ concern }) => concern) ?? reports.find(({ contentsConcern }) => contentsConcern) ?? quiet
  );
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
    execFile(file, words, { ...options, ...limits }, (error, stdout, stderr) => {
      // Where there is no repository or no working tree, git answers what it can and ends with 128.
      const isPart = error?.code === 128 && args.includes("--show-toplevel");
      // What isn't there to be read may be left out of an answer that seems to be whole.
      resolve(isPart || !(error || /^(?:error|fatal):/m.test(stderr)) ? stdout : null);
    });
  });
}
