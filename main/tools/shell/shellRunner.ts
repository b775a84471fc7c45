/** Runs a command line through the platform's shell, within limits of time and output, and always answers. */
import { type ChildProcess, spawn as spawnChild } from "node:child_process";
import { statSync } from "node:fs";
import type { Socket } from "node:net";
import { homedir } from "node:os";
import { errorText } from "../../../common/records.ts";
import { cancelledOutput } from "../../../common/text/fences.ts";
import type { ShellRunOptions, ShellRunRequest, ShellRunResult } from "../../../common/tools/shellRun.ts";
import { childProcessEnv, shellInvocation } from "../../core/process/shellEnvironment.ts";
import { lookSettings } from "./lookSettings.ts";
import { allLines, toolOutputBudget, truncateOutput, writeSpillFile } from "./outputBounds.ts";
import { killGraceMs, killProcessTree } from "./processTree.ts";

export interface SpawnCommandOptions extends Omit<ShellRunOptions, "workspaceDir"> {
  platform?: NodeJS.Platform;
  home?: string;
  spawn?: typeof spawnChild;
  /** Characters of both streams together. */
  maxBuffer?: number;
}

const defaultTimeoutMs = 120_000;
const defaultMaxBuffer = 8_388_608;
const graceMs = 1000;

type StopReason = "timed out" | "cancelled" | "truncated";

/** The runner that tools use: long output is cut for the model and kept whole in a file. */
export async function execCommand(
  request: ShellRunRequest,
  options: ShellRunOptions = {},
): Promise<ShellRunResult> {
  const { workspaceDir, ...rest } = options;
  const result = await spawnCommand(request, rest);
  const { output, flooded } = result;
  const isLong = output.length > toolOutputBudget;
  const spillPath = isLong ? writeSpillFile(workspaceDir, "command", output) : "";
  // What was cut off for good is told in the notice, and the file is named there.
  const bounded = truncateOutput(output, toolOutputBudget, flooded ? "" : spillPath);
  const kept = spillPath && { shownLines: allLines(spillPath, output) };
  if (flooded) {
    const saved = spillPath && ` What it had printed until then is saved in ${spillPath}.`;
    const isStopped = result.aborted || result.timedOut;
    const notice = `This command ${isStopped ? "" : "was stopped because it "}printed more than 8 MiB.${saved}`;
    return { ...result, ...kept, output: bounded, notice };
  }
  return { ...result, ...kept, output: result.aborted && bounded === "" ? "(cancelled)" : bounded };
}

