/** A tool that the agent can call: one plain record with its authority and its behaviour. */

import type { UnknownRecord } from "../records.ts";
import type { PlanBoard } from "../sessions/planBoard.ts";
import type { CapabilityUse, EffectiveCapabilityContract } from "./capability.ts";
import type {
  ClipboardService,
  DiagnosticProbes,
  FileUpload,
  ImageService,
  PageCapture,
  ProcessSpawner,
  SkillLibrary,
  WorkOrigin,
} from "./services.ts";
import type { FileLines, ShellRunner } from "./shellRun.ts";
import type {
  AssessmentContext,
  CallPlace,
  ClassifyResult,
  ToolEffect,
  ToolRequirements,
  ToolTier,
  TrustLevel,
} from "./toolAssessment.ts";

export type ToolArguments = UnknownRecord;

export const activityKinds = ["chat.activity", "tracker.activity", "calendar.activity"] as const;
export type ActivityKind = (typeof activityKinds)[number];

/** How a tool answers a question about what the user did. */
export interface ActivityProvision {
  describes: string;
  argsFor(window: { sinceDate: string; [field: string]: unknown }): ToolArguments;
}

/** A tool that knows what the user did elsewhere. */
export interface ActivityPeer {
  tool: string;
  capability: ActivityKind;
  provision: ActivityProvision;
}

/** `Own` are the fields that its results have of their own, for its `render`. */
export interface ToolDefinition<Own extends object = UnknownRecord> {
  name: string;
  /** The worst that a call can do. */
  effect: ToolEffect;
  description: string;
  /** JSON Schema of the arguments. */
  parameters: UnknownRecord;
  /** The least care that a call needs. */
  tier: ToolTier;
  /** What becomes of a running call when the user stops the turn; default "cancel". */
  stop?: "cancel" | "interrupt" | "abandon";
  /** "any" also runs on a mobile client; default "desktop". */
  surface?: "desktop" | "any";
  /** Kinds of side effect. An empty list declares that there are none; left out, nothing is known. */
  effects?: readonly (ToolSideEffect | ToolEffect)[];
  cost?: "cheap" | "moderate" | "heavy";
  category?: string;
  /** The call runs a shell command line. */
  shell?: boolean;
  /** What a contract must allow besides the tool's own name. */
  capabilityOperations?: readonly string[];
  capabilityUse?(args: ToolArguments, context: ToolContext): CapabilityUse;
  /** Folders whose repositories git would obey. Git is asked about them before the call is judged. */
  repositories?(args: ToolArguments, place: CallPlace): readonly string[];
  classify?(args: ToolArguments, context: AssessmentContext): ClassifyResult | null | undefined;
  summarize?(args: ToolArguments): string;
  run(args: ToolArguments, context: ToolContext): ResultWith<Own> | Promise<ResultWith<Own>>;
  /** The text that the model reads. */
  render?(result: ResultWith<Own>): string;
  /** The program's own words with which that text begins. The model may follow them, and nothing behind them. */
  told?(result: ResultWith<Own>): string;

  requires?: Partial<ToolRequirements>;
  /** False hides the tool from the model until the user names it. */
  enabled?: boolean;
  readOnly?: boolean;
  reachesNetwork?: boolean;
  /** False: never under a capability contract. */
  contractible?: boolean;
  /** Runs a model of its own, and so may not be called by another tool. */
  modelBacked?: boolean;
  /** "Always" may be remembered for the tool's name alone. */
  curatable?: boolean;
  /** What an "always" of a hook remembers. */
  approvalShape?: string | ((args: ToolArguments) => string);
  capabilityDestinations?: readonly string[];
  provides?: Partial<Record<ActivityKind, ActivityProvision>>;
  version?: string;
  workflowVersion?: string;
  trust?: TrustLevel;
  mcp?: ToolOrigin & { connectorId?: string; tool?: string; resource?: string };
  connector?: ToolOrigin & { id?: string; op?: string };
  openapi?: ToolOrigin & { connectorId?: string; path?: string; method?: string };
  manifest?: { filesystem?: boolean; network?: boolean; domains?: string[]; version?: string };
  distribution?: { version?: string };
}

export type ToolSideEffect = "filesystem" | "network" | "processes" | "worktree" | "packages" | "remote";

/** Where a tool is from that isn't built in. */
interface ToolOrigin {
  trust?: TrustLevel;
  verb?: string;
  version?: string;
}

