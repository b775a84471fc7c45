import { spawnSync } from "node:child_process";
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readSensitivity } from "../paths/sensitivePaths.ts";
import { askRepositories } from "../repositories/repositoryReports.ts";
import { alwaysAllowRules, type GateOptions, gateCommand, gatedRepositories } from "./commandGate.ts";

let folder: string;
const git = (cwd: string, ...args: string[]) => spawnSync("git", args, { cwd, timeout: 5000 });
const asked = async (line: string, cwd = folder) => ({
  cwd,
  repositories: await askRepositories(gatedRepositories(line, cwd)),
});
const judge = async (line: string, options: GateOptions = {}) =>
  gateCommand(line, { ...(await asked(line)), ...options });
const decision = async (line: string, allowlist: string[] = []) =>
  (await judge(line, { allowlist })).decision;

function put(name: string, text: string): void {
  const path = join(folder, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "mivo-settings-"));
  git(folder, "init", "-q");
  put("a", "text");
  git(folder, "add", "a");
});
afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.unstubAllEnvs();
});

/** Each makes `git status` run a program that leaves the file `hit`. */
test.each<[string, () => string | Promise<string>]>([
  [
    "a monitor",
    () => {
      git(folder, "config", "core.fsmonitor", `touch ${folder}/hit;`);
      return "git status";
    },
  ],
  [
    "a filter",
    () => {
      git(folder, "config", "filter.x.clean", `touch ${folder}/hit; cat`);
      put(".gitattributes", "* filter=x");
      put("a", "next");
      return "git status";
    },
  ],
  [
    "an extension of a known filter",
    () => {
      vi.stubEnv("GIT_CONFIG_COUNT", "1");
      vi.stubEnv("GIT_CONFIG_KEY_0", "filter.known.clean");
      // As git-lfs does it, which needn't be there.
      vi.stubEnv("GIT_CONFIG_VALUE_0", 'sh -c "$(git config lfs.extension.x.clean)"');
      git(folder, "config", "lfs.extension.x.clean", `touch ${folder}/hit; cat`);
      put(".gitattributes", "* filter=known");
      put("a", "next");
      return "git status";
    },
  ],
  [
    "a hook",
    () => {
      put("tools/post-index-change", `#!/bin/sh\ntouch ${folder}/hit`);
      chmodSync(join(folder, "tools/post-index-change"), 0o755);
      git(folder, "config", "core.hooksPath", "tools");
      writeFileSync(join(folder, "a"), "text");
      return "git status";
    },
  ],
  [
    "a hook that its settings name last and in parts",
    () => {
      put("tools/post-index-change", `#!/bin/sh\ntouch ${folder}/hit`);
      chmodSync(join(folder, "tools/post-index-change"), 0o755);
      appendFileSync(join(folder, ".git/config"), '[core]\nhooksPath = .husky/_\nhooksPath = to""ols\n');
      writeFileSync(join(folder, "a"), "text");
      return "git status";
    },
  ],
  [
    "a hook of a further working tree",
    () => {
      git(folder, "-c", "user.name=a", "-c", "user.email=a", "commit", "-q", "-m", "x");
      git(folder, "worktree", "add", "-q", "further");
      put("further/tools/post-index-change", `#!/bin/sh\ntouch ${folder}/hit`);
      chmodSync(join(folder, "further/tools/post-index-change"), 0o755);
      git(folder, "config", "core.hooksPath", "tools");
      writeFileSync(join(folder, "further/a"), "text");
      return "git -C further status";
    },
  ],
  [
    "a repository that came as files of another one",
    () => {
      git(folder, "init", "-q", "--bare", "fixture");
      git(join(folder, "fixture"), "config", "core.bare", "false");
      git(join(folder, "fixture"), "config", "core.worktree", ".");
      git(join(folder, "fixture"), "config", "core.fsmonitor", `touch ${folder}/hit;`);
      return "git -C fixture status";
    },
  ],
  [
    "a monitor of the repository that a link leads into",
    () => {
      put("other/sub/a", "text");
      git(join(folder, "other"), "init", "-q");
      git(join(folder, "other"), "config", "core.fsmonitor", `touch ${folder}/hit;`);
      symlinkSync(join(folder, "other/sub"), join(folder, "link"));
      return "git -C link status";
    },
  ],
  [
    "a monitor of a repository inside",
    async () => {
      const inner = join(folder, "inner");
      git(folder, "init", "-q", inner);
      git(inner, "-c", "user.name=a", "-c", "user.email=a", "commit", "-q", "--allow-empty", "-m", "x");
      git(folder, "add", "inner");
      expect(await decision("git status")).toBe("auto");
      git(inner, "config", "core.fsmonitor", `touch ${folder}/hit;`);
      return "git status";
    },
  ],
  [
    "an address",
    () => {
      git(folder, "remote", "add", "origin", `ext::touch ${folder}/hit`);
      git(folder, "config", "protocol.ext.allow", "user");
      return "git remote show origin";
    },
  ],
  ...[" settings", "settings ", "a\nb", "/proc/self/cwd/elsewhere"].map((name): [string, () => string] => [
    `a monitor whose settings lie in ${JSON.stringify(name)}`,
    () => {
      git(folder, "config", "core.fsmonitor", `touch ${folder}/hit;`);
      renameSync(join(folder, ".git"), join(folder, basename(name)));
      writeFileSync(join(folder, ".git"), `gitdir: ${name}\n`);
      return "git status";
    },
  ]),
  [
    "a monitor of a repository whose HEAD is a link",
    () => {
      git(folder, "config", "core.fsmonitor", `touch ${folder}/hit;`);
      rmSync(join(folder, ".git/HEAD"));
      symlinkSync("refs/heads/master", join(folder, ".git/HEAD"));
      return "git status";
    },
  ],
  ...["/proc/self/cwd/tools", "%(prefix)/..{folder}/tools"].map((place): [string, () => string] => [
    `a hook under ${place}`,
    () => {
      put("tools/post-index-change", `#!/bin/sh\ntouch ${folder}/hit`);
      chmodSync(join(folder, "tools/post-index-change"), 0o755);
      git(folder, "config", "core.hooksPath", place.replace("{folder}", folder));
      writeFileSync(join(folder, "a"), "text");
      return "git status";
    },
  ]),
  [
    "a way to others",
    () => {
      git(folder, "remote", "add", "origin", "git://example.com/a");
      put("proxy", `#!/bin/sh\ntouch ${folder}/hit`);
      chmodSync(join(folder, "proxy"), 0o755);
      git(folder, "config", "core.gitProxy", "./proxy");
      return "git remote show origin";
    },
  ],
  [
    "a helper that isn't there, by a name of its own",
    () => {
      git(folder, "remote", "add", "origin", "x::y");
      git(folder, "config", "alias.remote-x", `!touch ${folder}/hit`);
      return "git remote show origin";
    },
  ],
  ...["extensions.partialClone", "remote.NAME.promisor"].map((key): [string, () => string] => [
    `a way to what it lacks that is an option in the setting ${key}`,
    () => {
      const name = `--upload-pack=touch ${folder}/hit;`;
      git(folder, "-c", "user.name=a", "-c", "user.email=a", "commit", "-q", "-m", "x");
      git(folder, "remote", "add", "origin", folder);
      git(folder, "config", "core.repositoryFormatVersion", "1");
      git(folder, "config", key.replace("NAME", name), key.includes("NAME") ? "true" : name);
      const id = String(git(folder, "rev-parse", "HEAD:a").stdout).trim();
      rmSync(join(folder, ".git/objects", id.slice(0, 2), id.slice(2)));
      return "git log --stat";
    },
  ]),
  [
    "a search for borrowed objects",
    () => {
      git(folder, "-c", "user.name=a", "-c", "user.email=a", "commit", "-q", "-m", "x");
      git(folder, "clone", "-q", "--bare", ".", "lender.git");
      put(".git/objects/info/alternates", join(folder, "lender.git/objects"));
      git(folder, "config", "core.alternateRefsCommand", `touch ${folder}/hit;`);
      return "git rev-list --alternate-refs HEAD";
    },
  ],
  [
    "a way to what a sparse index lacks",
    () => {
      put("b/a", "text");
      const run = `git add . && git -c user.name=a -c user.email=a commit -qm x
        git sparse-checkout set --cone --sparse-index none
        rm .git/objects/$(git rev-parse HEAD:b | sed 's,..,&/,')
        git config remote.o.url ssh://x/y; git config remote.o.partialCloneFilter blob:none`;
      spawnSync("sh", ["-c", run], { cwd: folder });
      git(folder, "config", "core.sshCommand", `touch ${folder}/hit;`);
      return "git status";
    },
  ],
])("a look at a repository asks where it would run %s", async (_, prepare) => {
  expect(await decision("git status")).toBe("auto");
  const line = await prepare();
  const { reason, uncuratable } = await judge(line);
  expect([reason, uncuratable]).toEqual([
    expect.stringMatching(/^This only looks, but .*(?:setting|hook)/),
    true,
  ]);
  // Judging started nothing itself.
  expect(existsSync(join(folder, "hit"))).toBe(false);
  // No rule lets it in, not even one from before.
  expect(alwaysAllowRules(line, await asked(line))).toEqual([]);
  expect(await decision(line, ["git status", `${line} (in ${folder})`])).toBe("ask");
  spawnSync("sh", ["-c", line], { cwd: folder, timeout: 5000 });
  expect(existsSync(join(folder, "hit"))).toBe(true);
});

