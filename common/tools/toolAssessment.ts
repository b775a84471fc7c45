/** What is known of a tool call before it runs. */

export type ToolTier = "safe" | "prompt" | "danger";
/** The later, the more severe. */
export const effectLevels = ["read", "write", "network", "danger"] as const;
export type ToolEffect = (typeof effectLevels)[number];
export type TrustLevel = "unverified" | "community" | "publisher" | "verified" | "builtin";

export interface ToolRequirements {
  bins: string[];
  credentials: string[];
  capabilities: string[];
  platforms: string[];
  env: string[];
  network: boolean;
}

export interface Availability {
  available: boolean;
  missingBins: string[];
  missingCaps: string[];
  missingEnv: string[];
  wrongPlatform: boolean;
  /** A desktop tool on a mobile client. */
  offSurface: boolean;
  reason: string | null;
}

/** What is there for tools to run on. */
export interface AvailabilityEnv {
  platform?: string;
  hasBin?: (program: string) => boolean;
  hasEnv?: (name: string) => boolean;
  capabilities?: Record<string, unknown>;
}

/**
 * What git would run or read when it only looks at the repository around a folder. The concerns are worded to follow
 * "This repository: ".
 */
export interface RepositoryReport {
  /** What even a mere look would do besides looking; empty when nothing. */
  concern: string;
  /** What only matters for a look at the contents of its files. */
  contentsConcern: string;
  /** The same for a question about other machines, or to them. */
  remoteConcern: string;
  /** The folder is the top of its working tree. */
  isTop: boolean;
  /** Where its branches are kept; empty when there is no repository. */
  gitFolder: string;
}

/** Where a call works, made once for judging, asking and running it. Both are empty when there is no folder. */
export interface CallPlace {
  /** The turn's folder. What lies outside is not the turn's business. */
  root: string;
  /** Where the call's relative paths begin: its own folder, else the turn's or that of the tool that calls. */
  cwd: string;
  /** What was asked about the folders whose repositories git would obey, by folder. */
  repositories?: ReadonlyMap<string, RepositoryReport>;
}

/** What a tool may look at when it judges one of its calls. */
export interface AssessmentContext extends Partial<CallPlace> {
  allowlist?: string[];
  home?: string;
  /** Absolute paths that the user named. */
  named?: string[];
  confinePlaceless?: boolean;
  consent?: { contents: boolean; network: boolean };
}

export type ClassifyResult =
  | ToolTier
  | {
      tier: ToolTier;
      danger?: boolean;
      reason?: string | null;
      sensitive?: boolean;
      /** Overrides, for this call, what the tool declares. */
      readOnly?: boolean;
    };

export interface Assessment {
  name: string;
  tier: ToolTier;
  /** The tool's own tier, which no call goes below. */
  floor?: ToolTier;
  effect: ToolEffect;
  danger: boolean;
  escalated: boolean;
  sensitive: boolean;
  reason: string | null;
  decision: "auto" | "ask";
  summary: string;
  readOnly?: boolean;
  reachesNetwork?: boolean;
  trust?: TrustLevel;
  /** The registry has no such tool. */
  unknown?: true;
}
