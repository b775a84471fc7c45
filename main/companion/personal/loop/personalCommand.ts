import { elideShort } from "../../../../common/text/text.ts";
import { directStart } from "../../../core/process/commandShim.ts";
import { findOnPath } from "../../../core/process/searchPath.ts";
import { spawnCommand } from "../../../tools/shell/shellRunner.ts";
import type { RunCommand } from "../events/eventEnvelope.ts";

const timeoutMs = 20_000;
const maxOutput = 4 * 1024 * 1024;

/**
 * Runs programs of the user without a shell, in their home folder. One that takes too long ends with all that it started;
 * one that fails tells why in its own words.
 */
export function personalCommand(env: NodeJS.ProcessEnv, home: string, signal: AbortSignal): RunCommand {
  return async (program, args) => {
    const path = findOnPath(program, { env, home });
    if (!path) throw new Error(`${program} is not installed`);
    const start = directStart(path);
    const { exitCode, timedOut, flooded, output, stdout } = await spawnCommand(
      { command: program, cwd: home },
      {
        baseEnv: env,
        home,
        signal,
        timeoutMs,
        maxBuffer: maxOutput,
        keepStdout: true,
        wrapInvocation: ({ env }) => ({ file: start.file, args: [...start.args, ...args], env }),
      },
    );
    if (timedOut) throw new Error(`${program} took longer than ${timeoutMs / 1000} seconds`);
    if (flooded) throw new Error(`${program} printed more than 4 MiB`);
    if (exitCode !== 0) throw new Error(elideShort(output, `${program} ended with ${exitCode}`));
    return stdout ?? "";
  };
}
