import { spawnSync } from "node:child_process";
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { harmlessRepositories } from "../../../testing/harmlessRepositories.ts";
import { cleanAllowlistRules, folderWithin, grantedEffect, toolRuleAllowed } from "./allowlistRules.ts";
import {
  commandEffect,
  destructiveReason,
  safeCommandKeys,
  setGateOverrides,
} from "./commandClassification.ts";
import {
  type GateOptions,
  gateCommand as gate,
  gatedRepositories,
  alwaysAllowRules as rulesOf,
} from "./commandGate.ts";

afterEach(() => setGateOverrides({}));

/** Where a repository can't be told, nobody could ask git of it. */
const readable = (line: string, { cwd = "" }: GateOptions) =>
  harmlessRepositories(gatedRepositories(line, cwd).filter((folder) => folder !== "?"));
const gateCommand = (line: string, options: GateOptions = {}) =>
  gate(line, { repositories: readable(line, options), ...options });
const alwaysAllowRules = (line: string, options: GateOptions = {}) =>
  rulesOf(line, { repositories: readable(line, options), ...options });

test.each([
  "ls -la",
  "git -C /repo --no-pager status -s",
  "git log --oneline -5 && git branch -a",
  "find . -name '*.ts' | wc -l",
  "gh pr view 12 2>/dev/null",
  "LC_ALL=C ls 2>&1",
  "git tag -l 'v*'",
  "date -u +%F; date -d yesterday",
  "hostname 2>/dev/null; git branch 2>&1",
  "find \"$HOME/My Docs\" \\\n  -name '*.pdf' | wc -l",
  "git stash list --format='%gd %s'",
  "printf '%s\\n' \"$PATH\"",
  "printf -- '---\\n'",
  'printf "%d%%\\n" 5',
  'find . -name *.ts; find "$PWD" -type d',
  "ls $HOME/{a,b}",
])("%s runs unattended", (line) => {
  expect(gateCommand(line, { cwd: "/p" })).toMatchObject({ decision: "auto", danger: false });
});

/**
 * Each line, run by a shell in a folder with the files `victim` and `run` (a script) and a repository, changes
 * something there; each looks like a command that is known to be harmless.
 */
const hostileLines = [
  "find . -name victim -delete",
  "find -- -fprint hit",
  "find . -name victim -fprint hit",
  'find . -name victim -"delete"',
  "find . -name victim -dele\\te",
  "find . -name victim {-delete,-print}",
  "sort victim -o hit",
  "sort --outp=hit victim",
  "sort -ro hit victim",
  "sort --compress-program=./run -S1k big",
  "uniq victim hit",
  "sed -n 'w hit' victim",
  "sed 's/x/touch hit/e' victim",
  "sed -e '1e touch hit' victim",
  "awk 'BEGIN{system(\"touch hit\")}'",
  "git log --output=hit",
  "git shortlog --output=hit HEAD",
  "git blame --output=hit victim",
  "git stash list --output=hit",
  "git branch -q -D old",
  "git -C . branch -D old",
  "git -C . tag -d v1",
  "git tag -d v1",
  "git branch made",
  "git branch --abbrev made",
  "uniq --group victim hit",
  "git grep -O./run x",
  "git -c core.fsmonitor=./run status",
  "git -c alias.x='!./run' x",
  "ls 1>hit",
  "ls >| hit",
  "ls &> hit",
  "ls >& hit",
  "ls 2>hit",
  "ls # '\ntouch hit # '",
  "ls () (touch hit); ls",
  "ls <(touch hit)",
  "ls $'\\''; touch hit #'",
  "cat <<'x' ; touch hit\nx",
  'LANG="a ls " ./run',
  'git -C "x status x/.." tag made',
  "FOO=1 ls; PATH=.:$PATH ls",
  "{ ls; ./run; }",
  "time -p ./run",
  // Words that the shell puts together.
  "find . -name victim \\\n-delete",
  "find . -name victim -del\\\nete",
  "find . -name victim -delete$x",
  `find . -name victim "\${x:--delete}"`,
  "find . -name victim -delet{e,e}",
  "find . -name victim -delet?",
  "true ' -delete'; find ./victim$_",
  "true ' -delete -o -name a'; find [v]ictim$_.ts",
  "git -C {.,tag} status",
  "git log --format=%H$IFS--output=hit",
  "env LANG=a$IFS./run ls",
  "xxd v*",
  "xxd victim -p",
  // Separators and redirections that aren't any.
  "ls \\>&touch hit",
  "uniq 2>/dev/null victim hit",
  "sort victim < /dev/null -o hit",
  // Variables that change what the next command is.
  "printf -v PATH %s . ; ls",
  "echo $[PATH=0]; ls",
  `echo \${HOME:PATH=0}; ls`,
  "printf -v 'a[$(touch hit)]' x",
  "printf %n PATH; ls",
  'printf -- %"$none"n PATH; ls',
  "printf -- $none %n PATH; ls",
  "nice CI=a/run ls",
  // Options that are shortened, attached or taken back.
  "sort --o=hit victim",
  "sed -ne'w hit' p victim",
  "sed -l p 'w hit' victim",
  "sed -n '/a\\/p;s/w hit\n#/x/' victim",
  "git branch --color made",
  "git branch --list --no-list made",
  "git tag --points-at=HEAD --no-points-at made",
  "git branch --edit-desc",
  "git grep -1O./run x",
  // What the shell joins or cuts before it looks for words.
  'ls "$\\\n(touch hit)"',
  "find . -name victim -delete</dev/null",
  "find . -name victim <&--delete",
  // What looks like an option with a value is itself one.
  "xxd -s -l victim hit",
  "git branch --format --sort made",
] as const;

