/** The tools of a turn, and all that others ask of them. */
import type { FunctionSpec } from "../sessions/chatMessage.ts";
import type {
  Assessment,
  AssessmentContext,
  Availability,
  AvailabilityEnv,
  ToolEffect,
  ToolRequirements,
} from "./toolAssessment.ts";
import type {
  ActivityKind,
  ActivityPeer,
  ToolArguments,
  ToolDefinition,
  ToolResult,
} from "./toolDefinition.ts";

export interface ToolDescription {
  name: string;
  requires: ToolRequirements;
  surface: "desktop" | "any";
  effects: string[];
  effect: ToolEffect;
  curatable: boolean;
  shell: boolean;
  cost: string;
  category: string;
  version: string;
  provides: ActivityKind[];
  approvalShape?: ToolDefinition["approvalShape"];
}

export interface ToolRegistry {
  /** What the model is told of the tools. */
  wire(options?: {
    include?: readonly string[];
    exclude?: readonly string[];
    env?: AvailabilityEnv;
  }): FunctionSpec[];
  names(): Set<string>;
  has(name: string): boolean;
  get(name: string): ToolDefinition | undefined;
  stopSemantics(name: string): NonNullable<ToolDefinition["stop"]>;
  describe(name: string): ToolDescription | null;
  covering(kind: string): ActivityPeer[];
  availability(name: string, env?: AvailabilityEnv): Availability;
  assess(name: string, args: ToolArguments, context: AssessmentContext): Assessment;
  /** The text in which the model reads a result. */
  render(name: string, result: ToolResult): string;
}

/** What a registry answers about a tool that it doesn't have. */
export function absentToolAvailability(reason: string): Availability {
  return {
    available: false,
    missingBins: [],
    missingCaps: [],
    missingEnv: [],
    wrongPlatform: false,
    offSurface: false,
    reason,
  };
}

export function absentToolAssessment(name: string, reason: string): Assessment {
  return {
    name,
    unknown: true,
    tier: "danger",
    effect: "danger",
    danger: true,
    escalated: false,
    sensitive: false,
    decision: "ask",
    reason,
    summary: name,
  };
}
