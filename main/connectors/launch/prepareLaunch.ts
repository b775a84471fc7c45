/** Everything between a connector's entry and the moment its program may start: program, environment, confinement. */
import type { ConnectorCatalogEntry } from "../../../common/connectors/connectorEntry.ts";
import type {
  ConfinementOverride,
  NetworkBrokerEnforcement,
} from "../../../common/connectors/connectorState.ts";
import { errorText } from "../../../common/records.ts";
import type { ConfinementEnforcement } from "../../../common/tools/confinement.ts";
import { lookUpEnv } from "../../core/process/searchPath.ts";
import { childProcessEnv } from "../../core/process/shellEnvironment.ts";
import type { confineLaunch } from "../../safety/confinement/confineLaunch.ts";
import type { LaunchRequest } from "../../safety/confinement/confinementBackend.ts";
import { checkLaunchConfinement, launchBlockedText } from "../../safety/contracts/provisions.ts";
import type { resolveExecutable } from "./launchChecks.ts";
import { type ReviewedNetworkPolicy, reviewedNetworkPolicy } from "./reviewedDomains.ts";

/** Holds a launched program to the domains that it was reviewed for. */
export type McpNetworkBroker = (request: {
  connectorId: string;
  policy: ReviewedNetworkPolicy;
  launch: LaunchRequest;
  onDenial(denial: NetworkDenial): void;
}) => Promise<BrokeredLaunch> | BrokeredLaunch;

/**
 * Whatever level the enforcement has, the dispose that comes with it must be called once the
 * launch is over or refused.
 */
export interface BrokeredLaunch {
  enforcement: NetworkBrokerEnforcement;
  /** To be started in place of the given one. */
  launch?: LaunchRequest;
  /**
   * Called without its object, both here and by whoever gets the prepared launch, so it can't rely
   * on "this".
   */
  dispose?(): Promise<void> | void;
}

export interface NetworkDenial {
  code: string;
  host: string;
  reason: string;
}

/**
 * All that a launch needs from outside is handed in here, so the functions below reach for no
 * process or file system of their own.
 */
export interface LaunchSurroundings {
  platform: NodeJS.Platform;
  processEnv: NodeJS.ProcessEnv;
  home?: string;
  arch?: string;
  exists?: (path: string) => boolean;
  resolve: typeof resolveExecutable;
  confinement: typeof confineLaunch;
  networkBroker?: McpNetworkBroker;
  onNetworkDenial?(denial: NetworkDenial): void;
  log(text: string): void;
}

/** What was found out about a launch, whether it may go on or not. */
export interface LaunchFindings {
  confinement?: ConfinementEnforcement;
  networkBroker?: NetworkBrokerEnforcement;
}

/**
 * Whoever receives this owns networkBrokerDispose, which is there only when a broker took part and
 * had something to give up.
 */
export interface PreparedLaunch extends LaunchFindings {
  launch: LaunchRequest;
  networkBrokerDispose?: BrokeredLaunch["dispose"];
}

/** A launch that must not happen. Trying again changes nothing about most of them. */
export class LaunchRefusal extends Error {
  /**
   * Lets the one who catches the refusal still tell how far confinement and broker had come.
   */
  readonly findings: LaunchFindings;
  constructor(message: string, findings: LaunchFindings = {}) {
    super(message);
    this.findings = findings;
  }
}

/** The program with its whole environment; throws when it isn't there. */
export function launchOf(
  { run = {} }: ConnectorCatalogEntry,
  surroundings: LaunchSurroundings,
): LaunchRequest {
  const { platform, processEnv, home, arch, exists, resolve } = surroundings;
  const { command = "", args = [], cwd, env, envDefaults, inheritEnv } = run;
  const childEnv = childProcessEnv({ baseEnv: processEnv, platform, home, arch, exists });
  // Searched with the child's environment rather than that of this process, so a PATH that
  // childProcessEnv has changed counts.
  const found = resolve(command, { platform, env: childEnv as NodeJS.ProcessEnv });
  if (!found) throw new LaunchRefusal(`executable not found: ${command || "(missing command)"}`);
  // Only an explicit false cuts the inheritance; undefined inherits. The program itself was still
  // found through the full child environment.
  const inherited = inheritEnv === false ? systemEnv(platform, processEnv) : childEnv;
  // Later ones win: with a default of 1, an inherited 2 and an entry's own 3 for the same name the
  // program gets 3, and without the last it gets 2. The arguments are copied, so changing the
  // launch leaves the entry alone.
  return { command: found, args: [...args], cwd, env: { ...envDefaults, ...inherited, ...env } };
}

