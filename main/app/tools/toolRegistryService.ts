/** The program's one current registry of tools, put together anew whenever a source of tools changes. */
import type { ToolRegistry } from "../../../common/tools/toolRegistry.ts";
import { buildToolRegistry, type ToolRegistryInputs } from "../../tools/registry/toolAssembly.ts";

export type ToolSource = () => Partial<ToolRegistryInputs>;

export interface ToolRegistryService {
  /** Replaced whole: ask each time. */
  current(): ToolRegistry;
  /** Adds what an area of the program offers to tools; it counts from the next `rebuildToolRegistry` on. */
  feed(source: ToolSource): void;
  rebuildToolRegistry(): void;
  /** Runs with the present tools, and again after each rebuild. */
  onRebuild(follow: (registry: ToolRegistry) => void): void;
}

export function createToolRegistryService(): ToolRegistryService {
  const sources: ToolSource[] = [];
  const toolRegistryInputs = (): ToolRegistryInputs =>
    Object.assign({}, ...sources.map((source) => source()));
  const followers: ((registry: ToolRegistry) => void)[] = [];
  let toolRegistry = buildToolRegistry(toolRegistryInputs());
  return {
    current: () => toolRegistry,
    feed: (source) => void sources.push(source),
    rebuildToolRegistry() {
      toolRegistry = buildToolRegistry(toolRegistryInputs());
      for (const follow of followers) follow(toolRegistry);
    },
    onRebuild(follow) {
      followers.push(follow);
      follow(toolRegistry);
    },
  };
}
