/** Puts the tools of all sources together, in the order in which the model is told of them. */
import type { ShellRunner } from "../../../common/tools/shellRun.ts";
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { toolGuidance } from "../../safety/commands/safetyPack.ts";
import { createEditFileTool } from "../files/editFile.ts";
import { createListDirTool } from "../files/listDir.ts";
import { createMultiEditTool } from "../files/multiEdit.ts";
import { createReadFileTool } from "../files/readFile.ts";
import { createWriteFileTool } from "../files/writeFile.ts";
import { createGitDescribeTool } from "../git/gitDescribe.ts";
import { createGlobTool } from "../search/glob.ts";
import { createGrepTool } from "../search/grep.ts";
import { createRunCommandTool } from "../shell/runCommand.ts";
import { createRunJsTool } from "../shell/runJs.ts";
import { createUpdatePlanTool } from "../updatePlanTool.ts";
import { createToolRegistry } from "./toolRegistry.ts";

/** What a turn has for its tools. A tool whose service is missing is left out. */
export interface ToolRegistryInputs {
  exec?: ShellRunner;
  routineTools?: readonly ToolDefinition[];
  connectorTools?: readonly ToolDefinition[];
  mcpTools?: readonly ToolDefinition[];
  /** Default true. */
  includePlanTool?: boolean;
  /** Only the tools with these names. */
  onlyTools?: readonly string[];
}

type ToolSource = (inputs: ToolRegistryInputs) => ToolDefinition | readonly ToolDefinition[] | null;

/** The program's own tools, in their order. A new one is one line here. */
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
  ({ includePlanTool = true }) => (includePlanTool ? createUpdatePlanTool() : null),
  createGitDescribeTool,
];

export function buildToolRegistry(inputs: ToolRegistryInputs = {}): ToolRegistry {
  const { routineTools = [], connectorTools = [], mcpTools = [], onlyTools } = inputs;
  const tools = builtInTools.flatMap((source) => source(inputs) ?? []);
  const names = new Set(tools.map(({ name }) => name));
  for (const tool of [...routineTools, ...connectorTools, ...mcpTools]) {
    // Others choose these names, so that a name may come twice: the first has it.
    if (names.has(tool.name)) continue;
    names.add(tool.name);
    tools.push(tool);
  }
  const kept = onlyTools ? tools.filter(({ name }) => onlyTools.includes(name)) : tools;
  return createToolRegistry(kept.map(withGuidance));
}

function withGuidance(tool: ToolDefinition): ToolDefinition {
  const notes = toolGuidance(tool.name);
  return notes ? { ...tool, description: `${tool.description ?? ""}\n\n${notes}`.trim() } : tool;
}
