/** Starts commands that go on running after the tool call that started them. */
import { type ChildProcess, spawn as spawnChild } from "node:child_process";
import type { Socket } from "node:net";
import { homedir } from "node:os";
import type { BackgroundProcess, ProcessSpawner } from "../../../common/tools/services.ts";
import { childProcessEnv, shellInvocation } from "../../core/process/shellEnvironment.ts";
import { killProcessTree } from "./processTree.ts";
import { spawnErrorText } from "./shellRunner.ts";

export interface SpawnerOptions {
  /**
   * Called once for each process when it ends, and also when it couldn't be started.
   */
  onExit?: (process: BackgroundProcess) => void;
  platform?: NodeJS.Platform;
  processEnv?: NodeJS.ProcessEnv;
  home?: string;
  spawnImpl?: typeof spawnChild;
}

/**
 * In UTF-16 units, counted from the end, since the latest output tells best why a server failed.
 */
const maxOutput = 16_000;

export function createSpawner({
  onExit = () => {},
  platform = process.platform,
  processEnv = process.env,
  home = homedir(),
  spawnImpl = spawnChild,
}: SpawnerOptions = {}): ProcessSpawner {
  return ({ command = "", cwd, env }) => {
    const folder = cwd || home;
    // Elsewhere than on Windows the child leads its own process group, so that `kill` can reach
    // what the shell has started as well.
    const group = platform !== "win32";
    let child: ChildProcess | null = null;
    let tail = "";
    let running = true;
    const hear = (chunk: string) => {
      tail = (tail + chunk).slice(-maxOutput);
    };
    // A process can report both an error and an exit; the check keeps onExit from being called
    // twice.
    const end = () => {
      if (!running) return;
      running = false;
      onExit(handle);
    };
    // The text is added before the end is announced, so onExit already finds the reason in the
    // output.
    const fail = (error: unknown) => {
      hear(spawnErrorText(error, { cwd: folder }));
      end();
    };
    // `pid` and `running` are getters, so whoever holds the handle sees the present state, not
    // that of the start.
    const handle: BackgroundProcess = {
      get pid() {
        return child?.pid;
      },
      command,
      get running() {
        return running;
      },
      output: () => tail,
      kill() {
        // Nothing is signalled after the end, when the system may have given the pid to another
        // process.
        if (running && child) killProcessTree(child, { platform, spawn: spawnImpl, group });
      },
    };
    try {
      const { file, args, verbatim } = shellInvocation(command, { platform, env: processEnv, cwd: folder });
      child = spawnImpl(file, args, {
        cwd: folder,
        env: childProcessEnv({ baseEnv: processEnv, overrides: env, platform, home }),
        detached: group,
        windowsHide: true,
        windowsVerbatimArguments: verbatim === true,
        stdio: ["ignore", "pipe", "pipe"],
      });
    } catch (error) {
      // Told like every other failed start: once the caller has the handle.
      queueMicrotask(() => fail(error));
      return handle;
    }
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding("utf8").on("data", hear);
      // An open pipe would keep the program alive, too.
      (stream as Socket | null)?.unref?.();
    }
    // Read right after spawning: it is undefined when the start failed, which Node reports later
    // through the error event.
    const { pid } = child;
    child.on("error", (error) => {
      // With a process there, it only tells that a signal couldn't be sent.
      if (pid === undefined) fail(error);
    });
    // "exit" and not "close", which would wait until descendants let go of the pipes as well.
    child.on("exit", end);
    // Together with the unreferenced pipes, this lets the program end while the child goes on.
    child.unref();
    return handle;
  };
}
