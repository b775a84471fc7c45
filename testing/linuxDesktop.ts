/** A Linux desktop of a test's own: a screen, a window manager, a panel, notices and the bus that they talk over. */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { removeFolder } from "./browserWindows.ts";

export interface LinuxDesktop {
  /** What a program needs in its environment to live on this desktop. */
  env: NodeJS.ProcessEnv;
  /** Plays the user with `xdotool`, and answers what it printed. */
  user(...args: string[]): Promise<string>;
  /** Gives windows their place and the focus. */
  manager: ChildProcess;
  end(): Promise<void>;
}

export async function startLinuxDesktop(): Promise<LinuxDesktop> {
  const folder = mkdtempSync(join(tmpdir(), "mivo-desktop-"));
  const programs = createPrograms(folder);
  const { env, run } = programs;
  let manager: ChildProcess;
  async function end(): Promise<void> {
    await programs.end();
    await removeFolder(folder);
  }
  try {
    // The screen takes a free number and tells it.
    const screen = run("Xvfb", "-displayfd", "1", "-screen", "0", "1200x800x24", "-nolisten", "tcp");
    env.DISPLAY = `:${await firstLine(screen)}`;
    env.DBUS_SESSION_BUS_ADDRESS = await firstLine(run(...busCommand(folder)));
    // As after a login, windows come once there is a manager that gives them the focus.
    manager = run("openbox", "--startup", "echo ready");
    await firstLine(manager);
    for (const program of ["dunst", "xfce4-panel"]) run(program).stdout?.resume();
  } catch (error) {
    await end();
    throw error;
  }
  return {
    env,
    manager,
    async user(...args) {
      const child = spawn("xdotool", args, { env, stdio: ["ignore", "pipe", "inherit"] });
      let printed = "";
      child.stdout.setEncoding("utf8").on("data", (text: string) => {
        printed += text;
      });
      await once(child, "close");
      return printed.trim();
    },
    end,
  };
}

/** Only the bus, for services that a test plays itself. */
export async function startBus(folder: string): Promise<Pick<LinuxDesktop, "env" | "end">> {
  const { env, run, end } = createPrograms(folder);
  env.DBUS_SESSION_BUS_ADDRESS = await firstLine(run(...busCommand(folder)));
  return { env, end };
}

function busCommand(folder: string): [string, ...string[]] {
  return ["dbus-daemon", "--session", "--nofork", "--print-address", `--address=unix:dir=${folder}`];
}

/** Programs that keep their files in a folder and end together. */
function createPrograms(folder: string) {
  const started: ChildProcess[] = [];
  const env: NodeJS.ProcessEnv = {
    ...process.env,
    HOME: folder,
    XDG_CONFIG_HOME: folder,
    XDG_CACHE_HOME: folder,
    XDG_RUNTIME_DIR: folder,
    WAYLAND_DISPLAY: undefined,
  };
  return {
    env,
    run(program: string, ...args: string[]): ChildProcess {
      const child = spawn(program, args, { env, stdio: ["ignore", "pipe", "ignore"] });
      started.push(child);
      return child;
    },
    async end(): Promise<void> {
      for (const child of started.reverse()) {
        if (child.exitCode !== null || child.signalCode !== null) continue;
        child.kill("SIGKILL");
        await once(child, "exit");
      }
    },
  };
}

async function firstLine(child: ChildProcess): Promise<string> {
  const output = child.stdout as Readable;
  let text = "";
  output.setEncoding("utf8");
  for await (const part of output.iterator({ destroyOnReturn: false })) {
    text += part;
    if (text.includes("\n")) return text.split("\n")[0] as string;
  }
  throw new Error(`${child.spawnfile} ended at once.`);
}
