/*
 * Checks launch wrapping at two levels. The first tests inject the platform, helper lookup, probe
 * state and path resolution, so refusals, the macOS profile and the Windows arguments can be
 * compared on whatever machine runs them. The bubblewrap tests start real commands and judge the
 * sandbox by their output, their errors and what is left on disk. Those share one set of folders
 * and a listening control socket, and the capability probe has to finish before them, because a
 * launch is only wrapped once the helper's state is "usable".
 */
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import {
  chmodSync,
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer, type Server } from "node:net";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { ownSockets } from "../../../common/ownSockets.ts";
import type { ConfinementPolicy } from "../../../common/tools/confinement.ts";
import { unsharedFolder } from "../../../testing/unsharedFolder.ts";
import { commandSandboxPolicy, sandboxExcluded } from "./commandSandbox.ts";
import { type ConfineLaunchOptions, confineLaunch } from "./confineLaunch.ts";
import type { LaunchRequest } from "./confinementBackend.ts";
import { confinementProbeState, probeConfinementNow } from "./confinementProbes.ts";
import { profileString } from "./macosSeatbelt.ts";

/**
 * Shared by the refusal cases, which compare it by identity, so no test may change it.
 */
const launch: LaunchRequest = { command: "/opt/tool/bin/serve", args: ["--port", "1"] };

/** A launch on a machine where the helper is there and works. */
function confined(policy: ConfinementPolicy, more: Partial<ConfineLaunchOptions<LaunchRequest>> = {}) {
  // The overrides in `more` are spread last, so a case can replace a single default, even the
  // launch, and keep the others.
  return confineLaunch({
    launch,
    policy,
    platform: "linux",
    env: { LOCALAPPDATA: "C:\\Data" },
    // The invented path carries the helper's name, so no helper has to be installed.
    lookup: (helper) => `/helpers/${helper}`,
    probeState: () => "usable",
    // Roots stay as written here, so paths of another platform aren't looked up on this disk.
    realpath: (path) => path,
    exists: () => false,
    ...more,
  });
}

/**
 * Leaves out `network`, `process` and `readAll`: the network then counts as wanted, and only
 * declared places may be read.
 */
const writable = (...writableRoots: string[]): ConfinementPolicy => ({ filesystem: { writableRoots } });

describe("confineLaunch", () => {
  // Each row passes the checks that come before its own and stops there. "src" is dropped as
  // relative, which leaves no roots, while the read-only "C:\r" does count as a root and fails
  // only because Windows needs a writable one.
  it.each<[string, ConfinementPolicy, Partial<ConfineLaunchOptions<LaunchRequest>>, string]>([
    ["nothing asked for", {}, {}, "filesystem confinement was not requested"],
    ["relative roots only", writable("src"), {}, "no absolute filesystem roots were declared"],
    [
      "no children on Linux",
      { ...writable("/w"), process: "none" },
      {},
      "Linux bubblewrap does not enforce process:none for a persistent MCP server",
    ],
    ["no helper", writable("/w"), { lookup: () => null }, "Linux bubblewrap (bwrap) is not installed"],
    [
      "a probe that runs still",
      writable("/w"),
      { probeState: () => "pending" },
      "Linux bubblewrap capability probe has not completed",
    ],
    [
      "a command sandbox on Windows",
      commandSandboxPolicy({ folders: ["C:\\w"], tmpdir: "C:\\t" }),
      { platform: "win32" },
      "Windows AppContainer cannot provide the host-wide readAll contract; declare read roots",
    ],
    [
      "Windows without a folder to write",
      { filesystem: { readOnlyRoots: ["C:\\r"] } },
      { platform: "win32" },
      "Windows AppContainer needs at least one absolute writable root",
    ],
  ])("leaves a launch as it is with %s", (_, policy, more, reason) => {
    const result = confined(policy, more);
    // Compared by identity: a refusal hands back the caller's own object, neither wrapped nor
    // copied.
    expect(result.launch).toBe(launch);
    expect(result.enforcement).toMatchObject({ level: "unavailable", backend: "none", reason });
  });

  it("names a folder behind a link both ways on macOS, and quotes hostile names", () => {
    // Unescaped, the quote would end the string in the profile and the rest would be read as a
    // rule that allows everything.
    const folder = '/tmp/a")(allow default)\n';
    const { launch: wrapped } = confined(writable(folder), {
      platform: "darwin",
      // Imitates macOS, where /tmp is a link to /private/tmp. A rule for one spelling alone
      // wouldn't cover the other.
      realpath: (path) => path.replace(/^\/tmp/, "/private/tmp"),
    });
    const profile = wrapped.args[1] as string;
    // With String.raw the backslashes are literal: the quote must arrive as backslash and quote,
    // and the line break as backslash and n.
    expect(profile).toContain(String.raw`(allow file-write* (subpath "/tmp/a\")(allow default)\n"))`);
    expect(profile).toContain(String.raw`(allow file-write* (subpath "/private/tmp/a\")`);
    // Two characters go in, a backslash and a quote. Each gets a backslash before it, and with the
    // enclosing quotes six come out.
    expect(profileString('\\"')).toBe(String.raw`"\\\""`);
  });

  it("gives the Windows helper its folders and the command", () => {
    const { launch: wrapped, enforcement } = confined(
      { ...writable("C:\\w"), network: false },
      { platform: "win32", launch: { command: "serve.exe", args: ["-v"] } },
    );
    // The policy names no starting folder, so its one writable root appears as `--cwd` too. The
    // state folder is built from LOCALAPPDATA in the injected env. What follows the bare `--`
    // belongs to the command, so "-v" isn't taken for an option of the helper.
    expect(wrapped.args).toEqual([
      ...["--state-dir", "C:\\Data\\Morvane Mivo\\Sandbox", "--cwd", "C:\\w", "--write-root", "C:\\w"],
      ...["--", "serve.exe", "-v"],
    ]);
    expect(enforcement.scope.network).toBe("denied");
  });
});

