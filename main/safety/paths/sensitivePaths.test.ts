import { execFileSync, spawn } from "node:child_process";
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import {
  argumentPathVerdict,
  commandPathVerdict,
  firstOutsidePath,
  shellPathCandidates,
} from "../commands/argumentPaths.ts";
import {
  assessPathSensitivity,
  classifySensitivePath,
  listSensitivity,
  pathCheckOptions,
  readSensitivity,
} from "./sensitivePaths.ts";

const folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), "sensitive-")));
afterAll(() => fs.rmSync(folder, { recursive: true }));
const at = (name: string) => join(folder, name);

test.each([
  ["~/.ssh/config", "danger"],
  ["C:\\Users\\a\\.AWS\\x", "danger"],
  ["C:\\p\\.env::$DATA", "prompt"],
  [".netrc", "danger"],
  ["netrc.bak", "danger"],
  ["id_ed25519-work", "danger"],
  ["/h/Library/Application Support/Google/Chrome/Default", "danger"],
  ["~/.morvane/config.json", "danger"],
  ["/h/.config/morvane-mivo/settings.json", "danger"],
  ["/h/.config/morvane-mivo/sessions/a/workspace/grep.txt", null],
  ["~/.kube/config", "prompt"],
  ["/h/.config/gh/hosts.yml", "prompt"],
  ["/h/.config/ghostty/config", null],
  [".env.local", "prompt"],
  ["app.env", "prompt"],
  [".env.example", null],
  ["example.env", null],
  ["config.env.sample", null],
  ["src/token.ts", null],
])("%s is %s", (path, tier) => {
  expect(classifySensitivePath(path)?.tier ?? null).toBe(tier);
});

const jwt = `eyJ${"a".repeat(9)}.${"b".repeat(9)}.c`;
test.each([
  ["server.pem", "-----BEGIN CERTIFICATE-----", null],
  ["server.key", "-----BEGIN RSA PRIVATE KEY-----", "danger"],
  ["other.key", "noise", "prompt"],
  ["secrets.json", '{"api_key": "<your key>", "port": 5}', null],
  ["app-secrets.yml", 'password: "$' + '{DB_PASSWORD}"\ntoken: changeme', null],
  ["secrets.yaml", "password: hunter2", "danger"],
  ["secrets.toml", `note = "${jwt}"`, "danger"],
  ["secrets.ini", "port=5", "danger"],
])("%s that holds %s is %s", (name, content, tier) => {
  fs.writeFileSync(at(name), content);
  expect(assessPathSensitivity(name, { cwd: folder })?.tier ?? null).toBe(tier);
});

test("files that can't be looked into are judged by their name", () => {
  expect(assessPathSensitivity(at("gone.key"))?.tier).toBe("prompt");
  expect(assessPathSensitivity(at("private.key"))?.tier).toBe("danger");
  fs.writeFileSync(at("big.pem"), `-----BEGIN CERTIFICATE-----${" ".repeat(4_194_304)}`);
  expect(assessPathSensitivity(at("big.pem"))?.tier).toBe("prompt");
});

test("a file whose every word looks like the start of a token is read once", () => {
  fs.writeFileSync(at("many-secrets.json"), `{"token": "changeme", "x": "${"eyJaaaaaaaa-".repeat(50_000)}"}`);
  expect(assessPathSensitivity(at("many-secrets.json"))).toBeNull();
});

test.skipIf(process.platform === "win32")("a named pipe isn't waited for", () => {
  const pipe = at("pipe-secrets.json");
  execFileSync("mkfifo", [pipe]);
  const writer = spawn("/bin/sh", ["-c", 'sleep 2; : > "$0.late"; : > "$0"', pipe], { stdio: "ignore" });
  expect(assessPathSensitivity(pipe)?.tier).toBe("danger");
  expect(fs.existsSync(`${pipe}.late`)).toBe(false);
  writer.kill();
});

test("a link doesn't hide where it leads", () => {
  fs.mkdirSync(at(".aws"));
  fs.mkdirSync(at("project"));
  fs.writeFileSync(at(".aws/config"), "");
  fs.symlinkSync(at(".aws/config"), at("project/notes"));
  fs.symlinkSync(folder, at("project/up"));
  const options = { cwd: at("project") };
  expect(readSensitivity("notes", { ...options, what: "Reading it" })).toEqual({
    tier: "danger",
    danger: true,
    sensitive: true,
    reason: "This path is inside AWS credentials. Reading it would send its contents to the model.",
  });
  expect(readSensitivity("up/other", options)).toMatchObject({ tier: "prompt" });
  expect(readSensitivity("new/file", options)).toBe("safe");
  expect(readSensitivity("..foo", options)).toBe("safe");
  fs.mkdirSync(at(".aws/sub"));
  fs.symlinkSync(at(".aws/sub"), at("project/sub"));
  expect(commandPathVerdict("cat sub/../config", options)?.tier).toBe("danger");
  expect(commandPathVerdict("cd project && sort notes", { cwd: folder })?.tier).toBe("danger");
});

