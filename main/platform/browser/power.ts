/** Keeps the system awake; of locks and idle users a browser tells nothing. */
import { spawn } from "node:child_process";
import type { Socket } from "node:net";
import type { ShellPower } from "../desktopShell.ts";
import type { Command } from "./systemPrograms.ts";

export interface BrowserPower extends ShellPower {
  /** Releases all that is blocked. */
  end(): void;
}

export function createPower(platform: NodeJS.Platform): BrowserPower {
  const blockers = new Map<number, Wakefulness>();
  let count = 0;
  return {
    blockSuspension() {
      blockers.set(++count, keepAwake(platform));
      return count;
    },
    isBlocking: (handle) => blockers.get(handle)?.holds === true,
    release(handle) {
      blockers.get(handle)?.end();
      blockers.delete(handle);
    },
    idleState: () => "unknown",
    on: () => () => {},
    end() {
      for (const blocker of blockers.values()) blocker.end();
    },
  };
}

/** Each runs as long as `cat` does, which ends with its input. */
const awakePrograms: Partial<Record<NodeJS.Platform, Command>> = {
  darwin: ["caffeinate", "-i", "cat"],
  linux: [
    "systemd-inhibit",
    "--what=sleep:idle",
    "--who=Morvane Mivo",
    "--why=Working in the background",
    "cat",
  ],
};

interface Wakefulness {
  readonly holds: boolean;
  end(): void;
}

/** Keeps the system awake until it is ended or this process is, however that comes about. */
function keepAwake(platform: NodeJS.Platform): Wakefulness {
  const command = awakePrograms[platform];
  if (!command) return { holds: false, end() {} };
  const [program, ...args] = command;
  const child = spawn(program, args, { stdio: ["pipe", "ignore", "ignore"] });
  let holds = true;
  const ended = () => {
    holds = false;
  };
  child.on("error", ended).on("exit", ended).unref();
  const input = child.stdin as Socket;
  input.on("error", () => {}).unref();
  return {
    get holds() {
      return holds;
    },
    end() {
      ended();
      input.end();
    },
  };
}
