/**
 * Wraps a launch in the platform's sandbox, and says truthfully what that enforces. Whether something may run
 * unconfined is for the caller to decide.
 */
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import type { ConfinementEnforcement, ConfinementPolicy } from "../../../common/tools/confinement.ts";
import { realPathOf } from "../../core/files/paths.ts";
import type { ConfinedLaunch, ConfinementBackend, LaunchRequest, ProbeState } from "./confinementBackend.ts";
import { backendFor, describeConfinement } from "./confinementBackends.ts";
import { confinementProbeState, findConfinementHelper, type HelperOptions } from "./confinementProbes.ts";
import { localMcpEndpoint } from "./localMcpEndpoint.ts";
import { resolveRoots } from "./roots.ts";
import { servicePlaces } from "./servicePlaces.ts";

/**
 * Only `launch` and `policy` are required. The rest defaults to the real machine and can be
 * replaced to check another platform's wrapping.
 */
export interface ConfineLaunchOptions<Launch extends LaunchRequest> {
  launch: Launch;
  policy: ConfinementPolicy;
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  exists?: (path: string) => boolean;
  lookup?: (helper: string, options: HelperOptions) => string | null;
  /**
   * Undefined is treated like any other state that isn't "usable": the launch isn't wrapped.
   */
  probeState?: (helper: string) => ProbeState | undefined;
  realpath?: (path: string) => string | null;
  controlSocket?: string;
  services?: readonly string[];
}

/**
 * Look at `enforcement.level` before starting `launch`: with "unavailable" it is the caller's
 * unchanged launch and would run unconfined.
 */
export interface ConfinedResult<Launch extends LaunchRequest> {
  launch: Launch;
  enforcement: ConfinementEnforcement;
}

/**
 * Goes through the checks in order, and the first that fails gives the reason: the request, its
 * roots, what the platform can do, the helper, the probe. Only then does the backend build the
 * arguments, and the helper takes the place of the command.
 */
export function confineLaunch<Launch extends LaunchRequest>(
  options: ConfineLaunchOptions<Launch>,
): ConfinedResult<Launch> {
  // The defaults are evaluated from top to bottom, so `env` has to stand before `controlSocket`
  // and `services`, which are derived from it.
  const {
    launch,
    policy,
    platform = process.platform,
    env = process.env,
    exists = existsSync,
    lookup = findConfinementHelper,
    probeState = confinementProbeState,
    realpath = realPathOf,
    controlSocket = localMcpEndpoint(env, homedir()),
    services = servicePlaces(env, homedir()),
  } = options;
  const unavailable = (reason: string): ConfinedResult<Launch> => ({
    launch,
    enforcement: {
      level: "unavailable",
      backend: "none",
      reason,
      scope: { filesystem: "none", network: "unchanged" },
    },
  });

  const { filesystem } = policy;
  if (!launch.command || !filesystem) return unavailable("filesystem confinement was not requested");
  const readOnlyRoots = resolveRoots(filesystem.readOnlyRoots, platform, realpath);
  const writableRoots = resolveRoots(filesystem.writableRoots, platform, realpath);
  // `readAll` doesn't count as a root. A policy with only "src" ends here too, as relative paths
  // are dropped.
  if (readOnlyRoots.length + writableRoots.length === 0) {
    return unavailable("no absolute filesystem roots were declared");
  }
  const readAll = filesystem.readAll === true;
  // Comes before the lookup, so a policy the platform can't fulfil isn't reported as a missing
  // helper.
  const refusal = policyRefusal(policy, platform, { readAll, writable: writableRoots.length });
  if (refusal) return unavailable(refusal);
  // The cast relies on policyRefusal having turned away platforms without a backend.
  const backend = backendFor(platform) as ConfinementBackend;

  const name = `${backend.platformLabel} ${backend.helperLabel}`;
  const helper = lookup(backend.helper, { platform, env });
  if (!helper) return unavailable(`${name} (${backend.helper}) is not installed`);
  const state = probeState(helper);
  if (state !== "usable") return unavailable(backend.unusable(state));

  // Only an explicit false cuts the network; a policy that says nothing keeps it.
  const network = policy.network !== false;
  // Renamed because a local `process` would hide the global one, and `process.platform` above
  // would then throw.
  const { process: descendants, networkBroker } = policy;
  const confined: ConfinedLaunch = {
    launch,
    readOnlyRoots,
    writableRoots,
    readAll,
    network,
    process: descendants,
    networkBroker,
    controlSocket,
    services,
    env,
    exists,
    realpath,
  };
  const args = backend.wrap(confined);
  const callFilter = backend.callFilter?.(confined);
  const allowed = backend.networkScope === "policy" ? "allowed" : "outbound-no-loopback";
  // The launch is spread first, so its other fields survive while command and arguments are
  // replaced. Its `env` changes only if it has one and the backend filters it.
  return {
    launch: {
      ...launch,
      command: helper,
      args,
      ...(callFilter && { callFilter }),
      ...(launch.env && backend.helperEnv && { env: backend.helperEnv(launch.env) }),
    },
    enforcement: {
      level: "partial",
      backend: backend.id,
      reason: backend.reason({ readAll, process: descendants }),
      scope: {
        filesystem: "write-roots",
        network: network ? allowed : "denied",
        reads: readAll ? "host" : "declared-plus-runtime",
        process: descendants !== "none",
        readOnlyRoots,
        writableRoots,
      },
    },
  };
}

/** Why the platform can't do what the policy asks, whatever is installed. */
function policyRefusal(
  { networkBroker, process: descendants }: ConfinementPolicy,
  platform: NodeJS.Platform,
  { readAll, writable }: { readAll: boolean; writable: number },
): string | null {
  // commandSandboxPolicy sets `readAll` every time, so on Windows its policies are refused here.
  if (platform === "win32" && readAll) {
    return "Windows AppContainer cannot provide the host-wide readAll contract; declare read roots";
  }
  if (platform === "win32" && networkBroker === "required") {
    return "Windows AppContainer provides filesystem containment but Mivo has no enforcing reviewed-domain network broker";
  }
  const backend = backendFor(platform);
  if (!backend) return describeConfinement(platform).summary;
  const name = `${backend.platformLabel} ${backend.helperLabel}`;
  // Refused rather than ignored, so that nobody relies on a limit that isn't enforced.
  if (descendants === "none" && !backend.supportsProcessNone) {
    return `${name} does not enforce process:none for a persistent MCP server`;
  }
  // `writable` counts resolved roots. With only the read-only "C:\r" it is 0, and Windows is
  // refused.
  return backend.requiresWritableRoot && writable === 0
    ? `${name} needs at least one absolute writable root`
    : null;
}