test.skipIf(process.platform === "win32")(
  "files that a command shows without naming them are looked at",
  () => {
    vi.stubEnv("HOME", at("home"));
    fs.mkdirSync(at("home/.ssh"), { recursive: true });
    fs.mkdirSync(at("home/web/src"), { recursive: true });
    for (const name of [".env", "notes", "../.ssh/x"]) fs.writeFileSync(at(`home/web/${name}`), "");
    fs.symlinkSync(at("home/.ssh/x"), at("home/web/src/link"));
    fs.symlinkSync(at("home"), at("home/web/src/up"));
    for (const place of [
      ".config/gcloud",
      ".config/morvane-mivo",
      "web/odd",
      "web/a src z",
      "old",
      "lib/cookies",
      "work/a",
      "work/b",
    ]) {
      fs.mkdirSync(at(`home/${place}`), { recursive: true });
    }
    for (const name of [".config/morvane-mivo/settings.json", "web/odd/-r", "old/.env", "work/a/.env"]) {
      fs.writeFileSync(at(`home/${name}`), "");
    }
    const tier = (command: string, cwd = at("home/web")) =>
      commandPathVerdict(command, { cwd })?.tier ?? null;
    for (const command of [
      "cat .e*",
      "head .[[:alpha:]]nv",
      "sort .e{n..n}v",
      "cp ./.en? x",
      "cat ~/w*/.e*",
      "cat {.env,notes}",
      "grep -R x .",
      "LC_ALL=C nice grep -R x .",
      "diff --no-dereference . ../old",
      "grep -r x ../old",
    ]) {
      expect([command, tier(command)]).toEqual([command, "prompt"]);
    }
    for (const command of [
      "cat $HOME/.ss?/x",
      "grep -r x ~",
      'cat "$PWD"/src/link',
      "cat {notes,src/link}",
      "grep -rA 3 x ..",
      "grep --directories=recurse x ~",
      "diff -rN ~ /dev/null",
      'diff --from-file="$PWD"/src/link notes',
      "hexdump -fsrc/link notes",
      "cat 0<src/l*",
      "diff -N src .",
      "grep -r x src/up",
      "grep -r x src/u*",
      "rg -g '.*' x ..",
      "rg x ../.config",
      "rg x ../.c*",
      "grep -r x ~/.config/morvane-mivo",
      "git diff src ..",
      "git -C src diff /dev/null link",
      "diff --no-dereference .. ../old",
    ]) {
      expect([command, tier(command)]).toEqual([command, "danger"]);
    }
    expect(tier("grep -r x", at("home"))).toBe("danger");
    expect(tier("grep -r x --exclude-dir web", at("home"))).toBe("danger");
    expect(tier("grep -rn x web", at("home"))).toBeNull();
    expect(tier("grep x *", at("home/web/odd"))).toBe("prompt");
    expect(["a", "b"].map((name) => tier("grep -r x ..", at(`home/work/${name}`)))).toEqual([null, "prompt"]);
    expect(tier("cat $PWD/x", at("home/web/a src z"))).toBe("prompt");
    fs.mkdirSync(at("home/other"));
    vi.stubEnv("HOME", at("home/other"));
    fs.writeFileSync(at("home/other/.netrc"), "");
    expect(tier("grep -r x", at("home/other"))).toBe("danger");
    vi.stubEnv("HOME", at("home"));
    for (const command of [
      "cat *",
      "ls .*",
      "grep -rn x .",
      "diff -r --no-dereference src x",
      "grep x ~/*/notes",
      "rg x ~",
      "rg x ../lib",
      "git diff .",
      "git diff src notes",
    ]) {
      expect([command, tier(command)]).toEqual([command, null]);
    }
    vi.unstubAllEnvs();
  },
);

test.runIf(process.platform === "linux")("a link by way of /proc leads a command elsewhere than us", () => {
  fs.symlinkSync("/proc/self/cwd/secret", at("project/notes.txt"));
  const tier = (command: string) => commandPathVerdict(command, { cwd: at("project") })?.tier ?? null;
  expect(["cat notes.txt", "cat n*.txt", "cat /proc/cpuinfo", "ls notes.txt"].map(tier)).toEqual([
    ...["prompt", "prompt", null, null],
  ]);
  fs.rmSync(at("project/notes.txt"));
});

test("on Windows, nobody looks at another machine's files before the user is asked", () => {
  fs.mkdirSync(at(".netrc"), { recursive: true });
  fs.symlinkSync(at(".netrc"), at("shared"));
  const tier = () => (readSensitivity(`/${at("shared")}`, { cwd: at("project") }) as { tier: string }).tier;
  expect(tier()).toBe("danger");
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  expect(tier()).toBe("prompt");
  platform.mockRestore();
});

