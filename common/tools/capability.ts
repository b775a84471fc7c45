import type { ConfinementScope } from "./confinement.ts";

/** Records of the authority that unwatched work holds, and of what an execution backend can guarantee. */

export interface CapabilityContract {
  version: 1;
  operations: string[];
  /** Absolute folders or web origins. */
  destinations: string[];
  /** Symbolic names, never secrets. */
  credentials: string[];
  network: boolean;
  /** How many further times the work may be handed on. */
  delegationDepth: number;
}

export interface ContractAuthorization {
  id: string;
  source: string;
}

/** A contract as it was authorized. Never changed. */
export interface EffectiveCapabilityContract extends Readonly<CapabilityContract> {
  readonly id: string;
  readonly authorization: Readonly<ContractAuthorization>;
  readonly parentId?: string;
}

/** One use of a contract. */
export interface CapabilityUse {
  operation: string;
  destinations?: string[];
  credentials?: string[];
  network?: boolean;
  delegates?: boolean;
  [field: string]: unknown;
}

export interface AuthorizedContract {
  requested: CapabilityContract;
  effective: EffectiveCapabilityContract;
}

export type WorkEffect = "read" | "write" | "network" | "process" | "model";

export interface CapabilityProvision {
  version: 1;
  backend: string;
  approvals: "interactive" | "unattended";
  cancellation: "abortable" | "terminable";
  confinement: "contract-roots" | "none";
  filesystem: ConfinementScope["filesystem"];
  network: ConfinementScope["network"];
  persistence: "ephemeral" | "session" | "durable-job";
  effects: WorkEffect[];
  filesystemRoots?: string[];
  /** Null: any domain. Absent: none. */
  networkDomains?: string[] | null;
  process?: boolean;
  reviewedManifest?: boolean;
  /** One sentence on what the backend enforces. */
  reason: string;
}

export interface CapabilityRequirement {
  version: 1;
  approvals?: CapabilityProvision["approvals"];
  cancellation?: CapabilityProvision["cancellation"];
  confinement?: CapabilityProvision["confinement"];
  network?: boolean;
  persistence?: CapabilityProvision["persistence"];
  effects?: WorkEffect[];
  filesystem?: CapabilityProvision["filesystem"];
  filesystemRoots?: string[];
  networkDomains?: string[];
  process?: "required" | "none";
  reviewedManifest?: "required" | "none";
  enforcement?: "required" | "best-effort";
}

export type ProvisionDecision =
  | { allowed: true; unmet: [] }
  | {
      allowed: false;
      code: "confinement-unavailable" | "capability-mismatch";
      unmet: string[];
      reason: string;
    };
