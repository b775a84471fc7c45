import type { Program } from "../process/programFrame.ts";
import { createToolRegistryService, type ToolRegistryService } from "./toolRegistryService.ts";

/** The tools that the agent and the pages know of. */
export function startTools({ pages }: Program): ToolRegistryService {
  const tools = createToolRegistryService();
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