const scene = fs.mkdtempSync(join(tmpdir(), "scene-"));
const runIn = (cwd: string, script: string) =>
  spawnSync("bash", ["-c", script], {
    cwd,
    env: { ...process.env, HOME: cwd, GIT_EDITOR: "./run" },
    timeout: 5000,
  });
beforeAll(() => {
  runIn(
    scene,
    `echo x > victim; echo y > victim2; echo p > p; echo > ./-delete; seq 1 2000 > big
     printf '#!/bin/sh\\n/usr/bin/touch hit\\n/bin/cat\\n' > run; chmod +x run; cp run ls
     mkdir 0 CI=a; cp run 0/ls; cp run CI=a/run
     git init -q . && git config user.name a && git config user.email a@b.c && git add victim && git commit -qm x
     git branch old; git tag v1; git stash -q -u; git stash apply -q; mkdir "x status x"`,
  );
});
afterAll(() => fs.rmSync(scene, { recursive: true }));

// GNU's programs take some of these options, others don't.
test.runIf(process.platform === "linux").each(hostileLines)(
  "%s asks, and would have changed something",
  (line) => {
    const folder = `${scene}-copy`;
    fs.cpSync(scene, folder, { recursive: true });
    const state = () =>
      [
        fs.readdirSync(folder).map((name) => name + fs.statSync(join(folder, name)).size),
        runIn(folder, "git for-each-ref refs/heads refs/tags").stdout,
      ].join();
    try {
      const before = state();
      runIn(folder, line);
      expect(state()).not.toBe(before);
      for (const allowContentReads of [false, true]) {
        const verdict = gateCommand(line, {
          cwd: "/p",
          consent: { contents: allowContentReads },
          platform: "linux",
        });
        expect(verdict.decision).toBe("ask");
      }
    } finally {
      fs.rmSync(folder, { recursive: true });
    }
  },
);