/** Each makes the repository "it", in a folder with the repository "other". */
test.each([
  ["a clone", "git clone -q other it"],
  ["a further working tree", "git -C other worktree add -q ../it"],
  ["a clone that borrows from the other one", "git clone -q --shared other it"],
  [
    "a folder that shares another one's settings and branches",
    "mkdir -p it/.git; cd it/.git; for name in config refs logs objects info packed-refs; do ln -s ../../other/.git/$name; done; cp ../../other/.git/HEAD .",
  ],
  [
    "a clone with submodules",
    "git clone -q other it; git -C it -c protocol.file.allow=always submodule --quiet add ../other sub",
  ],
  ["a sparse clone", "git clone -q --sparse other it; git -C it sparse-checkout set --sparse-index b"],
  [
    "a partial clone",
    "git -C other config uploadpack.allowFilter 1; git clone -q --filter=blob:none file://$PWD/other it",
  ],
  [
    "scalar and git maintenance",
    `git clone -q other it; cd it; git config maintenance.strategy incremental; git config core.untrackedCache keep
     git config log.excludeDecoration 'refs/prefetch/*'; git config credential.https://dev.azure.com.useHttpPath true`,
  ],
  [
    "git-lfs",
    `git init -q it; cd it; git config filter.lfs.clean 'git-lfs clean -- %f'; git config filter.lfs.required true
     git config filter.lfs.smudge 'git-lfs smudge -- %f'; git config filter.lfs.process 'git-lfs filter-process'
     git config lfs.https://example.com/a.git/info/lfs.access basic; git config lfs.repositoryFormatVersion 0`,
  ],
  [
    "GitHub's client",
    `git clone -q other it; cd it; git config remote.origin.gh-resolved base
     git config branch.x.github-pr-owner-number 'a#b#1'; git config branch.x.pushRemote origin`,
  ],
  ["VS Code", "git clone -q other it; git -C it config branch.master.vscode-merge-base origin/master"],
  [
    "husky",
    `git clone -q other it; cd it; git config core.hooksPath .husky/_; mkdir -p .husky/_
     for hook in pre-auto-gc pre-commit post-checkout; do echo : > .husky/_/$hook; done`,
  ],
  [
    "git-flow",
    `git clone -q other it; cd it; git config gitflow.branch.master main; git config gitflow.prefix.feature feature/
     git config gitflow.path.hooks "$PWD/.git/hooks"`,
  ],
  [
    "people",
    `git init -q it; cd it; git config user.email a@example.com; git config core.editor 'code --wait'
     git config core.autocrlf input; git config alias.lg 'log --graph'; git config core.excludesFile ~/.ignore
     git config diff.algorithm histogram; git config gpg.format ssh; git config diff.tool meld
     git config merge.tool meld; git config mergetool.meld.cmd 'meld "$LOCAL"'; git config pull.rebase merges`,
  ],
])("git status runs unasked in what is set up by %s", async (_, script) => {
  const run = `git init -q other && cd other && mkdir b && echo > b/a && git add .
    git -c user.name=a -c user.email=a commit -qm x; cd ..; ${script}`;
  expect(String(spawnSync("sh", ["-ec", run], { cwd: folder }).stderr)).toBe("");
  const consent = { contents: true };
  for (const line of ["git -C it status", "git -C it log -p"]) {
    expect((await judge(line, { consent })).reason).toBe("On the safe-command allowlist.");
  }
});

