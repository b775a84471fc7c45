/** How a connector is doing: its connection and its sign-in. */
import type { ConfinementEnforcement } from "../tools/confinement.ts";

export interface ConnectorConnectionState {
  connectorId: string;
  status: "connecting" | "connected" | "error";
  toolCount: number;
  toolNames: string[];
  /** For a connected one: why the last look for changes failed, if it did. */
  error: string | null;
  /** The end of what it logged before it failed. */
  errorDetail?: string;
  resourceCount?: number;
  promptCount?: number;
  /** Only while a new try is waiting. */
  recovery?: ConnectorRecovery;
  confinement?: ConfinementEnforcement | Record<string, never>;
  confinementOverride?: ConfinementOverride;
  networkBroker?: NetworkBrokerEnforcement;
}

export interface ConnectorRecovery {
  attempt: number;
  attempts: number;
  delayMs: number;
  /** For the user. */
  text: string;
}

/** The user's word that a connector may run without the confinement it asks for. */
export interface ConfinementOverride {
  grantedBy: string;
  grantedAt: string;
}

export interface NetworkBrokerEnforcement {
  /** Only "enforced" lets a connector start. */
  level: string;
  backend: string;
  reason: string;
  domains?: readonly string[];
}

export interface ConnectorAuthState {
  status: "connecting" | "connected" | "error" | "disconnected";
  error: string | null;
  /** Whether credentials can be kept safely on this machine. */
  secureStorage: boolean;
  /** The user has given a client of their own. */
  hasClient: boolean;
  /** Why the answer of the sign-in page can't be received here. */
  redirectBlocked?: string | null;
}

export interface ConnectorReadiness {
  readiness: "unavailable" | "failed" | "untried" | "running";
  available: boolean;
  availabilityReason: string | null;
}