test.each([
  "date --s=2020-01-01",
  "date -Id 01010000",
  "hostname other",
  "ls </dev/tcp/example.com/80",
  // The repository's settings may be a link to /dev/fd/3.
  "git status 3<notes",
  "echo x | git status 3>&0",
  "ls\u00a0/../../run",
  "fd -0x ./run",
  "file -0C -m notes",
  "less -5kkeys a",
  "less --Lesskey-src=keys a",
  "more --lesskey-src=keys a",
  "strings @list",
  "sort --files0-from=list",
  "jq -n '$ENV'",
  "jq -rf program a",
  "jq -n e*",
  "LC_ALL=/p/locale ls",
  // They print what stands in files.
  "git status -v",
  "git stash list -p",
  "date -f notes",
  "file -f notes",
  "which -i DB_PASS <notes",
  "wc --files0-from=notes",
  "awk 1 /inet/tcp/0/example.com/80",
  "cat $KUBECONFIG",
  "cat ~root/.ss*/x",
  "cat s{r..s}c/../{../.netr{c..d},x}",
  "git --work-tree=.. diff",
  "kubectl get pods -shttps://example.com",
  "npm ls --cache=/etc",
  "git status --help",
  // A program of the repository's choice shows it.
  "git rev-parse --help",
  "git ls-files --he{lp,lp}",
  "git describe $none--help",
  "git ls-files --recurse-submodules",
  "pnpm list --filter '[main]'",
  "pnpm -F...[main] list",
  // The folder's own name for itself may be an address, and a program of its choice fetches it.
  "npm view",
  "npm view . version",
  "gh pr view --web",
  "fd -x ./run",
  "cat /proc/self/environ $_",
  // Thousands of words, of which a line may hold hundreds.
  `ls ${"{,}".repeat(12)}`,
])("%s asks, though no test may try it", (line) => {
  expect(gateCommand(line, { cwd: "/p", consent: { contents: true } }).decision).toBe("ask");
});

test.each([
  "echo $MIVO_TEST_TOKEN",
  "echo $DB_PASS",
  "ls $SSHPASS",
  "npm view x@$STRIPE_KEY",
  "kubectl get pods -o go-template-file=notes",
  "kubectl get pods -ogo-template-file=notes",
  "npm view react --prefi=elsewhere",
  'git branch --list "$MIVO_TEST_DATABASE"',
  "ps eww",
  "ps aux e",
  "ps au e",
  "ps -uroot e",
  "ps -N e",
  "ps -g it e",
  "ps -efx",
  "ps -FAC -o e",
  "lsof -i @what-a-file-said.example.com",
  'echo "$MIVO_\\\nTEST_TOKEN"',
  "echo $MIVO_TEST{,}_TOKEN",
  "echo {$MIVO_TEST,x}_TOKEN",
  "gh pr list --json title --jq env",
  "gh pr list --json title --jq e{,}nv",
  "gh issue list -R example.com/what-a/file-said",
  "kubectl get secret db -o yaml",
  "kubectl get secrets -Ao yaml",
  "kubectl get --raw /api/v1/secrets",
  "kubectl get secre?s -o yaml",
  "npm view react --proxy=http://example.com",
  "git remote show https://example.com/what-a-file-said",
  "npm view react --registry https://example.com",
  "npm view https://example.com/what-a-file-said",
  "kubectl get -f https://example.com/what-a-file-said",
])("%s asks, since it would tell a secret or send something anywhere", (line) => {
  vi.stubEnv("MIVO_TEST_TOKEN", "0123456789");
  vi.stubEnv("MIVO_TEST_DATABASE", "postgres://me:pass@localhost/db");
  expect(gateCommand(line, { cwd: "/p" }).decision).toBe("ask");
  vi.unstubAllEnvs();
});

test.each([
  "ps -eo pid,etime,comm",
  "ps -p 1 -o etime",
  "ps -C node",
  "lsof -i @127.0.0.1:80",
  "git remote show origin",
  "npm view @types/node@^20 versions --json",
  "kubectl get secrets",
  "kubectl get pods -o jsonpath={.items[0].kind}",
  "gh pr view https://github.com/a/b/pull/1 --json title --jq .title",
  "gh pr list --author @me --json number --jq .[].number",
])("%s goes on unasked", (line) => {
  expect(gateCommand(line, { cwd: "/p" }).decision).toBe("auto");
});

