/** Starts commands that go on running after the tool call that started them. */
import { spawn as spawnChild } from "node:child_process";
import { homedir } from "node:os";
import { childProcessEnv, shellInvocation } from "../safety/shellEnvironment.ts";
import { killProcessTree } from "./processTree.ts";
import { spawnErrorText } from "./shellRunner.ts";

export interface BackgroundProcess {
  /**
   * Undefined when the process couldn't be started.
   */
  readonly pid: number | undefined;
  readonly command: string;
  readonly running: boolean;
  /** The last part of all that it printed. */
  output(): string;
  kill(): void;
}

export interface SpawnRequest {
  command?: string;
  cwd?: string;
  env?: Record<string, string | undefined>;
}

export interface SpawnerOptions {
  onExit?: (process: BackgroundProcess) => void;
  platform?: NodeJS.Platform;
  processEnv?: NodeJS.ProcessEnv;
  home?: string;
  spawnImpl?: typeof spawnChild;
}

/**
 * Counted in characters of the string, not bytes, and shared by both output streams.
 */
const mostOutput = 16_000;

export function createSpawner({
  onExit = () => {},
  platform = process.platform,
  processEnv = process.env,
  home = homedir(),
  spawnImpl = spawnChild,
}: SpawnerOptions = {}): (request: SpawnRequest) => BackgroundProcess {
  return ({ command = "", cwd, env }) => {
    const folder = cwd || home;
    // Outside Windows the child leads its own process group. The same flag goes to
    // `killProcessTree`, so start and kill must agree on it.
    const group = platform !== "win32";
    const { file, args, verbatim } = shellInvocation(command, { platform, env: processEnv });
    const child = spawnImpl(file, args, {
      cwd: folder,
      env: childProcessEnv({ baseEnv: processEnv, overrides: env, platform, home }),
      detached: group,
      windowsHide: true,
      windowsVerbatimArguments: verbatim === true,
      stdio: ["ignore", "pipe", "pipe"],
    });
    let tail = "";
    let running = true;
    const hear = (chunk: string) => {
      tail = (tail + chunk).slice(-mostOutput);
    };
    // Both "error" and "exit" lead here, and one child may send both; the flag keeps `onExit` to a
    // single call.
    const end = () => {
      if (!running) return;
      running = false;
      onExit(handle);
    };
    const handle: BackgroundProcess = {
      pid: child.pid,
      command,
      // A getter, since a plain property would stay true for whoever holds the handle.
      get running() {
        return running;
      },
      output: () => tail,
      // Does nothing after the end, when the system may have given the pid to another process.
      // `running` turns false when the child's exit is heard, not here.
      kill() {
        if (running) killProcessTree(child, { platform, spawn: spawnImpl, group });
      },
    };
    child.stdout?.setEncoding("utf8").on("data", hear);
    child.stderr?.setEncoding("utf8").on("data", hear);
    // The error text joins the output before `end`, so that `onExit` can already read it.
    child.on("error", (error) => {
      hear(spawnErrorText(error, { cwd: folder }));
      end();
    });
    // "exit" can come before the pipes are drained, so `output()` may still grow after `onExit`.
    child.on("exit", end);
    // Node needn't stay alive for the child process itself.
    child.unref();
    return handle;
  };
}