/** Confines the program as its entry asks, or throws when that can't be and the user hasn't allowed it so. */
export async function confineConnector(
  connector: ConnectorCatalogEntry,
  launch: LaunchRequest,
  override: ConfinementOverride | null,
  surroundings: LaunchSurroundings,
): Promise<PreparedLaunch> {
  const policy = connector.run?.confinement;
  // A connector without a policy starts as it is, with no findings to show.
  if (!policy) return { launch };
  const { platform, processEnv, confinement, log } = surroundings;
  const confined = confinement({ launch, policy, platform, env: processEnv });
  const { enforcement } = confined;
  // Logged before the decision, so the level is on record even if the launch is refused.
  log(`confinement ${enforcement.level} (${enforcement.backend}): ${enforcement.reason.slice(0, 200)}`);
  const decision = checkLaunchConfinement({ policy, enforcement });
  if (!decision.allowed) {
    // The override lifts only this refusal. What the confinement made of the launch is still used,
    // and a required broker must still enforce its domains.
    if (!override) throw new LaunchRefusal(launchBlockedText(decision), { confinement: enforcement });
    log("confinement override active");
  }
  if (policy.networkBroker !== "required") return { launch: confined.launch, confinement: enforcement };
  // Gets the confined launch, not the first one, so that whatever the broker puts in its place
  // builds on the confinement.
  const brokered = await brokerLaunch(connector, confined.launch, enforcement, surroundings);
  // A broker that gives no launch of its own leaves the confined one in use.
  return {
    launch: brokered.launch ?? confined.launch,
    confinement: enforcement,
    networkBroker: brokered.enforcement,
    networkBrokerDispose: brokered.dispose,
  };
}

/**
 * Returns only when the broker enforces the domains. A rejected policy, no broker, a broker that
 * throws and any lesser level each end in a LaunchRefusal that carries the confinement found
 * before.
 */
async function brokerLaunch(
  { id, mcpCapabilityManifest }: ConnectorCatalogEntry,
  launch: LaunchRequest,
  confinement: ConfinementEnforcement,
  { networkBroker: broker, onNetworkDenial, log }: LaunchSurroundings,
): Promise<BrokeredLaunch> {
  let policy: ReviewedNetworkPolicy;
  // Read before it is known whether there is a broker, because the refusals below name the
  // policy's domains.
  try {
    policy = reviewedNetworkPolicy(mcpCapabilityManifest);
  } catch (error) {
    throw new LaunchRefusal(`network broker policy rejected: ${errorText(error)}`, { confinement });
  }
  // Only makes the error; the throw stays with the caller, where the compiler can see that the
  // path ends.
  const refuse = (enforcement: NetworkBrokerEnforcement) =>
    new LaunchRefusal(`network broker required: ${enforcement.reason}`, {
      confinement,
      networkBroker: enforcement,
    });
  const unavailable = (backend: string, reason: string) =>
    refuse({ level: "unavailable", backend, reason, domains: policy.domains });
  if (!broker) throw unavailable("none", "no enforcing MCP network broker is registered for this host");
  let brokered: BrokeredLaunch;
  try {
    // The await takes a broker that answers at once as well as one that returns a promise.
    brokered = await broker({
      connectorId: id,
      policy,
      launch,
      // The listener gets the whole denial, while the log holds shortened texts, since a host or a
      // reason may be of any length.
      onDenial(denial) {
        onNetworkDenial?.(denial);
        const { code, host, reason } = denial;
        log(`network broker denied ${code.slice(0, 40)} for ${host.slice(0, 120)}: ${reason.slice(0, 160)}`);
      },
    });
  } catch (error) {
    throw unavailable("broker", errorText(error));
  }
  if (brokered.enforcement.level === "enforced") return brokered;
  // The caller never gets to see this launch, so what the broker holds must be given up here,
  // before the throw.
  await disposeQuietly(brokered.dispose);
  throw refuse(brokered.enforcement);
}

/**
 * Never throws, so a failing dispose can't take the place of the refusal that follows it. With
 * nothing to dispose of it does nothing.
 */
export async function disposeQuietly(dispose: BrokeredLaunch["dispose"]): Promise<void> {
  try {
    await dispose?.();
  } catch {
    // What it held is given up either way.
  }
}

/** Without these, hardly any program starts on Windows. */
const windowsNeeds = [
  ...["SystemRoot", "SystemDrive", "windir", "COMSPEC", "PATHEXT", "TEMP", "TMP"],
  ...["USERPROFILE", "APPDATA", "LOCALAPPDATA", "NUMBER_OF_PROCESSORS"],
];

function systemEnv(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): Record<string, string> {
  // On other platforms the list is empty, so a program that inherits nothing gets only what its
  // entry sets.
  const names = platform === "win32" ? windowsNeeds : [];
  // A variable that isn't set is left out instead of being passed on as empty text.
  return Object.fromEntries(
    names.map((name) => [name, lookUpEnv(env, name)] as const).filter(([, value]) => value !== ""),
  );
}