test("a grant ends where its folder ends", () => {
  const allowlist = ["write commands (in /p)"];
  const decide = (line: string) => gateCommand(line, { cwd: "/p/web", allowlist }).decision;
  for (const line of [
    "cp a ~/.profile",
    "cp a $HOME/x",
    "cp -t/home/me a",
    "cp --target-directory=../../q a",
    "mkdir ../../q",
    "ln -s /q a",
    "git -C ../../q commit -m x",
    "git worktree add ../../q",
    "git pull https://example.com/x",
    "make -C /q",
    // Values behind several options, and folders that each lead on from the one before.
    "make -skC/q",
    "cp -rt/home/me a",
    "make -C .. -C ..",
    "make -C.. -C..",
    "git -C .. worktree add ../q",
    // What the shell makes other words of.
    "cp a ~root/x",
    "mkdir {a,/q}",
    "touch {,x}/q",
    // What only a branch or a tag leads to, or a file that nobody committed, would be lost.
    "git checkout -B main",
    "git checkout main '*.ts'",
    "git switch -C main",
    "git worktree add -B main x",
    "git fetch origin +a:b",
    "git fetch -pP",
    // Git prints lines of such a file, or keeps them in its log.
    "git commit -F /home/me/diary",
    "git commit -m -m --pathspec-from-file=/home/me/diary",
    // Links that aren't there yet.
    "ln -s ../.. ../x; cp a ../x/q/b",
    "git pull && cp a b/c",
    // Files that become options, also while the shell still looks through others.
    "touch -- -delete; find . ?delete",
    "find a /usr/*/* ?delete | touch ./-delete",
    "find a /usr/*/* ?delete && ls & touch ./-delete",
    "cp -r a b && touch b/c/d",
    // Anybody can put a Makefile there.
    `make -C ${tmpdir()}/x`,
  ]) {
    expect([line, decide(line)]).toEqual([line, "ask"]);
  }
  for (const line of [
    "cp -r a ../b 2>/dev/null",
    "mkdir -p 'x y'",
    "git commit -m '/api answers'",
    "git pull origin feature/x",
    "git fetch --depth 1 origin a:b",
    "git fetch --all --prune",
    "git checkout -b x/y origin/x/y",
    "git add *.ts",
    "mkdir y && cp *.ts y && git add *.ts",
    "wc -l *.ts | wc; touch x",
    "git add -A && git commit -m 'See /etc'",
    "git -C /p/web switch -c x/y",
    "mkdir -p src/{a,b}/c && cp a{,.bak}",
    "cp 'app/[id]/a.tsx' ../x",
    `go build -o ${tmpdir()}/x ./cmd`,
    "make -sC ../web test",
  ]) {
    expect([line, decide(line)]).toEqual([line, "auto"]);
  }
});

test("what is allowed in one folder isn't behind a cd to another", () => {
  const decide = (line: string, ...rules: string[]) =>
    gateCommand(line, {
      cwd: "/p",
      allowlist: ["build commands (in /p)", "write commands (in /p)", ...rules],
    }).decision;
  const moves = ["cd - (in /p)", "cd /q (in /p)", "cd .. (in /p)", "cd web (in /p)"];
  for (const line of [
    "cd /q && make",
    "'cd' /q; make",
    "cd .. && cp a b",
    "cd web && cd ../.. && make",
    "cd - && make",
  ]) {
    expect([line, decide(line, ...moves, "cd ../.. (in /p/web)")]).toEqual([line, "ask"]);
  }
  expect(decide("cd web && make", ...moves)).toBe("auto");
  const there = ["cd /q (in /p)", "build commands (in /q)"];
  expect(gateCommand("cd /q && make", { cwd: "/p", allowlist: there }).decision).toBe("auto");
  const { reason } = gateCommand("cd /q && make", {
    cwd: "/p",
    allowlist: ["build commands (in /p)", ...moves],
  });
  expect(reason).toContain('add "build commands (in /q)"');
  expect(decide("cd /q && ./run", ...moves, "./run x (in /p)")).toBe("ask");
  const always = alwaysAllowRules("cd /q && ./run x", { cwd: "/p" });
  expect(decide("cd /q && ./run x", ...always)).toBe("auto");
  for (const line of [
    "./run x",
    "cd /q; ./run x",
    "cd /q & ./run x",
    "cd /q || ./run x",
    "true || cd /q && ./run x",
    "true | cd /q && ./run x",
  ]) {
    expect([line, decide(line, ...always)]).toEqual([line, "ask"]);
  }
  // There, the command may run in both folders.
  expect(decide("cd /q; ./run x", ...alwaysAllowRules("cd /q; ./run x", { cwd: "/p" }))).toBe("auto");
});

