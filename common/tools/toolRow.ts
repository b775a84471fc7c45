/** Tools as the pages list them, and what is known of their use. */
import type { ToolEffect, ToolRequirements, ToolTier } from "./toolAssessment.ts";

export interface ToolRow {
  name: string;
  description: string;
  tier: ToolTier;
  /** It judges each of its calls. */
  dynamic: boolean;
  readOnly: boolean;
  danger: boolean;
  /** A tool that is off still exists, and runs when the user names it. */
  enabled: boolean;
  /** It is only tried out, for one chat. */
  sandbox: boolean;
  /** The user made it, and can switch it off and take it away. */
  removable: boolean;
  surface: "desktop" | "any";
  requires: ToolRequirements;
  /** The worst that a call can do. */
  effect: ToolEffect;
  effects: readonly string[];
  cost: string;
  category: string;
  available: boolean;
  unavailableReason: string | null;
}

/** From the tasks that this machine remembers. */
export interface ToolStats {
  /** Tasks that used it. */
  invocations: number;
  successes: number;
  successRate: number | null;
  /** Calls. */
  runs: number;
  /** Calls that told nothing new. */
  redundantRuns: number;
  /** Useful calls in tasks that succeeded. */
  creditedRuns: number;
  lastUsed: number | null;
}

export type ToolUsage = ToolStats & { tool: string };

/** What other users made of a tool when it was offered. */
export interface CommunitySignal {
  tool: string;
  decisions: number;
  acceptRate: number | null;
}

/** A change of the tools that the user makes of commands. */
export interface UserToolsChange {
  added?: readonly object[];
  /** Names. */
  removed?: readonly string[];
  /** Whether each is on, by name. */
  enabled?: Readonly<Record<string, boolean>>;
}