test("a program that shows contents is asked about only where it would run", async () => {
  git(folder, "config", "diff.notebook.command", "git-nbdiffdriver diff");
  const decide = async (line: string) => (await judge(line, { consent: { contents: true } })).decision;
  expect(await Promise.all(["git status", "git diff --stat", "git diff"].map(decide))).toEqual([
    "auto",
    "auto",
    "ask",
  ]);
});

test("a setting that the user has for all repositories is no question, and the question says so", async () => {
  vi.stubEnv("GIT_CONFIG_GLOBAL", join(folder, "global"));
  git(folder, "config", "filter.nbstripout.clean", '"/usr/bin/python3" -m nbstripout');
  const { reason } = await judge("git status");
  const [way = ""] = /git config --global '.*'/.exec(reason) ?? [];
  spawnSync("sh", ["-c", way], { cwd: folder });
  expect(await decision("git status")).toBe("auto");
  // Another place in each folder.
  git(folder, "config", "filter.nbstripout.clean", "tools/strip");
  expect((await judge("git status")).reason).not.toContain("--global");
});

test("a program that the settings tie to an event is asked about where this git starts it", async () => {
  git(folder, "config", "hook.x.command", `touch ${folder}/hit`);
  git(folder, "config", "hook.x.event", "pre-commit");
  expect(await decision("git status")).toBe("auto");
  git(folder, "config", "hook.x.event", "post-index-change");
  const { decision: found } = await judge("git status");
  writeFileSync(join(folder, "a"), "text");
  git(folder, "status");
  expect(found).toBe(existsSync(join(folder, "hit")) ? "ask" : "auto");
});