export interface ToolResult {
  tool?: string;
  /** 0 for success, null when the call never ran. */
  exitCode: number | null;
  output: string;
  /** The tool reports a failure of its own. */
  error?: boolean | string;
  aborted?: boolean;
  timedOut?: boolean;
  denied?: boolean;
  /** What the program itself has to say of the run, ahead of the output and never in it. */
  notice?: string;
  /** The lines of a file that the output shows, even if it leaves some of them out. What is cut can be read there. */
  shownLines?: FileLines;
  command?: string;
  cwd?: string;
  agent?: string;
  jobId?: string;
  label?: string;
  capabilityContract?: CapabilityContractTrace;
  capabilityContracts?: CapabilityContractTrace[];
  capabilityExercises?: { jobId?: string; contractId?: string | null; use: CapabilityUse }[];
  capabilityDenials?: {
    jobId?: string;
    contractId?: string | null;
    use: CapabilityUse;
    code: string;
    reason: string;
  }[];
  /** The tool has told of its contracts itself. */
  capabilityTraceEmitted?: boolean;
  isError?: boolean;
  [field: string]: unknown;
}

/** A tool's result with its own fields; one that was stopped or failed may lack them. */
export type ResultWith<Own extends object> = ToolResult & Partial<Own>;

/** A contract that a call asked for, and what it got. */
export interface CapabilityContractTrace {
  jobId?: string;
  mode?: string;
  requested?: unknown;
  effective?: EffectiveCapabilityContract | null;
}

export interface ModelBackedRun {
  text: string;
  rounds: number;
  stopped: boolean;
}

/** What a running tool may use. All but the last part is the same for all calls of a turn. */
export interface ToolContext {
  signal?: AbortSignal;
  /** The folder that a call's own `cwd` starts from: the turn's, or that of the calling tool. May be empty. */
  defaultCwd?: string;
  /** Where this call works, as it was judged. Missing when nobody judged it. */
  place?: CallPlace;
  /** Files and folders elsewhere that the user named. */
  named?: readonly string[];
  plan?: PlanBoard;
  /** Awaited before a file is changed. */
  beforeFileMutation?(path: string): Promise<void>;
  home?: string;
  exec?: ShellRunner;
  /** One answer of the model without tools; empty when there is none. */
  complete?(request: { system: string; user: string }): Promise<string>;
  runModelBacked?(request: UnknownRecord): Promise<ModelBackedRun>;
  peersCovering?(kind: string): ActivityPeer[];
  commandSandboxEnabled?: boolean;
  commandSandboxExcludedCommands?: string[];
  spawn?: ProcessSpawner;
  capture?: PageCapture;
  upload?: FileUpload;
  probes?: DiagnosticProbes;
  clipboard?: ClipboardService;
  skills?: SkillLibrary;
  images?: ImageService;
  platform?: string;
  hasBin?(program: string): boolean;
  /** Scratch folder of the session. */
  workspaceDir?: string;
  /** For work that the call leaves behind. */
  workOrigin?: WorkOrigin;
  capabilityContract?: EffectiveCapabilityContract;
  /** The checked use of this call. */
  capabilityUse?: CapabilityUse;
  traceCapabilityContract?(trace: CapabilityContractTrace): void;
  traceCapabilityRoute?(trace: UnknownRecord): void;
  traceCapabilityExercised?(trace: UnknownRecord): void;
  capturePngDataUrl?: string;
  stdin?: string;
  secretLookup?(name: string): unknown;

  onToolOutput?(chunk: string): void;
  onToolStatus?(status: { text: string; progress?: number; total?: number }): void;
  authorization?: { id: string; source: string };
  /** 0 for a call of the model, more for calls of other tools. */
  peerDepth?: number;
  peerCaller?: string;
  /** Calls another tool of the turn. */
  callPeer?(tool: string, args?: ToolArguments): Promise<PeerAnswer>;
}

export type PeerAnswer =
  | { reached: true; tool: string; result: ToolResult; output: string }
  | { reached: false; tool: string; reason: string; detail: string };

export function resultSucceeded({ exitCode, error, aborted }: ToolResult): boolean {
  return exitCode === 0 && !tellsOfError(error) && aborted !== true;
}

/** Whether the `error` of a result stands for a failure, as true and any text but the empty one do. */
export function tellsOfError(error: unknown): boolean {
  return error === true || (typeof error === "string" && error !== "");
}

/** Whether a tool hands work to another agent. */
export function isDelegationTool(name: unknown): boolean {
  return name === "delegate" || name === "dispatch_agent";
}