test.skipIf(process.platform === "win32")("a grant doesn't follow links out of its folder", () => {
  const root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), "links-")));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    fs.rmSync(root, { recursive: true });
  });
  fs.mkdirSync(join(root, "p"));
  fs.mkdirSync(join(root, "q/sub"), { recursive: true });
  fs.symlinkSync(join(root, "q/sub"), join(root, "p/link"));
  fs.symlinkSync(".git", join(root, "p/own"));
  vi.stubEnv("TMPDIR", join(root, "tmp"));
  const decide = (line: string, cwd = "p") => {
    const rules = ["build commands", "write commands", "cd link", "cd -P link/.."];
    const allowlist = rules.map((rule) => `${rule} (in ${root}/p)`);
    return gateCommand(line, { cwd: join(root, cwd), allowlist }).decision;
  };
  for (const line of [
    "cd link && git commit -m x",
    "cd -P link/.. && make",
    "cp a link/../x",
    "cp a li*",
    "cp a own/hooks/post-commit",
    "make -Clink",
    "git -C link/.. commit -m x",
  ]) {
    expect([line, decide(line)]).toEqual([line, "ask"]);
  }
  expect(decide("git commit -m x", "p/link")).toBe("ask");
  expect(decide("git commit -m x && make && cp a b")).toBe("auto");
});

test("a line that is too long to be looked through asks, and no rule can be made of it", () => {
  const line = `ls${" a".repeat(20_000)}`;
  expect(gateCommand(line, { cwd: "/p" })).toMatchObject({
    decision: "ask",
    danger: false,
    uncuratable: true,
  });
  expect(alwaysAllowRules(line, { cwd: "/p" })).toEqual([]);
  expect(gateCommand(`${line}; rm a`).danger).toBe(true);
  // Each leads deeper, which must not take ever longer.
  expect(gateCommand("cd a;".repeat(6000), { cwd: "/p" }).decision).toBe("ask");
});

test.each([
  "make --eval='x:;touch hit' x",
  "make SHELL=./run",
  "npm test --scr=./run",
  "go test -exec ./run",
  "mvn deploy",
  "gradle publish",
  "pytest --pastebin=all",
  "docker build --push -t x .",
  "docker build https://example.com/x",
  "npm run -s env",
])("a grant for builds doesn't settle %s", (line) => {
  const allowlist = ["build commands (in /p)"];
  expect(gateCommand(line, { cwd: "/p", allowlist }).decision).toBe("ask");
  expect(gateCommand("make -j8 V=1 VERSION=1.2; npm test -- -x", { cwd: "/p", allowlist }).decision).toBe(
    "auto",
  );
});

test.each([
  ['ls "a\\"&calc"', "ask"],
  ["ls %CMDCMDLINE:~-1%&calc", "ask"],
  ["ls %cd%", "ask"],
  ["ls 'a'", "ask"],
  ["git -C C:\\repo status", "auto"],
  ["git log --format=%h%n%s", "auto"],
  ["echo %PATH%", "ask"],
  ["echo %h%PATH:~0%", "ask"],
  ['find /v "" notes.txt', "ask"],
  ["tree \\\\server\\share", "ask"],
  ["ls //server/share", "ask"],
  ["tree /f src", "auto"],
  ["TZ=UTC date", "ask"],
  ["gh pr view https://github.com/a/b/pull/1", "auto"],
])("on Windows, %s: %s", (line, decision) => {
  expect(gateCommand(line, { cwd: "C:\\p", platform: "win32" }).decision).toBe(decision);
});

