/** Puts the tools of all sources together, in the order in which the model is told of them. */
import type { ShellRunner } from "../../common/shellRun.ts";
import type { ToolDefinition } from "../../common/toolDefinition.ts";
import type { ToolRegistry } from "../../common/toolRegistry.ts";
import { toolGuidance } from "../safety/safetyPack.ts";
import { createEditFileTool } from "../tools/editFile.ts";
import { createGitDescribeTool } from "../tools/gitDescribe.ts";
import { createGlobTool } from "../tools/glob.ts";
import { createGrepTool } from "../tools/grep.ts";
import { createListDirTool } from "../tools/listDir.ts";
import { createMultiEditTool } from "../tools/multiEdit.ts";
import { createReadFileTool } from "../tools/readFile.ts";
import { createRunCommandTool } from "../tools/runCommand.ts";
import { createRunJsTool } from "../tools/runJs.ts";
import { createUpdatePlanTool } from "../tools/updatePlanTool.ts";
import { createWriteFileTool } from "../tools/writeFile.ts";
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
