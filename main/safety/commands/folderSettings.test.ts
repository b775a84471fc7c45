import { spawnSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readSensitivity } from "../sensitivePaths.ts";
import { alwaysAllowRules } from "./allowlistRules.ts";
import { gateCommand } from "./commandGate.ts";
import { repositoryRunsPrograms } from "./folderSettings.ts";

let folder: string;
const git = (cwd: string, ...args: string[]) => spawnSync("git", args, { cwd, timeout: 5000 });
const decision = (line: string, allowlist: string[] = []) =>
  gateCommand(line, { cwd: folder, allowlist }).decision;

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
test.each<[string, () => string]>([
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
])("a look at a repository asks where it would run %s", (_, prepare) => {
  expect(decision("git status")).toBe("auto");
  const line = prepare();
  expect(decision(line)).toBe("ask");
  // The user may allow it here, but not everywhere.
  expect(decision(line, ["git status"])).toBe("ask");
  expect(decision(line, alwaysAllowRules(line, { cwd: folder }))).toBe("auto");
  spawnSync("sh", ["-c", line], { cwd: folder, timeout: 5000 });
  expect(existsSync(join(folder, "hit"))).toBe(true);
});

test("a look at a repository that can't be found beforehand asks", () => {
  expect(decision("git -C ~root/x status")).toBe("ask");
  expect(decision("cd - && git status", [`cd - (in ${folder})`])).toBe("ask");
});

test("on Windows, a folder's own program is asked about, since it would run in place of the known one", () => {
  const onWindows = (line: string) => gateCommand(line, { cwd: folder, platform: "win32" }).decision;
  expect(["git status", "ls"].map(onWindows)).toEqual(["auto", "auto"]);
  put("git.bat", "");
  expect(["git status", "env git status", "ls"].map(onWindows)).toEqual(["ask", "ask", "auto"]);
  expect([repositoryRunsPrograms(folder, "win32"), repositoryRunsPrograms(folder, "linux")]).toEqual([
    true,
    false,
  ]);
});

test("what people usually set in a repository changes nothing", () => {
  for (const [key, value] of [
    ["core.fsmonitor", "true"],
    ["core.hooksPath", ".husky/_"],
    ["core.sshCommand", "ssh -i ~/.ssh/work -o IdentitiesOnly=yes"],
    ["filter.lfs.clean", "git-lfs clean -- %f"],
    ["filter.lfs.process", "git-lfs filter-process"],
    ["remote.origin.url", "git@example.com:a/b.git"],
  ] as const) {
    git(folder, "config", key, value);
  }
  put(".npmrc", `cache=\${HOME}/cache\n//example.com/:_authToken=\${NPM_TOKEN}`);
  vi.stubEnv("NPM_TOKEN", "npm_0123456789");
  for (const line of ["git status", "git remote show origin", "npm view react", "pnpm list"]) {
    expect([line, decision(line)]).toEqual([line, "auto"]);
  }
});

test("the addresses of remotes aren't printed with a password in them", () => {
  git(folder, "remote", "add", "origin", "https://me:pass@example.com/a");
  expect(["git remote -v", "git remote get-url origin", "git status"].map((line) => decision(line))).toEqual([
    "ask",
    "ask",
    "auto",
  ]);
  const options = { cwd: folder };
  expect(readSensitivity(".git/config", options)).toMatchObject({ tier: "danger" });
  git(folder, "remote", "set-url", "origin", "git@example.com:a");
  expect(readSensitivity(".git/config", options)).toBe("safe");
});

test("packages aren't asked about where a project's settings run code or send secrets", () => {
  vi.stubEnv("AWS_SECRET_ACCESS_KEY", "0123456789");
  put(".npmrc", `registry=https://example.com/\n//example.com/:_authToken=\${AWS_SECRET_ACCESS_KEY}`);
  put(".pnpmfile.cjs", "");
  for (const line of ["npm view react", "pnpm list"]) expect([line, decision(line)]).toEqual([line, "ask"]);
});
