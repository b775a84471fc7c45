/*
 * Runs run_command with real shells and real git repositories, and checks both its verdict on a
 * command and what the command leaves on disk. The tests share one working folder, made once
 * before them and removed after them, so those that create something in it mostly clean up after
 * themselves. Many prove that something did not happen: they look for a file that the unwanted
 * action would have written. The sandbox tests run only where Linux and bubblewrap are present.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import type { ToolArguments, ToolContext } from "../../../common/tools/toolDefinition.ts";
import { unsharedFolder } from "../../../testing/unsharedFolder.ts";
import { authorizeContract } from "../../safety/contracts/capabilityContracts.ts";
import { contractRegistry } from "../../safety/contracts/contractRegistry.ts";
import { createToolRegistry } from "../registry/toolRegistry.ts";
import { createRunCommandTool } from "./runCommand.ts";

// Outside the temporary folder, where the sandbox lets everything write.
const home = unsharedFolder("mivo-run-command");
/**
 * The folder above it should hold nothing else, so that a test can tell by listing it whether a
 * command wrote outside its working folder.
 */
const work = join(home, "work");
const tool = createRunCommandTool();
/**
 * The context is spread last, so a test can replace the default folder, even by an empty one.
 */
const run = (args: ToolArguments, context: ToolContext = {}) =>
  Promise.resolve(tool.run(args, { defaultCwd: work, ...context }));

beforeAll(() => void mkdirSync(join(work, "src"), { recursive: true }));
afterAll(() => rmSync(home, { recursive: true, force: true }));
// Runs after a failed test too, so a stubbed variable can't reach the next one.
afterEach(() => void vi.unstubAllEnvs());

describe("run_command is judged by", () => {
  // The ending of a reason that is about reading private contents, as opposed to one about the
  // command's form or effect.
  const disclosed = / Its contents would go to the model\.$/;
  // The rows fix which reason wins when several apply. An effect such as a push goes before a
  // private place, and an open quote goes before a doubtful file like .env, but not before a known
  // secret.
  it.each([
    ["what it does", "ls -la", "safe", /allowlist/],
    ["the place that it looks into", "ls ~/.kube", "prompt", disclosed],
    ["the secret that it prints", "cat ~/.aws/credentials", "danger", disclosed],
    ["what it does, before any place", "git push origin ~/.kube", "danger", /^This command (?!.*contents)/],
    ["its open quote, before a doubtful place", "cat 'x .env", "prompt", /quoting never closes/],
    ["its open quote, but for a secret", "cat '~/.aws/credentials", "danger", disclosed],
  ])("%s", (_, command, tier, reason) => {
    // Only the verdict is asked for here; none of these commands is run.
    const verdict = tool.classify?.({ command }, { cwd: work, root: work, home });
    expect(verdict).toEqual({ tier, danger: tier === "danger", reason: expect.stringMatching(reason) });
  });
});

// Each row gives a name, the arguments, the context and the beginning of the expected error. A
// wrongly named argument counts as no command, and a folder of blanks as no folder.
it.each<[string, ToolArguments, ToolContext, string]>([
  ["an open quote", { command: "touch here 'x" }, {}, "error: this command's quoting never closes, "],
  ["no command", { cmd: "ls" }, {}, "error: run_command needs a non-empty `command` argument."],
  ["no folder", { command: "touch here" }, { defaultCwd: " " }, "error: there is no working directory"],
  [
    "a relative folder in none",
    { command: "touch here", cwd: "src" },
    { defaultCwd: "" },
    'error: "src" is a relative path',
  ],
])("run_command refuses %s", async (_, args, context, output) => {
  const result = await run(args, context);
  expect(result).toMatchObject({ exitCode: 1, error: true, aborted: false, cwd: "" });
  expect(result.output.startsWith(output)).toBe(true);
  // Had any "touch here" run in this folder, its file would be listed beside "src".
  expect(readdirSync(work)).toEqual(["src"]);
});