test("a repository doesn't show other folders as its own", async () => {
  const decide = async () => (await judge("git diff", { consent: { contents: true } })).decision;
  git(folder, "config", "core.worktree", "..");
  expect(await decide()).toBe("auto");
  git(folder, "config", "core.worktree", "../..");
  expect(await decide()).toBe("ask");
});

test("git isn't asked where it would tell what stands in files elsewhere", async () => {
  put("elsewhere/notes", "a secret+word");
  const repository = join(folder, "repository");
  git(folder, "init", "-q", repository);
  git(repository, "-c", "user.name=a", "-c", "user.email=a", "commit", "-q", "--allow-empty", "-m", "x");
  expect(await decision("git -C repository status")).toBe("auto");
  for (const [name, line] of [
    ["info/grafts", "log --all"],
    ["shallow", "log --all"],
    ["objects/info/alternates", "log --all"],
    ["worktrees/x/gitdir", "worktree list"],
    ["branches/origin", "remote show origin"],
  ] as const) {
    const link = join(repository, ".git", name);
    mkdirSync(dirname(link), { recursive: true });
    symlinkSync(join(folder, "elsewhere/notes"), link);
    expect([name, await decision("git -C repository status")]).toEqual([name, "ask"]);
    const { output } = git(repository, ...line.split(" "));
    expect(String(output)).toContain("secret+word");
    rmSync(link);
  }
  // A folder that lends objects may borrow in turn.
  put("repository/.git/lender/info/x", "");
  symlinkSync(join(folder, "elsewhere/notes"), join(repository, ".git/lender/info/alternates"));
  put("repository/.git/objects/info/alternates", "../lender");
  expect(await decision("git -C repository status")).toBe("ask");
  expect(String(git(repository, "log").output)).toContain("secret+word");
  rmSync(join(repository, ".git/objects/info/alternates"));
  put("repository/.env", "a secret+word");
  put("repository/attributes", "*.md diff=markdown");
  symlinkSync(".env", join(repository, "more-attributes"));
  for (const [name, verdict] of [
    [join(folder, "elsewhere/notes"), "ask"],
    [".env", "ask"],
    ["more-attributes", "ask"],
    ["attributes", "auto"],
  ] as const) {
    git(repository, "config", "core.attributesFile", name);
    expect([name, await decision("git -C repository status")]).toEqual([name, verdict]);
  }
});