describe("sandboxExcluded", () => {
  // Every command on the line needs an entry. In "git log | grep x" nothing names grep, so the
  // sandbox stays. "git:status" doesn't cover push, while "git:*" covers any operation. ":x" and
  // "" have no program name and are dropped, which leaves "make:test" to match. An empty line has
  // no commands and so isn't excluded.
  it.each([
    ["docker ps", ["docker:*"], true],
    ["make test && ls", ["make:*"], false],
    ["git status && git log", ["git:*"], true],
    ["git log | grep x", ["git:*"], false],
    ["git push", ["git:status"], false],
    ["make test", [":x", "", "make:test"], true],
    // A line that a shell could read otherwise, or a variable that loads code, keeps the sandbox.
    ["make test > /etc/x", ["make:*"], false],
    ["LD_PRELOAD=./x.so make test", ["make:*"], false],
    ["", ["make:*"], false],
  ])("%j with %j: %s", (line, excluded, expected) => {
    expect(sandboxExcluded(line, excluded)).toBe(expected);
  });
});

/**
 * Without bwrap at this path the tests below are skipped, as they need the real helper.
 */
const hasBubblewrap = process.platform === "linux" && existsSync("/usr/bin/bwrap");

describe.runIf(hasBubblewrap)("bubblewrap", () => {
  // Outside /tmp, which the sandbox treats in its own way.
  const home = unsharedFolder("mivo-confined");
  const work = join(home, "work");
  // Lies beside `work`, not in it, so it shows whether a command can read or write outside its
  // roots.
  const secret = join(home, "secret.txt");
  const inTmp = mkdtempSync(join(tmpdir(), "mivo-confined-"));
  const socket = join(home, "control.sock");
  let server: Server;

  beforeAll(async () => {
    // Has to come first: `run` uses the real probe state, and confineLaunch refuses a helper whose
    // probe hasn't completed.
    expect(await probeConfinementNow()).toBe(true);
    expect(confinementProbeState("/usr/bin/bwrap")).toBe("usable");
    mkdirSync(work);
    writeFileSync(secret, "hidden");
    // Whoever connects gets "reached", so a command's output tells whether it got through to the
    // socket.
    server = createServer((client) => client.end("reached"));
    await new Promise<void>((listening) => server.listen(socket, listening));
  });
  afterAll(() => {
    server.close();
    rmSync(home, { recursive: true, force: true });
    rmSync(inTmp, { recursive: true, force: true });
  });

  // Wraps a shell script with the real backend and runs it to its end. In the last parameter
  // `command` replaces the shell, and every other key becomes an environment variable of the
  // launch.
  function run(
    script: string,
    policy: ConfinementPolicy,
    { command: shell = "/bin/sh", ...env }: Record<string, string> = {},
  ) {
    const result = confineLaunch<LaunchRequest>({
      launch: { command: shell, args: ["-c", script], env: { PATH: "/usr/bin:/bin", ...env } },
      policy,
      controlSocket: socket,
    });
    // A refused launch comes back unwrapped, and the script would then run on the host without a
    // sandbox. This stops the test before that.
    expect(result.enforcement.level).toBe("partial");
    const { command, args, callFilter = "" } = result.launch;
    const filter = join(home, "filter");
    writeFileSync(filter, callFilter);
    // Opened anew after the write, so the child reads the filter from its first byte. As the
    // fourth stdio entry it becomes descriptor 3 there.
    const pipe = openSync(filter, "r");
    const { stdout, stderr, status } = spawnSync(command, args, {
      env: result.launch.env,
      encoding: "utf8",
      timeout: 15_000,
      stdio: ["pipe", "pipe", "pipe", pipe],
    });
    // spawnSync has waited for the child, so nobody reads from this descriptor any more.
    closeSync(pipe);
    return { stdout, stderr, status };
  }

  it("lets a command write its folders and nothing else", () => {
    const policy = commandSandboxPolicy({ folders: [work], tmpdir: inTmp });
    // The semicolons let the later parts run whatever the earlier ones did. The write to the
    // secret comes last, so its failure decides the exit status.
    const script = `echo a > ${work}/in && echo b > ${inTmp}/in; cat ${secret}; echo c > ${secret}`;
    const { stdout, stderr, status } = run(script, policy);
    expect(stdout).toBe("hidden");
    expect(stderr).toContain("Read-only file system");
    expect(status).not.toBe(0);
    expect(readFileSync(join(work, "in"), "utf8")).toBe("a\n");
    expect(readFileSync(join(inTmp, "in"), "utf8")).toBe("b\n");
    expect(readFileSync(secret, "utf8")).toBe("hidden");
  });

  it("hides the host, binds single files, and keeps /tmp closed but for its roots", () => {
    const file = join(inTmp, "given.txt");
    writeFileSync(file, "given");
    const policy = { filesystem: { readOnlyRoots: [file], writableRoots: [work] } };
    const script = `cat ${file}; cat ${secret}; echo x > ${inTmp}/new; echo x > ${file}; pwd`;
    const { stdout, stderr } = run(script, policy);
    // The file has no line break at its end, so the output of `pwd` follows directly. It also
    // shows that the command starts in its writable root.
    expect(stdout).toBe(`given${work}\n`);
    // The order matters: the secret isn't there at all, then a new file in the temp folder is
    // refused, then a write to the file that was given for reading.
    expect(stderr).toMatch(/No such file[\s\S]*Read-only file system[\s\S]*Read-only file system/);
  });

  it("works in folders that are reached by a link", () => {
    const link = join(home, "link");
    mkdirSync(join(work, "below"));
    symlinkSync(work, link);
    for (const cwd of [link, join(link, "below")]) {
      // The relative name tests the starting folder as well: the write works only if the command
      // starts in a writable place.
      const script = "echo a > linked && cat linked";
      expect(run(script, commandSandboxPolicy({ folders: [cwd], tmpdir: inTmp })).stdout).toBe("a\n");
      expect(run(script, { filesystem: { readOnlyRoots: [home], writableRoots: [cwd] } }).stdout).toBe("a\n");
    }
  });

  it("lets a command replace what was named in its folder, but not lead it elsewhere", () => {
    const [note, deep] = [join(work, "note"), join(work, "deep")];
    mkdirSync(join(deep, "named"), { recursive: true });
    writeFileSync(note, "old");
    // The policy is built anew for each run, so the second one sees the link that the first has
    // left.
    const runThere = (script: string) =>
      run(script, commandSandboxPolicy({ folders: [work, note, join(deep, "named")], tmpdir: inTmp }));
    // `sed -i` puts a new file in the place of the old, and `rm -r` removes the named folder.
    // Neither would work on a path that is itself a mount point, so roots inside `work` can't be
    // mounted separately.
    const script = `sed -i s/old/new/ ${note} && cat ${note} && rm -r ${deep} && mkdir ${deep} && ln -s ${home} ${deep}/named`;
    expect(runThere(script)).toMatchObject({ stdout: "new", status: 0 });
    // `named` now leads to `home`, which lies outside `work`, so the policy drops it. Kept as a
    // writable root, it would open the secret to writing.
    expect(runThere(`echo x > ${secret}`).stderr).toContain("Read-only file system");
  });

  it("keeps its own devices and processes whatever is a root", () => {
    // The file `outer` holds the process number of this test. That number must be missing from the
    // sandbox's /proc, while process 1 is there.
    const script = "echo a > /dev/null && ls -d /proc/1 && test ! -e /proc/$(cat outer) && echo apart";
    writeFileSync(join(work, "outer"), String(process.pid));
    const named = { readAll: true, writableRoots: [work, "/dev/null", "/proc", "/proc/self"] };
    for (const filesystem of [{ writableRoots: ["/"] }, { readOnlyRoots: ["/"] }, named]) {
      expect(run(`cd ${work}; ${script}`, { filesystem }).stdout).toBe("/proc/1\napart\n");
    }
  });

  it("doesn't show the home folder for a program that lies in it", () => {
    // This is the user's real home folder, so the process number keeps parallel runs apart and the
    // copy is removed even when an expectation fails.
    const command = join(homedir(), `.mivo-sh-${process.pid}`);
    copyFileSync("/bin/sh", command);
    chmodSync(command, 0o755);
    try {
      const { stdout, stderr } = run(`echo ran; cat ${secret}`, writable(work), { command });
      expect([stdout, stderr]).toEqual(["ran\n", expect.stringContaining("No such file")]);
    } finally {
      rmSync(command);
    }
  });

  it("cuts the network when it isn't wanted", () => {
    // The first two lines of /proc/net/dev are headings, so this counts the interfaces. Without
    // network only loopback is left, which gives 1.
    const interfaces = "tail -n +3 /proc/net/dev | wc -l";
    expect(run(interfaces, { ...writable(work), network: false }).stdout.trim()).toBe("1");
    const outside = execFileSync("/bin/sh", ["-c", interfaces], { encoding: "utf8" });
    expect(run(interfaces, writable(work)).stdout).toBe(outside);
  });

  it("doesn't let a command reach the program's own control socket", () => {
    const connect = `const c = require("net").connect("${socket}"); c.on("data", (d) => console.log(String(d))); c.on("error", (e) => console.log(e.code))`;
    const policy = commandSandboxPolicy({ folders: [work], tmpdir: inTmp });
    // The policy lets the command read the whole host, so without special treatment of this path
    // it would print "reached".
    expect(run(`${process.execPath} -e '${connect}'`, policy).stdout).toMatch(/^E(?:CONNREFUSED|NOTSOCK)/);
  });

  it("hides the services that would run a command outside, and leaves those that sign", async () => {
    const runtime = join(home, "runtime");
    const terminals = join(inTmp, `tmux-${process.getuid?.()}`);
    const inside = join(runtime, "work");
    for (const folder of [inside, terminals, join(runtime, "gnupg")]) mkdirSync(folder, { recursive: true });
    // Four kinds of place: the session bus, a tmux server, the Docker socket named by DOCKER_HOST,
    // and one that the program itself registers as its own.
    const hidden = [
      join(runtime, "bus"),
      join(terminals, "default"),
      join(home, "docker.sock"),
      join(inTmp, "own"),
    ];
    const shown = [join(runtime, "agent"), join(runtime, "gnupg/agent")];
    const servers = [...hidden, ...shown].map((path) =>
      createServer((client) => client.end("reached")).listen(path),
    );
    // A socket that doesn't listen yet would also answer "no", and the hidden ones would pass for
    // the wrong reason.
    await Promise.all(servers.map((server) => once(server, "listening")));
    // confineLaunch derives the service places from process.env when none are passed, so these
    // have to be set before `run`.
    vi.stubEnv("XDG_RUNTIME_DIR", runtime);
    const agent = join(home, "agent-link");
    symlinkSync(shown[0] as string, agent);
    vi.stubEnv("SSH_AUTH_SOCK", agent);
    vi.stubEnv("DOCKER_HOST", `unix://${hidden[2]}`);
    vi.stubEnv("TMUX_TMPDIR", inTmp);
    ownSockets.add(hidden[3] as string);
    try {
      const script = `for (const path of ${JSON.stringify([...hidden, ...shown])})
        require("net").connect(path).on("error", () => console.log("no")).on("connect", function () { console.log("yes"); this.destroy(); })`;
      // `inside` lies in the runtime folder whose bus is hidden, and must still be writable.
      const folders = [home, inside];
      // The connections finish in any order, so the answers are sorted and counted: four times
      // "no" and twice "yes".
      const command = `${process.execPath} -e '${script}' | sort | uniq -c; echo a > ${inside}/in`;
      expect(run(command, commandSandboxPolicy({ folders, tmpdir: inTmp })).stdout).toMatch(
        /^ +4 no\n +2 yes\n$/,
      );
      expect(readFileSync(join(inside, "in"), "utf8")).toBe("a\n");
      // What the user names is meant.
      const named = commandSandboxPolicy({ folders: [home, hidden[2] as string], tmpdir: inTmp });
      // Naming the Docker socket as a folder moves it from one side to the other, which makes
      // three of each.
      expect(run(command, named).stdout).toMatch(/^ +3 no\n +3 yes\n$/);
    } finally {
      // The environment and the socket set outlive this test, so they are restored even after a
      // failure.
      vi.unstubAllEnvs();
      ownSockets.delete(hidden[3] as string);
      for (const server of servers) server.close();
    }
  });

  it("leaves a command no rights of root, by which it could undo the sandbox", () => {
    for (const policy of [writable(work), commandSandboxPolicy({ folders: [work], tmpdir: inTmp })]) {
      // All zeros in CapEff mean no capability is in effect. core_pattern can name a program that
      // the kernel starts outside the sandbox, so it mustn't be writable.
      const script = "grep CapEff /proc/self/status; test -w /proc/sys/kernel/core_pattern || echo closed";
      expect(run(script, policy).stdout).toMatch(/\t0+\nclosed\n$/);
    }
  });

  it("hides the control socket also when it is only made after the command's start, and nothing else there", async () => {
    const controlFolder = join(home, ".morvane");
    const [credentials, link, inner, later] = ["credentials", "link", "inner", "mivo-mcp.sock"].map((name) =>
      join(controlFolder, name),
    ) as [string, string, string, string];
    mkdirSync(inner, { recursive: true });
    writeFileSync(credentials, "key");
    symlinkSync(secret, link);
    // Calls confineLaunch directly, because `run` blocks until the command ends and the socket has
    // to be made while it waits at `read go`.
    const { launch } = confineLaunch({
      launch: {
        command: "/bin/sh",
        args: [
          "-c",
          `cat ${credentials} ${link}; echo a > ${inner}/in; echo; read go; ls ${controlFolder}; echo x > ${link}; echo x > ${controlFolder}/new`,
        ],
      },
      policy: { filesystem: { readAll: true, writableRoots: [inner] } },
      controlSocket: later,
    });
    const command = spawn(launch.command, launch.args);
    const output = text(command.stdout);
    const errors = text(command.stderr);
    // The first output proves that the command has started, so the socket below is certainly made
    // later.
    await once(command.stdout, "readable");
    const other = createServer().listen(later);
    await once(other, "listening");
    command.stdin.end("go\n");
    // Both files are read, the second through its link, and `ls` shows everything in the folder
    // but the socket.
    expect(await output).toBe("keyhidden\ncredentials\ninner\nlink\n");
    // One refusal is for the write through the link to the secret, the other for the new file
    // beside it. The write in `inner` succeeds.
    expect((await errors).match(/Read-only file system/g)).toHaveLength(2);
    expect(readFileSync(join(inner, "in"), "utf8")).toBe("a\n");
    other.close();
  });

  it("lets commands open sockets without a file, but nobody who doesn't see the host", async () => {
    const name = `mivo-${randomUUID()}`;
    // A name that starts with a zero byte has no file, so hiding paths can't keep a command from
    // it. The doubled backslash leaves the escape for the child's own script to read.
    const other = spawn(process.execPath, [
      "-e",
      `require("net").createServer((c) => c.end("reached")).listen("\\0${name}", () => console.log("listening"))`,
    ]);
    try {
      await once(other.stdout, "data");
      const connect = `const c = require("net").connect("\\0${name}"); c.on("data", (d) => console.log(String(d))); c.on("error", (e) => console.log(e.code))`;
      const script = `${process.execPath} -e '${connect}'`;
      const writableRoots = [work];
      expect(run(script, { filesystem: { readAll: true, writableRoots } }).stdout).toBe("reached\n");
      // Node itself has to be declared here, or the script couldn't start without sight of the
      // host.
      const readOnlyRoots = [process.execPath];
      expect(run(script, { filesystem: { readOnlyRoots, writableRoots } }).stdout).toBe("EPERM\n");
      // Of these, the second kind can be connected to others.
      const pairs = `perl -MSocket -e 'print socketpair(A, B, AF_UNIX, $_, 0) ? "pair" : "none" for SOCK_STREAM, SOCK_DGRAM'`;
      expect(run(pairs, writable(work)).stdout).toBe("pairnone");
    } finally {
      other.kill();
    }
  });

  it("loads a launch's libraries only inside", () => {
    const { launch: wrapped } = confineLaunch({
      launch: { command: "/bin/true", args: [], env: { LD_PRELOAD: "./evil.so", LANG: "C" } },
      policy: writable(work),
    });
    // The helper runs outside the sandbox and would load such a library there, so the variable is
    // taken from its environment. The next expectation shows that the command inside still gets
    // its own.
    expect(wrapped.env).toEqual({ LANG: "C" });
    expect(run("echo $LD_LIBRARY_PATH", writable(work), { LD_LIBRARY_PATH: "/x" }).stdout).toBe("/x\n");
  });
});
