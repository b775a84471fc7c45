import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { findOnPath } from "../../../core/process/searchPath.ts";
import { childProcessEnv } from "../../../core/process/shellEnvironment.ts";
import type { RunCommand } from "../events/eventEnvelope.ts";

const limits = { timeout: 20_000, maxBuffer: 4 * 1024 * 1024, windowsHide: true };

/** Runs programs of the user without a shell, in their home folder. */
export function personalCommand(env: NodeJS.ProcessEnv, home: string, signal: AbortSignal): RunCommand {
  return async (program, args) => {
    const path = findOnPath(program, { env, home });
    if (!path) throw new Error(`${program} is not installed`);
    const options = { ...limits, cwd: home, signal, env: childProcessEnv({ baseEnv: env, home }) };
    return (await promisify(execFile)(path, args, options)).stdout;
  };
}
