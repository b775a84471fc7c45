import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { filterLoginEnv, importLoginShellEnv } from "./loginShellEnv.ts";
import { findOnPath } from "./searchPath.ts";
import { childProcessEnv, dotnetFailureHint, shellInvocation } from "./shellEnvironment.ts";

/**
 * No file exists here unless a test says so, which keeps a .NET folder of the machine from adding
 * DOTNET_ROOT.
 */
const linux = { platform: "linux" as const, home: "/home/u", exists: () => false };

test("children find the user's programs, and their own settings win", () => {
  const env = childProcessEnv({
    ...linux,
    baseEnv: {
      PATH: "./node_modules/.bin:.:/usr/bin",
      LD_LIBRARY_PATH: ":/cuda/lib;lib;/x:",
      GOROOT: "/base",
      CDPATH: "/elsewhere",
    },
    overrides: { java_home: "/mine" },
    loginEnv: { PATH: "/home/u/.cargo/bin:/usr/bin", JAVA_HOME: "/theirs", PYENV_ROOT: "/p" },
  });
  // The relative folders "./node_modules/.bin" and "." are gone, and /usr/bin stays only at its
  // first place. LD_LIBRARY_PATH loses its empty and relative entries, and CDPATH is left out. The
  // override java_home displaces the login shell's JAVA_HOME despite the other capitalisation.
  expect(env).toEqual({
    PATH: "/opt/homebrew/bin:/usr/local/bin:/usr/bin:/home/u/.cargo/bin:/home/u/.local/bin:/home/u/bin:/home/u/.dotnet/tools",
    LD_LIBRARY_PATH: "/cuda/lib:/x",
    GOROOT: "/base",
    java_home: "/mine",
    PYENV_ROOT: "/p",
  });
  const windows = childProcessEnv({
    ...linux,
    platform: "win32",
    home: "C:\\u",
    baseEnv: { Path: "C:\\a", PATH: "C:\\b" },
    loginEnv: {},
  });
  // Windows ignores the case of names, so two spellings must not both reach a child.
  expect(Object.keys(windows)).toEqual(["Path"]);
});

test("the program's own keys go to nobody who isn't given them", () => {
  const keys = { MORVANE_API_KEY: "k", MORVANE_MANAGEMENT_REFRESH_TOKEN: "r", MORVANE_BASE_URL: "u" };
  const env = childProcessEnv({
    ...linux,
    baseEnv: keys,
    overrides: { MORVANE_API_KEY: "given" },
    loginEnv: {},
  });
  // An override is a deliberate gift, so the key arrives with the given value. The base address is
  // no secret and is inherited.
  expect(env).toMatchObject({ MORVANE_API_KEY: "given", MORVANE_BASE_URL: "u" });
  expect(env).not.toHaveProperty("MORVANE_MANAGEMENT_REFRESH_TOKEN");
  expect(childProcessEnv({ ...linux, baseEnv: keys, loginEnv: {} })).not.toHaveProperty("MORVANE_API_KEY");
});

test("a .NET of the user's own is pointed at", () => {
  const exists = (path: string) => path === "/home/u/.dotnet/shared/Microsoft.NETCore.App";
  expect(childProcessEnv({ ...linux, exists, baseEnv: {}, loginEnv: {} }).DOTNET_ROOT).toBe(
    "/home/u/.dotnet",
  );
  expect(dotnetFailureHint("You must install .NET", { ...linux, exists, env: {} })).toContain(
    "set DOTNET_ROOT=/home/u/.dotnet",
  );
  expect(dotnetFailureHint("other", linux)).toBe("");
});

