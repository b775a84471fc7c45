/** What a child process is held to by the operating system's sandbox. */

export interface ConfinementPolicy {
  /** Absent: nobody asked for confinement. */
  filesystem?: {
    /** The whole host stays readable. */
    readAll?: boolean;
    readOnlyRoots?: string[];
    writableRoots?: string[];
  };
  /** Only an explicit false cuts the network. */
  network?: boolean;
  /** The network is reached only through a broker of reviewed domains on this machine. */
  networkBroker?: "required";
  /** "none": the process may start no others. */
  process?: "none";
  /** Whether the launch must be blocked where it can't be confined. */
  enforcement?: "required";
}

export interface ConfinementScope {
  filesystem: "write-roots" | "none";
  network: "allowed" | "denied" | "unchanged" | "outbound-no-loopback";
  reads?: "host" | "declared-plus-runtime";
  process?: boolean;
  readOnlyRoots?: string[];
  writableRoots?: string[];
  networkDomains?: string[];
}

/** What is really enforced. There is no full level: each backend leaves something open, and `reason` says what. */
export interface ConfinementEnforcement {
  level: "partial" | "unavailable";
  /** A backend's id, or "none". */
  backend: string;
  /** One sentence for the user. */
  reason: string;
  scope: ConfinementScope;
}

/** What a platform's sandbox can do, for pages that tell about it. */
export interface ConfinementSummary {
  platform: string;
  platformLabel: string;
  best: ConfinementEnforcement["level"];
  backend: string;
  helper: string | null;
  helperLabel: string | null;
  filesystem: "write-roots" | "none";
  summary: string;
}
