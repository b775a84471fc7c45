/** Puts the tools of all sources together, in the order in which the model is told of them. */
import type { JobLookup } from "../../../common/jobs/jobRecord.ts";
import type {
  AgentDispatcher,
  ConnectorErrorLookup,
  FrontierConfig,
  LocateBindings,
  UserToolDefinition,
  WatchService,
} from "../../../common/tools/services.ts";
import type { ShellRunner } from "../../../common/tools/shellRun.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { toolGuidance } from "../../safety/pack/safetyPack.ts";
import { createDelegateTool } from "../agents/delegate.ts";
import { frontierTarget } from "../agents/delegation.ts";
import { createDispatchAgentTool } from "../agents/dispatchAgent.ts";
import { createDescribeConnectorErrorTool } from "../connectors/describeConnectorError.ts";
import { createCopyTextTool } from "../desktop/copyText.ts";
import { createTransformImageTool } from "../desktop/transformImage.ts";
import { createCrosscheckTool } from "../figures/crosscheck.ts";
import { createEditFileTool } from "../files/editFile.ts";
import { createListDirTool } from "../files/listDir.ts";
import { createMultiEditTool } from "../files/multiEdit.ts";
import { createReadFileTool } from "../files/readFile.ts";
import { createWriteFileTool } from "../files/writeFile.ts";
import { createSweepTool } from "../git/sweep.ts";
import { createInvestigateTool } from "../incidents/investigate.ts";
import { createCheckJobsTool } from "../jobs/checkJobs.ts";
import { createRequestToolTool } from "../requests/requestTool.ts";
import type { ToolRequestStore } from "../requests/toolRequestStore.ts";
import { createGlobTool } from "../search/glob.ts";
import { createGrepTool } from "../search/grep.ts";
import { createLocateTool } from "../search/locate.ts";
import { createRunCommandTool } from "../shell/runCommand.ts";
import { createRunJsTool } from "../shell/runJs.ts";
import { createUserShellTools } from "../shell/userShellTools.ts";
import { createUseSkillTool } from "../skills/useSkill.ts";
import { createUpdatePlanTool } from "../updatePlanTool.ts";
import { createWatchTool } from "../watchTool.ts";
import { createDevTools } from "./devTools.ts";
import { createToolRegistry } from "./toolRegistry.ts";

/** What a turn has for its tools. A tool whose service is missing is left out. */
export interface ToolRegistryInputs {
  exec?: ShellRunner;
  /** Remembers over sessions what `locate` found. */
  locateBindings?: LocateBindings;
  toolRequests?: ToolRequestStore;
  jobs?: JobLookup;
  /** The agent that larger work can be handed to. */
  frontier?: FrontierConfig;
  /** Starts that agent on work that goes on after the turn. */
  dispatchAgent?: AgentDispatcher;
  watches?: WatchService;
  connectorErrorContext?: ConnectorErrorLookup;
  userTools?: readonly UserToolDefinition[];
  /** The user's routines as tools, over all the others. */
  routineTools?: (others: ToolRegistry) => readonly ToolDefinition[];
  connectorTools?: readonly ToolDefinition[];
  mcpTools?: readonly ToolDefinition[];
  /** Default true. */
  includePlanTool?: boolean;
  /** Only the tools with these names. */
  onlyTools?: readonly string[];
}

type ToolSource = (inputs: ToolRegistryInputs) => ToolDefinition | readonly ToolDefinition[] | null;

/** The program's own tools, in their order. A new one is one line here, and its name in `builtInToolNames`. */
const builtInTools: readonly ToolSource[] = [
  ({ exec }) => createRunCommandTool({ exec }),
  ({ exec }) => createRunJsTool({ exec }),
  () => createReadFileTool(),
  () => createGrepTool(),
  () => createGlobTool(),
  () => createListDirTool(),
  () => createWriteFileTool(),
  () => createEditFileTool(),
  () => createMultiEditTool(),
  () => createCrosscheckTool(),
  ({ locateBindings: bindings }) => createLocateTool(bindings && { bindings, now: Date.now }),
  createSweepTool,
  createInvestigateTool,
  createCopyTextTool,
  createUseSkillTool,
  createTransformImageTool,
  ({ includePlanTool = true }) => (includePlanTool ? createUpdatePlanTool() : null),
  ({ toolRequests: store }) => (store ? createRequestToolTool({ store }) : null),
  delegationTools,
  ({ jobs }) => (jobs ? createCheckJobsTool({ jobs }) : null),
  ({ connectorErrorContext }) =>
    connectorErrorContext ? createDescribeConnectorErrorTool({ connectorErrorContext }) : null,
  ({ watches }) => (watches ? createWatchTool({ watches }) : null),
  createDevTools,
  ({ userTools = [], exec }) => createUserShellTools(userTools, { exec }),
];

function delegationTools({ frontier, dispatchAgent }: ToolRegistryInputs): ToolDefinition[] {
  const target = frontierTarget(frontier);
  if (!target) return [];
  return [
    ...(frontier?.runner ? [createDelegateTool({ ...frontier, target, runner: frontier.runner })] : []),
    ...(dispatchAgent ? [createDispatchAgentTool({ target, dispatch: dispatchAgent })] : []),
  ];
}

export function buildToolRegistry(inputs: ToolRegistryInputs = {}): ToolRegistry {
  const { routineTools, connectorTools = [], mcpTools = [], onlyTools } = inputs;
  const own = builtInTools.flatMap((source) => source(inputs) ?? []);
  const connected = [...connectorTools, ...mcpTools];
  const routines = routineTools?.(createToolRegistry(firstOfEachName([...own, ...connected]))) ?? [];
  const tools = firstOfEachName([...own, ...routines, ...connected]);
  const kept = onlyTools ? tools.filter(({ name }) => onlyTools.includes(name)) : tools;
  return createToolRegistry(kept.map(withGuidance));
}

/** Others choose the names of their tools, so that a name may come twice: the first has it. */
function firstOfEachName(tools: readonly ToolDefinition[]): ToolDefinition[] {
  const names = new Set<string>();
  return tools.filter(({ name }) => !names.has(name) && names.add(name));
}

function withGuidance(tool: ToolDefinition): ToolDefinition {
  const notes = toolGuidance(tool.name);
  return notes ? { ...tool, description: `${tool.description ?? ""}\n\n${notes}`.trim() } : tool;
}