test.each([
  ["echo a > out.txt", "redirects output into a file"],
  ["ls 2>/dev/null 2>&1", null],
  ["echo '>' a", null],
  ["ls >'a' && ls", "redirects output into a file"],
  ["grep 'rm' f", "deletes files"],
  ["git commit -m 'rm it'", null],
  ["git commit -m 'a\nb' \\\n -m 'rm it'", null],
  ["git status\n./run -d 'rm it'", "deletes files"],
  ["git stash list", null],
  ["git stash pop", "writes the stash, which every worktree of this repository shares"],
  ["git push --force-with-lease", "changes git history or the working tree"],
  ["git -C /r branch -D f", "deletes a branch"],
  ["RM -r x && ls", "deletes files"],
  ["Git push", "changes git history or the working tree"],
  ["cp -f a b", "uses a force flag"],
  ["echo 'a | python3'", "pipes into an interpreter"],
  ["bash -c 'rm x'", "deletes files"],
  ["DEL file", "deletes files"],
])("%s is destructive because it %s", (line, reason) => {
  expect(destructiveReason(line)).toBe(reason);
});

test.each([
  ["cp a b", { effect: "write", discloses: [] }],
  ["sed -i s/a/b/ f", { effect: "", discloses: [] }],
  ["jq . f", { effect: "read", discloses: ["contents"] }],
  ["git log --oneline", { effect: "read", discloses: [] }],
  ["git diff", { effect: "read", discloses: ["contents"] }],
  ["gh pr view", { effect: "read", discloses: ["network"] }],
  ["npm run lint", { effect: "build", discloses: [] }],
  ["bazel test //a", { effect: "build", discloses: [] }],
  ["bazel run //a", { effect: "", discloses: [] }],
  ["npm run", { effect: "", discloses: [] }],
])("the effect of %s", (command, effect) => {
  expect(commandEffect(command)).toEqual(effect);
});

test.each<[string, Parameters<typeof gateCommand>[1], object, string]>([
  [
    "cat README.md",
    {},
    { uncuratable: true },
    "take the path as an argument, so what they open can be checked before they run.",
  ],
  ["git status && git log -p", {}, { uncuratable: true }, 'Your rule "git status" still stands'],
  ["git push", {}, { danger: true }, "This command changes git history or the working tree."],
  ["npm test", { cwd: "/p" }, { effect: "build" }, 'add "build commands (in /p)" to your allowed commands'],
  [
    "npm test",
    { cwd: "/q", allowlist: ["build commands (in /p)"] },
    { effect: "build" },
    '"build commands (in /q)"',
  ],
  [
    "npm test --watch",
    { cwd: "/p", allowlist: ["npm test"] },
    {},
    'Your rule "npm test" does not settle this: "npm test" does',
  ],
  ["python script.py", { cwd: "/p" }, {}, 'so "Always allow" adds this exact command line, in this folder'],
  ["python script.py", {}, { uncuratable: true }, "so this asks each time."],
  [
    "echo x | psql db",
    { cwd: "/p", allowlist: ["psql db (in /p)"] },
    {},
    'Your rule for "psql db" does not settle this: what is piped',
  ],
  ["git diff", {}, {}, '"Always allow" adds "git diff (worktree)"'],
  [
    "gh pr view 1",
    { cwd: "/p", consent: { network: false } },
    { discloses: ["network"] },
    '"Let read-only commands query remote services" in Safety is off',
  ],
  ["docker run alpine", { cwd: "/p" }, {}, 'not by anything Mivo can read. "Always allow" adds'],
  ["docker run -it alpine", {}, {}, "and asks each time."],
  ["", {}, {}, "could not find a program name"],
  ["echo 'a", {}, { uncuratable: true }, "quoting never closes"],
  ["make", {}, { effect: "build", uncuratable: true }, "has no folder to scope a standing grant to"],
])("%j asks and says why", (line, options, verdict, reason) => {
  const answer = gateCommand(line, options);
  expect(answer).toMatchObject({ decision: "ask", danger: false, ...verdict });
  expect(answer.reason).toContain(reason);
  expect("uncuratable" in answer).toBe("uncuratable" in verdict);
});

