import { execFile, spawn } from "node:child_process";
import fs from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, expect, test } from "vitest";
import { renderCommandResult } from "../files/toolResults.ts";
import { createSpawner } from "./backgroundSpawner.ts";
import { truncateOutput } from "./outputBounds.ts";
import { shellQuote } from "./shellQuote.ts";
import { execCommand, spawnCommand } from "./shellRunner.ts";

const folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), "shell-")));
afterAll(() => fs.rmSync(folder, { recursive: true }));

test("a command's output, status and input pass through", async () => {
  const chunks: string[] = [];
  const result = await spawnCommand(
    { command: "cat; printf 'é%s' $X; echo bad >&2; exit 3", cwd: folder, env: { X: "1" } },
    { stdin: "in ", onOutput: (chunk) => chunks.push(chunk), keepStdout: true },
  );
  expect(result).toMatchObject({ cwd: folder, exitCode: 3, output: "in é1\nbad\n", stdout: "in é1" });
  expect(chunks.join("").length).toBe(9);
  const unread = await spawnCommand({ command: "exit 0", cwd: folder }, { stdin: "x".repeat(1_000_000) });
  expect(unread.exitCode).toBe(0);
});

test.each([
  ["with its shell", "trap '' TERM;"],
  ["after its shell has ended", ""],
])("stopping ends the whole tree, also what resists %s", async (name, trap) => {
  const stop = new AbortController();
  const pidFile = join(folder, `pid ${name}`);
  const command = `${trap} (trap '' TERM; sleep 60) & echo $! > '${pidFile}'; wait; sleep 60`;
  const run = spawnCommand({ command, cwd: folder }, { signal: stop.signal });
  while (!fs.existsSync(pidFile) || !fs.readFileSync(pidFile, "utf8"))
    await new Promise((r) => setTimeout(r, 10));
  stop.abort();
  expect(await run).toMatchObject({ exitCode: null, aborted: true, timedOut: false });
  const pid = Number(fs.readFileSync(pidFile, "utf8"));
  const state = () => {
    try {
      return fs.readFileSync(`/proc/${pid}/stat`, "utf8").split(" ")[2];
    } catch {
      return "gone";
    }
  };
  await expect.poll(state).toMatch(/gone|Z/);
});

test.each([
  ["the time is up", "sleep 9", { timeoutMs: 50 }, { exitCode: null, timedOut: true, output: "" }],
  ["there is too much output", "yes", { maxBuffer: 1000 }, { exitCode: 1, timedOut: false }],
  ["a child keeps the output open", "echo a; sleep 5 &", {}, { exitCode: 0, output: "a\n" }],
])("a run ends when %s", async (_, command, options, expected) => {
  expect(await spawnCommand({ command, cwd: folder }, options)).toMatchObject(expected);
});

test("a server that a command left running may go on printing", async () => {
  const go = join(folder, "go");
  const server = `while [ -d '${folder}' ] && [ ! -e '${go}' ]; do sleep 0.02; done; echo a; echo b; echo up > '${go}'`;
  expect(await spawnCommand({ command: `(${server}) &`, cwd: folder })).toMatchObject({ exitCode: 0 });
  fs.writeFileSync(go, "");
  await expect.poll(() => fs.readFileSync(go, "utf8"), { timeout: 4000 }).toBe("up\n");
});

test("what resists a stop doesn't outlive the program", async () => {
  const script = `
    import { rolldown } from "rolldown";
    const bundle = await rolldown({ input: ${JSON.stringify(join(import.meta.dirname, "shellRunner.ts"))}, platform: "node" });
    const { output } = await bundle.generate({ format: "esm", codeSplitting: false });
    const { spawnCommand } = await import("data:text/javascript," + encodeURIComponent(output[0].code));
    const stop = new AbortController();
    const command = "trap '' TERM; echo $$; while :; do sleep 0.1; done";
    void spawnCommand({ command }, { signal: stop.signal, onOutput(pid) {
      process.stdout.write(pid);
      stop.abort();
      process.exit();
    } });`;
  const { stdout } = await promisify(execFile)(process.execPath, ["--input-type=module", "-e", script]);
  const pid = Number(stdout);
  expect(pid).toBeGreaterThan(0);
  const isGone = () =>
    !fs.existsSync(`/proc/${pid}`) || /^State:\tZ/m.test(fs.readFileSync(`/proc/${pid}/status`, "utf8"));
  await expect.poll(isGone).toBe(true);
});

test("a run whose stop signal isn't let through goes on until it ends or is given up", async () => {
  const spawnGuarded = ((...args: Parameters<typeof spawn>) => {
    const child = spawn(...args);
    // What a program of another user answers to a signal.
    setTimeout(() => child.emit("error", new Error("kill EPERM")), 20);
    return child;
  }) as typeof spawn;
  const request = { command: "sleep 0.2; echo done", cwd: folder };
  expect(await spawnCommand(request, { spawn: spawnGuarded })).toMatchObject({ output: "done\n" });
  const server = createSpawner({ spawnImpl: spawnGuarded })(request);
  await expect.poll(() => server.running).toBe(false);
  expect(server.output()).toBe("done\n");
});

test("nothing starts after a stop, and a missing folder is named", async () => {
  const marker = join(folder, "ran");
  const result = await execCommand(
    { command: `touch ${marker}`, cwd: folder },
    { signal: AbortSignal.abort() },
  );
  expect(result).toMatchObject({ aborted: true, output: "(cancelled before it ran)" });
  expect(fs.existsSync(marker)).toBe(false);
  const gone = await execCommand({ command: "ls", cwd: join(folder, "gone") });
  expect(gone).toMatchObject({
    exitCode: 1,
    output: expect.stringMatching(/^the working directory does not exist: /),
  });
});

