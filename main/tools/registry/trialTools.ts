/** A user's tool that is tried out: it is there until the chat that uses it first is over. */
import type { ToolDefinition } from "../../../common/tools/toolDefinition.ts";

type NamedTool = Pick<ToolDefinition, "name">;

export interface TrialTools<Tool extends NamedTool> {
  tools: readonly Tool[];
  /** The session that has it. */
  owner: string | null;
  /** It waits for the next new session. */
  armed: boolean;
}

const noTrialTools: TrialTools<never> = { tools: [], owner: null, armed: false };

export function armTool<Tool extends NamedTool>(tool: Tool | null): TrialTools<Tool> {
  return tool ? { tools: [tool], owner: null, armed: true } : noTrialTools;
}

export function claimArmedTools<Tool extends NamedTool>(
  state: TrialTools<Tool>,
  sessionId: string,
): TrialTools<Tool> {
  if (state.armed) return { tools: state.tools, owner: sessionId, armed: false };
  return state.owner !== null && state.owner !== sessionId ? noTrialTools : state;
}

export function releaseArmedTools<Tool extends NamedTool>(
  state: TrialTools<Tool>,
  sessionId: string,
): TrialTools<Tool> {
  return state.owner === sessionId ? noTrialTools : state;
}

/** The user's own tools come first when names meet. */
export function withTrialTools<Tool extends NamedTool>(
  userTools: readonly Tool[],
  trialTools: readonly Tool[],
): Tool[] {
  const names = new Set(userTools.map(({ name }) => name));
  return [...userTools, ...trialTools.filter(({ name }) => !names.has(name))];
}