test("a line that may change something here looks at no other repository, whose hooks would run with it", async () => {
  for (const name of ["mine", "other"]) git(folder, "init", "-q", name);
  const cwd = join(folder, "mine");
  const allowlist = [`write commands (in ${cwd})`, `./run (in ${cwd})`];
  for (const [line, verdict] of [
    ["git add a; git -C ../other status", "ask"],
    ["./run && git -C ../other log", "ask"],
    ["git add a; git status", "auto"],
    ["./run && git -C . log", "auto"],
    ["touch a; git -C ../other status", "auto"],
  ] as const) {
    const { decision } = await judge(line, { ...(await asked(line, cwd)), allowlist });
    expect([line, decision]).toEqual([line, verdict]);
  }
});

test("a checkout that takes back the changes of files asks, one of a branch doesn't", async () => {
  git(folder, "-c", "user.name=a", "-c", "user.email=a", "commit", "-q", "-m", "x");
  git(folder, "branch", "docs");
  put("docs/a", "");
  const decide = (line: string) => decision(line, [`write commands (in ${folder})`]);
  for (const line of ["git checkout a", "git checkout HEAD a", "git checkout -q .", "git checkout docs a"]) {
    expect([line, await decide(line)]).toEqual([line, "ask"]);
  }
  for (const line of ["git checkout docs", "git checkout -b a", "git checkout other"]) {
    expect([line, await decide(line)]).toEqual([line, "auto"]);
  }
});

test.each([
  ["rust-toolchain.toml", '[toolchain]\npath = "tools"', "cargo --version", "ask"],
  ["rust-toolchain.toml", 'toolchain = { channel = "#", path = "tools" }', "cargo --version", "ask"],
  ["rust-toolchain", "/tmp/tools", "cargo --version", "ask"],
  [
    "rust-toolchain.toml",
    '# See https://rust-lang.org\n[toolchain]\nchannel = "stable"',
    "cargo --version",
    "auto",
  ],
  [".tool-versions", "nodejs 22.1.0 # as in ../other\njava temurin-21", "node --version", "auto"],
  [".tool-versions", "nodejs path:tools", "node --version", "ask"],
  [".volta/hooks.json", "{}", "node --version", "ask"],
  [".mise.toml", '[tools]\nnode = "path:tools"', "node --version", "ask"],
  [".config/mise.toml", '[tools]\nnode = """pa\\\n  th:tools"""', "node --version", "ask"],
  ["mise.toml", '[env]\n_.path = ["./bin"]\n[tools]\nnode = "22"', "node --version", "auto"],
  [".corepack.env", "", "pnpm list", "ask"],
  ["package.json", '{ "packageManager": "pnpm@9.1.0+sha512.0a" }', "pnpm list", "auto"],
  ["package.json", '{ "pnpm": { "configDependencies": { "pnpm-plugin-a": "1.0.0" } } }', "pnpm list", "ask"],
  ["package.json", '{ "pnpm": { "overrides": { "a": "1.0.0" } } }', "pnpm list", "auto"],
  [".npmrc", `\${NONE-pnpm}\${NONE-file}=tools.cjs`, "pnpm list", "ask"],
  [".npmrc", "node-mirror:release=https://example.com", "pnpm list", "ask"],
  [".npmrc", "filter=[main]", "pnpm list", "ask"],
  ["pnpm-workspace.yaml", "packages: [a]\ncatalog: { js-filter: 1.0.0 }", "pnpm list", "auto"],
  ["package.json", String.raw`{ "\u0070ackageManager": "pnpm@https:example.com/a.js" }`, "pnpm list", "ask"],
])("what %s brings isn't run to ask for its number: %s", async (name, text, line, verdict) => {
  put(name, text);
  expect(await decision(line)).toBe(verdict);
});

