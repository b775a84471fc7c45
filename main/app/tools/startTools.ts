/*
 * Creates the tool registry service and, unless the environment turns this off, feeds it the store
 * of tool requests. A source counts only from the next rebuild, so the rebuild has to come after
 * the feed.
 */
import { join } from "node:path";
import { ToolRequestStore } from "../../tools/requests/toolRequestStore.ts";
import type { Program } from "../process/programFrame.ts";
import { createToolRegistryService, type ToolRegistryService } from "./toolRegistryService.ts";

/** The tools that the agent and the pages know of. */
export function startTools({ env, userDataDir }: Program): ToolRegistryService {
  const tools = createToolRegistryService();
  // Only the exact value "1" turns tool requests off; the registry then stays as it was first
  // built.
  if (env.MORVANE_MIVO_DISABLE_TOOL_REQUESTS !== "1") {
    // With `||` an empty variable counts as unset.
    const file = env.MORVANE_MIVO_TOOL_REQUESTS_FILE || join(userDataDir, "tool-requests.jsonl");
    const toolRequests = new ToolRequestStore(file);
    tools.feed(() => ({ toolRequests }));
    tools.rebuildToolRegistry();
  }
  return tools;
}
