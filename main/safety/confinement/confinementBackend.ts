/** What each platform's sandbox must tell and do. */
import type { ConfinementPolicy } from "../../../common/tools/confinement.ts";

export interface LaunchRequest {
  command: string;
  args: string[];
  cwd?: string;
  env?: Record<string, string | undefined>;
  /** Which system calls are refused: whoever starts the command writes this into the pipe with the number 3. */
  callFilter?: Uint8Array;
}

export type ProbeState = "pending" | "usable" | "failed" | "timed_out";

/** A launch with its limits, all roots absolute and as they really are. */
export interface ConfinedLaunch<Launch extends LaunchRequest = LaunchRequest> {
  launch: Launch;
  readOnlyRoots: string[];
  writableRoots: string[];
  readAll: boolean;
  network: boolean;
  process: ConfinementPolicy["process"];
  networkBroker: ConfinementPolicy["networkBroker"];
  /** This program's own control socket, which no confined process may reach. */
  controlSocket: string;
  /** Further sockets, and folders of them, that none may reach. */
  services: readonly string[];
  /** Of this program, not of the launch. */
  env: NodeJS.ProcessEnv;
  exists: (path: string) => boolean;
  realpath: (path: string) => string | null;
}

export interface ReasonQuestion {
  readAll: boolean;
  process?: ConfinementPolicy["process"];
}

export interface ConfinementBackend {
  id: string;
  platform: "linux" | "darwin" | "win32";
  platformLabel: string;
  /** The program that confines. */
  helper: string;
  helperLabel: string;
  probeTimeoutMs: number;
  probeArgs: readonly string[];
  supportsProcessNone: boolean;
  requiresWritableRoot: boolean;
  networkScope: "policy" | "outbound-no-loopback";
  /** One sentence on what is enforced and what isn't. */
  reason(question: ReasonQuestion): string;
  unusable(state: ProbeState | undefined): string;
  /** The helper's arguments. */
  wrap(confined: ConfinedLaunch): string[];
  /** For `callFilter` of the wrapped launch, where the arguments name one. */
  callFilter?(confined: ConfinedLaunch): Uint8Array | undefined;
  /** The environment of the helper itself, where it may not be the launch's own. */
  helperEnv?(env: LaunchRequest["env"]): LaunchRequest["env"];
}
