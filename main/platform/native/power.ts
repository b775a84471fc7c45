/** Keeps the system awake, and tells what the desktop knows of locks and idle users. */
import { spawn } from "node:child_process";
import type { Socket } from "node:net";
import type { PowerEvents, ShellPower, Unsubscribe } from "../desktopShell.ts";
import { Emitter } from "../emitter.ts";
import type { NativeDesktop } from "../nativeDesktop.ts";
import type { Command } from "./systemPrograms.ts";

export interface HostPower extends ShellPower {
  /** Hears of locks from now on. */
  joinDesktop(desktop: NativeDesktop): Promise<void>;
  /** Releases all that is blocked. */
  end(): void;
}

/** An idle time that was read longer ago says nothing of now. */
const freshMs = 60_000;

export interface PowerOptions {
  platform: NodeJS.Platform;
  desktop(): Promise<NativeDesktop>;
}

export function createPower({ platform, desktop }: PowerOptions): HostPower {
  const events = new Emitter<PowerEvents>();
  let isLocked = false;
  let lastRead: { idleMs: number; at: number } | null = null;

  async function readIdle(): Promise<void> {
    const { idleMs } = await desktop();
    const read = await idleMs?.().catch(() => null);
    lastRead = typeof read === "number" ? { idleMs: read, at: performance.now() } : null;
  }

  const blockers = new Map<number, Wakefulness>();
  let count = 0;
  return {
    blockSuspension() {
      blockers.set(++count, awakePrograms[platform] ? keepAwake(platform) : keepAwakeBy(desktop));
      return count;
    },
    isBlocking: (handle) => blockers.get(handle)?.holds === true,
    release(handle) {
      blockers.get(handle)?.end();
      blockers.delete(handle);
    },
    async joinDesktop({ onLock }) {
      await onLock?.((locked) => {
        if (locked === isLocked) return;
        isLocked = locked;
        events.emit(locked ? "screenLocked" : "screenUnlocked");
      });
    },
    idleState(idleSeconds) {
      if (isLocked) return "locked";
      void readIdle();
      if (!lastRead || performance.now() - lastRead.at > freshMs) return "unknown";
      return lastRead.idleMs >= idleSeconds * 1000 ? "idle" : "active";
    },
    on: (event, listener) => events.on(event, listener),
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

/** By the desktop itself, where the system has no program for it. */
function keepAwakeBy(desktop: () => Promise<NativeDesktop>): Wakefulness {
  let release: Unsubscribe | null = null;
  let isEnded = false;
  const held = desktop().then(({ keepAwake }) => keepAwake?.() ?? null);
  held.then(
    (end) => {
      release = end;
      if (isEnded) end?.();
    },
    () => {},
  );
  return {
    get holds() {
      return release !== null && !isEnded;
    },
    end() {
      isEnded = true;
      release?.();
    },
  };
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
