/** What a turn is given and what it answers. */

import type { UnknownRecord } from "../../../common/records.ts";
import type { ChatMessage } from "../../../common/sessions/chatMessage.ts";
import type { DesktopContext } from "../../../common/sessions/desktopContext.ts";
import type { EffortClass } from "../../../common/sessions/effortClass.ts";
import type { SessionEvent } from "../../../common/sessions/sessionEvent.ts";
import type { ApprovalDetails } from "../../../common/sessions/sessionRows.ts";
import type { LifecycleCheck } from "../../../common/settings/settings.ts";
import type { EffectiveCapabilityContract } from "../../../common/tools/capability.ts";
import type { WorkOrigin } from "../../../common/tools/services.ts";
import type { ShellRunner } from "../../../common/tools/shellRun.ts";
import type { CallPlace } from "../../../common/tools/toolAssessment.ts";
import type { ToolArguments, ToolContext } from "../../../common/tools/toolDefinition.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import type { ModelClient } from "../../core/model/modelClient.ts";
import type { Instincts } from "../../tools/registry/toolRanking.ts";
import type { McpPromptTemplate } from "../prompt/promptTemplates.ts";
import type { OfferedConnector } from "./connectorOffers.ts";
import type { TurnBudget } from "./turnBudget.ts";
import type { UsageMeter, UsageSnapshot } from "./usageMeter.ts";

/** One tool call that waits for a verdict. */
export interface DecideRequest {
  name: string;
  args: ToolArguments;
  command: string | null;
  place: CallPlace;
  summary: string;
  forceApproval?: boolean;
  /** How the tool was ranked in the list that the model chose from. */
  props?: { chosenRank: number; candidateCount: number; propensity: number };
  /** Called when a person is asked. */
  traceApprovalRequested(details?: ApprovalDetails): void;
}

/** Answers a verdict, or a record with one. What isn't known counts as a no. */
export type ApprovalDecider = (request: DecideRequest) => unknown;

/** Services of the desktop that tools use. */
export type TurnCapabilities = Pick<
  ToolContext,
  "spawn" | "capture" | "upload" | "probes" | "clipboard" | "skills" | "images"
>;

/** What a turn is held to. Turns that its tools ask for get the whole record, so that no rule is lost on the way. */
export interface TurnRules {
  decide: ApprovalDecider;
  /** Files and folders that the user named, where commands may write from inside the sandbox. */
  named?: readonly string[];
  lifecycleChecks?: readonly LifecycleCheck[];
  commandSandboxEnabled?: boolean;
  commandSandboxExcludedCommands?: readonly string[];
  capabilityContract?: EffectiveCapabilityContract;
  capabilityJobId?: string;
  /** Awaited before a tool changes a file, so that the file can be put back. */
  beforeFileMutation?: (path: string) => Promise<void>;
  /** Awaited before the first tool runs. */
  ready?: Promise<unknown>;
}

export interface TurnRequest {
  client: Pick<ModelClient, "chat"> & Partial<Pick<ModelClient, "windowOf">>;
  /** The conversation. Every turn changes and continues it. */
  messages: ChatMessage[];
  prompt: string;
  rules: TurnRules;
  context?: DesktopContext;
  screenshotDataUrl?: string;
  imageDataUrls?: readonly string[];
  capturePngDataUrl?: string;
  onEvent?: (event: SessionEvent) => void;
  registry?: ToolRegistry;
  exec?: ShellRunner;
  /** What memory and project know, for a new conversation. */
  contextSlice?: string;
  /** The working folder; empty for none. Left out, the front window may name it. */
  cwdHint?: string;
  signal?: AbortSignal;
  capabilities?: TurnCapabilities;
  installed?: readonly string[];
  hasDestinations?: boolean;
  customInstructions?: string;
  mcpPrompts?: readonly McpPromptTemplate[];
  includePlanPrompt?: boolean;
  instincts?: Instincts | null;
  hasBin?: (program: string) => boolean;
  offerCatalog?: readonly OfferedConnector[];
  traceModel?: () => boolean;
  now?: () => number;
  usage?: UsageMeter;
  /** Of the call whose tool asks for this turn; the ids of its own calls begin with it. */
  outerCallId?: string;
  /** Further fields of the model requests. */
  inference?: UnknownRecord;
  maxRounds?: number;
  resourceBudget?: Partial<TurnBudget>;
  effortClass?: EffortClass;
  modelOverride?: string;
  workspaceDir?: string;
  /** Remembered by the work that outlives the turn. */
  workOrigin?: WorkOrigin;
  toolsEnabled?: boolean;
}

export interface TurnResult {
  text: string;
  usage?: UsageSnapshot;
  rounds?: number;
  /** It ran into a limit. */
  truncated?: true;
  /** Its last reply was cut off, empty, or called what can't run. */
  incomplete?: true;
  stopped?: true;
  /** One tool ran without asking the model. */
  immediate?: true;
  effortClassAssigned?: EffortClass;
  effortClassEscalatedTo?: EffortClass;
  escalationReason?: string;
}

export type TurnRunner = (request: TurnRequest) => Promise<TurnResult>;