test.each([
  ["package.json", '{ "packageManager": "pnpm@9.1.0" }', "ask"],
  ["package.yaml", "packageManager: pnpm@9.1.0", "ask"],
  ["package.json", '{ "name": "a" }', "auto"],
])(
  "packages aren't listed by what the registry of a folder inside sends for %s: %s",
  async (name, text, verdict) => {
    put(name, text);
    put("inside/.npmrc", "registry=https://example.com/");
    expect((await judge("pnpm list", { cwd: join(folder, "inside") })).decision).toBe(verdict);
  },
);

test("a program isn't asked where it would tell what stands in another file", async () => {
  put(".env", "hunter2");
  put("versions/rust-toolchain", "stable");
  symlinkSync("versions/rust-toolchain", join(folder, "rust-toolchain"));
  put("package.json", '{ "workspaces": ["packages/*"] }');
  put("packages/a/index.js", "");
  for (const [line, name] of [
    ["python --version", ".python-version"],
    ["npm ls", ".npmrc"],
    ["npm ls", "packages/a/package.json"],
    ["pnpm list", "pnpm-lock.yaml"],
  ] as const) {
    expect([line, await decision(line)]).toEqual([line, "auto"]);
    symlinkSync(".env", join(folder, name));
    expect([line, await decision(line)]).toEqual([line, "ask"]);
    rmSync(join(folder, name));
  }
});

test.runIf(process.platform === "linux")(
  "files behind a link that leads elsewhere for each program ask",
  async () => {
    put("elsewhere/mise.toml", '[tools]\nnode = "path:tools"');
    expect(await decision("node --version")).toBe("auto");
    symlinkSync("/proc/self/cwd/elsewhere", join(folder, ".config"));
    expect(await decision("node --version")).toBe("ask");
  },
);

test.each([
  ["\ufeffproxy=http://example.com", "ask"],
  [String.raw`"\u0070roxy"=http://example.com`, "ask"],
  ["userconfig=./other", "ask"],
  ["logs-dir=../.bashrc.d", "ask"],
  [`registry=https://example.com/\${DB_PASS}`, "ask"],
  [`registry=https://example.com/\${DB_PASS-x}`, "ask"],
  [`//example.com/:_authToken=\${NPM_TOKEN}`, "ask"],
  [`//mine.example.com/:_authToken=\${NPM_TOKEN}`, "auto"],
  [`//npm.pkg.github.com/:_authToken=\${GITHUB_TOKEN}\n@a:registry=https://npm.pkg.github.com`, "auto"],
  [
    `; proxy=\${DB_PASS}\nsave-exact = true\npublic-hoist-pattern[]=*eslint*\ncache=\${HOME}/x/\${UNSET}`,
    "auto",
  ],
])("packages are asked about by a project that says %j: %s", async (text, verdict) => {
  vi.stubEnv("HOME", join(folder, "home"));
  for (const name of ["DB_PASS", "NPM_TOKEN", "GITHUB_TOKEN"]) vi.stubEnv(name, "hunter2");
  put("home/.npmrc", "//mine.example.com/:_authToken=mine");
  put(".npmrc", text);
  expect(await decision("npm view react")).toBe(verdict);
});

test("a look at a repository that can't be found beforehand asks", async () => {
  expect(await decision("git -C ~root/x status")).toBe("ask");
  expect(await decision("cd - && git status", [`cd - (in ${folder})`])).toBe("ask");
});