test("long output is cut for the model and kept whole in a file", async () => {
  const workspaceDir = join(folder, "workspace");
  const result = await execCommand({ command: "seq 1 10000", cwd: folder }, { workspaceDir });
  const [, path = ""] = /full output saved to (.*)\]…/.exec(result.output) ?? [];
  expect(path).toMatch(/workspace\/command-[\w-]+\.txt$/);
  expect(fs.readFileSync(path, "utf8").length).toBe(48_894);
  expect(result.output.length).toBeLessThanOrEqual(24_000);
  expect(result.output.endsWith("10000\n")).toBe(true);
});

const stop = new AbortController();
test.each([
  ["is stopped", {}, /^\[exit \d+\] yes\nThis command was stopped because it printed/],
  [
    "was stopped by the user",
    { signal: stop.signal, onOutput: () => stop.abort() },
    /^\[cancelled by user\] yes\nThis command printed/,
  ],
])(
  "a command that floods its output %s and says so, with what it printed until then",
  async (_, limits, head) => {
    const options = { ...limits, workspaceDir: join(folder, "flooded") };
    const result = await execCommand({ command: "trap '' TERM; yes; yes", cwd: folder }, options);
    const [, path = ""] = /more than 8 MiB\. .* saved in (.*)\.$/.exec(result.notice ?? "") ?? [];
    expect(fs.statSync(path).size).toBe(8_388_608);
    expect(result.output).not.toContain("full output saved");
    expect(renderCommandResult({ ...result, command: "yes" })).toMatch(head);
  },
);

test("a JSON list keeps whole items from both ends and says how many there were", () => {
  const items = Array.from({ length: 10_000 }, (_, id) => ({ id }));
  const cut = truncateOutput(JSON.stringify(items, null, 2), 24_000, "/s");
  const parsed = JSON.parse(cut) as { total_items: number; omitted_items: number; items: object[] };
  expect(cut.length).toBeLessThanOrEqual(24_000);
  expect(parsed.total_items).toBe(10_000);
  expect(parsed.items.length - 1 + parsed.omitted_items).toBe(10_000);
  expect([parsed.items[0], parsed.items.at(-1)]).toEqual([{ id: 0 }, { id: 9999 }]);
  const ids = `[${"12345678901234567890,   ".repeat(99)}9007199254740991]`;
  expect(truncateOutput(ids, 2300)).toMatch(/^\["12345678901234567890",.*,9007199254740991]$/);
  const quoted = JSON.stringify(Array(99).fill('a "long": 12345678901234567890, number'));
  expect(JSON.parse(truncateOutput(quoted, 3000)).total_items).toBe(99);
  expect(truncateOutput(` ${JSON.stringify([1, 2], null, 9)}`, 20)).toBe("[1,2]");
  // Too deep for older engines to write.
  expect(truncateOutput("[".repeat(50_000) + "]".repeat(50_000), 24_000)).toMatch(/^(\[null\]|\{.*\})$/);
});

test("arguments are quoted for each shell, and what Windows would replace is refused", async () => {
  const hostile = `a'b "c" $(x) \`y\` \\ % ! *`;
  const { output } = await spawnCommand({
    command: `printf %s ${shellQuote(hostile, { platform: "linux" })}`,
    cwd: folder,
  });
  expect(output).toBe(hostile);
  const windows = { platform: "win32" as const, env: { Path: "x" } };
  expect(shellQuote('a "b\\" c\\', windows)).toBe('^"a^ \\^"b\\\\\\^"^ c\\\\^"');
  expect(() => shellQuote("%path:~0,1%", windows)).toThrow("%path%");
  expect(() => shellQuote("%RANDOM%", windows)).toThrow("%RANDOM%");
  expect(() => shellQuote("a\nb", windows)).toThrow("require a file");
  expect(shellQuote("%none%", windows)).toBe('^"%none%^"');
});

test("the model reads how a command ended and what it printed", () => {
  const result = { exitCode: 0, output: "", command: "ls\n-la", timedOut: false };
  expect(renderCommandResult(result)).toBe("[exit 0] ls -la\n(no output)");
  expect(renderCommandResult({ ...result, timedOut: true, output: "x" }, 30)).toMatch(
    /^\[timed out after 30s\] ls -la\n\(everything/,
  );
});

test("a background process is watched until it ends", async () => {
  const ended: unknown[] = [];
  const spawn = createSpawner({ onExit: (process) => ended.push(process) });
  const until = async (done: () => boolean) => {
    while (!done()) await new Promise((resolve) => setTimeout(resolve, 5));
  };
  const server = spawn({ command: "echo up; sleep 60", cwd: folder });
  await until(() => server.output() === "up\n");
  server.kill();
  await until(() => !server.running);
  const broken = spawn({ command: "ls", cwd: join(folder, "gone") });
  await until(() => !broken.running);
  expect(broken.output()).toContain("does not exist");
  fs.writeFileSync(join(folder, "file"), "");
  const misplaced = spawn({ command: "ls", cwd: join(folder, "file") });
  expect(ended).toEqual([server, broken]);
  await until(() => !misplaced.running);
  expect(misplaced.output()).toContain("is not a directory");
  expect(ended).toEqual([server, broken, misplaced]);
});