/** One run. Whatever goes wrong is told in the result. */
export function spawnCommand(
  request: ShellRunRequest,
  options: SpawnCommandOptions = {},
): Promise<ShellRunResult> {
  const {
    timeoutMs = defaultTimeoutMs,
    signal,
    stopSignal,
    platform = process.platform,
    baseEnv = process.env,
    home = homedir(),
    spawn = spawnChild,
    maxBuffer = defaultMaxBuffer,
    onOutput,
    stdin,
    wrapInvocation = (invocation) => invocation,
    keepStdout = false,
  } = options;
  const { command } = request;
  const cwd = request.cwd || home;
  if (signal?.aborted) {
    return Promise.resolve({
      command,
      cwd,
      exitCode: null,
      timedOut: false,
      aborted: true,
      output: cancelledOutput,
    });
  }
  const hasGroup = platform !== "win32";

  return new Promise((resolve) => {
    const texts = { stdout: "", stderr: "" };
    const timers = new Set<NodeJS.Timeout>();
    let child: ChildProcess | null = null;
    let exitCode = 1;
    let stopped: StopReason | null = null;
    let flooded = false;
    let settled = false;

    const later = (ms: number, action: () => void) => {
      const timer = setTimeout(() => {
        if (!settled) action();
      }, ms);
      timers.add(timer);
    };
    const settle = (forced?: string) => {
      if (settled) return;
      settled = true;
      for (const timer of timers) clearTimeout(timer);
      signal?.removeEventListener("abort", cancel);
      for (const stream of [child?.stdout, child?.stderr]) {
        if (stopped) stream?.destroy();
        // A server that the command left running would die of the closed pipe at its next line.
        else (stream as Socket | null | undefined)?.unref?.();
      }
      const aborted = stopped === "cancelled";
      const timedOut = stopped === "timed out";
      resolve({
        command,
        cwd,
        exitCode: aborted || timedOut || forced ? null : exitCode,
        timedOut,
        aborted,
        output: forced ?? [texts.stdout, texts.stderr].filter(Boolean).join("\n"),
        ...(keepStdout && { stdout: texts.stdout }),
        ...(flooded && { flooded }),
      });
    };
    const stop = (reason: StopReason) => {
      if (settled || stopped) return;
      stopped = reason;
      if (child) killProcessTree(child, { platform, spawn, group: hasGroup, signal: stopSignal });
      later(killGraceMs + graceMs, () => settle(`(${reason}; the command did not exit)`));
    };
    const cancel = () => {
      // The user's word counts, also when the time was up already.
      if (stopped) stopped = "cancelled";
      else stop("cancelled");
    };
    const failToStart = (error: unknown) => {
      texts.stderr = [texts.stderr, spawnErrorText(error, { cwd })].filter(Boolean).join("\n");
      exitCode = 1;
      settle();
    };
    const hear = (stream: keyof typeof texts) => (chunk: string) => {
      if (settled || flooded) return;
      texts[stream] += chunk;
      onOutput?.(chunk);
      if (texts.stdout.length + texts.stderr.length <= maxBuffer) return;
      flooded = true;
      // Also after a stop: reading on what resists it would take all of this thread's time.
      child?.stdout?.destroy();
      child?.stderr?.destroy();
      texts.stdout = texts.stdout.slice(0, maxBuffer);
      texts.stderr = texts.stderr.slice(0, maxBuffer);
      stop("truncated");
    };

    try {
      const { file, args, verbatim, env } = wrapInvocation({
        ...shellInvocation(command, { platform, env: baseEnv, cwd }),
        env: childProcessEnv({
          baseEnv,
          overrides: { ...lookSettings(request, baseEnv), ...request.env },
          platform,
          home,
        }),
      });
      child = spawn(file, args, {
        cwd,
        windowsHide: true,
        detached: hasGroup,
        windowsVerbatimArguments: verbatim === true,
        stdio: [stdin === undefined ? "ignore" : "pipe", "pipe", "pipe"],
        env,
      });
    } catch (error) {
      failToStart(error);
      return;
    }
    const { pid } = child;
    child.on("error", (error) => {
      // With a process there, it only tells that a signal couldn't be sent.
      if (pid === undefined) failToStart(error);
    });
    child.stdout?.setEncoding("utf8").on("data", hear("stdout"));
    child.stderr?.setEncoding("utf8").on("data", hear("stderr"));
    child.on("exit", (code) => {
      // What is stopped for its output may also end by the pipe that closed, and as if it were done.
      if (!flooded) exitCode = code ?? 1;
      // A descendant may hold the streams open.
      later(graceMs, () => settle());
    });
    child.on("close", () => settle());
    if (stdin !== undefined) {
      // The command may end without reading it.
      child.stdin?.on("error", () => {});
      child.stdin?.end(stdin);
    }
    signal?.addEventListener("abort", cancel, { once: true });
    if (timeoutMs > 0) later(timeoutMs, () => stop("timed out"));
  });
}

/** Why a program didn't start; a bad working folder is told as such, since the system blames the program. */
export function spawnErrorText(
  error: unknown,
  { cwd, stat = statSync }: { cwd?: string; stat?: (path: string) => { isDirectory(): boolean } } = {},
): string {
  const { code } = error as NodeJS.ErrnoException;
  const message = errorText(error);
  if (!cwd || !["ENOENT", "ENOTDIR", "EACCES"].includes(code ?? "")) return message;
  let problem = "";
  try {
    if (!stat(cwd).isDirectory()) problem = "the working directory is not a directory";
  } catch (statError) {
    const isClosed = (statError as NodeJS.ErrnoException).code === "EACCES";
    problem = isClosed ? "the working directory cannot be entered" : "the working directory does not exist";
  }
  return problem ? `${problem}: ${cwd} (${message})` : message;
}