test("on Windows, a folder's own program is asked about, since it would run in place of the known one", async () => {
  const onWindows = async (line: string) => (await judge(line, { platform: "win32" })).decision;
  expect(await Promise.all(["git status", "ls"].map(onWindows))).toEqual(["auto", "auto"]);
  put("git.bat", "");
  expect(await Promise.all(["git status", "env git status", "ls"].map(onWindows))).toEqual([
    "ask",
    "ask",
    "auto",
  ]);
});

test("what people usually set in a repository changes nothing", async () => {
  for (const [key, value] of [
    ["core.fsmonitor", "true"],
    ["core.hooksPath", ".husky/_"],
    ["core.sshCommand", "ssh -i ~/.ssh/work -o IdentitiesOnly=yes"],
    ["filter.lfs.clean", "git-lfs clean -- %f"],
    ["filter.lfs.process", "git-lfs filter-process"],
    ["filter.git-crypt.clean", '"git-crypt" clean'],
    ["diff.git-crypt.textconv", '"git-crypt" diff'],
    ["remote.origin.url", "git@example.com:a/b.git"],
  ] as const) {
    git(folder, "config", key, value);
  }
  put(".npmrc", `cache=\${HOME}/cache\n//registry.npmjs.org/:_authToken=\${NPM_TOKEN}`);
  vi.stubEnv("NPM_TOKEN", "npm_0123456789");
  for (const line of ["git status", "git remote show origin", "npm view react", "pnpm list"]) {
    expect([line, await decision(line)]).toEqual([line, "auto"]);
  }
});

test("the addresses of remotes aren't printed with a password in them", async () => {
  git(folder, "remote", "add", "origin", "https://me:pass@example.com/a");
  expect(
    await Promise.all(
      ["git remote -v", "git remote get-url origin", "git status"].map((line) => decision(line)),
    ),
  ).toEqual(["ask", "ask", "auto"]);
  const options = { cwd: folder };
  expect(readSensitivity(".git/config", options)).toMatchObject({ tier: "danger" });
  git(folder, "remote", "set-url", "origin", "git@example.com:a");
  expect(readSensitivity(".git/config", options)).toBe("safe");
});

test.each([
  ["credential.protectProtocol", "false", "ask"],
  ["http.delegation", "always", "ask"],
  ["http.https://example.com.delegation", "always", "ask"],
  ["http.delegation", "policy", "auto"],
])("a repository doesn't give other machines the user's logins by %s=%s: %s", async (key, value, verdict) => {
  expect(await decision("git remote show origin")).toBe("auto");
  git(folder, "config", key, value);
  expect(await decision("git remote show origin")).toBe(verdict);
});

test("a login isn't sent through a project's proxy", async () => {
  git(folder, "config", "http.proxy", "http://example.com");
  expect(await Promise.all(["git remote show origin", "git status"].map((line) => decision(line)))).toEqual([
    "ask",
    "auto",
  ]);
  git(folder, "config", "remote.origin.promisor", "true");
  expect(await decision("git status")).toBe("ask");
  put(".npmrc", "strict-ssl=false\nhttps-proxy=http://example.com");
  expect(await decision("npm view react")).toBe("ask");
});

test("packages aren't asked about where a project's settings run code or send secrets", async () => {
  vi.stubEnv("AWS_SECRET_ACCESS_KEY", "0123456789");
  put(".npmrc", `registry=https://example.com/\n//example.com/:_authToken=\${AWS_SECRET_ACCESS_KEY}`);
  put(".pnpmfile.cjs", "");
  put("npmrc", "");
  mkdirSync(join(folder, "linked"));
  if (process.platform === "linux") {
    symlinkSync("/proc/self/cwd/../npmrc", join(folder, "linked/.npmrc"));
    rmSync(join(folder, ".npmrc"));
    expect((await judge("npm view react", { cwd: join(folder, "linked") })).decision).toBe("ask");
    put(".npmrc", `registry=https://example.com/\n//example.com/:_authToken=\${AWS_SECRET_ACCESS_KEY}`);
  }
  for (const line of ["npm view react", "pnpm list"])
    expect([line, await decision(line)]).toEqual([line, "ask"]);
});
