/** Finds each sandbox helper and tries once, for the life of the process, whether it works on this machine. */
import { type ChildProcess, spawn as spawnChild } from "node:child_process";
import { homedir } from "node:os";
import { isFile, lookUpEnv, pathRules, pathSeparator } from "../../core/process/searchPath.ts";
import type { ProbeState } from "./confinementBackend.ts";
import { backendFor } from "./confinementBackends.ts";
import { windowsHelperName } from "./windowsAppContainer.ts";

export interface HelperOptions {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  exists?: (path: string) => boolean;
  home?: string;
}

type SpawnProbe = (file: string, args: readonly string[], options: { stdio: "ignore" }) => ChildProcess;

export interface ProbeOptions extends HelperOptions {
  lookup?: (helper: string, options: HelperOptions) => string | null;
  spawn?: SpawnProbe;
  probe?: typeof probeConfinementHelper;
  schedule?: (action: () => void) => void;
}

/**
 * Both maps are keyed by the helper as probeConfinementHelper was given it, which from
 * preparedProbe is the path that was found. So confinementProbeState has to be asked with that
 * path, not with a bare name like "bwrap".
 */
const states = new Map<string, ProbeState>();
const probes = new Map<string, Promise<boolean>>();

export function confinementProbeState(helper: string): ProbeState | undefined {
  return states.get(helper);
}

/**
 * An absolute helper is taken or refused as it stands. Otherwise the program's own copy comes
 * first on Windows, then PATH, then the usual folders: with a PATH of /opt/bin, bwrap is looked
 * for in /opt/bin, /usr/bin, /bin and /usr/local/bin.
 */
export function findConfinementHelper(
  helper: string,
  { platform = process.platform, env = process.env, exists = isFile, home = homedir() }: HelperOptions = {},
): string | null {
  const { isAbsolute, join } = pathRules(platform);
  if (isAbsolute(helper)) return exists(helper) ? helper : null;
  const isWindows = platform === "win32";
  const { resourcesPath } = process as { resourcesPath?: string };
  if (isWindows && helper === windowsHelperName && resourcesPath) {
    const own = join(resourcesPath, `${windowsHelperName}.exe`);
    if (exists(own)) return own;
  }
  const known = isWindows ? [join(home, ".dotnet", "tools")] : ["/usr/bin", "/bin", "/usr/local/bin"];
  // Empty entries, as in "/a::/b" or an empty PATH, would make join return a relative path and so
  // search the current folder.
  const folders = [...lookUpEnv(env, "PATH").split(pathSeparator(platform)), ...known].filter(Boolean);
  const endings = isWindows ? [".exe", ".cmd", ".bat", ""] : [""];
  for (const folder of folders) {
    const found = endings.map((ending) => join(folder, helper + ending)).find(exists);
    if (found) return found;
  }
  return null;
}

export function probeConfinementHelper(
  helper: string,
  args: readonly string[],
  spawn: SpawnProbe = spawnChild,
  timeoutMs = 5000,
): Promise<boolean> {
  // The first result stands, a failure or timeout too; later calls for the same helper have their
  // other arguments ignored.
  const known = probes.get(helper);
  if (known) return known;
  states.set(helper, "pending");
  const probe = tryHelper(helper, args, spawn, timeoutMs).then((state) => {
    states.set(helper, state);
    return state === "usable";
  });
  probes.set(helper, probe);
  return probe;
}

function tryHelper(
  helper: string,
  args: readonly string[],
  spawn: SpawnProbe,
  timeoutMs: number,
): Promise<ProbeState> {
  return new Promise((resolve) => {
    try {
      const child = spawn(helper, args, { stdio: "ignore" });
      const end = (state: ProbeState) => {
        clearTimeout(timer);
        resolve(state);
      };
      child.once("error", () => end("failed"));
      child.once("exit", (code) => end(code === 0 ? "usable" : "failed"));
      // Resolving comes before the kill. The exit that the kill causes still calls end("failed"),
      // but a settled promise keeps its first state.
      const timer = setTimeout(() => {
        resolve("timed_out");
        child.kill("SIGKILL");
      }, timeoutMs);
      timer.unref();
    } catch {
      // Some errors of spawn are thrown at once and not emitted. They have to resolve as well, or
      // the state would stay "pending".
      resolve("failed");
    }
  });
}

/** The probe of a platform's helper, ready to run; null where there is none. */
function preparedProbe({
  platform = process.platform,
  env = process.env,
  exists,
  home,
  lookup = findConfinementHelper,
  spawn,
  probe = probeConfinementHelper,
}: ProbeOptions): (() => Promise<boolean>) | null {
  const backend = backendFor(platform);
  // Options left undefined fall back to the defaults of the function called. The search happens
  // here, before anything is scheduled, so callers learn at once whether there is a helper.
  const helper = backend && lookup(backend.helper, { platform, env, exists, home });
  return helper ? () => probe(helper, backend.probeArgs, spawn, backend.probeTimeoutMs) : null;
}

/** Starts the probe on the next turn of the event loop; false where there is nothing to probe. */
export function scheduleConfinementProbe(options: ProbeOptions = {}): boolean {
  const { schedule = setImmediate } = options;
  const probe = preparedProbe(options);
  if (probe) schedule(() => void probe());
  return probe !== null;
}

/**
 * Joins a probe that has already started, or starts it, in which case a scheduled one later finds
 * its promise in the map. False also where no helper was found.
 */
export async function probeConfinementNow(options: ProbeOptions = {}): Promise<boolean> {
  return (await preparedProbe(options)?.()) ?? false;
}