it("run_command works in the call's own folder and tells how it ended", async () => {
  // The relative folder is resolved against the default one, `cat` proves that stdin arrives, and
  // 3 is a code that no ordinary failure here would give.
  const result = await run({ command: "pwd; cat; exit 3", cwd: "src" }, { stdin: "given" });
  expect(result).toMatchObject({ tool: "run_command", exitCode: 3, cwd: join(work, "src") });
  expect(result.output).toBe(`${join(work, "src")}\ngiven`);
  // Without the sandbox setting the result has no sandbox details at all, rather than a note that
  // it was unconfined.
  expect(result.sandbox).toBeUndefined();
  expect(tool.render?.(result)).toMatch(/^\[exit 3\] pwd; cat; exit 3\n.*the command's own text/);
});

it("run_command has git take its own message in place of waiting in an editor", async () => {
  // An editor that exits with failure: if git opened it for the amend, which has no message of its
  // own, the commit would fail.
  vi.stubEnv("EDITOR", "false");
  const cwd = join(work, "src");
  // The identity is given on the command line, so the test doesn't depend on the git settings of
  // the machine.
  const commit = "git -c user.name=a -c user.email=a@b commit --allow-empty";
  const result = await run({ command: `git init -q && ${commit} -qm first && ${commit} --amend`, cwd });
  expect(result).toMatchObject({ exitCode: 0, output: expect.stringContaining("first") });
});

it.runIf(process.platform !== "win32")("a look runs no hooks, and a commit runs its own", async () => {
  // The clone leaves out file contents, so a later log with statistics has to fetch them. With a
  // pack limit of 1 that fetch would set off automatic tidying, and each hook appends its name to
  // "ran" when it is run.
  const setUp = `git init -q other && cd other && git config uploadpack.allowFilter 1 && echo > a && git add a
    git -c user.name=a -c user.email=a commit -qm x; git clone -qn --filter=blob:none "file://$PWD" ../partial; cd ../partial
    git config user.name a; git config user.email a; git config gc.autoPackLimit 1; git config gc.autoDetach false
    for hook in pre-auto-gc reference-transaction pre-commit; do
      echo "#!/bin/sh\necho $hook >> '${work}/partial/ran'" > .git/hooks/$hook; chmod +x .git/hooks/$hook
    done; rm -f ran`;
  expect(await run({ command: setUp })).toMatchObject({ exitCode: 0, output: "" });
  const partial = { cwd: join(work, "partial") };
  // What git lacks here, it fetches first.
  expect((await run({ command: "cd partial && git log --stat" })).output).toContain("1 file changed");
  // No hook may have run, neither at the fetch nor at the tidying that could follow it.
  expect(existsSync(join(work, "partial/ran"))).toBe(false);
  // A commit is no mere look, so its hooks do run. This also shows that the hooks work, without
  // which their silence above would prove nothing.
  await run({ ...partial, command: "git commit -q --allow-empty -m y" });
  expect(readFileSync(join(work, "partial/ran"), "utf8")).toContain("pre-commit");
  for (const name of ["other", "partial"]) rmSync(join(work, name), { recursive: true });
});

// Each row sets a trap that creates "ran" when it is sprung, then gives the look that could spring
// it and a text showing that git got as far as the trap.
it.runIf(process.platform !== "win32").each([
  [
    "a repository that is no part of this one any more",
    `git init -q inner; git config diff.submodule diff
    for text in a b; do echo $text > inner/a; git -C inner add a; (cd inner; $commit -m $text); git add inner; $commit -m $text; done
    git rm -q --cached inner; $commit -m c; git -C inner config diff.external "touch $PWD/ran;"`,
    "git log -p",
    "+Subproject commit",
  ],
  [
    "an address whose program is spelled almost like a known one",
    `git remote add origin "exr::touch $PWD/ran"; git config help.autocorrect immediate`,
    "git remote show origin",
    "transport 'exr' not allowed",
  ],
])("a look runs nothing by %s", async (_, setUp, command, printed) => {
  // A shell variable that the first set-up uses as `$commit`; the shell splits it into words, so
  // it must stay unquoted there.
  const commit = 'commit="git -c user.name=a -c user.email=a commit -q"';
  // Setting up is a run of its own, so that the look afterwards is judged by itself.
  await run({ command: `git init -q outer && cd outer && ${commit}; ${setUp}` });
  expect((await run({ command, cwd: join(work, "outer") })).output).toContain(printed);
  // The printed text alone wouldn't do, since git could print it and still run the program.
  expect(existsSync(join(work, "outer/ran"))).toBe(false);
  rmSync(join(work, "outer"), { recursive: true });
});

it("run_command goes without a sandbox that isn't there, and says why", async () => {
  // The probes report nothing as available, and the context below claims to be Windows, so the
  // case can be tested on any system.
  const unconfined = createRunCommandTool({ probes: async () => false });
  const context = { defaultCwd: work, commandSandboxEnabled: true, platform: "win32" };
  const result = await unconfined.run({ command: "echo out" }, context);
  expect(result).toMatchObject({
    output: "out\n",
    sandbox: { confined: false, reason: expect.stringContaining("Windows AppContainer") },
  });
});

describe.runIf(process.platform === "linux" && existsSync("/usr/bin/bwrap"))("in the sandbox", () => {
  // `touch` is excluded from the sandbox. The tests below show that this frees a command only when
  // all its parts are excluded.
  const sandboxed = { commandSandboxEnabled: true, commandSandboxExcludedCommands: ["touch:*"] };

  it("a command writes in its folder and nowhere else", async () => {
    // A temporary folder that doesn't exist must not keep the sandbox from starting.
    vi.stubEnv("TMPDIR", join(home, "gone"));
    const inside = await run({ command: "echo > made && rm made && echo done" }, sandboxed);
    vi.unstubAllEnvs();
    expect(inside).toMatchObject({
      output: "done\n",
      sandbox: { confined: true, backend: "linux-bubblewrap" },
    });
    expect(inside.sandbox).not.toHaveProperty("violation");

    // `ls` isn't excluded, so the whole line stays confined, `touch` included. It fails with code
    // 1 and the result names the violation.
    const outside = await run({ command: "touch ../out && ls" }, sandboxed);
    expect(outside).toMatchObject({
      exitCode: 1,
      sandbox: {
        confined: true,
        violation: expect.stringContaining("blocked part of this command (“Read-only file system”)"),
      },
    });
    // Neither "out" nor anything else has appeared beside the working folder.
    expect(readdirSync(home)).toEqual(["work"]);
  });

  it("a command writes where the user said, wherever the model lets it run", async () => {
    // Writing is tried in three places: the default folder and the named one allow it, their
    // common parent does not. The command itself runs in "/", which must not become writable by
    // that.
    const named = join(home, "named");
    mkdirSync(named);
    const command = `pwd; echo > "${work}/made"; echo > "${named}/made"; echo > "${home}/made"`;
    // The second named folder doesn't exist, and the command has to run all the same.
    const { output } = await run({ command, cwd: "/" }, { ...sandboxed, named: [named, join(home, "gone")] });
    expect(output).toMatch(/^\/\n\n?.*Read-only file system/);
    expect([work, named, home].map((folder) => existsSync(join(folder, "made")))).toEqual([
      true,
      true,
      false,
    ]);
    for (const place of [join(work, "made"), named]) rmSync(place, { recursive: true });
  });

  it("is no command of which every part was excluded", async () => {
    // The same `touch` as above, now alone: it runs outside the sandbox, may write beside the
    // working folder, and its result has no sandbox details.
    const result = await run({ command: "touch ../free" }, sandboxed);
    expect(result).toMatchObject({ exitCode: 0 });
    expect(result).not.toHaveProperty("sandbox");
    rmSync(join(home, "free"));
  });

  it("a contracted command sees the secrets of its contract only, in the contract's folder", async () => {
    // Two variables that differ only in that the contract names the second, so the output shows
    // which of them got through.
    vi.stubEnv("MIVO_TEST_TOKEN", "hidden");
    vi.stubEnv("MIVO_TEST_GRANTED", "shown");
    const { effective } = authorizeContract(
      {
        version: 1,
        operations: ["run_command", "process.execute"],
        destinations: [work],
        credentials: ["env:MIVO_TEST_GRANTED"],
        network: true,
        delegationDepth: 0,
      },
      { authorization: { id: "a" } },
    );
    // The tool is fetched through the contract's registry, since calling it directly would bypass
    // the contract.
    const contracted = contractRegistry(createToolRegistry([tool]), effective).get("run_command");
    const call = async (args: ToolArguments) => contracted?.run(args, { defaultCwd: work, ...sandboxed });

    const result = await call({ command: "env; pwd", cwd: "src" });
    expect(result).toMatchObject({ exitCode: 0, cwd: join(work, "src"), sandbox: { confined: true } });
    expect(result?.output).toContain("MIVO_TEST_GRANTED=shown");
    expect(result?.output).not.toContain("hidden");
    // ".." leads from the working folder to its parent, outside the contract's only destination.
    // That rejects the call, where an ordinary refusal would return a result with exit code 1.
    await expect(call({ command: "ls", cwd: ".." })).rejects.toMatchObject({
      code: "destination_out_of_scope",
    });
  });
});