test("no secrets are taken from the login shell", () => {
  // Six more than filterLoginEnv keeps.
  const homes = Array.from({ length: 70 }, (_, i) => [`A${i}_HOME`, "/x"] as [string, string]);
  const kept = filterLoginEnv(
    new Map([
      ["GITHUB_TOKEN", "t"],
      ["AWS_SECRET_DIR", "s"],
      ["LD_LIBRARY_DIR", "l"],
      ["Path", "/p"],
      ["B_HOME", " "],
      ...homes,
    ]),
  );
  // "Path" comes out as PATH without using up one of the 64 places, and the blank B_HOME is
  // dropped.
  expect(Object.keys(kept)).toEqual(["PATH", ...homes.slice(0, 64).map(([name]) => name)]);
});

test("the login shell is asked, whatever it prints before", async () => {
  const folder = fs.mkdtempSync(join(tmpdir(), "login-"));
  // Writes an executable script that plays the login shell. It gets "-ilc" as its first argument
  // and the command to run as its second.
  const shell = (name: string, body: string) => {
    fs.writeFileSync(join(folder, name), `#!/bin/sh\n${body}\n`, { mode: 0o755 });
    return join(folder, name);
  };
  const logs: string[] = [];
  const ask = (SHELL: string, timeoutMs = 5000) =>
    importLoginShellEnv({
      env: { SHELL, PATH: process.env.PATH },
      timeoutMs,
      onLog: (line) => logs.push(line),
    });
  try {
    // The greeting comes before the marker, so its "A_HOME=no" must not be taken for a variable.
    // Evaluating "$2" runs the import's own command with A_HOME exported.
    const friendly = shell("ok", 'echo "Welcome! A_HOME=no"; A_HOME=/a; export A_HOME; eval "$2"');
    expect(await ask(friendly)).toMatchObject({ source: "shell", shell: friendly, env: { A_HOME: "/a" } });
    expect((await ask(shell("failing", "exit 1"))).source).toBe("none");
    expect((await ask(shell("slow", "sleep 30"), 50)).source).toBe("none");
    // Refused by its name before anything is started, hence without a line in the log.
    expect((await ask("/usr/bin/false")).source).toBe("none");
    expect((await ask(join(folder, "missing"))).source).toBe("none");
    // The killed shell and the missing one end only now; neither may be told again.
    await ask(friendly);
    // The comparison is exact: a second line for the killed shell, or one for the missing shell,
    // would fail it.
    expect(logs).toEqual([
      `login shell environment: ${folder}/failing exited 1 without an environment`,
      `login shell environment: ${folder}/slow did not answer within 50ms`,
    ]);
  } finally {
    fs.rmSync(folder, { recursive: true });
  }
});

test("programs are found with their endings, in the folders' order", () => {
  const exists = (path: string) => path === "C:\\b\\x.exe" || path === "/usr/local/bin/x" || path === "/a/x";
  // PATHEXT isn't set, so the default endings apply, and "x" is found as x.exe in the second
  // folder.
  expect(findOnPath("x", { platform: "win32", env: { Path: "C:\\a;C:\\b" }, exists })).toBe("C:\\b\\x.exe");
  // /a/x exists as well, but the extra folders come before PATH.
  expect(findOnPath("x", { platform: "linux", env: { PATH: "/a" }, exists })).toBe("/usr/local/bin/x");
  const login = { env: { PATH: "/b" }, extraDirs: [], loginPath: "/c:/a" };
  // The login shell's path is searched after PATH, which holds no match here.
  expect(findOnPath("x", { platform: "linux", ...login, exists })).toBe("/a/x");
  // The outer quotes are for cmd.exe, which with "/s" strips just the first and the last and
  // leaves those around b alone.
  expect(shellInvocation('a "b"', { platform: "win32", env: {} })).toEqual({
    file: "cmd.exe",
    args: ["/d", "/s", "/v:off", "/c", '"a "b""'],
    verbatim: true,
  });
  expect(() => shellInvocation("a\nb", { platform: "win32" })).toThrow("only the first line");
  // cmd.exe can't take a network path as its current folder.
  expect(() => shellInvocation("a\n", { platform: "win32", cwd: "\\\\server\\a" })).toThrow("network folder");
});
