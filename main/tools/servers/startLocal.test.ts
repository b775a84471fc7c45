/*
 * Checks how development servers are detected, started, reused and reported, with temporary
 * repositories and real local ports. Detection is called directly, while starting goes through the
 * whole start_local tool with a spawner that each test supplies. That spawner replaces the
 * detected command, so no package manager has to be installed. Within a test, all runs share one
 * spawner function, because servers left running are remembered under it.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { BackgroundProcess, ProcessSpawner } from "../../../common/tools/services.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import { createSpawner } from "../shell/backgroundSpawner.ts";
import { detectDevServers, guessDevPort } from "./devServers.ts";
import { createStartLocalTool } from "./startLocal.ts";

/**
 * Port 0 has the system pick a free port. The promise of `close` resolves only once the server is
 * closed, so a test can then count on the port being free again.
 */
function listen(): Promise<{ port: number; close: () => Promise<void> }> {
  const server = createServer();
  return new Promise((resolve) =>
    server.listen(0, "127.0.0.1", () => {
      const address = server.address();
      const port = typeof address === "object" && address ? address.port : 0;
      resolve({ port, close: () => new Promise((closed) => void server.close(() => closed())) });
    }),
  );
}

/**
 * Makes any missing parent folders too, so a package can be added in one call.
 */
function manifest(folder: string, name: string, dev: string): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "package.json"), JSON.stringify({ name, scripts: { dev } }));
}

test("servers are found in packages, by component, and in a Makefile", async () => {
  // The root is itself called "api", so the search for "API" below would also find "web" if it
  // looked at absolute paths.
  const root = join(temporaryFolder(), "api");
  mkdirSync(root);
  // The variable "run" comes first but isn't a target, so "serve" has to be the one found.
  writeFileSync(join(root, "Makefile"), "run := 1\nserve:\n\ttrue\n");
  expect(await detectDevServers(root)).toEqual([{ name: "make", command: "make serve", cwd: root, port: 0 }]);
  manifest(join(root, "packages/web"), "web", "vite");
  manifest(join(root, "packages/api"), "api", "node . --port 4000");
  // Only this package has a yarn.lock, which is why its command begins with yarn.
  writeFileSync(join(root, "packages/api/yarn.lock"), "");
  expect(await detectDevServers(root)).toHaveLength(2);
  expect(await detectDevServers(root, "API")).toEqual([
    { name: "api", command: "yarn run dev", cwd: join(root, "packages/api"), port: 4000 },
  ]);
  expect(["vite", "PORT=81 next dev", "node ."].map(guessDevPort)).toEqual([5173, 81, 3000]);
});

test("a server is left running, found again, and never taken for another program", async () => {
  const root = temporaryFolder();
  execFileSync("git", ["init", "-q"], { cwd: root });
  // The test itself holds the port at first, so the first run has to fail before it spawns
  // anything.
  const taken = await listen();
  manifest(root, "app", `node . --port ${taken.port}`);
  const processes: BackgroundProcess[] = [];
  onTestFinished(() => {
    for (const process of processes) process.kill();
  });
  // It listens on the very port that the manifest names. The code has double quotes only, since
  // the spawner below puts it between single quotes.
  let code = `require("node:net").createServer().listen(${taken.port}, "127.0.0.1")`;
  const start = createSpawner();
  // In place of the package manager.
  const spawn: ProcessSpawner = (request) => {
    // The tool still knows the server by the detected `npm run dev`, so swapping the command here
    // doesn't keep a later run from finding it.
    const child = start({ ...request, command: `"${process.execPath}" -e '${code}'` });
    processes.push(child);
    return child;
  };
  const run = () => createStartLocalTool().run({}, { defaultCwd: root, spawn });

  expect((await run()).output).toContain(`FAILED — port ${taken.port} is already taken by another program`);
  await taken.close();
  const working = code;
  // This process prints and exits without listening, so the wait ends early and its output appears
  // indented below the failure.
  code = 'console.log("broken"); process.exit(1)';
  expect((await run()).output).toMatch(/FAILED — ended before it answered\n {4}broken/);
  code = working;
  const ready = `• app: http://localhost:${taken.port} — \`npm run dev\``;
  expect((await run()).output).toBe(`Started 1/1 server(s) in ${root}:\n${ready}`);
  expect(await run()).toMatchObject({ exitCode: 0, output: expect.stringContaining(ready) });
  // Four runs made two processes: the broken one and the working one. The first run met a taken
  // port, and the last one reused what the third had started.
  expect(processes).toHaveLength(2);
});

test("a server on a port of its own is found where it says that it is", async () => {
  const root = temporaryFolder();
  execFileSync("git", ["init", "-q"], { cwd: root });
  // Opened and closed again just to learn a port on which nothing answers.
  const usual = await listen();
  await usual.close();
  manifest(root, "app", `node . --port ${usual.port}`);
  const own = await listen();
  onTestFinished(own.close);
  // The colour codes stand between the colon and the port, so the address can be recognised only
  // after they are stripped.
  const log = `Local: http://localhost:\x1b[1m${own.port}\x1b[22m/`;
  let started = 0;
  const spawn: ProcessSpawner = () => {
    started++;
    // It claims to be running for good, so the second run has to take this handle again instead of
    // spawning.
    return { pid: 1, command: "", running: true, output: () => log, kill() {} };
  };
  const run = () => createStartLocalTool().run({}, { defaultCwd: root, spawn });
  const ready = expect.stringContaining(`• app: http://localhost:${own.port} — `);
  expect(await run()).toMatchObject({ exitCode: 0, output: ready });
  expect(await run()).toMatchObject({ exitCode: 0, output: ready });
  expect(started).toBe(1);
});
