import { join } from "node:path";
import { ToolRequestStore } from "../../tools/requests/toolRequestStore.ts";
import type { Program } from "../process/programFrame.ts";
import { createToolRegistryService, type ToolRegistryService } from "./toolRegistryService.ts";

/** The tools that the agent and the pages know of. */
export function startTools({ pages, env, userDataDir }: Program): ToolRegistryService {
  const tools = createToolRegistryService();
  if (env.MORVANE_MIVO_DISABLE_TOOL_REQUESTS !== "1") {
    const file = env.MORVANE_MIVO_TOOL_REQUESTS_FILE || join(userDataDir, "tool-requests.jsonl");
    const toolRequests = new ToolRequestStore(file);
    tools.feed(() => ({ toolRequests }));
    tools.rebuild();
  }
  pages.handle("listTools", () => {
    const registry = tools.current();
    return [...registry.names()].map((name) => ({
      name,
      description: registry.get(name)?.description ?? "",
      enabled: registry.get(name)?.enabled !== false,
    }));
  });
  return tools;
}