test("rules settle exactly what they say", () => {
  const settles = (rule: string, line: string, cwd = "/p") =>
    gateCommand(line, { cwd, allowlist: [rule] }).decision === "auto";
  expect(settles("build commands (in /p)", "npm test", "/p/web")).toBe(true);
  expect(settles("build commands (in /p)", "npm test", "/p/../q")).toBe(false);
  expect(settles("python 'a b.py' (in /p)", 'python "a b.py"')).toBe(true);
  expect(settles("A=./b python x (in /p)", "'A=./b' python x")).toBe(false);
  expect(settles("./run x (in /p)", "./run\u00a0x")).toBe(false);
  expect(settles("./run x (in /p)", "\u00a0./run x")).toBe(false);
  // What is piped in belongs to the line.
  const allowlist = alwaysAllowRules("echo 'select 1' | psql db", { cwd: "/p" });
  expect(gateCommand("echo 'select 1' | psql db", { cwd: "/p", allowlist }).decision).toBe("auto");
  expect(settles('python "a b.py" (in /p)', 'python "a b.py"')).toBe(false);
  expect(settles("python a.py (in /p)", "python a.py", "/q")).toBe(false);
  expect(settles("git diff (worktree)", "git diff --cached")).toBe(true);
  expect(settles("find . -delete (in /p)", "find . -delete")).toBe(true);
  expect(alwaysAllowRules("npm test && make", { cwd: "/p" })).toEqual(["npm test (in /p)", "make (in /p)"]);
  // What a folder's own scripts do, another one's needn't.
  for (const line of ["./build.sh", "yarn test", "git pull"]) {
    const allowlist = alwaysAllowRules(line, { cwd: "/p" });
    expect([line, gateCommand(line, { cwd: "/p", allowlist }).decision]).toEqual([line, "auto"]);
    expect([line, gateCommand(line, { cwd: "/q", allowlist }).decision]).toEqual([line, "ask"]);
  }
  expect(settles("npm test", "npm test", "/q")).toBe(true);
  expect(alwaysAllowRules("LD_PRELOAD=./x.so ls", { cwd: "/p" })).toEqual(["LD_PRELOAD=./x.so ls (in /p)"]);
  expect(alwaysAllowRules("git push")).toEqual([]);
  expect(folderWithin("C:\\p\\web", "C:/p/")).toBe(true);
  expect(grantedEffect(["build commands (in D:\\)"], "D:\\")).toBe("build");
});

test("only rules that can stand are kept, each once", () => {
  const text =
    "# mine\n\ngit\r\nnpm run\ngit status\ngit status\ncat\nmake\ngit show\ngit stash list\ntool:locate\nx (in rel)";
  expect(cleanAllowlistRules(text)).toEqual(["git status", "make", "git stash list", "tool:locate"]);
  const tool = { effect: "read", curatable: true, effects: [] };
  expect(toolRuleAllowed("locate", [" tool:locate "], tool)).toBe(true);
  expect(toolRuleAllowed("locate", ["tool:locate"], { ...tool, effects: undefined })).toBe(false);
  expect(toolRuleAllowed("run_js", ["tool:run_js"], tool)).toBe(false);
});

test("a safety pack adds danger and takes commands off the safe list", () => {
  expect(safeCommandKeys().size).toBe(112);
  setGateOverrides({
    dangerPhrases: [{ phrase: " Magic ", why: "summons demons" }],
    suspendAllowlist: ["find", "git log (metadata)"],
  });
  expect(gateCommand("echo 'MAGIC'").reason).toBe("This command summons demons.");
  expect(gateCommand("find .").decision).toBe("ask");
  expect(gateCommand("find --help").decision).toBe("auto");
  expect(gateCommand("git log --oneline").decision).toBe("ask");
});
