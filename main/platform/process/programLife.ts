/** The program from its start to its end: one copy at a time, which quits in order and fails only after it told why. */
import { setTimeout as wait } from "node:timers/promises";
import { errorText } from "../../../common/records.ts";
import type { AppEvents } from "../desktopShell.ts";
import { Emitter } from "../emitter.ts";
import { takeInstanceLock } from "./instanceLock.ts";

export interface ProgramLifeOptions {
  userData(): string;
  env: NodeJS.ProcessEnv;
  /** The variables of a second start that the running copy takes; no others. */
  handedOver: readonly string[];
  /** Completes when the displays are known, too. */
  startBrowser(): Promise<void>;
  /** Called while the browser starts; the program is ready when this is, too. */
  prepare(): Promise<unknown>;
  closeWindows(): void;
  /** Ends all that the program has started outside itself. Never fails. */
  release(): Promise<unknown>;
  /** Ends the process; last of all. */
  exit(code: number): void;
}

export interface ProgramLife {
  readonly phase: "loaded" | "running" | "quitting";
  /** Whether this is the one copy that runs. */
  readonly holdsLock: boolean;
  readonly events: Emitter<AppEvents>;
  start(): Promise<void>;
  quit(): void;
}

/** How long the program waits for a failure to be reported. */
const maxReportMs = 3000;

export function createProgramLife({
  userData,
  env,
  handedOver,
  startBrowser,
  prepare,
  closeWindows,
  release,
  exit,
}: ProgramLifeOptions): ProgramLife {
  const events = new Emitter<AppEvents>((error, event) => {
    // A program that didn't begin would be an empty window that keeps every further start from opening a good one.
    if (event === "ready") fail(error);
    else console.error(error);
  });
  /** On Windows none: there, somebody else may have opened the pipe first that leads to the running copy. */
  const sharedVariables = process.platform === "win32" ? [] : handedOver;
  let phase: ProgramLife["phase"] = "loaded";
  let releaseLock: (() => void) | null = null;
  let hasFailed = false;
  let exitCode = 0;
  let stopHearing = () => {};

  function sharedOf(variables: NodeJS.ProcessEnv): Record<string, string> {
    const given = sharedVariables.map((name) => [name, variables[name]]);
    return Object.fromEntries(given.filter(([, value]) => value));
  }

  async function start(): Promise<void> {
    stopHearing = hearProcess(quit, fail);
    if (phase === "quitting") return;
    releaseLock = await takeInstanceLock({
      userData: userData(),
      start: {
        argv: process.argv,
        variables: sharedOf(env),
      },
      // Whoever reaches the lock can say that they are one.
      onSecondInstance: (second) => events.emit("secondInstance", second.argv, sharedOf(second.variables)),
    });
    // The browser can't run twice on one profile, and the first copy shows itself.
    if (!releaseLock) quit();
    if (isQuitting()) {
      releaseLock?.();
      return;
    }
    const displaysKnown = startBrowser();
    displaysKnown.catch(() => {});
    await prepare();
    // A quit during the wait suppresses `ready`.
    if (isQuitting()) return;
    phase = "running";
    // The browser takes longer to start than the program.
    events.emit("ready");
    try {
      await displaysKnown;
    } catch (error) {
      if (isQuitting()) return;
      console.error(`The browser could not be started: ${errorText(error)}`);
      exitCode = 1;
      return quit();
    }
    if (!isQuitting()) events.emit("displaysKnown");
  }

  function quit(): void {
    if (phase === "quitting") return;
    const wasRunning = phase === "running";
    phase = "quitting";
    if (wasRunning) events.emit("beforeQuit");
    closeWindows();
    if (wasRunning) events.emit("willQuit");
    // From here on another copy may start; it waits for the browser to end.
    releaseLock?.();
    void release().finally(() => {
      stopHearing();
      exit(exitCode);
    });
  }

  /** Ends the program as an uncaught failure does, but not before it was told of. */
  function fail(error: unknown): void {
    console.error(error);
    const awaited: Promise<unknown>[] = [];
    events.emit("uncaughtError", error, (work) => void awaited.push(work));
    if (hasFailed) return;
    hasFailed = true;
    void Promise.race([Promise.allSettled(awaited), wait(maxReportMs)]).then(() => exit(1));
  }

  function isQuitting(): boolean {
    return phase === "quitting";
  }

  return {
    get phase() {
      return phase;
    },
    get holdsLock() {
      return releaseLock !== null;
    },
    events,
    start,
    quit,
  };
}

function hearProcess(onSignal: () => void, onError: (error: unknown) => void): () => void {
  const signals = ["SIGINT", "SIGTERM", "SIGHUP"] as const;
  for (const signal of signals) process.on(signal, onSignal);
  process.on("uncaughtException", onError);
  // Who read what the program says may have gone, like a terminal that was closed. To say so would fail as well.
  const outputs = [process.stdout, process.stderr];
  const ignore = () => {};
  for (const output of outputs) output.on("error", ignore);
  return () => {
    for (const output of outputs) output.off("error", ignore);
    for (const signal of signals) process.off(signal, onSignal);
    process.off("uncaughtException", onError);
  };
}