test("outside the folder is asked about, but for places that the user named", () => {
  const options = { cwd: "/p/sub", root: "/p", home: "/h", named: ["/other/place"] };
  expect(readSensitivity("/p/a", options)).toBe("safe");
  expect(readSensitivity("/other/place/a", options)).toBe("safe");
  expect(readSensitivity("~/a", options)).toMatchObject({
    reason: expect.stringContaining("outside /p, the folder"),
  });
  expect(readSensitivity("../../a", options)).not.toBe("safe");
  expect(listSensitivity("/h/.ssh", { ...options, root: "/h" })).toBe("safe");
  expect(listSensitivity("/h/.gnupg", { ...options, root: "/h" })).toMatchObject({
    tier: "prompt",
    danger: false,
  });
  expect(readSensitivity("/x", { confinePlaceless: true })).toMatchObject({ tier: "prompt" });
  expect(readSensitivity("/x", {})).toBe("safe");
  // Without a turn's folder, the one that the call brings doesn't make its files inside.
  const placeless = pathCheckOptions({ cwd: "/etc", confinePlaceless: true });
  expect(argumentPathVerdict({ file: "hosts" }, placeless)).toMatchObject({ tier: "prompt" });
});

test("all of the home folder doesn't hold what is hidden there", () => {
  const home = at("own");
  for (const place of [".config/x", "work/.github"]) fs.mkdirSync(join(home, place), { recursive: true });
  const options = { root: home, cwd: home, home, named: [join(home, ".config/x/mine")] };
  const tier = (value: string, more = {}) => {
    const verdict = readSensitivity(value, { ...options, ...more });
    return typeof verdict === "string" ? verdict : verdict.tier;
  };
  expect(["notes", "work/.github/ci.yml", ".config/x/mine/a"].map((value) => tier(value))).toEqual([
    ...["safe", "safe", "safe"],
  ]);
  expect([".config/x/token", "~/.tokenrc", "work/../.config/x/a"].map((value) => tier(value))).toEqual([
    ...["prompt", "prompt", "prompt"],
  ]);
  expect(tier("token", { root: join(home, ".config/x"), cwd: join(home, ".config/x") })).toBe("safe");
});

test("paths are found wherever a call's arguments hold them", () => {
  const options = { cwd: "/p" };
  expect(argumentPathVerdict({ a: [{ output_file: "id_rsa" }] }, options)?.tier).toBe("danger");
  expect(argumentPathVerdict({ profile: "id_rsa", url: "https://x/.ssh/a" }, options)).toBeNull();
  for (const source of [
    "file:///etc/hosts",
    "file:/etc/hosts",
    "file://host/etc/hosts",
    "file:///etc%2Fhosts",
  ]) {
    expect(firstOutsidePath({ source }, options)).toBe(source);
  }
  const many = Array.from({ length: 5000 }, (_, i) => `/p/${i}`);
  expect(argumentPathVerdict(many, options)).toMatchObject({ tier: "prompt", exhausted: true });
  expect(argumentPathVerdict(["/h/.ssh/x", ...many], options)).toMatchObject({ tier: "danger" });
});

test("paths are found in a command's words", () => {
  expect(shellPathCandidates(`scp host:/etc/x "a b" --key='/k' -v http://h:1/x >out`)).toEqual([
    "scp",
    "host:/etc/x",
    "/etc/x",
    "a",
    "b",
    "/k",
    "http://h:1/x",
    "out",
  ]);
  for (const command of [
    "ls ~/.kube && cat ~/.ssh/id_rsa",
    'cat ~/".aws"/config',
    "cat ~/.a\\ws/config|head",
  ]) {
    expect(commandPathVerdict(command, {})?.tier).toBe("danger");
  }
});

test.each([
  ["git commit -am 'Fix credentials lookup'", null],
  ["git commit -m x -F .env", "prompt"],
  ["git commit -m .netrc --pathspec-from-file=.netrc", "danger"],
  ["grep -rn process.env src | head", null],
  ["rg -C 3 'credentials|cookies' src", null],
  ["grep -e x .env", "prompt"],
  ["grep x<.env", "prompt"],
  ["grep -1ex .env", "prompt"],
  ["grep --label -C 3 .env", "prompt"],
  ["rg --ignore-file .env x", "prompt"],
  ["rg x C:\\a\\.aws\\b", "danger"],
  ["git commit --pathspec-from-file=- -m x<.env", "prompt"],
  ["grep ~/.aws/*", "danger"],
  ["cat credentials", "danger"],
])("%s: what is written or searched for is no file", (command, tier) => {
  expect(commandPathVerdict(command, {})?.tier ?? null).toBe(tier);
});
